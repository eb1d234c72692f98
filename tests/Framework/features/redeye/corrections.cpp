// Stored red-eye repairs: how renders replay them, and how XMP stores them.
#include <regex>

#include "Basework/Coder.h"
#include "Codexa/ImageProperties.h"
#include "Lattix/Image.h"
#include "core/metadata-property.h"
#include "core/settings.h"
#include "support/log-capture.h"
#include "support/renderers.h"
#include "support/repaired-face.h"

namespace VL::RedEye {
namespace {

// Drawn at the first use and then shared by the tests, so it's constant; a test that needs another
// photo changes a copy.
const RedEyedFace& face() {
  static const RedEyedFace one(120);
  return one;
}
// The kind of face record decides the engine: contours lead to hull repairs, and bare eye points
// to point repairs.
Ref<BWArray> repairsFor(const Ref<BWDictionary>& given) {
  return repairsIn(face().photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(given)));
}
// Nothing is kept between calls. Each one searches the photo again, so a test may alter the
// repairs that it gets without affecting others.
Ref<BWArray> hulls() { return repairsFor(faceWithContours(face().record)); }
Ref<BWArray> points() { return repairsFor(faceWithEyePoints(face())); }
// The first eye is repaired by its hull and the second at its point, so one list exercises both
// kinds of repair.
Ref<BWArray> mixed() { return BWArray::of((*hulls())[0], (*points())[1]); }

// Photos of different sizes give 256, one more than two bytes can differ, so they fail every upper
// limit.
int largestDifference(const Photo& a, const Photo& b) {
  if (a.bytes.size() != b.bytes.size()) return 256;
  int largest = 0;
  for (size_t i = 0; i < a.bytes.size(); i++) largest = std::max(largest, std::abs(a.bytes[i] - b.bytes[i]));
  return largest;
}

using Replays = OnBothRenderers;
VL_ON_BOTH_RENDERERS(Replays);

TEST_P(Replays, TilesEqualTheWhole) {
  const auto image = replayedOn(face().photo.image(), mixed());
  const Photo whole = photoOf(image, context);
  // Without this check, the tiles could equal a whole in which nothing was repaired.
  EXPECT_LE(face().rednessLeftIn(whole), 0.15);
  // The tiles are rendered in a context of their own that caches no intermediates, so they can't
  // simply be cut from the result of the whole render.
  const auto fresh = newContext({{kVLContextCacheIntermediates, false}});
  for (const int left : {44, 144, 244})  // a tile's edge divides the first eye
    for (const int top : {134, 204}) {
      // Photo rows count from the top but image coordinates from the bottom, so a tile of 70 rows
      // that starts at row top has its lower edge at height - top - 70.
      const Photo tile =
          photoOf(image->imageByCroppingToRect({double(left), double(whole.height - top - 70), 100, 70}), fresh);
      // A row of 100 pixels with 4 bytes each has 400 bytes, and these must match exactly, without
      // a tolerance.
      for (int y = 0; y < 70; y++)
        ASSERT_TRUE(std::equal(tile.pixel(0, y), tile.pixel(0, y) + 400, whole.pixel(left, top + y)))
            << left << " " << top + y;
    }
}

TEST_P(Replays, LeaveOtherPixelsOfFloatImagesUnchanged) {
  // Brighter than white on the forehead, and with values between the steps of 8 bits everywhere.
  const auto photo = face().photo.image();
  const LXRect r = photo->extent();
  const auto image =
      VLImage::withColorR(1.7, 1.2, 0.3, 1)
          ->imageByCroppingToRect({150, 320, 100, 20})
          ->imageByCompositingOverImage(photo->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.01}}));
  // With a working format of 8 bits, values above 1 and those between two steps would be lost
  // before the repair could be blamed for it.
  const auto exact = newContext({{kVLContextWorkingFormat, ::kVLFormatRGBAf}});
  const auto floatsOf = [&](const Ref<VLImage>& i) {
    // The photo has one byte for each channel of each pixel, so its number of bytes is also the
    // number of floats needed. A row then takes 16 bytes per pixel.
    std::vector<float> values(face().photo.bytes.size());
    exact->render(i, values.data(), ptrdiff_t(r.width) * 16, r, ::kVLFormatRGBAf, nullptr);
    return values;
  };
  const std::vector<float> before = floatsOf(image), after = floatsOf(replayedOn(image, mixed()));
  double reach = 0;
  for (size_t i = 0; i < before.size(); i++) {
    // Four floats make a pixel, so i / 4 is its index, which the width splits into column and row.
    // In an image 400 wide, float 1609 belongs to pixel 402, at column 2 of row 1.
    const LXPoint p{double(i / 4 % size_t(r.width)), double(i / 4 / size_t(r.width))};
    if (std::abs(before[i] - after[i]) > 1e-6f)
      reach = std::max(reach, std::min(distanceBetween(p, face().record.leftEye.center),
                                       distanceBetween(p, face().record.rightEye.center)));
  }
  // The lower limit proves that the repairs took effect. The upper one, 0.25 · 120 = 30 pixels
  // from the nearer eye, keeps them off the forehead and the rest of the face.
  EXPECT_GT(reach, 0);
  EXPECT_LT(reach, 0.25 * 120);
}

TEST_P(Replays, ThatDifferOnlyInTheHullGiveDifferentPixels) {
  const auto repair = (*hulls())[0];
  const auto image = face().photo.image(), first = replayedOn(image, BWArray::of(repair));
  // The points are changed in place, inside the repair itself. Everything else in it stays the
  // same, so only the hull can tell the two recipes apart.
  for (const auto& point : *as<BWArray>(repair->valueForKey("convexHull")->valueForKey("hullBody")))
    as<BWArray>(point)->set(0, (*as<BWArray>(point))[0]->doubleValue() + 0.015);
  // The first recipe also keeps the hull that it was made with.
  const Photo before = photoOf(first, context);
  // Both are rendered in the same context. If its caches identified a repair without regard to the
  // hull, the second render would return the pixels of the first.
  EXPECT_GT(largestDifference(before, photoOf(replayedOn(image, BWArray::of(repair)), context)), 30);
}

// Most photos are stored with subsampled chroma, where blocks of 2 × 2 pixels share one colour. An odd corner shifts
// these blocks over the pupils.
Photo withSubsampledChroma(Photo photo, int corner) {
  // Rows and columns that don't fill a whole block at the borders keep their colours.
  for (int y = corner; y + 1 < photo.height; y += 2)
    for (int x = corner; x + 1 < photo.width; x += 2) {
      uint8_t* block[] = {photo.pixel(x, y), photo.pixel(x + 1, y), photo.pixel(x, y + 1), photo.pixel(x + 1, y + 1)};
      const auto lumaOf = [](const auto* p) { return 0.299 * p[0] + 0.587 * p[1] + 0.114 * p[2]; };
      double mean[3] = {};
      for (const uint8_t* p : block)
        for (int c = 0; c < 3; c++) mean[c] += p[c] / 4.0;
      // Each pixel takes the block's mean colour, shifted equally in all channels to restore its
      // own luma. With one pixel of (200, 0, 0) among three black ones, the mean is (50, 0, 0)
      // with luma 14.95. The red pixel has luma 59.8, so it becomes (94, 44, 44), and the black
      // ones become (35, 0, 0) after clamping.
      for (uint8_t* p : block) {
        const double lighter = lumaOf(p) - lumaOf(mean);
        for (int c = 0; c < 3; c++) p[c] = uint8_t(std::clamp(mean[c] + lighter, 0.0, 255.0));
      }
    }
  return photo;
}

TEST(Corrections, RepairBothEyesWithSubsampledChroma) {
  for (const double reduced : {56, 60, 64, 70})
    for (const double diameter : {0.05, 0.06, 0.08})
      for (const int corner : {0, 1}) {
        SCOPED_TRACE(testing::Message() << reduced << " " << diameter << " " << corner);
        const RedEyedFace found(120, {diameter}), small(reduced, {diameter});
        // The repairs are found in the full photo, where the eyes are 120 pixels apart, and then
        // replayed on a smaller one whose chroma was averaged.
        const auto repairs =
            repairsIn(found.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(found.record))));
        ASSERT_EQ(repairs->count(), 2u);
        const Photo copy = withSubsampledChroma(small.photo, corner);
        // Averaging the chroma lowers the redness by itself, so the result is compared with the
        // subsampled copy and not with the clean photo.
        EXPECT_LT(small.rednessLeftIn(photoOf(replayedOn(copy.image(), repairs))), 0.35 * small.rednessLeftIn(copy));
      }
}

// Subsampling mixes the colours of pupil and iris. A repair must not spread over the iris for that.
TEST(Corrections, AtAPointDontGrowWithSubsampledChroma) {
  for (const double diameter : {0.05, 0.07, 0.09}) {
    const RedEyedFace found(200, {diameter});
    // Features are given with y upwards from the lower edge, whereas the record counts rows
    // downwards. Only the left eye is passed, so the right one stays red throughout.
    const LXPoint eye{found.record.leftEye.center.x, found.photo.height - found.record.leftEye.center.y};
    const auto filter =
        found.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(Ref<BWDictionary>{{"leftEye", eye}}));
    ASSERT_TRUE(filter);
    const double reach = reachOfChanges(found.photo, photoOf(filter->outputImage()), found.record);
    for (const double reduced : {64, 90})
      for (const int corner : {0, 1}) {
        SCOPED_TRACE(testing::Message() << diameter << " " << reduced << " " << corner);
        const RedEyedFace small(reduced, {diameter});
        const Photo copy = withSubsampledChroma(small.photo, corner),
                    after = photoOf(replayedOn(copy.image(), repairsIn(filter)));
        // Distances are in units of the distance between the eyes, so 1 / reduced is one pixel: at
        // 64, the repair may reach about 0.016 further than at full size.
        EXPECT_LT(reachOfChanges(copy, after, small.record), reach + 1 / reduced);
        EXPECT_LT(small.rednessLeftIn(after), 0.45);  // of the redness of both eyes, of which one isn't repaired
      }
  }
}

// The other eye was darkened in another application.
TEST(Corrections, RepairEachEyeSeparately) {
  Photo other = face().photo;
  const auto [x, y] = face().record.rightEye.center;
  // A square of 25 × 25 pixels takes the colour of one pixel 40 rows below the eye. That pixel
  // lies outside the square, so it isn't overwritten while it is being copied.
  for (int row = int(y) - 12; row <= int(y) + 12; row++)
    for (int column = int(x) - 12; column <= int(x) + 12; column++)
      std::copy_n(other.pixel(int(x), int(y) + 40), 4, other.pixel(column, row));
  for (const auto& repairs : {hulls(), points(), mixed()}) {
    const Photo after = photoOf(replayedOn(other.image(), repairs));
    EXPECT_GT(largestDifference(other, after), 30);
    // The whole list must look like its first repair alone: the second finds no red in the covered
    // eye and must not paint there. The check before this one ensures that the first eye was still
    // repaired.
    EXPECT_LE(largestDifference(after, photoOf(replayedOn(other.image(), BWArray::of((*repairs)[0])))), 1);
  }
}

TEST(Corrections, LeaveTranslucentAndInfiniteImagesAlone) {
  const auto image = face().photo.image();
  // The matrix scales alpha to 0.9, which is too translucent to repair. Alphas of 250 / 255, about
  // 0.98, are still accepted in the next test.
  const auto translucent = image->imageByApplyingFilter("VLColorMatrix", {{"inputAVector", LXRect{0, 0, 0, 0.9}}});
  EXPECT_LE(largestDifference(photoOf(translucent), photoOf(replayedOn(translucent, mixed()))), 1);
  const auto endless = image->imageByCompositingOverImage(VLImage::whiteImage());
  // Equal digests mean that no step was added to the recipe, so there is nothing to render. Pixels
  // couldn't be compared over an infinite extent.
  EXPECT_EQ(replayedOn(endless, mixed())->digest(), endless->digest());
}

// Some applications write photos whose alpha is slightly below 1.
TEST(Corrections, AreFoundAndAppliedInNearlyOpaquePhotos) {
  for (const double alpha : {250 / 255.0, 254 / 255.0}) {
    const auto photo =
        face().photo.image()->imageByApplyingFilter("VLColorMatrix", {{"inputAVector", LXRect{0, 0, 0, alpha}}});
    // Both ways of giving the eyes are tried, since each leads to another engine that has to
    // accept the alpha by itself.
    for (const auto& points : {faceWithContours(face().record), faceWithEyePoints(face())}) {
      const auto filter = photo->autoRedEyeFilterWithFeatures(BWArray::of(points));
      ASSERT_TRUE(filter) << alpha;
      EXPECT_LE(face().rednessLeftIn(photoOf(filter->outputImage())), 0.15) << alpha;
    }
  }
}

TEST(Corrections, SkipWhatCannotBeReplayedAndKeepTheExtent) {
  const auto image = face().photo.image();
  const Ref<BWDictionary> unknown{{"x", 1}}, damaged{{"pointX", "text"}};
  // The list holds an unknown dictionary, a number and a point whose coordinate is text. Each must
  // be passed over without stopping the good repairs that come after it.
  expectRepaired(face(), replayedOn(image, BWArray::of(unknown, (*hulls())[0], 7, damaged, (*points())[1])),
                 kReachOfPoints);

  const auto single = [&](const Any& repair) {
    return image->imageByApplyingFilter("VLRedEyeCorrection", {{"inputCorrectionInfo", repair}});
  };
  // A repair of unknown kind gives no image at all, while a damaged one of known kind gives the
  // input back unchanged.
  EXPECT_FALSE(single(unknown));
  EXPECT_EQ(single(damaged)->digest(), image->digest());
  const Photo changed = photoOf(single((*hulls())[0]));
  int opaque = 0;
  // Every fourth byte is an alpha. The filter for a single repair returns a patch, not the whole
  // photo, so only the pixels around one pupil may be opaque.
  for (size_t i = 3; i < changed.bytes.size(); i += 4) opaque += changed.bytes[i] == 255;
  EXPECT_GT(opaque, 80);
  EXPECT_LT(opaque, 700);

  // The rectangle of this face extends beyond the image.
  const auto cut = image->imageByCroppingToRect({0, 0, 280, 480});
  // The photo ends at column 280 while the record still describes the full face. The output must
  // neither grow to the face's rectangle nor shrink to the part repaired.
  const auto filter = cut->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(face().record)));
  EXPECT_EQ(filter->outputImage()->extent(), cut->extent());
}

// A hull is replayed on both eyes at once, so its rectangle can't be split into tiles.
TEST(Corrections, OfAFaceWiderThanAnyTextureFailTheRender) {
  const auto image = replayedOn(face().photo.image(), hulls());
  const LogCapture log;
  // The eyes are 120 pixels apart, so a rectangle around both exceeds 128 pixels but fits into
  // 256.
  for (const auto& [limit, renders] : {std::pair{"256", true}, {"128", false}}) {
    const SettingOverride small("VL_MAX_TEXTURE_SIZE", limit);
    // The context is made while the override is in force and hides the one of any outer scope, so
    // both limits get a context of their own.
    const auto context = VLContext::context();
    EXPECT_EQ(bool(context->createLXImage(image, image->extent())), renders) << limit;
    EXPECT_EQ(log.has("Failed to render"), !renders) << limit;
    if (renders) EXPECT_LE(face().rednessLeftIn(photoOf(image, context)), 0.15);
  }
}

TEST(Corrections, ListsAreLimitedTo512Repairs) {
  const auto repair = (*points())[0];
  const auto repairs = make<BWArray>();
  for (int i = 0; i < 512; i++) repairs->push_back(repair);
  // This recipe is made while the list holds exactly 512 repairs. The one appended afterwards must
  // not change the digest.
  const auto image = face().photo.image(), most = replayedOn(image, repairs);
  repairs->push_back(repair);
  EXPECT_EQ(replayedOn(image, repairs)->digest(), most->digest());
}

// Repairs that are stored as XMP.

std::string xmpOf(const Ref<BWArray>& repairs) {
  // The camera model goes along so that a test can see whether it survives the round trip. If
  // nothing can be stored, the result is an empty string.
  const auto filter =
      VLFilter::filterWithName("VLRedEyeCorrections", {{"inputCorrectionInfo", repairs}, {"inputCameraModel", "One"}});
  const auto data = VLFilter::serializedXMPFromFilters({filter}, face().photo.image()->extent());
  return data ? std::string(reinterpret_cast<const char*>(data->bytes()), data->length()) : "";
}

Ref<VLFilter> filterOf(const std::string& xmp) {
  const auto image = face().photo.image();
  const auto filters =
      VLFilter::filterArrayFromSerializedXMP(BWData::withBytes(xmp.data(), xmp.size()), image->extent());
  // Anything but exactly one filter counts as a failure and gives null. A filter read from XMP has
  // no input image yet, so it's set here.
  if (filters.size() != 1) return nullptr;
  filters[0]->setValue(image, kVLInputImageKey);
  return filters[0];
}

// Replaces the text of the first field with this name.
std::string withField(std::string xmp, const std::string& name, const std::string& text) {
  // The text begins after the name and its two brackets, so 7 characters after the start of
  // "<re:sr>", and ends before the next "<". The field must therefore hold plain text and no
  // nested elements.
  const size_t tag = xmp.find("<" + name + ">"), start = tag + name.size() + 2;
  EXPECT_NE(tag, xmp.npos) << name;
  return xmp.replace(start, xmp.find('<', start) - start, text);
}

TEST(StoredCorrections, ComeBackFromXMPWithTheSamePixels) {
  const auto ofTwoCopies = points();
  // The second repair now claims to come from a copy of twice the size, so the list mixes two
  // image sizes. Positions are relative, so they stay valid.
  for (const char* key : {"fullImageWidth", "fullImageHeight"}) {
    const auto repair = as<BWDictionary>((*ofTwoCopies)[1]);
    repair->set(key, 2 * (*repair)[key]->intValue());
  }
  for (const auto& repairs : {hulls(), points(), mixed(), ofTwoCopies}) {
    const auto filter = filterOf(xmpOf(repairs));
    ASSERT_EQ(repairsIn(filter)->count(), 2u);
    EXPECT_EQ(filter->valueForKey("inputCameraModel")->description(), "One");
    EXPECT_LE(largestDifference(photoOf(filter->outputImage()), photoOf(replayedOn(face().photo.image(), repairs))), 1);
    // Each value must return equal as a float, which is stricter than pixels that agree to within
    // one step.
    for (size_t i = 0; i < 2; i++)
      for (const auto& [key, value] : *as<BWDictionary>((*repairs)[i]))
        EXPECT_EQ((*repairsIn(filter))[i]->valueForKey(key)->floatValue(), value->floatValue()) << key;
  }
}

// People tap one eye after the other, on the image that they see.
TEST(StoredCorrections, OfEyesRepairedOneByOneAreAllStored) {
  const auto photo = face().photo.image();
  const auto both = faceWithEyePoints(face());
  // The empty name places the two repairs directly after each other. Otherwise another filter
  // separates them, so they can't be stored as one list without changing the order of the edits.
  for (const char* between : {"", "VLVibrance"}) {
    SCOPED_TRACE(between);
    std::vector<Ref<VLFilter>> edits;
    const auto apply = [](const std::vector<Ref<VLFilter>>& filters) {
      Ref<VLImage> image = face().photo.image();
      // Each filter receives the output of the one before it. This sets their inputs anew, so the
      // same filters can be applied again after the list has grown.
      for (const auto& f : filters) {
        f->setValue(image, kVLInputImageKey);
        image = f->outputImage();
      }
      return image;
    };
    for (const char* eye : {"leftEye", "rightEye"}) {
      // The second eye is searched in the photo in which the first is already repaired, and the
      // engine is told of one eye only.
      const auto repair =
          apply(edits)->autoRedEyeFilterWithFeatures(BWArray::of(BWDictionary::of({{eye, (*both)[eye]}})));
      ASSERT_TRUE(repair) << eye;
      // The extra filter goes in front of the second repair, so the list becomes repair, vibrance,
      // repair.
      if (*between && !edits.empty()) edits.push_back(VLFilter::filterWithName(between, {{"inputAmount", 0.5}}));
      edits.push_back(repair);
    }
    const LogCapture log;
    const auto xmp = VLFilter::serializedXMPFromFilters(edits, photo->extent());
    // Storing must not log a complaint about any of the edits.
    EXPECT_EQ(log.text(), "");
    const Photo shown = photoOf(apply(edits));
    EXPECT_LE(face().rednessLeftIn(shown), 0.15);
    const Photo again = photoOf(apply(VLFilter::filterArrayFromSerializedXMP(xmp, photo->extent())));
    EXPECT_LE(largestDifference(again, shown), 1);

    // One repair is now on and the other off. They must come back as separate filters with their
    // own states, since a single list could hold only one state.
    edits.back()->setEnabled(false);
    const auto reopened = VLFilter::filterArrayFromSerializedXMP(
        VLFilter::serializedXMPFromFilters(edits, photo->extent()), photo->extent());
    ASSERT_EQ(reopened.size(), edits.size());
    for (size_t i = 0; i < edits.size(); i++) EXPECT_EQ(reopened[i]->isEnabled(), edits[i]->isEnabled()) << i;
    EXPECT_EQ(repairsIn(reopened.back())->count(), 1u);

    // The crop contains no eye, so the repairs are dropped from its metadata.
    const auto metadata = VLFilter::_imageMetadataFromFilters(edits, photo->extent());
    const auto cropped = photo->imageBySettingProperties(BWDictionary::of({{kLXImagePropertyMetadata, metadata}}))
                             ->imageByCroppingToRect({0, 0, 40, 40});
    // The properties are read after an archive round trip, because what counts is the metadata
    // that gets written for the cropped image.
    const auto written = as<VLImage>(bwUnarchivedObject({&VLImage::class_}, *bwArchivedData(cropped)))->properties();
    // With nothing between the repairs, any filter left over fails here. Otherwise the vibrance
    // alone may remain.
    for (const auto& f : VLFilter::_filterArrayFromImageMetadata(
             as<LXImageMetadata>((*written)[kLXImagePropertyMetadata]), cropped->extent()))
      EXPECT_EQ(f->name(), between);
  }
}

TEST(StoredCorrections, HaveTheFormatThatOthersRead) {
  const auto repair = as<BWDictionary>((*points())[0]);
  // These values are exact in binary, so their text is predictable. The stored y is counted from
  // the opposite edge: 1 - 0.125 = 0.875.
  repair->addEntriesFrom(*BWDictionary::of({{"pointX", 0.25}, {"pointY", 0.125}, {"size", 0.5}, {"forceCase", 0}}));
  const std::string point = xmpOf(BWArray::of(repair)), hull = xmpOf(hulls());
  for (const char* text :
       {"<re:p>0.25 0.125 0.5<", "x = 0.25000, y = 0.87500, width = 0.50000, height = 0.50000, alpha = 0.0244,",
        "<crs:AlreadyApplied>False<"})
    EXPECT_NE(point.find(text), point.npos) << text << " in " << point;
  // A forceCase of 0 is left out of the XMP rather than written as a field.
  EXPECT_EQ(point.find("re:fc"), point.npos);
  for (const char* text : {"<vuz:RedEyeW>408<", "<vuz:RedEyeSNR>64<", "width = 10.0, height = 10.0"})
    EXPECT_NE(hull.find(text), hull.npos) << text;
  // If no repair in the list can be stored, there is no XMP at all, not an empty list.
  EXPECT_EQ(xmpOf(BWArray::of(BWDictionary::of({{"x", 1}}))), "");
  EXPECT_FALSE(filterOf(std::regex_replace(hull, std::regex("RedEyeSNR"), "Other")));
}

TEST(StoredCorrections, ADamagedStructureLosesOnlyItsOwnRepair) {
  const auto repairs = mixed();
  const std::string xmp = xmpOf(repairs);
  const auto only = [&](size_t i) { return photoOf(replayedOn(face().photo.image(), BWArray::of((*repairs)[i]))); };
  // The number in each case is the index of the repair that must survive. Index 0 is the hull
  // repair and index 1 the point repair, so damage to a hull field leaves 1, and damage to the
  // point's rectangle leaves 0. The two huge values in one case exceed 32 bits when added.
  const std::pair<std::string, size_t> cases[] = {{withField(xmp, "re:clp", "0.1 0.2 0.3"), 1},
                                                  {withField(xmp, "re:hb", ""), 1},
                                                  {withField(xmp, "re:hb", "0.1 0.2 0.3"), 1},
                                                  {withField(xmp, "re:hin", "0 2000000000 2000000000"), 1},
                                                  {withField(xmp, "re:g", "0 0 1e99 nan 1e99 -1"), 1},
                                                  {std::regex_replace(xmp, std::regex("re:hb"), "re:other"), 1},
                                                  {withField(xmp, "re:sr", "0.5"), 0},
                                                  {withField(xmp, "re:sr", "-1e9 1e9 -1e9 1e9"), 0}};
  for (int number = 0; const auto& [damaged, good] : cases) {
    SCOPED_TRACE(number++);
    EXPECT_LE(largestDifference(photoOf(filterOf(damaged)->outputImage()), only(good)), 1);
  }
}

// The old structure has a point but not what a replay needs. It must still be read, so that
// storing the edits again doesn't lose it, yet the recipe stays the same down to its digest.
TEST(StoredCorrections, AnOlderListIsKeptButChangesNothing) {
  const auto properties = BWArray::of(metadataPropertyWithArrayOfStructs(
      {kAdjustmentSpace, kAdjustmentPrefix, "RedEyeCorrections"}, std::string(kAdjustmentSpace) + "sType/red-eye", "re",
      BWArray::of(BWDictionary::of({{"pointX", 0.5}}))));
  const auto image = face().photo.image();
  const auto filters = VLFilter::_filterArrayFromProperties(properties, image->extent());
  ASSERT_EQ(filters.size(), 1u);
  EXPECT_EQ((*repairsIn(filters[0]))[0]->valueForKey("pointX")->doubleValue(), 0.5);
  EXPECT_EQ(replayedOn(image, repairsIn(filters[0]))->digest(), image->digest());
}

}  // namespace
}  // namespace VL::RedEye
