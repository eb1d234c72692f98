// The histogram filter, on which others build.
#pragma once
#include "filters/filter-kit.h"

// Returns all pixels of the image that the region touches. Null if there are none.
LXRect netExtent(const Ref<VLImage>&, const Ref<VLVector>& region);

class VLAreaHistogram : public VLFilter {
  VL_FILTER(VLAreaHistogram, VLFilter, "8", "10.5", {Reduction, Video, StillImage, BuiltIn},
            "Answers a row of pixels with the histogram of each channel of a rectangle.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "What the bins of a channel sum to.");
  VL_INPUT(BWNumber, inputCount, .type = Scalar, .def = 64, .min = 1, .max = 2048, .sliderMin = 10, .sliderMax = 1000,
           .about = "The number of bins.");

  // A row of pixels, one for each bin. The counts of a channel add up to the scale.
  Ref<VLImage> output() override;
  VL_OUTPUT(BWData, outputData) { return countsAsData(); }

 protected:
  // For each bin the counts of red, green, blue and alpha, as 32-bit integers.
  virtual Ref<BWData> countsAsData() const;
  bool _inputsAreOK() const;
};
