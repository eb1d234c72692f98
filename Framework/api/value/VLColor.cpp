/*
 * Keeps a colour in the space it was given in and derives RGB components from it when asked.
 * Readers of components go through rgbColor(), which converts at most once per object, while
 * equality, hash and description use the colour as given. Archives hold four sRGB numbers instead,
 * so the original space doesn't survive them.
 */
#include "Velorin/VLColor.h"

#include <array>

#include "Basework/Coder.h"
#include "Lattix/Color/ColorInSRGB.h"
#include "core/log.h"

BW_CLASS_IMPLEMENT(VLColor, BWObject)

static const Ref<LXColorSpace>& defaultSpace() {
  // The reference is allocated and never freed, so it stays valid for code that runs while the
  // process exits.
  static const auto& space = *new Ref<LXColorSpace>(LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  return space;
}

static Ref<LXColor> color(const Ref<LXColorSpace>& space, std::array<double, 4> components) {
  return LXColorCreate(space, components);
}

// All four components are zero, alpha included, so the default colour is transparent black.
// colorWithLXColor() gives the same for null.
VLColor::VLColor() : color_(color(defaultSpace(), {})) {}

Ref<VLColor> VLColor::colorWithLXColor(const Ref<LXColor>& c) { return c ? make<VLColor>(c) : make<VLColor>(); }

Ref<VLColor> VLColor::colorWithRed(double r, double g, double b, double a) {
  return make<VLColor>(color(defaultSpace(), {r, g, b, a}));
}

Ref<VLColor> VLColor::colorWithRed(double r, double g, double b, double a, const Ref<LXColorSpace>& space) {
  // The four numbers are read as red, green, blue and alpha, which fits only an RGB space. Another
  // model gives null and a message in the log.
  if (LXColorSpaceGetModel(space) == kLXColorSpaceModelRGB) return make<VLColor>(color(space, {r, g, b, a}));
  vl_logger_api().log(BWLog::Error, "%{public}s colorSpace must be kLXColorSpaceModelRGB.",
                      "-[VLColor initWithRed:green:blue:alpha:colorSpace:]");
  return nullptr;
}

// Reads up to four numbers. Three or four are RGB with an optional alpha, and fewer are a grey:
// "0.5" gives an opaque grey, "0.5 0.2" the same grey with alpha 0.2, and "[1 0 0]" an opaque red.
Ref<VLColor> VLColor::colorWithString(std::string_view text) {
  if (text.starts_with('[') || text.starts_with('(')) text.remove_prefix(1);
  double n[4]{};
  size_t count = 0;
  while (count < 4 && bwTakeDouble(text, n[count])) count++;
  // Reading stops at the first thing that isn't a number. Closing brackets and blanks may remain;
  // other text is reported, but the numbers before it still count.
  if (count < 4 && text.find_first_not_of(" \t\r\n)]") != text.npos)
    vl_logger_api().log(BWLog::Error,
                        "%{public}s takes numbers with blanks between them, so '%{public}s' counts for nothing.",
                        "+[VLColor colorWithString:]", text);
  return count >= 3 ? colorWithRed(n[0], n[1], n[2], count == 4 ? n[3] : 1)
                    : colorWithRed(n[0], n[0], n[0], count == 2 ? n[1] : 1);
}

// Each constant is made on its first call and kept for the life of the process, so callers may
// hold on to the reference.
#define VL_CONSTANT_COLOR(name, ...)                                     \
  const Ref<VLColor>& VLColor::name() {                                  \
    static const auto& c = *new Ref<VLColor>(colorWithRed(__VA_ARGS__)); \
    return c;                                                            \
  }
VL_CONSTANT_COLOR(blackColor, 0, 0, 0)
VL_CONSTANT_COLOR(whiteColor, 1, 1, 1)
VL_CONSTANT_COLOR(grayColor, 0.5, 0.5, 0.5)
VL_CONSTANT_COLOR(redColor, 1, 0, 0)
VL_CONSTANT_COLOR(greenColor, 0, 1, 0)
VL_CONSTANT_COLOR(blueColor, 0, 0, 1)
VL_CONSTANT_COLOR(cyanColor, 0, 1, 1)
VL_CONSTANT_COLOR(magentaColor, 1, 0, 1)
VL_CONSTANT_COLOR(yellowColor, 1, 1, 0)
VL_CONSTANT_COLOR(clearColor, 0, 0, 0, 0)

const Ref<LXColor>& VLColor::rgbColor() const {
  if (LXColorSpaceGetModel(color_->colorSpace()) == kLXColorSpaceModelRGB) return color_;
  // Several threads may ask at once, and call_once lets one convert while the others wait. The
  // result can be null, for which component() returns 0.
  std::call_once(converted_, [&] { rgb_ = LXColorCreateCopyInSRGB(color_); });
  return rgb_;
}

double VLColor::component(size_t i) const {
  const auto& rgb = rgbColor();
  return rgb ? rgb->components()[i] : 0;
}

std::string VLColor::stringRepresentation() const { return bwFormat("%g %g %g %g", red(), green(), blue(), alpha()); }

std::string VLColor::description() const {
  std::string numbers;
  for (double v : color_->components()) numbers += (numbers.empty() ? "(" : " ") + bwTextFromDouble(v);
  return bwFormat("<VLColor %p %s) %@>", this, numbers, color_->colorSpace());
}

bool VLColor::isEqual(const BWObject& other) const {
  auto* c = bwCast<VLColor>(&other);
  return c && LXColorEqualToColor(c->color_, color_);
}

uint64_t VLColor::hash() const { return color_->hash(); }

// Returns the object itself, so a copy shares its state with the original.
Ref<BWObject> VLColor::copy() const { return const_cast<VLColor*>(this); }

static constexpr const char* kKeys[] = {"red", "green", "blue", "alpha"};

// Components are narrowed to float, so 0.1 is stored as about 0.100000001. If the conversion to
// sRGB fails, no component is written.
void VLColor::encodeWithCoder(BWCoder& coder) const {
  const auto c = LXColorCreateCopyInSRGB(color_);
  for (size_t i = 0; c && i < 4; i++) coder.encodeDouble(static_cast<float>(c->components()[i]), kKeys[i]);
}

bool VLColor::initWithCoder(BWCoder& coder) {
  std::array<double, 4> c;
  for (size_t i = 0; i < 4; i++) c[i] = static_cast<float>(coder.decodeDouble(kKeys[i]));
  // The numbers were written in sRGB, so they are read into that space, whatever space the colour
  // had before.
  color_ = color(defaultSpace(), c);
  return true;
}
