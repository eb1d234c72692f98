// Has a constructor for each built-in filter, which lets the compiler check the inputs:
//
//   auto blur = gaussianBlurFilter();
//   blur.setInputImage(photo);
//   blur.setRadius(12);
//   auto blurred = blur->outputImage();
//
// Each returns a new filter. If VLFilter::filterWithName finds none of that name, the result is empty: its setters do
// nothing, and it has no image. VLFilterBuiltinsTable.h lists them all.
#pragma once
#include "Velorin/VLFilterProperties.h"

// The constructors are templates, so that only those that you call are compiled.
#define VL_BUILTIN(constructor, name, ...)             \
  namespace VLProperty {                               \
  template <class Filter = VLTypedFilter<__VA_ARGS__>> \
  Filter constructor() {                               \
    return Filter(VLFilter::filterWithName(name));     \
  }                                                    \
  }                                                    \
  using VLProperty::constructor;
#include "Velorin/VLFilterBuiltinsTable.h"
#undef VL_BUILTIN
