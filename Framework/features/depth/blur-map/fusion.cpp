/*
 * Adds blur where a matte is low and removes it where the matte is high. Each correction is a
 * straight line over the matte with a cap, worked out here once for the whole image and handed to
 * the kernel. Blur is divided by the tuning's maxBlur first, so the kernel gets fractions of the
 * largest radius.
 */
#include "depth/blur-map/fusion.vlkl.h"
#include "depth/maps.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

namespace {

class VLSegmentationFusion final : public VLFilter {
  VL_FILTER(VLSegmentationFusion, VLFilter,
            .about = "Corrects a blur map with a matte: more blur on the background, less on the person.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputMatteImage);
  VL_INPUT(VLVector, inputAddBlur, .type = Position3, .def = {0.0, 0.2f, 0.0}, .identity = 0,
           .about = "Two values of the matte between which the added blur falls to nothing, and that blur.");
  VL_INPUT(VLVector, inputRemoveBlur, .type = Position3, .def = {0.8f, 1.0, 0.001f}, .identity = 0,
           .about = "Two values of the matte between which the removed blur rises from nothing, and that blur.");
  VL_INPUT(BWNumber, inputApertureScaling, .type = Scalar, .def = 1, .identity = 1,
           .about = "Multiplies the most that is added or removed.");
  VL_INPUT(BWDictionary, inputTuningParameters);

  bool isIdentity() override { return inputAddBlur->Z() == 0 && inputRemoveBlur->Z() == 0; }

  // A line over the matte for the kernel: slope, offset and cap. It has the blur `from` at the ramp's lower end, and
  // `to` at its upper end.
  Ref<VLVector> line(const VLVector& ramp, double from, double to, double maxBlur) const {
    // Stands in for the width of a ramp whose ends coincide, which gives a steep step in place of
    // a division by zero.
    constexpr double kStep = 1e-4;
    // A ramp of (0, 0.2, 0.01) from 0.01 to 0, with a maxBlur of 0.02 and a scaling of 1, has a
    // slope of -2.5 and an offset and cap of 0.5. The scaling changes only the cap, not the slope.
    const double slope = (to - from) / (ramp.Y() == ramp.X() ? kStep : ramp.Y() - ramp.X());
    return vec(slope / maxBlur, (from - slope * ramp.X()) / maxBlur,
               ramp.Z() * inputApertureScaling->floatValue() / maxBlur);
  }

  Ref<VLImage> output() override {
    const float maxBlur = SDOFRenderingValue("maxBlur", inputTuningParameters);
    // A maxBlur of 0 would be a divisor in line().
    if (!inputImage || !unlessPlaceholder(inputMatteImage) || isIdentity() || maxBlur == 0) return inputImage;
    return kernelImage(
               VL::_segmentationFusion, LXRectInfinite,
               {inputImage, laidOver(inputMatteImage, inputImage), line(*inputAddBlur, inputAddBlur->Z(), 0, maxBlur),
                line(*inputRemoveBlur, 0, inputRemoveBlur->Z(), maxBlur)},
               storedAsMap())
        ->imageByCroppingToRect(inputImage->extent());
  }
};

}  // namespace
