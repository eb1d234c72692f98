// Base class of the processors of the two-image repair. Each gets the whole rectangle of an eye at once, whatever part
// of its result a render asks for. Centres of pupils come as images that hold x in red and y in green.
#pragma once
#include <optional>

#include "Velorin/VLImageProcessorKernel.h"
#include "core/geometry.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

class EyeProcessor : public VLImageProcessorKernel {
 public:
  // Nil if an input is missing or the rectangle is infinite.
  Ref<VLImage> applyToEye(const LXRect&, const std::vector<Ref<VLImage>>& inputs,
                          const Ref<BWDictionary>& arguments) const;

 protected:
  // Half floats would hold centres beyond 2048 in steps of two pixels.
  static constexpr VLFormat kCenterFormat = ::kVLFormatRGBAf;

  // The inputs of one run.
  struct Eye {
    const Inputs& inputs;
    const BWDictionary& arguments;
    LXRect rect;

    // The pupil's centre that an input holds, less an offset, as column and row of the bitmaps. It may lie outside or
    // be NaN.
    LXPoint center(size_t input, LXPoint offset = {}) const;
    std::optional<IPoint> pixelAt(LXPoint center) const;  // empty if the centre lies outside
    std::vector<Bitmap> pixels;                           // the pixels of each input; empty for centres
  };

  // The result has the format of the first input.
  virtual std::vector<VLFormat> inputFormats() const = 0;
  // Draws into zeros. False abandons the eye: the result is then all zeros, and the render goes on.
  virtual bool draw(const Eye&, Bitmap& result) const = 0;

 private:
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const final;
  VLFormat outputFormat(const Ref<BWDictionary>&) const final { return inputFormats()[0]; }
  bool allowPartialOutputRegion() const final { return false; }
  LXRect roiForInput(int, const Ref<BWDictionary>&, const LXRect&) const final;
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const final;
};

}  // namespace VL::RedEye
