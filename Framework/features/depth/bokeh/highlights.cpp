// Gives a lamp that is clipped to white the hue of its fringe, so that its blur disc has a colour.
#include "Pixway/Half.h"
#include "Velorin/VLImageProcessorKernel.h"
#include "core/log.h"
#include "depth/bokeh/bokeh.h"
#include "depth/bokeh/highlights.vlkl.h"
#include "depth/compute-pass.h"
#include "depth/maps.h"
#include "depth/stage-image.h"
#include "filters/processor-pixels.h"

namespace {

// One number for several uses that must agree: the tile grid, the size of the thread groups, the
// shaders' own constant, and how many rounds a scan stays valid.
constexpr uint16_t kTileSize = 8;

// Spreads hues on the GPU by one pixel in each round. The tiles with work to do are listed in a
// buffer, and the rounds run on those tiles alone. All work happens in two scratch textures, and
// the part that was asked for is copied to the output at the end.
class VLHighlightRecoveryProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLHighlightRecoveryProcessor)

  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRGBAh; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAh; }

  // A pixel can be influenced from as many pixels away as there are rounds, so with 50 rounds an
  // output that starts at x = 100 needs input from x = 50. Going to tile units and back widens the
  // region to whole tiles. Infinite and empty rectangles have no border to move and are returned
  // as they are.
  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& outputRect) const override {
    if (LXRectIsInfinite(outputRect) || LXRectIsEmpty(outputRect)) return outputRect;
    const double reach = roundsOf(arguments);
    const LXRect read = LXRectInset(outputRect, -reach, -reach);
    return scaledBy(kTileSize)(0, scaledBy(1.0 / kTileSize)(0, read));
  }

  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                         const Ref<VLImageProcessorOutput>& output, Ref<BWError>* error) const override {
    VLImageProcessorInput& input = *inputs[0];
    const auto commands = output->quarnCommandBuffer();
    const QRNSize size = pixelsOf(input.region());
    // Rounded up, so that a partly filled tile at the edge counts: 100 x 50 pixels give 13 x 7
    // tiles.
    const QRNSize tileCount{(size.width + kTileSize - 1) / kTileSize, (size.height + kTileSize - 1) / kTileSize};
    // A head of 16 bytes, from which the later dispatches take their number of groups, and 8 bytes
    // for each tile. For 13 x 7 tiles that is 16 + 8 * 91 = 744 bytes.
    const uint64_t tileBytes = 16 + 8 * tileCount.width * tileCount.height;
    const auto tiles = output->device()->newBufferWithLength(tileBytes);
    const auto a = scratchTexture(QRNPixelFormatRGBA16Float, size.width, size.height),
               b = scratchTexture(QRNPixelFormatRGBA16Float, size.width, size.height);
    if (!commands || !tiles || !a || !b) return false;

    // The rounds write to their textures, so they work on a copy of the input. The tile buffer is
    // filled with zeros so that no stale counts or entries are found in it. Both must be encoded
    // before the compute pass begins.
    auto blit = commands->blitCommandEncoder();
    blit->copyFromTexture(input.quarnTexture(), 0, {}, size, a, 0, {});
    blit->fillBuffer(tiles, 0, tileBytes, 0);
    blit->endEncoding();

    // The thresholds are parts of the width, while alpha is 1 at the largest radius, so they are
    // divided by that radius. With the defaults of VLSDOFHighlightRecovery, 0.0025 and 0.0075 over
    // 0.03 become about 0.083 and 0.25.
    const double scale =
        (*arguments)["apertureScaling"]->doubleValue() * reciprocal((*arguments)["maxBlur"]->doubleValue());
    const Ramp radii((*arguments)["blurRadiusT0"]->doubleValue() * scale,
                     (*arguments)["blurRadiusT1"]->doubleValue() * scale);
    const std::array blurRamp{radii.slope(), radii.offset()};
    const auto constants = functionConstantValues(arguments);
    constexpr QRNSize kTile{kTileSize, kTileSize};
    const std::array grid{static_cast<uint32_t>(tileCount.width), static_cast<uint32_t>(tileCount.height)};
    ComputePass pass(commands, error);
    const int rounds = roundsOf(arguments);
    for (int round = 0; round < rounds; ++round) {
      // In eight rounds a hue travels eight pixels, which is one tile at most, so the list of
      // tiles holds that long. The scan is told the round counted from 1: 1, 9, 17 and so on.
      if (round % kTileSize == 0) {
        pass.function("sparserendering_xhlrb_scan", constants)
            .bytes(blurRamp, 0)
            .buffer(tiles, 1)
            .bytes(uint32_t(round + 1), 2)
            .textures({a})
            .groups(tileCount, kTile);
        // The list step adds the grid at index 3, beside the indices 0 to 2 that the scan has
        // used.
        pass.function("sparserendering_xhlrb_list", constants).bytes(grid, 3).cover(tileCount);
      }
      // The ramp is bound again in every round, because the copy step puts the tile buffer at the
      // same index 0.
      pass.function("sparserendering_xhlrb_diffuse", constants)
          .bytes(blurRamp, 0)
          .textures({a, b})
          .groups(tiles, 0, kTile);
      // The textures can't simply be swapped: tiles that aren't listed are not written in b, so it
      // holds no complete image. After copying back, a is complete again, and it has the result
      // after any number of rounds, even none.
      pass.function("sparserendering_xhlrb_copy_back", constants)
          .buffer(tiles, 0)
          .textures({b, a})
          .groups(tiles, 0, kTile);
    }
    // The compute pass has to end before another blit encoder is opened on the same command
    // buffer.
    if (!pass.end()) return false;

    // The input covers more than the output because of the reach and the whole tiles, so the copy
    // starts where the output's corner lies in the input's memory.
    const LXPoint place = placeInMemory(input, output->region());
    blit = commands->blitCommandEncoder();
    blit->copyFromTexture(a, 0, {static_cast<uint64_t>(place.x), static_cast<uint64_t>(place.y)},
                          pixelsOf(output->region()), output->quarnTexture(), 0, {});
    blit->endEncoding();
    return true;
  }

 private:
  // Both the region and the loop take their number from here. If the loop ran more rounds than the
  // region allows for, hues near the edge of a render tile would lack their source, and seams
  // could show.
  static int roundsOf(const Ref<BWDictionary>& arguments) {
    return countOf((*arguments)["iterations"]->doubleValue(), kMostRounds);
  }
  static QRNSize pixelsOf(const LXRect& r) { return {static_cast<uint64_t>(r.width), static_cast<uint64_t>(r.height)}; }

  static Ref<QRNFunctionConstantValues> functionConstantValues(const Ref<BWDictionary>& arguments) {
    // Keeps the ramps wide enough for half floats: with a width of at least 1/512 the slope is no
    // more than 512.
    constexpr float kNarrowestInHalves = 1.0f / 512;
    const auto constants = make<QRNFunctionConstantValues>();
    constants->setConstantValue(&kTileSize, QRNDataTypeUShort, "V3HLR::kXhlrbTileSize");
    // Each pair of thresholds becomes a slope and an offset that the shader compiler can treat as
    // constants. From 0.9 to 1.0 that is a slope of 10 and an offset of -9: 0 at 0.9, and 1 at
    // 1.0.
    const auto set = [&](const std::string& key, const std::string& name) {
      const Ramp ramp((*arguments)[key + "T0"]->doubleValue(), (*arguments)[key + "T1"]->doubleValue(),
                      kNarrowestInHalves);
      // The constants are declared as halves, so the bits of a half have to be passed; the address
      // of a float would be misread.
      const uint16_t slope = PixwayHalfFromFloat(ramp.slope()), offset = PixwayHalfFromFloat(ramp.offset());
      constants->setConstantValue(&slope, QRNDataTypeHalf, name + "M");
      constants->setConstantValue(&offset, QRNDataTypeHalf, name + "C");
    };
    set("maxIntensity", "V3HLR::kXhlrbMaxIntensityThreshold");
    set("minIntensity", "V3HLR::kXhlrbMinIntensityThreshold");
    return constants;
  }
};

class VLSDOFHighlightRecovery final : public VLFilter {
  VL_FILTER(VLSDOFHighlightRecovery, VLFilter, "12", "10.14",
            {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Gives clipped lights that are to be blurred the hue of their fringe.")
  VL_INPUT(VLImage, inputImage, .about = "With the blur map in its alpha.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1.0, .min = 0.01, .max = 1.0, .sliderMin = 0.01,
           .sliderMax = 1.0, .about = "The size of the image as a part of the whole photo's.");
  VL_INPUT(BWNumber, inputMaxBlur, .type = Scalar, .def = 0.03, .min = 0.01, .max = 0.05, .sliderMin = 0.01,
           .sliderMax = 0.05, .about = "The radius where alpha is 1, as a part of the width.");
  VL_INPUT(BWNumber, inputApertureScaling, .type = Scalar, .def = 1.0, .min = 0.0, .max = 1.0, .sliderMin = 0.0,
           .sliderMax = 1.0);
  VL_INPUT(VLVector, inputBlurRadius, .type = Position, .def = {0.0025, 0.0075},
           .about = "The radii between which the effect sets in.");
  VL_INPUT(VLVector, inputMaxIntensity, .type = Position, .def = {0.9, 1.0},
           .about = "The same of a pixel's largest channel.");
  VL_INPUT(VLVector, inputMinIntensity, .type = Position, .def = {0.0, 0.2},
           .about = "The same of a pixel's smallest channel.");
  VL_INPUT(BWNumber, inputIterations, .type = Integer, .def = 50, .sliderMin = 0, .sliderMax = 200,
           .about = "How many pixels far a hue spreads.");

  Ref<VLImage> output() override {
    if (!hasFiniteArea(inputImage) || truncated(inputIterations->doubleValue()) <= 0) return orEmpty(inputImage);
    const LXRect extent = inputImage->extent();
    // The alpha holds a blur map and not an opacity, so it is taken out before the change of
    // colour space, which could otherwise divide or multiply the colours by it.
    const auto colors = inColorSpace(
        stageImage(VL::_withoutBlurMap, extent, {inputImage}, kVLFormatRGBAh), linearP3ColorSpace(),
        [&](const Ref<VLImage>& linear) {
          // The recovery needs the blur radii, so the map is put into the alpha of the linear
          // image, and taken out again before the colours are converted back.
          const auto result = recovered(stageImage(VL::_withBlurMapOf, extent, {linear, inputImage}, kVLFormatRGBAh));
          return stageImage(VL::_withoutBlurMap, extent, {result}, kVLFormatRGBAh);
        });
    // The alpha comes from the input and not from the result, so the blur map leaves this filter
    // without traces of the resizing.
    return stageImage(VL::_withBlurMapOf, extent, {colors, inputImage}, kVLFormatRGBAh);
  }

  // Works at the size of the whole photo, so that a preview shows the same hues.
  Ref<VLImage> recovered(const Ref<VLImage>& image) const {
    constexpr double kLargestSide = 4032;
    const LXRect extent = image->extent();
    // Limits the enlargement to a longer side of 4032 pixels. An image 2016 wide with a scale of
    // 0.25 would grow to 8064; least is 0.5 here, so it grows to 4032. Images that are already
    // larger get 1 and are not resized. A scale of 0 or less counts as 1.
    const double least = std::min(std::max(extent.width, extent.height) / kLargestSide, 1.0);
    const double scale = inputScale->floatValue() > 0 ? within(inputScale->floatValue(), least, 1) : 1;
    const LXRect whole = scaledBy(1 / scale)(0, extent);
    // The factors come from the two rectangles, one for each axis, so that they match the size of
    // whole even where it isn't exactly the extent divided by the scale.
    const auto enlarge = scale == 1
                             ? LXAffineTransformIdentity
                             : LXAffineTransformMakeScale(whole.width / extent.width, whole.height / extent.height);

    // Rounds are pixels of distance, so they grow with the image: 25 at scale 0.5 become 50. This
    // undoes the scaling in VLHighlightRecovery, unless the limit above has changed the scale. The
    // processor caps the number at kMostRounds.
    const Ref<BWDictionary> arguments = {{"maxBlur", inputMaxBlur->doubleValue()},
                                         {"apertureScaling", inputApertureScaling->doubleValue()},
                                         {"iterations", static_cast<float>(inputIterations->doubleValue() / scale)},
                                         {"blurRadiusT0", inputBlurRadius->X()},
                                         {"blurRadiusT1", inputBlurRadius->Y()},
                                         {"maxIntensityT0", inputMaxIntensity->X()},
                                         {"maxIntensityT1", inputMaxIntensity->Y()},
                                         {"minIntensityT0", inputMinIntensity->X()},
                                         {"minIntensityT1", inputMinIntensity->Y()}};
    // The image is clamped before each resize, so that its border isn't mixed with transparent
    // pixels. The result is therefore unbounded, and the caller's kernel crops it to the extent.
    return VLHighlightRecoveryProcessor::shared()
        .applyWithExtent(LXRectIntegral(LXRectApplyAffineTransform(extent, enlarge)),
                         {image->imageByClampingToExtent()->imageByApplyingTransform(enlarge)}, arguments)
        ->imageByClampingToExtent()
        ->imageByApplyingTransform(LXAffineTransformInvert(enlarge), true);
  }
};

class VLHighlightRecovery final : public VLFilter {
  VL_FILTER(VLHighlightRecovery, VLFilter,
            .about = "Gives the clipped lights of a portrait their hue back, as its tuning says.")
  VL_INPUT(VLImage, inputImage, .about = "With the blur map in its alpha.");
  VL_INPUT(BWNumber, inputScale, .about = "The size of the image as a part of the whole photo's.");
  VL_INPUT(BWNumber, inputApertureScaling);
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(BWNumber, inputDraftMode, .about = "1 for a third of the rounds, 2 for all of them whatever the scale.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    // The seven values have no fallback here: if the tuning lacks one, its name is logged and the
    // result is null, not the unchanged image.
    for (const char* key : {"iterations", "blurRadiusT0", "blurRadiusT1", "maxIntensityT0", "maxIntensityT1",
                            "minIntensityT0", "minIntensityT1"})
      if (!statedValue(inputTuningParameters, "HighlightRecovery", key)) {
        vl_logger_general().log(BWLog::Default, "Required parameter %s is not specified.", key);
        return nullptr;
      }
    const auto value = [&](const char* key) { return SDOFHighlightRecoveryValue(key, inputTuningParameters); };
    const float scale = inputScale ? inputScale->floatValue() : 1;
    const auto tuned = static_cast<float>(countOf(value("iterations"), kMostRounds));
    const float scaled = std::round(tuned * scale);
    const int draft = truncated(inputDraftMode->doubleValue());
    // With 50 tuned rounds and a scale of 0.5, the normal mode asks for 25, draft mode 1 for 25 /
    // 3, rounded to 8, and draft mode 2 for the full 50.
    return inputImage->imageByApplyingFilter(
        "VLSDOFHighlightRecovery", {{"inputIterations", draft == 2   ? tuned
                                                        : draft == 1 ? std::round(scaled / 3)
                                                                     : scaled},
                                    {"inputScale", scale},
                                    {"inputApertureScaling", inputApertureScaling},
                                    {"inputMaxBlur", maxBlurOf(inputTuningParameters)},
                                    {"inputBlurRadius", vec(value("blurRadiusT0"), value("blurRadiusT1"))},
                                    {"inputMaxIntensity", vec(value("maxIntensityT0"), value("maxIntensityT1"))},
                                    {"inputMinIntensity", vec(value("minIntensityT0"), value("minIntensityT1"))}});
  }
};

}  // namespace
