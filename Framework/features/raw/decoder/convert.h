/*
 * A filter that takes camera colours to the working space; its light may be given as two numbers
 * or three, and inputNeutralXY() reduces both forms to a chromaticity, which can be read without
 * rendering.
 */
#pragma once
#include <optional>

#include "Lattix/Color/Matrix3.h"
#include "filters/filter-kit.h"

class RAWConvert final : public VLFilter {
  VL_FILTER(RAWConvert, VLFilter,
            .about = "Balances a camera's colours for a light, and makes them those of the working space.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWArray, inputCameraColors, .about = "The camera's matrices, as LXCameraColors gives them.");
  VL_INPUT(BWArray, inputNeutral, .about = "The light: its chromaticity, or the camera's three values of it.");
  VL_INPUT(BWNumber, inputShouldRecoverHighlights, .type = Boolean, .def = 1);

  std::optional<LXChromaticity> inputNeutralXY() const;  // empty unless inputNeutral is a colour
  Ref<VLImage> output() override;
};
