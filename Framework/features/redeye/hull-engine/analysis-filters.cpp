// The private filters that make the hull engine's maps of an eye. They are in no category, and found by their names.
#include <array>
#include <cmath>
#include <optional>

#include "filters/filter-kit.h"
#include "redeye/hull-engine/analysis-filters.vlkl.h"

namespace {

// These kernels return opaque pixels even where the image is transparent.
Ref<VLImage> opaqueMap(const VL::ColorKernel& kernel, const LXRect& extent, const Arguments& arguments) {
  // The kernel is declared to cover the infinite plane, and only the crop gives the map a finite
  // extent. Without the crop its opaque pixels would have no end.
  return kernelImage(kernel, LXRectInfinite, arguments)->imageByCroppingToRect(extent);
}

// A parameter that isn't given falls back to `unset`. That value goes to the kernel as it stands,
// so for a gain it is already the converted number and not a threshold.
struct Parameter {
  float unset = 1;
  bool isGain = false;  // whether the number is given as a threshold t, for which the kernel takes 1 / (1 - t)
};
// The argument is the finished factor: gain(5) stands for a threshold of 0.8, since 1 / (1 - 0.8)
// = 5, and gain(10) for one of 0.9.
constexpr Parameter gain(float unset) { return {unset, true}; }

// A row that lists fewer than three parameters gets plain ones with the value 1 for the rest, so
// most rows need only name their kernel.
struct Channel {
  const VL::ColorKernel& kernel;
  std::array<Parameter, 3> parameters{};
};
constexpr int kOriginal = 0, kGlintFinder = 21;
// The position in this table is the channel's number. Callers select by it, as kInputChannels in
// eye-images.cpp and kGlintFinder do, so a row that is inserted or moved changes what those
// numbers select. New rows belong at the end.
constexpr Channel kChannels[] = {
    {VL::_redEyeChannelOriginal},
    {VL::_redEyeChannelY},
    {VL::_redEyeChannelRed},
    {VL::_redEyeChannelRC2},
    {VL::_redEyeChannelRC3},
    {VL::_redEyeChannelRC4},
    {VL::_redEyeChannelRC5},
    {VL::_redEyeChannelRC6},
    {VL::_redEyeChannelRC7},
    {VL::_redEyeChannelRC8},
    {VL::_redEyeChannelAmber},
    {VL::_redEyeChannelAmberSpecular},
    {VL::_redEyeChannelRPlusY},
    {VL::_redEyeChannelIris1},
    {VL::_redEyeChannelRC7New},
    {VL::_redEyeChannelHueRed, {gain(1.6666666f), gain(4)}},
    {VL::_redEyeChannelHueOrange},
    {VL::_redEyeChannelHueYellow},
    {VL::_redEyeChannelRC9},
    {VL::_redEyeChannelRedfinder1},
    {VL::_redEyeChannelRedfinder2},
    {VL::_redEyeChannelGlintfinder, {gain(10), gain(10), gain(5)}},
    {VL::_redEyeChannelRedfinder1PlusGlint},
    {VL::_redEyeChannelSclera1, {gain(5), Parameter{0.4f}, gain(2)}},
    {VL::_redEyeChannelSclera2, {gain(5), Parameter{0.3f}}},
};

// Looks up the row, turns the three numbers into what its kernel expects and runs it. A missing
// image or a number outside the table gives nil before the table is read.
Ref<VLImage> channelMap(const Ref<VLImage>& image, int number, const std::array<Ref<BWNumber>, 3>& given) {
  if (!image || number < 0 || number >= std::ssize(kChannels)) return nullptr;
  const Channel& channel = kChannels[number];
  std::array<float, 3> p;
  for (size_t i = 0; i < p.size(); i++) {
    const auto [unset, isGain] = channel.parameters[i];
    const float value = given[i]->floatValue();
    // A threshold of 1 would divide by zero and a greater one would turn the sign of the gain.
    // Written as a negation, the test refuses NaN as well.
    if (isGain && !(value < 1)) return nullptr;
    // A threshold of 0.36, as the glint map for a repair uses, becomes 1 / 0.64 = 1.5625. Plain
    // parameters pass through unchanged.
    p[i] = !given[i] ? unset : isGain ? float(1 / (1.0 - value)) : value;
  }
  // The kernels receive the numbers in one vector, whose fourth component is fixed at 1.
  const Arguments arguments{image, vec(p[0], p[1], p[2], 1)};
  // Channel 0 runs on the image's own extent, without the detour over the infinite plane that the
  // scores take.
  return number == kOriginal ? kernelImage(channel.kernel, image->extent(), arguments)
                             : opaqueMap(channel.kernel, image->extent(), arguments);
}

// The channel number loses its fraction, so 7.9 selects row 7. The table then decides which of the
// parameters are thresholds and what replaces those left unset.
class RedEyeChannel final : public VLFilter {
  VL_FILTER(RedEyeChannel, VLFilter, .about = "Scores each pixel for its redness, its hue, a glint or the eye's white.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputChannel, .about = "Which score, from 0 to 24.");
  VL_INPUT(BWNumber, inputParam1);
  VL_INPUT(BWNumber, inputParam2);
  VL_INPUT(BWNumber, inputParam3);
  VL_INPUT(BWNumber, inputParam4, .about = "No score has a fourth parameter.");

  Ref<VLImage> output() override {
    return channelMap(inputImage, truncated(inputChannel->doubleValue()), {inputParam1, inputParam2, inputParam3});
  }
};

// A shorthand for channel 21 that takes its three thresholds as one vector. They are converted to
// gains there, so a component of 1 or more yields no image.
class RedEyeGlintFinder final : public VLFilter {
  VL_FILTER(RedEyeGlintFinder, VLFilter, .about = "Scores each pixel by how far all its colours exceed thresholds.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputThresholds, .about = "For red, green and blue; each below 1.");

  Ref<VLImage> output() override {
    return channelMap(inputImage, kGlintFinder, {inputThresholds->X(), inputThresholds->Y(), inputThresholds->Z()});
  }
};

// Holds the inputs and the work that the two filters below share; each of them only names the
// rectangle filter to run.
class RedEyeMorphology : public VLFilter {
 public:
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .about = "How far the square reaches to each side; only whole pixels count.");

 protected:
  Ref<VLImage> overSquare(const char* rectangleFilter) const {
    if (!inputImage) return nullptr;
    // Surrounds the image with infinitely many transparent pixels, so that the morphology filters keep its extent.
    const LXRect extent = inputImage->extent();
    // The side is odd so that the square has a centre pixel: a radius of 1.5 gives 2 * 1 + 1 = 3,
    // and a radius below 1 gives 1, which leaves the image as it is. The upper limit keeps a huge
    // radius from asking for a needlessly large square.
    const double side = 2 * std::floor(within(inputRadius->floatValue(), 0, std::max(extent.width, extent.height))) + 1;
    // The rectangle is one pixel larger than the image on each side, so what gets repeated outward
    // is the transparent border and not the image's own edge pixels.
    return inputImage->imageByClampingToRect(LXRectInset(extent, -1, -1))
        ->imageByApplyingFilter(rectangleFilter, {{"inputWidth", side}, {"inputHeight", side}})
        ->imageByCroppingToRect(extent);
  }
};

// Erosion. Followed by the maximum with the same radius, it removes bright spots narrower than the
// square.
class RedEyeMinMorphology final : public RedEyeMorphology {
  VL_FILTER(RedEyeMinMorphology, VLFilter,
            .about = "Gives each channel its least value in a square, keeping the extent.")
  Ref<VLImage> output() override { return overSquare("VLMorphologyRectangleMinimum"); }
};

// Dilation. Followed by the minimum with the same radius, it fills dark gaps narrower than the
// square.
class RedEyeMaxMorphology final : public RedEyeMorphology {
  VL_FILTER(RedEyeMaxMorphology, VLFilter,
            .about = "Gives each channel its greatest value in a square, keeping the extent.")
  Ref<VLImage> output() override { return overSquare("VLMorphologyRectangleMaximum"); }
};

class RedEyeDifference final : public VLFilter {
  VL_FILTER(RedEyeDifference, VLFilter, .about = "Shows by how much one picture is brighter than another.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputSubtractedImage);

  Ref<VLImage> output() override {
    if (!inputImage || !inputSubtractedImage) return nullptr;
    // The result covers both extents, so a pixel that only one of the pictures has is compared
    // too. The order of the arguments matters: the subtracted picture comes second.
    return opaqueMap(VL::_redEyeDifference, LXRectUnion(inputImage->extent(), inputSubtractedImage->extent()),
                     {inputImage, inputSubtractedImage});
  }
};

class RedEyeGradient final : public VLFilter {
  VL_FILTER(RedEyeGradient, VLFilter,
            .about = "Gives the direction, the size and the edge's angle of the slope of red.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // The kernel reads pixels around the one it computes, so each requested area is grown by 2
    // pixels to fetch its source. In the result, the first two components are the direction that
    // closedOutline follows; findEdges reads the size from the third and the angle from the
    // fourth.
    return kernelImage(VL::_redEyeGaborToYAndVF, LXRectInfinite, grownBy(2), {inputImage})
        ->imageByCroppingToRect(inputImage->extent());
  }
};

}  // namespace
