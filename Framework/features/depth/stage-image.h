#pragma once
#include "filters/filter-kit.h"

// A kernel's result in a format of its own, whatever the context works in, and nothing beyond the extent.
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
