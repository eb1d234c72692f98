#pragma once
#include "filters/filter-kit.h"

// The result of a kernel, cropped to the extent. Its format doesn't depend on the context's working format.
inline Ref<VLImage> stageImage(const VL::ColorKernel& kernel, const LXRect& extent, const Arguments& arguments,
                               VLFormat format) {
  return kernelImage(kernel, LXRectInfinite, arguments, {{kVLKernelOutputFormat, format}})
      ->imageByCroppingToRect(extent);
}
inline Ref<VLImage> stageImage(const VL::GeneralKernel& kernel, const LXRect& extent, const Region& region,
                               const Arguments& arguments, VLFormat format) {
  return kernelImage(kernel, LXRectInfinite, region, arguments, {{kVLKernelOutputFormat, format}})
      ->imageByCroppingToRect(extent);
}

// The options of a kernel whose result is an opaque map of half floats.
inline Ref<BWDictionary> storedAsMap() { return {{kVLKernelOutputFormat, kVLFormatRh}, {kVLImageAlphaOne, true}}; }
