// A constructor for each built-in filter, whose inputs the compiler knows:
//
//   auto blur = gaussianBlurFilter();
//   blur.setInputImage(photo);
//   blur.setRadius(12);
//   auto blurred = blur->outputImage();
//
// Each asks VLFilter::filterWithName for a new filter. When there is none of that name the result is empty: its setters
// do nothing, and it gives no image. VLFilterBuiltinsTable.h lists them all.
#pragma once
#include "Velorin/VLFilterProperties.h"

// Templates, so that a program pays for compiling only those that it calls.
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
