// Finds the centre of a red pupil: the centroid of the red in a window around a first guess, then in ever smaller
// discs.
#include <cmath>

#include "filters/filter-kit.h"
#include "redeye/masks/mask-graph.h"

namespace VL::RedEye {
namespace {

// Each iteration costs a few passes, and the centre has settled long before this limit.
constexpr int kMostIterations = 32;

// The position stays an image throughout and is never read back as numbers here. The centroid of
// the window is the seed, and each disc takes its centre from the result before it, so the steps
// form one chain whose order matters.
class RedPupilLocalizer final : public VLFilter {
  VL_FILTER(RedPupilLocalizer, VLFilter,
            .about = "Finds a red pupil, and gives its x in red and y in green, everywhere.")
  VL_INPUT(VLImage, inputImage, .about = "How red each pixel is.");
  VL_INPUT(BWNumber, inputIterations, .about = "How many discs refine the centre.");
  VL_INPUT(BWNumber, inputScale, .about = "A factor on their radius.");
  // At 0 the discs keep one size; at 1 the first disc already has radius 0.
  VL_INPUT(BWNumber, inputDecay, .about = "By which part each is smaller than the one before.");
  VL_INPUT(BWNumber, inputGamma, .about = "The power of the redness that weighs a pixel of the window.");
  VL_INPUT(BWNumber, inputClip, .about = "Less redness than this weighs nothing there.");
  VL_INPUT(BWNumber, inputLocalizationRadius, .about = "A factor on the window's size.");
  VL_INPUT(VLVector, inputExtent, .about = "The rectangle of the eye.");
  VL_INPUT(BWNumber, inputDebug, .about = "Gives the redness in the window instead.");
  VL_INPUT(VLVector, inputAxisLong, .about = "From the middle of the eye to its corner.");
  VL_INPUT(VLVector, inputAxisShort, .about = "From the middle of the eye to its lid.");
  // May be a point or an image that holds one, which is why it is handed on as a plain object.
  VL_INPUT(VLVector, inputPupilCenter, .orClass = "VLImage", .about = "The first guess.");
  VL_INPUT(BWNumber, inputSearchAxisLong, .about = "The window's length, in diagonals of the rectangle.");
  VL_INPUT(BWNumber, inputSearchAxisShort, .about = "Its width.");

  Ref<VLImage> output() override {
    const LXRect rect = inputExtent->LXRectValue();
    // Scales length and width alike, so the window keeps its shape: with search axes of 1 and 0.5,
    // a factor of 0.5 gives 0.5 and 0.25.
    const float size = inputLocalizationRadius->floatValue();
    const Ref<VLImage> inWindow =
        RRmultiplyRh(inputImage, RRradialEllipticalMask(rect, inputAxisLong, inputPupilCenter.object(),
                                                        inputSearchAxisLong->floatValue() * size,
                                                        inputSearchAxisShort->floatValue() * size, 0.25f, 1));
    // Returned before the clip and the gamma, so it still shows redness too weak to count in the
    // centroid.
    if (inputDebug->boolValue()) return inWindow->imageByCroppingToRect(inputImage->extent());

    // The clip comes before the gamma, so that weak red is dropped by its plain value. Clamping to
    // 0 and 2 keeps negative values out of the power and stops a very bright pixel from
    // outweighing the rest. With a gamma of 5.5, redness 1 weighs about 45 times as much as 0.5.
    // The final clamp extends the result without end, so the next filter can read the centre at
    // any position.
    Ref<VLImage> center = RRclip(inWindow, inputClip->floatValue())
                              ->imageByApplyingFilter("VLColorClamp", {{"inputMinComponents", vec(0, 0, 0, 0)},
                                                                       {"inputMaxComponents", vec(2, 2, 2, 1)}})
                              ->_imageByApplyingGamma(inputGamma->floatValue())
                              ->imageByApplyingFilter("VLAreaRedCentroid", {{kVLInputExtentKey, rect}})
                              ->imageByClampingToExtent();

    const auto lengthOf = [](const Ref<VLVector>& axis) { return std::hypot(axis->X(), axis->Y()); };
    // The long axis counts three times as much as the short one. With axes of 20 and 10 and a
    // scale of 1 this is 0.25 * 10 + 0.75 * 20 = 17.5.
    double radius = inputScale->floatValue() * (0.25 * lengthOf(inputAxisShort) + 0.75 * lengthOf(inputAxisLong));
    // With no iterations, or a negative number of them, the loop is skipped and the centroid of
    // the window is the answer.
    for (int i = std::min(truncated(inputIterations->doubleValue()), kMostIterations); i > 0; i--) {
      // Shrinks before the first use, so no disc has the starting radius: 17.5 with a decay of 0.2
      // gives 14, then 11.2. The lower bound keeps a decay above 1 from making the radius
      // negative.
      radius = std::max(0.0, radius * (1.0 - inputDecay->floatValue()));
      // Reads the untouched redness, not inWindow, so the window, clip and gamma shape only the
      // seed and a disc may reach red that the window left out.
      center = inputImage
                   ->imageByApplyingFilter("VLAreaRedRadialCentroid", {{kVLInputExtentKey, rect},
                                                                       {"inputCenter", center},
                                                                       {"inputRadialMode", 0},
                                                                       {"inputRadius", radius},
                                                                       {"inputMinWeight", 0.01}})
                   ->imageByClampingToExtent();
    }
    return center;
  }
};

}  // namespace
}  // namespace VL::RedEye
