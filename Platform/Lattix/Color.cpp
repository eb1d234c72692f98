/*
 * Creates, compares, archives and converts single colours. LXColorCreate accepts only a component
 * count that fits the space, and initWithCoder repeats that check for archived colours. For
 * conversion, LXColorTransform builds Steps for a source space and keeps the latest in last_ under
 * a lock. A colour then passes through Steps::triple, which resolves indexed, gray, CMYK and
 * L*a*b* input to three values, and through lxEvaluateSteps to the destination.
 */
#include "Lattix/Color.h"

#include <algorithm>
#include <cmath>

#include "Basework/Array.h"
#include "Basework/Coder.h"
#include "Basework/Log.h"
#include "Lattix/Color/ColorSteps.h"
#include "Lattix/ForeignPixels.h"

BW_CLASS_IMPLEMENT(LXColor, BWObject)
BW_CLASS_IMPLEMENT(LXColorTransform, BWObject)

static constexpr BWLog kLog("org.velorin", "color");

// Detects components from 0 to 255, as other libraries have them. Here they would be thousands of times
// brighter than white.
static bool areBytes(const Ref<LXColorSpace>& space, std::span<const double> components) {
  // The limit of 100 leaves room for values somewhat above 1, so {255, 128, 0, 1} is detected but
  // {40, 40, 40, 1} is not. Extended spaces are exempt, as large values can be meant there.
  const auto model = LXColorSpaceGetModel(space);
  return (model == kLXColorSpaceModelRGB || model == kLXColorSpaceModelMonochrome) &&
         !LXColorSpaceUsesExtendedRange(space) && std::ranges::any_of(components, [](double v) { return v > 100; });
}

Ref<LXColor> LXColorCreate(const Ref<LXColorSpace>& space, std::span<const double> components) {
  if (!space) return nullptr;
  const size_t count = LXColorSpaceGetNumberOfComponents(space) + 1;
  if (components.size() != count) {
    kLog.log(BWLog::Error, "A colour in this space has %zu components, the last one alpha, not %zu.", count,
             components.size());
    return nullptr;
  }
  // Only logged: the colour is still made with the components as given.
  if (areBytes(space, components)) kLog.log(BWLog::Error, "The components of colours go from 0 to 1, not to 255.");
  return make<LXColor>(space, std::vector<double>(components.begin(), components.end()));
}

// This function and the next need a colour; the two after them also accept nil.
Ref<LXColorSpace> LXColorGetColorSpace(const Ref<LXColor>& c) { return c->colorSpace(); }
size_t LXColorGetNumberOfComponents(const Ref<LXColor>& c) { return c->components().size(); }
const double* LXColorGetComponents(const Ref<LXColor>& c) { return c ? c->components().data() : nullptr; }
double LXColorGetAlpha(const Ref<LXColor>& c) { return c ? c->components().back() : 0; }
bool LXColorEqualToColor(const Ref<LXColor>& a, const Ref<LXColor>& b) { return bwEqual(a.get(), b.get()); }

bool LXColor::isEqual(const BWObject& other) const {
  const auto* c = bwCast<LXColor>(&other);
  return c && components_ == c->components_ && LXColorSpaceEqualToColorSpace(space_, c->space_);
}

// Must agree with isEqual, so it uses just the space and the components, in order.
uint64_t LXColor::hash() const {
  uint64_t h = space_->hash();
  for (double v : components_) h = h * 33 + std::hash<double>{}(v);
  return h;
}

std::string LXColor::description() const {
  std::string text = bwFormat("<LXColor %p [%@] (", this, space_);
  for (size_t i = 0; i < components_.size(); i++) text += (i ? " " : "") + bwTextFromDouble(components_[i]);
  return text + ")>";
}

static constexpr const char *kSpace = "space", *kComponents = "components";

void LXColor::encodeWithCoder(BWCoder& coder) const {
  auto numbers = make<BWArray>();
  for (double v : components_) numbers->push_back(v);
  coder.encodeObject(LXColorSpaceCopyPropertyList(space_), kSpace);
  coder.encodeObject(numbers, kComponents);
}

bool LXColor::initWithCoder(BWCoder& coder) {
  const auto space =
      coder.decodeObject({&BWString::class_, &BWData::class_, &BWArray::class_, &BWNumber::class_}, kSpace);
  const auto numbers = as<BWArray>(coder.decodeObject({&BWArray::class_, &BWNumber::class_}, kComponents));
  space_ = LXColorSpaceCreateWithPropertyList(space);
  for (const auto& number : *numbers) components_.push_back(number->doubleValue());
  // Archived components don't pass through LXColorCreate, so their count is checked here, alpha
  // included.
  return space_ && components_.size() == LXColorSpaceGetNumberOfComponents(space_) + 1;
}

// Not changed once stored in last_, so that threads can share it without holding the lock.
struct LXColorTransform::Steps {
  Ref<LXColorSpace> from;
  Ref<LXColorSpace> base;   // the base space of indexed colours, else `from`
  LXForeignPixels foreign;  // converts the base space to RGB if it is CMYK or L*a*b*
  LXColorConversionSteps steps;

  // The colour in the base space, or for CMYK and L*a*b* in the RGB space to which they are converted first.
  LXTriple triple(const double* in) const {
    const size_t count = base->definition().components;
    // With one component, both conditions select in[0], so a gray value fills all three places;
    // with three they select in[1] and in[2].
    if (from == base) return foreign ? foreign.rgbOf(in) : LXTriple{in[0], in[count > 1], in[count > 1 ? 2 : 0]};
    const auto table = LXColorSpaceGetColorTable(from);
    const double last = static_cast<double>(table.size() / count - 1);
    // The index is limited before it is rounded. In a table of 4 entries, 7.6 becomes 3 and -1
    // becomes 0; fmax also turns NaN into 0.
    const auto index = static_cast<size_t>(std::lround(std::fmin(std::fmax(in[0], 0), last)));
    float color[4]{};
    // All four values are filled, because makeRGB may need a fourth component. Spaces with fewer
    // repeat their last one, which spreads gray over red, green and blue.
    for (size_t c = 0; c < 4; c++) color[c] = static_cast<float>(table[index * count + std::min(c, count - 1)]) / 255;
    if (foreign) foreign.makeRGB(color, 1);
    return {color[0], color[1], color[2]};
  }
};

LXColorTransform::LXColorTransform(Ref<LXColorSpace> to) : to_(std::move(to)) {}
LXColorTransform::~LXColorTransform() = default;

std::shared_ptr<const LXColorTransform::Steps> LXColorTransform::stepsFrom(const Ref<LXColorSpace>& from) {
  std::lock_guard guard(lock_);
  if (!last_ || last_->from != from) {
    auto made = std::make_shared<Steps>();
    made->from = made->base = from;
    if (const auto base = LXColorSpaceGetBaseColorSpace(from)) made->base = base;
    if (LXForeignPixels::areIn(made->base)) made->foreign = LXForeignPixels(made->base, 1);
    const auto& space = made->foreign ? made->foreign.rgb() : made->base;
    // A failure leaves last_ alone, so the conversion cached before stays available.
    if (!lxMakeSteps(space->definition(), to_->definition(), {}, made->steps)) return nullptr;
    last_ = std::move(made);
  }
  // The caller gets its own reference and can evaluate the steps after the lock is released, even
  // if another thread replaces last_ meanwhile.
  return last_;
}

Ref<LXColorTransform> LXColorTransformCreate(const Ref<LXColorSpace>& to) {
  return to && to->definition().isWritable() ? make<LXColorTransform>(to) : nullptr;
}

bool LXColorTransformConvertColorComponents(const Ref<LXColorTransform>& transform, const Ref<LXColorSpace>& from,
                                            const double* in, double* out) {
  const auto steps = transform && from ? transform->stepsFrom(from) : nullptr;
  if (!steps) return false;
  LXTriple v = steps->triple(in);
  lxEvaluateSteps(steps->steps, v);
  // A gray destination receives only the first value, an RGB one all three.
  std::copy_n(v.begin(), transform->destination()->definition().components, out);
  return true;
}

Ref<LXColor> LXColorTransformConvertColor(const Ref<LXColorTransform>& transform, const Ref<LXColor>& color) {
  // Room for three components and alpha, the most a destination can have, since conversion yields
  // an LXTriple.
  double out[4];
  if (!color ||
      !LXColorTransformConvertColorComponents(transform, color->colorSpace(), color->components().data(), out))
    return nullptr;
  const size_t count = transform->destination()->definition().components;
  out[count] = LXColorGetAlpha(color);
  return LXColorCreate(transform->destination(), {out, count + 1});
}
