// Sessions on drawn faces, used like an application does: from the detector's observations to repaired pixels.
#include <cstring>
#include <filesystem>
#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "Quarn/Device.h"
#include "Velorin/VLDualRedEyeFunctions.h"
#include "Velorin/VLDualRedEyeRepairSession.h"
#include "core/settings.h"
#include "support/log-capture.h"
#include "support/repaired-face.h"
#include "support/software-context.h"

namespace VL::RedEye {
namespace {

// Draws the face for an eye distance once and shares it between the tests. References to elements
// of a std::map stay valid when others are added, so a test can hold two faces at a time.
const RedEyedFace& faceOf(int iod) {
  static std::map<int, RedEyedFace> faces;
  return faces.try_emplace(iod, iod).first->second;
}

Ref<BWArray> observationsIn(const Ref<VLImage>& image, int orientation = 1) {
  return VLOQDetectFaces(image, orientation, nullptr,
                         {{kVLOQDetectOptionRequestLandmarks, true}, {kVLOQDetectOptionRequestSegments, true}});
}
// Detects faces once for each drawn face and then reuses the result. Some tests deliberately
// combine these observations with another image, such as a moved or healthy face.
const Ref<BWArray>& observationsOf(int iod) {
  static std::map<int, Ref<BWArray>> found;
  if (!found[iod]) found[iod] = observationsIn(faceOf(iod).photo.image());
  return found[iod];
}

// Leaves a third of the light, as 2 to the power of -log2(3) is 1/3. The result serves as the
// secondary image of a capture.
Ref<VLImage> darker(const Ref<VLImage>& image) {
  return image->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -std::log2(3.0)}});
}

// Renders into a new buffer on each call, so that a repair in place can't change the shared photo
// or another test's input.
Ref<DQPixelBuffer> bufferOf(const Ref<VLImage>& image, uint32_t format = 'BGRA') {
  const auto buffer = DQPixelBufferCreate(uint64_t(image->extent().width), uint64_t(image->extent().height), format);
  // The attachments must be there before the rendering, which needs them to convert colors into
  // the buffer; the matrix matters for 420f.
  buffer->setAttachment(kDQImageBufferLXColorSpaceKey, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  buffer->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_601_4);
  VLContext::_singletonContext()->render(image, buffer);
  return buffer;
}
Photo photoIn(const Ref<DQPixelBuffer>& buffer) { return photoOf(VLImage::imageWithDQPixelBuffer(buffer)); }

// The session refuses a capture without a sign that the flash was needed, hence the first entry.
// The port type must match the key that setupWith uses, or the setup wouldn't apply.
Ref<BWDictionary> flash(int tuning = 0, int orientation = 1) {
  return {{"WouldAutoFlashTurnOn", true}, {"Tuning", tuning}, {"ExifOrientation", orientation}, {"PortType", "back"}};
}
// Wraps the two groups of parameters as the session expects them: first by port type, then by
// stage. Either group may be null.
Ref<BWDictionary> setupWith(const Ref<BWDictionary>& session, const Ref<BWDictionary>& repair = nullptr) {
  return {{"back", BWDictionary::of({{"Session", session}, {"Repair", repair}})}};
}

// The order of the members matters: logging is switched on and captured before the session is
// made, and the session is destroyed first. Each test gets a new session, but the passes of a loop
// within a test share one, including its tuning and context.
struct Sessions : testing::Test {
  SettingOverride logging{"VL_LOG_DUALRED", "1"};
  LogCapture log;
  const Ref<VLDualRedEyeRepairSession> session = make<VLDualRedEyeRepairSession>();

  Ref<VLImage> repaired(const Ref<VLImage>& image, const Ref<BWArray>& observations,
                        const Ref<BWDictionary>& metadata) {
    // The session writes the repair into this buffer, so the returned image shows the result. If
    // the session refuses, the test fails but goes on with the unrepaired pixels.
    const auto primary = bufferOf(image);
    EXPECT_TRUE(session->setPrimary(primary, observations, metadata) &&
                session->repairPrimaryWithSecondary(bufferOf(darker(image))))
        << refusals();
    return VLImage::imageWithDQPixelBuffer(primary);
  }

  // Renders the content into a new half-float texture on the session's own queue. The texture can
  // be read and written, because it may serve as input, output or both.
  Ref<QRNTexture> textureOf(const Ref<VLImage>& content) {
    // The queue is set before prepareRepair, and the session's context is used only after it.
    // Later calls keep the same queue, on which repairedTexture relies to wait for the work.
    if (!session->commandQueue) session->commandQueue = QRNCreateSystemDefaultDevice()->newCommandQueue();
    session->prepareRepair();
    const LXRect extent = content->extent();
    const auto texture = QRNCreateSystemDefaultDevice()->newTextureWithDescriptor(
        {.pixelFormat = QRNPixelFormatRGBA16Float,
         .width = uint64_t(extent.width),
         .height = uint64_t(extent.height),
         .usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite});
    const auto commands = session->commandQueue->commandBuffer();
    session->context->render(content, texture, commands, extent, nullptr);
    // Nothing waits here. The repair is committed later to the same queue, and so it comes after
    // this rendering.
    commands->commit();
    return texture;
  }
  // Repairs with textures instead of buffers: the images are passed as members of the session, and
  // both buffer arguments are null. The textures stay set afterwards, so a later setPrimary with a
  // buffer is refused.
  Ref<VLImage> repairedTexture(const Ref<VLImage>& image, const Ref<BWArray>& observations, bool inPlace) {
    session->primaryTexture = textureOf(image);
    session->secondaryTexture = textureOf(darker(image));
    // A separate output starts as a copy of the unrepaired image. So what the repair doesn't write
    // still matches the photo, and eyes that were left out show up as red.
    session->outputTexture = inPlace ? session->primaryTexture : textureOf(image);
    EXPECT_TRUE(session->setPrimary(nullptr, observations, flash(5)) && session->repairPrimaryWithSecondary(nullptr))
        << refusals();
    // An empty command buffer at the end of the queue is complete only after the work committed
    // before it, so the pixels can be read then.
    const auto last = session->commandQueue->commandBuffer();
    last->commit();
    last->waitUntilCompleted();
    return VLImage::imageWithQRNTexture(session->outputTexture);
  }

  // Picks the lines of the log that tell why something was refused, as a message for failed
  // expectations. The log isn't cleared between the passes of a loop, so lines of earlier passes
  // may be among them.
  std::string refusals() const {
    const std::regex refusal("abort|skip:|fail|Error");
    std::string lines;
    std::istringstream all(log.text());
    for (std::string line; std::getline(all, line);)
      if (std::regex_search(line, refusal)) lines += line + "\n";
    return lines;
  }

  // Checks both sides of a repair: at most a fifth of the redness of the pupils may remain, and
  // changes mustn't reach far from the eyes. Without the second limit, painting the whole face
  // grey would pass. Photos of different sizes can't be compared, so the function returns early
  // for them.
  void expectMended(const RedEyedFace& face, const Photo& before, const Photo& after) const {
    ASSERT_EQ(after.bytes.size(), before.bytes.size());
    EXPECT_LE(redness(after, face.pupils) / redness(before, face.pupils), 0.2) << refusals();
    EXPECT_LE(reachOfChanges(before, after, face.record), 0.15);
  }
  void expectMended(const RedEyedFace& face, const Ref<VLImage>& after) const {
    expectMended(face, face.photo, photoOf(after));
  }

  // Compares the green of a point just up and left of each eye's centre, where the highlight is,
  // with a point in the pupil below and right of it. For eyes 250 pixels apart these are about
  // (-2, -2) and (5, 5) pixels from the centre. The smaller contrast counts, so losing one
  // highlight is enough to fail.
  static int leastContrastOfHighlights(const RedEyedFace& face, const Photo& after) {
    const double iod = distanceOfEyes(face.record);
    const auto contrast = [&](LXPoint eye) {
      const auto greenAt = [&](double x, double y) {
        return after.pixel(int(eye.x + x * iod + 0.5), int(eye.y + y * iod + 0.5))[1];
      };
      return greenAt(-0.007, -0.009) - greenAt(0.02, 0.02);
    };
    return std::min(contrast(face.record.leftEye.center), contrast(face.record.rightEye.center));
  }
};

TEST_F(Sessions, RepairEyesOfEachSizeAndKeepAHighlight) {
  for (const int iod : {120, 250, 500})
    for (const int tuning : {0, 5}) {
      if (iod == 120 && tuning == 0) continue;  // this tuning requires more contrast than such a small eye has
      SCOPED_TRACE(testing::Message() << iod << " with tuning " << tuning);
      const RedEyedFace& face = faceOf(iod);
      const Photo after = photoOf(repaired(face.photo.image(), observationsOf(iod), flash(tuning)));
      expectMended(face, face.photo, after);
      EXPECT_GT(leastContrastOfHighlights(face, after), 50);
    }
  // The three distances together must have used each of the three sizes at least once.
  for (const char* size : {"-> S", "-> M", "-> L"}) EXPECT_TRUE(log.has(size));
}

TEST_F(Sessions, RepairWithTheOtherTuningsAndInSoftware) {
  const RedEyedFace& face = faceOf(250);
  // The context is replaced between repairs of one session, which must work with the new one each
  // time.
  for (const auto& [tuning, software] : {std::pair{3, false}, {4, false}, {5, true}}) {
    SCOPED_TRACE(tuning);
    const auto context = softwareOrDefault(software, {{kVLContextWorkingFormat, ::kVLFormatRGBAh}});
    session->context = context;
    const Photo after = photoOf(repaired(face.photo.image(), observationsOf(250), flash(tuning)));
    // The session must keep the context that it was given and not put its own in its place.
    EXPECT_EQ(session->context.get(), context.get());
    expectMended(face, face.photo, after);
    EXPECT_GT(leastContrastOfHighlights(face, after), 50);
  }
}

// Without this mode, the highlight of such a small eye becomes a dim spot.
TEST_F(Sessions, KeepThePrimarysOwnHighlightInGlintMode) {
  const RedEyedFace& face = faceOf(120);
  // The limit for the contrast is 200 here, and not 50 as in the tests without this parameter.
  session->tuningParametersByPortType = setupWith(nullptr, {{"glintThreshold", 0.5}});
  const Photo after = photoOf(repaired(face.photo.image(), observationsOf(120), flash(5)));
  expectMended(face, face.photo, after);
  EXPECT_GT(leastContrastOfHighlights(face, after), 200);
}

TEST_F(Sessions, RepairInEveryOrientationWithPupilsFromSegments) {
  const RedEyedFace& face = faceOf(120);
  // The setup is given once, and has to hold for the eight captures that follow.
  session->prepareRepairWithTuningParametersByPortType(setupWith({{"forceFaceSegmentationPupils", true}}));
  for (int orientation = 1; orientation <= 8; orientation++) {
    SCOPED_TRACE(orientation);
    // Stores the photo so that applying the orientation makes it upright again, which takes the
    // inverse. Orientations 6 and 8 are quarter turns that undo each other; each of the others
    // undoes itself.
    const auto stored = face.photo.image()->imageByApplyingOrientation(orientation == 6   ? 8
                                                                       : orientation == 8 ? 6
                                                                                          : orientation);
    // The observations are those of the upright face. The session has to map them to the stored
    // pixels by the orientation in the metadata. The result is turned upright before it is
    // compared.
    expectMended(face,
                 repaired(stored, observationsOf(120), flash(5, orientation))->imageByApplyingOrientation(orientation));
  }
}

// The flash may light only one side of the pupils.
TEST_F(Sessions, RepairTheWholePupilAndNotTheIris) {
  for (const double iod : {61, 120, 250})
    for (const int tuning : {0, 5}) {
      SCOPED_TRACE(testing::Message() << iod << " with tuning " << tuning);
      const RedPupil pupil{0.12, {255, 110, 95}, 0.4};
      // The cache of faceOf has faces with the default pupils only, so these are drawn and
      // detected anew.
      const RedEyedFace face(iod, pupil);
      const auto image = face.photo.image();
      const Photo after = photoOf(repaired(image, observationsIn(image), flash(tuning)));
      EXPECT_LE(face.rednessLeftIn(after), 0.3);
      // The pupil's radius is 0.06, so changes may reach 0.1 from the eyes. A repair that also
      // painted the iris would go beyond this.
      EXPECT_LE(reachOfChanges(face.photo, after, face.record), pupil.diameter / 2 + 0.04);
    }
}

// After a strong flash, the middle of a pupil has no green, but its rim has some.
TEST_F(Sessions, RepairPureRedPupilsToTheirRim) {
  const RedEyedFace face(250, {0.12, {215, 0, 10}, 0.4});
  const auto image = face.photo.image();
  EXPECT_LE(face.rednessLeftIn(photoOf(repaired(image, observationsIn(image), flash(5)))), 0.2) << refusals();
}

TEST_F(Sessions, RepairTheLargestFacesOfAWideImage) {
  // Both references are held at the same time; drawing the second face doesn't invalidate the
  // first.
  const RedEyedFace &small = faceOf(250), &large = faceOf(500);
  const auto placed = [](const RedEyedFace& face, double x) {
    return face.photo.image()->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, 0));
  };
  const auto left = placed(large, 0), right = placed(small, 4600);
  // The grey image has no bounds. It fills the gap between the faces, and the crop makes the
  // result finite again.
  const auto image = left->imageByCompositingOverImage(right)
                         ->imageByCompositingOverImage(VLImage::grayImage())
                         ->imageByCroppingToRect(LXRectUnion(left->extent(), right->extent()));
  const auto observations = observationsIn(image);
  for (const int most : {2, 1}) {
    session->tuningParametersByPortType = setupWith({{"maxFaceCount", most}});
    // The observations are passed in swapped order. With a limit of one face, the large one must
    // still be repaired, and the small one must keep its full redness of 1.
    const auto after = repaired(image, BWArray::of((*observations)[1], (*observations)[0]), flash(5));
    expectMended(large, after->imageByCroppingToRect(left->extent()));
    if (most == 2)
      expectMended(small, after->imageByCroppingToRect(right->extent()));
    else
      EXPECT_EQ(small.rednessLeftIn(photoOf(after->imageByCroppingToRect(right->extent()))), 1);
  }
}

TEST_F(Sessions, FindTheIrisInSegments) {
  const RedEyedFace& face = faceOf(120);
  const LXRect map{0, 0, 256, 256};
  const auto pupils = semanticPupilsForFaceObservation(face.photo.image(),
                                                       as<OQFaceObservation>((*observationsOf(120))[0]), 0, map, map);
  // The pupils come in the order left, right. Rows of the photo count from the top, but image
  // coordinates from the bottom, and the centre of a pixel is half a pixel from its edge. In a
  // photo 400 pixels high, an eye at (100, 50) would be at (100.5, 349.5).
  for (size_t side = 0; const LXPoint eye : {face.record.leftEye.center, face.record.rightEye.center})
    EXPECT_LT(distanceBetween(as<VLVector>((*pupils)[side++])->LXPointValue(),
                              {eye.x + 0.5, face.photo.height - eye.y - 0.5}),
              4);
}

// Half floats can only hold every fourth pixel so far from the origin.
TEST_F(Sessions, TheFilterRepairsFarFromTheOriginAndShowsItsStages) {
  const RedEyedFace& face = faceOf(120);
  const auto photo = face.photo.image()->imageByApplyingTransform(LXAffineTransformMakeTranslation(5000, 0));
  const auto filter = VLFilter::filterWithName("VLRedEyeRaw", VLDualRedEyeRepairTuning::repairParametersForTuning(5));
  // The order of the inputs matters for the check in the loop: the two images come first, then the
  // geometry of both eyes.
  const BWDictionary::Entry inputs[] = {{"inputPrimary", photo},
                                        {"inputSecondary", darker(photo)},
                                        {"inputSize", LXPoint{68, 30}},
                                        {"inputOriginLeft", LXPoint{5110, 260}},
                                        {"inputOriginRight", LXPoint{5230, 260}},
                                        {"inputPupilCenterLeft", LXPoint{5145, 275}},
                                        {"inputPupilCenterRight", LXPoint{5265, 275}},
                                        {"inputAxisLongLeft", LXPoint{28, 0}},
                                        {"inputAxisLongRight", LXPoint{28, 0}},
                                        {"inputAxisShortLeft", LXPoint{0, 10}},
                                        {"inputAxisShortRight", LXPoint{0, 10}}};
  for (const auto& [key, value] : inputs) {
    // Before each input is set, the filter must not return an image, as something is still absent.
    // The exception is the moment when it has just the two images, where a result is accepted.
    EXPECT_TRUE(!filter->outputImage() || key == "inputSize") << key;
    filter->setValue(value, key);
  }
  // The bounds of both eye rectangles: the right one begins at 5230 and is 68 wide, so the width
  // is 5230 + 68 - 5110 = 188.
  const LXRect eyes{5110, 260, 188, 30};
  EXPECT_EQ(filter->outputImage()->extent(), eyes);
  // The filter returns only the area around the eyes, so it is laid over the photo before the
  // comparison.
  expectMended(face, filter->outputImage()->imageByCompositingOverImage(photo));

  // The set keeps equal pictures once, so its size tells how many of the 17 views differ: 17 - 3 =
  // 14.
  std::set<std::vector<uint8_t>> pictures;
  for (int view = 0; view <= 16; view++) {
    filter->setValue(view, "inputShowMask");
    EXPECT_EQ(filter->outputImage()->extent(), eyes) << view;
    pictures.insert(photoOf(filter->outputImage()).bytes);
  }
  EXPECT_EQ(pictures.size(), 14u);  // the last three need segments
}

TEST_F(Sessions, RepairIntoAnotherBufferAndIn420) {
  const RedEyedFace& face = faceOf(120);
  for (const uint32_t format : {uint32_t('BGRA'), uint32_t('420f')})
    for (const bool fullRect : {true, false}) {
      SCOPED_TRACE(testing::Message() << format << " " << fullRect);
      const auto image = face.photo.image();
      const auto primary = bufferOf(image, format), output = bufferOf(image, format);
      // Converting to 420 and back already changes colors. The comparison therefore starts from
      // what the buffer holds and not from the drawn photo.
      const Photo before = photoIn(primary);
      session->tuningParametersByPortType = setupWith({{"kRenderFullRect", fullRect}});
      ASSERT_TRUE(session->setPrimary(primary, observationsOf(120), flash(5))) << refusals();
      ASSERT_TRUE(session->_repairPrimaryWithSecondary(bufferOf(darker(image), format), output)) << refusals();
      // With a separate output, the primary is only read.
      EXPECT_TRUE(photoIn(primary).bytes == before.bytes);
      expectMended(face, before, photoIn(output));
    }
}

TEST_F(Sessions, RepairTexturesAfterBuffers) {
  const RedEyedFace& face = faceOf(120);
  const auto image = face.photo.image();
  // The result isn't checked. The call puts the session through a capture with buffers, after
  // which it has to accept textures.
  repaired(image, observationsOf(120), flash());
  for (const bool inPlace : {false, true}) expectMended(face, repairedTexture(image, observationsOf(120), inPlace));
  // The textures of the last repair are still set, so a buffer is now one source too many.
  EXPECT_FALSE(session->setPrimary(bufferOf(image), observationsOf(120), flash()));
  EXPECT_TRUE(log.has("should not provide both"));
}

// The rectangles of the two faces overlap. The repair of the second face must not bring back the red pupils of the
// first.
TEST_F(Sessions, KeepRepairedEyesBesideThoseOfAFaceBehind) {
  const RedEyedFace& face = faceOf(120);
  const auto image = face.photo.image();
  // Shifts the image by 14 pixels to get landmarks of a second face that nearly covers the first.
  // Clamping repeats the border, so the shift doesn't uncover empty rows.
  const auto behind = observationsIn(image->imageByClampingToExtent()
                                         ->imageByApplyingTransform(LXAffineTransformMakeTranslation(0, 14))
                                         ->imageByCroppingToRect(image->extent()));
  const auto both = BWArray::of((*observationsOf(120))[0], (*behind)[0]);
  for (const bool fullRect : {true, false}) {
    session->tuningParametersByPortType = setupWith({{"kRenderFullRect", fullRect}});
    // The output starts as a copy of the red-eyed image. If the second face were repaired from the
    // primary alone, its rectangle would put red pixels over the first repair.
    const auto output = bufferOf(image);
    ASSERT_TRUE(session->setPrimary(bufferOf(image), both, flash(5)) &&
                session->_repairPrimaryWithSecondary(bufferOf(darker(image)), output));
    expectMended(face, face.photo, photoIn(output));
  }
  expectMended(face, repairedTexture(image, both, false));
}

TEST_F(Sessions, LeaveEyesThatTheTuningRefusesAndLogWhy) {
  const RedEyedFace& face = faceOf(250);
  // Each pair sets a single parameter to a value that this face can't satisfy; the others keep the
  // values of the tuning.
  for (const auto& [number, value] : {std::pair{"intersect", 1.5},
                                      {"abortDensityLo", 90},
                                      {"minMaskDiff", 2},
                                      {"minInterDispersion", 5},
                                      {"circularity", 9},
                                      {"flooding", 0}}) {
    SCOPED_TRACE(number);
    session->tuningParametersByPortType = setupWith(nullptr, {{number, value}});
    // The calls themselves still succeed, as repaired() expects: refusing an eye isn't an error of
    // the session.
    const Photo after = photoOf(repaired(face.photo.image(), observationsOf(250), flash()));
    // A reach of 0 means that no pixel changed.
    EXPECT_EQ(reachOfChanges(face.photo, after, face.record), 0);
    EXPECT_TRUE(log.has("[abort] The mask doesn't cover the red pupil"));
  }
}

// If the detected landmarks are far off, a red disc may be something else than a pupil.
TEST_F(Sessions, LeaveRedDiscsFarAboveTheEyes) {
  const RedEyedFace& face = faceOf(250);
  const auto image = face.photo.image();
  // The shift of 28 pixels is about a ninth of the distance between the eyes. The observations
  // stay those of the image before the shift.
  const auto moved = image->imageByClampingToExtent()
                         ->imageByApplyingTransform(LXAffineTransformMakeTranslation(0, 28))
                         ->imageByCroppingToRect(image->extent());
  // The comparison is with the moved image, since that is what the session was given.
  const Photo after = photoOf(repaired(moved, observationsOf(250), flash()));
  EXPECT_EQ(reachOfChanges(photoOf(moved), after, face.record), 0);
}

// Landmarks may come from an earlier frame. If they show only one of two red pupils, the other eye must not count as
// healthy.
TEST_F(Sessions, LeaveBothRedEyesIfTheLandmarksMissOne) {
  const RedEyedFace& face = faceOf(250);
  const auto image = face.photo.image();
  const LXPoint eye = face.record.rightEye.center;
  for (const auto& [angle, beside] : {std::pair{0.2, 125.0}, {0.24, 100.0}}) {
    SCOPED_TRACE(angle);
    // The pivot is beside the right eye, so the turn moves this eye little and the other one much.
    // With an angle of 0.2 and a pivot 125 pixels away, the right eye moves by about 2 * 125 *
    // sin(0.1) = 25 pixels, and the left one, 375 pixels away, by about 75.
    const LXPoint pivot{eye.x + beside, face.photo.height - eye.y};
    // A rotation is around the origin, so the pivot is moved there first and back afterwards. The
    // clamping fills the corners that the turn uncovers.
    const auto turned = image->imageByClampingToExtent()
                            ->imageByApplyingTransform(LXAffineTransformMakeTranslation(-pivot.x, -pivot.y))
                            ->imageByApplyingTransform(LXAffineTransformMakeRotation(angle))
                            ->imageByApplyingTransform(LXAffineTransformMakeTranslation(pivot.x, pivot.y))
                            ->imageByCroppingToRect(image->extent());
    const Photo after = photoOf(repaired(turned, observationsOf(250), flash()));
    EXPECT_EQ(reachOfChanges(photoOf(turned), after, face.record), 0);
  }
}

TEST_F(Sessions, LeaveAHealthyFaceAsItIs) {
  for (const int iod : {100, 250}) {
    const DrawnFace face = drawFace(iod);
    for (const int tuning : {0, 5})
      for (const bool fullRect : {true, false}) {
        SCOPED_TRACE(testing::Message() << iod << " with tuning " << tuning);
        session->tuningParametersByPortType = setupWith({{"kRenderFullRect", fullRect}});
        // The observations come from the red-eyed face with the same distance of eyes; the healthy
        // photo differs from what was detected.
        const Photo after = photoOf(repaired(face.photo.image(), observationsOf(iod), flash(tuning)));
        EXPECT_EQ(reachOfChanges(face.photo, after, face.record), 0);
      }
  }
}

TEST_F(Sessions, LeaveAHealthyFaceAtTheEdgeOfTheImageAsItIs) {
  const DrawnFace face = drawFace(250);
  const LXRect extent = face.photo.image()->extent();
  // Leaves 0.26 * 250 = 65 pixels between the left eye and the edge of the image. Rounding to a
  // whole pixel keeps the crop and the shift from resampling the photo.
  const double cut = std::floor(face.record.leftEye.center.x - 0.26 * 250);
  const auto image = face.photo.image()->imageByCroppingToRect({cut, 0, extent.width - cut, extent.height});
  // A crop keeps its coordinates, so the image is moved back to begin at 0, where bufferOf starts
  // to render.
  const auto atOrigin = image->imageByApplyingTransform(LXAffineTransformMakeTranslation(-cut, 0));
  const Photo after = photoOf(repaired(atOrigin, observationsIn(atOrigin), flash()));
  EXPECT_EQ(reachOfChanges(photoOf(atOrigin), after, face.record), 0);
}

TEST_F(Sessions, RefuseUnusableCapturesAndFaces) {
  const auto image = faceOf(120).photo.image();
  const auto sharp = bufferOf(image),
             blurred = bufferOf(
                 image->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(3)->imageByCroppingToRect(
                     image->extent()));
  const auto& faces = observationsOf(120);
  // Passes the setup within the metadata of the capture, and not by the session's property, so it
  // ends with the case.
  const auto with = [](const char* key, double value) {
    const auto metadata = flash();
    metadata->set("RedEye", setupWith({{key, value}}));
    return metadata;
  };
  // Each case is usable but for one thing, and its reason is a part of the line that the session
  // logs for it. An entry that isn't an observation, like the text, must be passed over and not
  // stop the session. NAN has a case of its own because each comparison with it is false, so a
  // plain check for too large a value would let it through.
  const struct {
    Ref<DQPixelBuffer> primary;
    Ref<BWArray> observations;
    Ref<BWDictionary> metadata;
    const char* reason;
  } cases[] = {
      {nullptr, faces, flash(), "should provide either"},
      {DQPixelBufferCreate(15, 15, 'BGRA'), faces, flash(), "image too small (15)"},
      {sharp, nullptr, flash(), "no landmarks found"},
      {sharp, faces, nullptr, "missing capture metadata"},
      {sharp, faces, make<BWDictionary>(), "flash was forced"},
      {sharp, faces, {{"NormalizedSNR", 0.1}, {"Tuning", 0}}, "flash was forced"},
      {sharp, BWArray::of("text", OQFaceObservation::faceObservationWithRequestRevision(1, {0, 0, 1, 1})), flash(),
       "skip: no landmarks"},
      {blurred, faces, flash(), "face out of focus"},
      {sharp, faces, with("minLandmarkConfidenceThreshold", 2), "confidence too low"},
      {sharp, faces, with("maxFaceJunkinessThreshold", -1), "junkiness too high"},
      {sharp, faces, with("minIsotropy", 0.9), "isotropy"},
      {sharp, faces, with("minLandmarkArea", 5000), "area too small"},
      {sharp, faces, with("regionOutset", 1e9), "does not fit"},
      {sharp, faces, with("regionOutset", NAN), "does not fit"},
      {sharp, faces, with("maxFaceCount", 0), "no good landmarks"},
  };
  for (const auto& c : cases) {
    // The search starts where the log ended before the call, so a reason logged by an earlier case
    // can't count.
    const size_t start = log.text().size();
    EXPECT_FALSE(session->setPrimary(c.primary, c.observations, c.metadata)) << c.reason;
    EXPECT_NE(log.text().find(c.reason, start), std::string::npos) << c.reason;
  }
  // After so many refusals the session must still accept a good capture. This one has no flash
  // entry, but a NormalizedSNR of 0 is accepted in its place, while 0.1 was refused above.
  EXPECT_TRUE(session->setPrimary(sharp, faces, {{"NormalizedSNR", 0}, {"Tuning", 0}})) << refusals();
}

TEST_F(Sessions, RefusedRepairsWriteNothingAndEndTheCapture) {
  const auto image = faceOf(120).photo.image();
  const auto primary = bufferOf(image), secondary = bufferOf(darker(image)),
             small = bufferOf(image->imageByCroppingToRect({0, 0, 400, 400}));
  const Photo before = photoIn(primary);
  // Each pair is a secondary and an output. One of the two is absent or smaller than the primary.
  const std::pair<Ref<DQPixelBuffer>, Ref<DQPixelBuffer>> cases[] = {
      {nullptr, primary}, {small, primary}, {secondary, nullptr}, {secondary, small}};
  for (const auto& [second, output] : cases) {
    // The primary has to be set again for each case, because a refused repair ends the capture.
    ASSERT_TRUE(session->setPrimary(primary, observationsOf(120), flash()));
    EXPECT_FALSE(session->_repairPrimaryWithSecondary(second, output));
    // Even a good secondary comes too late after a refusal.
    EXPECT_FALSE(session->repairPrimaryWithSecondary(secondary));
  }
  EXPECT_TRUE(photoIn(primary).bytes == before.bytes);

  // A successful repair ends the capture too, so the same faces can't be repaired twice.
  repaired(image, observationsOf(120), flash());
  EXPECT_FALSE(session->repairPrimaryWithSecondary(secondary));
  EXPECT_TRUE(log.has("no faces to repair"));
}

TEST_F(Sessions, PrewarmAllThreeSizes) {
  // Without prepareRepair or a context from the caller, there is nothing to prewarm with.
  EXPECT_FALSE(session->prewarm());
  EXPECT_TRUE(session->prepareRepair() && session->prewarm()) << refusals();
  // With the archive that the build makes, nothing is left to compile, and a single artificial repair is enough. The
  // archive is loaded after the session's context was made.
  const bool isCompiled = log.has("uses redeye_repair_archive archive");
  EXPECT_EQ(isCompiled, VLContext::loadArchive(kVLRedEyeRepairBinaryArchive));
  const auto sizes =
      std::ranges::count_if(std::array{"-> S", "-> M", "-> L"}, [&](auto size) { return log.has(size); });
  EXPECT_EQ(sizes, isCompiled ? 1 : 3);
}

// A face may have any position, and the face and its image any size.
TEST_F(Sessions, CompileNothingOncePrewarmed) {
  if (!VLContext::loadArchive(kVLRedEyeRepairBinaryArchive)) GTEST_SKIP() << "this build has no archive";
  // The context is made after the archive was loaded. As the session already has a context,
  // prewarm is expected to succeed without prepareRepair.
  session->context = VLContext::contextWithOptions({{kVLContextWorkingFormat, ::kVLFormatRGBAh}});
  ASSERT_TRUE(session->prewarm());
  for (const int iod : {75, 133, 250, 500})
    for (const double cut : {-1.0, 0.26, 0.4}) {
      const RedEyedFace& face = faceOf(iod);
      const LXRect extent = face.photo.image()->extent();
      // A negative cut keeps the whole image. Otherwise its left edge is that share of the eye
      // distance from the left eye: with 0.26 and 250 pixels, 65 pixels. The largest cut also
      // takes away one row, which makes the height differ by an odd number.
      const double x = cut < 0 ? 0 : std::floor(face.record.leftEye.center.x - cut * iod);
      const auto image = face.photo.image()
                             ->imageByCroppingToRect({x, 0, extent.width - x, extent.height - (cut > 0.3)})
                             ->imageByApplyingTransform(LXAffineTransformMakeTranslation(-x, 0));
      const Ref<BWArray> observations = observationsIn(image);
      for (const int tuning : {0, 5})
        for (const uint32_t format : {uint32_t('BGRA'), uint32_t('420f')}) {
          const auto primary = bufferOf(image, format), secondary = bufferOf(darker(image), format);
          // Misses are logged only within this pass, and after both buffers were rendered, so
          // their rendering doesn't add any.
          const SettingOverride misses("VL_LOG_BIN_ARCHIVE_MISS", "1");
          const size_t start = log.text().size();
          const bool isRepaired = session->setPrimary(primary, observations, flash(tuning)) &&
                                  session->repairPrimaryWithSecondary(secondary);
          const std::string text = log.text().substr(start);
          const size_t miss = text.find("find PSO for function");
          EXPECT_TRUE(isRepaired) << refusals();
          // If nothing was compiled, miss is npos, and substr would throw for it. The minimum
          // turns it into the end of the text, which gives an empty message.
          EXPECT_EQ(miss, text.npos) << text.substr(std::min(miss, text.size()), 200) << " for eyes " << iod
                                     << " pixels apart, cut " << cut << ", tuning " << tuning;
        }
    }
}

TEST(SessionDumps, ArePrivateAndFollowNoLink) {
  namespace fs = std::filesystem;
  // The process number keeps tests that run at the same time from using the same files.
  const std::string tag = bwFormat("-test-%d", getpid());
  const VLDumpDate date = VLDumpDate::clock::now();
  const fs::path path = dumpfilepathWithTag(tag, ".420f", date), other = dumpfilepathWithTag(tag, ".other", date);
  // The link points to a file that doesn't exist. Writing through it would create that file, so
  // its absence afterwards shows that the dump replaced the link.
  fs::create_symlink(other, path);
  const auto buffer = DQPixelBufferCreate(64, 32, '420f');
  dump420f(buffer, tag, date);
  EXPECT_FALSE(fs::exists(other));
  EXPECT_EQ(fs::symlink_status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  // The dump has the rows of both planes with their padding: 32 rows of luma and, at half the
  // height, 16 of chroma.
  EXPECT_EQ(fs::file_size(path),
            32 * PlexaGetPlane(buffer->plexa(), 0).bytesPerRow + 16 * PlexaGetPlane(buffer->plexa(), 1).bytesPerRow);

  const fs::path picture = dumpfilepathWithTag(tag, ".tiff", date);
  dump(faceOf(120).photo.image(), tag, VLContext::_singletonContext(), date);
  EXPECT_TRUE(photoOf(VLImage::imageWithContentsOfFile(picture.string())).bytes == faceOf(120).photo.bytes);
  fs::remove(path);
  fs::remove(picture);
}

TEST(SessionDumps, ContainTheWholeCapture) {
  namespace fs = std::filesystem;
  // At this level the session also writes its images and observations to files. It is set before
  // the session is made.
  const SettingOverride level("VL_LOG_DUALRED", "3");
  const LogCapture log;
  const RedEyedFace& face = faceOf(120);
  const auto primary = bufferOf(face.photo.image()), secondary = bufferOf(darker(face.photo.image()));
  const auto& observations = observationsOf(120);
  const auto session = make<VLDualRedEyeRepairSession>();
  // Taken just before the capture, as a lower bound for the time in its file names.
  VLDumpDate date = VLDumpDate::clock::now();
  ASSERT_TRUE(session->setPrimary(primary, observations, flash(5)) && session->repairPrimaryWithSecondary(secondary));
  EXPECT_TRUE(log.has("pixelformat of secondary image is BGRA"));

  // The files are named after the millisecond in which the capture began.
  const auto path = [&](const char* end) { return dumpfilepathWithTag("", end, date); };
  // Tries each millisecond from before the capture until now, and stops at the first that has a
  // file. If there is none, the checks below fail.
  for (const VLDumpDate last = VLDumpDate::clock::now(); date < last && !fs::exists(path(".tiff"));)
    date += std::chrono::milliseconds(1);
  // The first picture is the primary before the repair. The second must equal the buffer, which by
  // now holds the repaired pixels.
  EXPECT_TRUE(photoOf(VLImage::imageWithContentsOfFile(path(".tiff"))).bytes == face.photo.bytes);
  EXPECT_TRUE(photoOf(VLImage::imageWithContentsOfFile(path("-repair.tiff"))).bytes == photoIn(primary).bytes);

  dumpLinearPNG(VLImage::withColorR(0.2, 0.4, 0.6, 1)->imageByCroppingToRect({0, 0, 1, 1}), path(".png"));
  uint8_t pixel[4] = {};
  // Without a color space the stored values come out unconverted: the green of 0.4 must be 0.4 *
  // 255 = 102.
  VLContext::_singletonContext()->render(VLImage::imageWithContentsOfFile(path(".png")), pixel, 4, {0, 0, 1, 1},
                                         ::kVLFormatRGBA8, nullptr);
  EXPECT_NEAR(pixel[1], 102, 1);

  // Removing a file also proves that it was written, as fs::remove returns false for an absent
  // one.
  for (const char* end : {".tiff", ".420f", "-raw.tiff", "-raw.420f", "-repair.tiff", "-observation-0.archive", ".png"})
    EXPECT_TRUE(fs::remove(path(end))) << end;
}

TEST(SessionTuning, UsesTheTuningNumberAndThenTheSetup) {
  const auto tuning = make<VLDualRedEyeRepairTuning>();
  // Both lambdas look up the current dictionaries, which may be replaced each time the tuning is
  // set.
  const auto area = [&] { return (*tuning->sessionTuning)["kMinLandmarkArea"]->doubleValue(); };
  const auto intersect = [&] { return (*tuning->repairTuning)["inputIntersect"]->doubleValue(); };
  // An unknown number such as 999 gives the same value as 5.
  for (const auto& [number, value] :
       {std::pair{2, 0.005}, {3, 0.002}, {4, 0.025}, {7, 0.005}, {5, 0.001}, {999, 0.001}}) {
    tuning->setTuningParametersByPortType(nullptr, flash(number));
    EXPECT_EQ(intersect(), value) << number;
  }

  const auto metadata = flash();
  // A setup may use names without their prefix: minLandmarkArea sets kMinLandmarkArea. Unknown
  // names are dropped, so the count stays the same, and a text in place of a number leaves the
  // value of the tuning, 0.005.
  metadata->set("RedEye", setupWith({{"minLandmarkArea", 300}, {"unknown", 1}}, {{"inputIntersect", "text"}}));
  tuning->setTuningParametersByPortType(nullptr, metadata);
  EXPECT_EQ(area(), 300);
  EXPECT_EQ(intersect(), 0.005);
  EXPECT_EQ(tuning->sessionTuning->count(), VLDualRedEyeRepairTuning::defaultSessionParameters()->count());
  // A setup passed as an argument replaces the one in the metadata as a whole and isn't merged
  // with it: the area is back at 200, although the metadata still says 300.
  tuning->setTuningParametersByPortType(setupWith(nullptr, {{"intersect", 0.5}}), metadata);
  EXPECT_EQ(area(), 200);
  EXPECT_EQ(intersect(), 0.5);
}

TEST(EyeGeometry, AxesAndEvenRectangles) {
  // Six points around an eye: the left corner, two above, the right corner, two below. The axes
  // are half the distances: from corner to corner (21 - 1) / 2 = 10, and from the middle of the
  // lower points to that of the upper ones (9 - 1) / 2 = 4.
  const auto points =
      BWArray::of(LXPoint{1, 5}, LXPoint{7, 9}, LXPoint{15, 9}, LXPoint{21, 5}, LXPoint{15, 1}, LXPoint{7, 1});
  // This variant doesn't accept six points and returns null.
  EXPECT_FALSE(axesForEyePointsV2(points));
  const auto axes = axesForEyePointsV3(points);
  EXPECT_TRUE(axes->isEqual(*BWArray::of(LXPoint{10, 0}, LXPoint{0, 4})));
  // The area is that of an ellipse with these half axes: 3.14159 * 5 * 2.
  EXPECT_NEAR(areaForAxes(LXPoint{3, 4}, LXPoint{0, 2}), 31.4159, 1e-3);
  EXPECT_EQ(repairROIforEyePoints(points, axes, {0.25f, 0.5f}), (LXRect{-2, -2, 24, 12}));
  // Around the centre (8, 10), a side of 21 would begin at -2.5 and -0.5. The origin goes down to
  // the even numbers -4 and -2, and the size to 20.
  EXPECT_EQ(expandFromCenter({3, 5, 10, 10}, 21, 21), (LXRect{-4, -2, 20, 20}));
}

}  // namespace
}  // namespace VL::RedEye
