/*
 * Turns platform colours into the premultiplied vectors that kernels read. Construction reduces a
 * colour to four plain components and a gray or RGB space, where a nil space means sRGB.
 * Conversion to the working space then runs on the plain components, and alpha is multiplied in
 * last, because colour matching is generally not linear and would give other results on
 * premultiplied values.
 */
#include "values/color.h"

#include <algorithm>

#include "Lattix/Color/ColorInSRGB.h"
#include "color/color-conversion.h"
#include "color/color-space.h"
#include "core/print.h"
#include "core/settings.h"

namespace VL {

Color::Color(float red, float green, float blue, float alpha) : r(red), g(green), b(blue), a(alpha) {}

// Converts CMYK, L*a*b* and indexed colours to sRGB.
static Ref<LXColor> asRGB(const Ref<LXColor>& color) {
  const LXColorSpaceModel model = LXColorSpaceGetModel(LXColorGetColorSpace(color));
  return model == kLXColorSpaceModelRGB || model == kLXColorSpaceModelMonochrome ? color
                                                                                 : LXColorCreateCopyInSRGB(color);
}

Color::Color(const Ref<LXColor>& given) {
  const Ref<LXColor> color = asRGB(given);
  const Ref<LXColorSpace> space = LXColorGetColorSpace(color);
  const double* c = LXColorGetComponents(color);
  // Gray colours have two components, the gray and the alpha; RGB colours have four. For any other
  // model the colour stays transparent black without a space.
  switch (LXColorSpaceGetModel(space)) {
    case kLXColorSpaceModelMonochrome:
      r = g = b = static_cast<float>(c[0]);
      a = static_cast<float>(c[1]);
      break;
    case kLXColorSpaceModelRGB:
      r = static_cast<float>(c[0]);
      g = static_cast<float>(c[1]);
      b = static_cast<float>(c[2]);
      a = static_cast<float>(c[3]);
      break;
    default: return;
  }
  colorSpace = space;
}

Color::~Color() = default;

bool Color::isExtended() const { return std::min({r, g, b, a}) < 0 || std::max({r, g, b}) > a || r > 1; }

bool Color::isSameInAllSpaces() const {
  // With alpha 0 the premultiplied result is zero whatever the components are. A middle gray such
  // as 0.5 fails, since its value depends on the space's transfer curve, and so does 1 in an HDR
  // space, where it isn't ordinary white.
  return a == 0 || (r == g && g == b && (r == 0 || (r == 1 && !ColorSpace_is_HDR(colorSpace.get()))));
}

Ref<Vector> Color::vector_in_workingspace(const LXColorSpace* workingSpace) const {
  float c[3] = {r, g, b};
  // With colour management off, the components are only premultiplied.
  if (!VL_NO_CM()) {
    Ref<LXColorSpace> own = colorSpace ? colorSpace : LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
    // HDR colours keep their brightness, as HDR images do: they go through extended linear sRGB, which
    // isn't limited to 1.
    if (workingSpace && ColorSpace_is_HDR(own.get())) {
      const Ref<LXColorSpace> light = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
      match_color(c, own.get(), light.get());
      // The second match must start from the space that the components are in now.
      own = light;
    }
    match_color(c, own.get(), workingSpace);
  }
  // An unconverted (1, 0.5, 0) with alpha 0.5 becomes (0.5, 0.25, 0, 0.5).
  return make<Vector>(c[0] * a, c[1] * a, c[2] * a, a);
}

std::string Color::description() const {
  return bwFormat("<VL::Color %p>[%g %g %g %g]", static_cast<const void*>(this), r, g, b, a);
}

void Color::print(FILE* stream, int) const {
  fprintf(stream, "[%g %g %g %g %s]", r, g, b, a, description_cs(colorSpace.get(), false));
}

}  // namespace VL
