/*
 * Turns a dictionary of options into the settings of a render context, in two steps. What the
 * context needs to know before it is made, such as its colour spaces, is read first, and an
 * unsupported colour space ends the attempt there. The other settings are applied once the context
 * exists. Later, single settings can be read and changed by key. Applying, reading and changing
 * share one table, which holds a getter, a setter and the kind of value for each key.
 */
#include "Velorin/context/context-settings.h"

#include "Basework/Null.h"
#include "Lattix/ColorSpace.h"
#include "Velorin/VLContextOptions.h"
#include "color/color-space.h"
#include "core/complaints.h"

std::optional<bool> asSwitch(const BWObject* o) {
  auto* n = bwCast<BWNumber>(o);
  // A floating number is refused even if it is whole, so 1.0 gives nothing, as do 2 and -1.
  // Callers can thus tell a switch that is off from one that wasn't given.
  if (!n || n->isFloating() || n->integerValue() < 0 || n->integerValue() > 1) return {};
  return n->boolValue();
}
static uint64_t megabytes(const BWObject* o) {
  auto* n = bwCast<BWNumber>(o);
  // A negative number becomes 0 before the cast, which would turn -1 into the largest unsigned
  // value. Objects other than numbers give 0 too.
  return n ? static_cast<uint64_t>(std::max<int64_t>(n->integerValue(), 0)) : 0;
}

// Returns the working space that an option gives. Images can't be computed in device gray, so device RGB takes its
// place.
static Ref<LXColorSpace> workingSpace(const BWObject* o) {
  Ref<LXColorSpace> space(const_cast<LXColorSpace*>(bwCast<LXColorSpace>(o)));
  // This has to precede the test below, which lets only RGB spaces through.
  if (LXColorSpaceGetType(space) == LXColorSpaceType::DeviceGray) return LXColorSpaceCreateDeviceRGB();
  return VL::ColorSpace_is_RGB_and_supports_output(space.get()) ? space : nullptr;
}
// Unlike a working space, an output space may be gray, and is then kept as it is.
static Ref<LXColorSpace> outputSpace(const BWObject* o) {
  return VL::ColorSpace_is_RGB_or_Gray_and_supports_output(o) ? bwCast<LXColorSpace>(const_cast<BWObject*>(o))
                                                              : nullptr;
}

static VL::PixelFormat workingFormat(const BWObject* o, VL::PixelFormat standard) {
  auto* n = bwCast<BWNumber>(o);
  // A missing value or a zero means the standard format, without a message.
  if (!n || !n->integerValue()) return standard;
  const VL::PixelFormat f = VL::format_modernize(n->intValue(), "VLContext");
  // A format outside this list is replaced by the standard one with a message, so unlike a bad
  // colour space it doesn't keep the context from being made.
  for (VL::PixelFormat possible : {VL::kVLFormatBGRA8, VL::kVLFormatRGBA8, VL::kVLFormatRGBAh, VL::kVLFormatRGBAf})
    if (f == possible) return f;
  complain("VLContext workingformat must be %{public}s. Ignoring request for %{public}s.",
           "kVLFormatBGRA8, kVLFormatRGBA8, kVLFormatRGBAh, kVLFormatRGBAf or nil", VL::name_for_format(f));
  return standard;
}

std::optional<VL::ContextOptions> readContextOptions(const BWDictionary& options) {
  VL::ContextOptions o;
  // BWNull counts as not given here, and the output space keeps its default.
  if (const auto space = options[kVLContextOutputColorSpace]; space && !space->isKindOf<BWNull>()) {
    o.outputColorSpace = outputSpace(space.get());
    if (!o.outputColorSpace) {
      complain(
          "VLContext kVLContextOutputColorSpace must be [BWNull null], or a LXColorSpaceRef with "
          "kLXColorSpaceModelRGB or kLXColorSpaceModelMonochrome that supports output.");
      return {};
    }
  }
  if (const auto space = options[kVLContextWorkingColorSpace]) {
    // BWNull turns colour management off, and a missing working space is then accepted. Any other
    // object turns it on and must yield a usable space.
    o.colorManaged = !space->isKindOf<BWNull>();
    o.workingColorSpace = workingSpace(space.get());
    if (o.colorManaged && !o.workingColorSpace) {
      complain(
          "VLContext kVLContextWorkingColorSpace must be [BWNull null], or a LXColorSpaceRef with "
          "kLXColorSpaceModelRGB that supports output.");
      return {};
    }
  }
  // A missing value and an unsuitable one both give the standard, without a message.
  const auto isOn = [&](const char* key, bool standard) { return asSwitch(options[key].get()).value_or(standard); };
  o.workingFormat = workingFormat(options[kVLContextWorkingFormat].get(), o.workingFormat);
  o.outputPremultiplied = isOn(kVLContextOutputPremultiplied, true);
  o.allowLowPower = isOn(kVLContextAllowLowPower, false);
  o.intermediateMemoryTargetMB = megabytes(options[kVLContextIntermediateMemoryTarget].get());
  o.memoryLimitMB = megabytes(options[kVLContextMemoryLimit].get());
  // An identifier rather than a size, but it is read in the same way: a number that isn't
  // negative, or else 0.
  o.surfacePoolId = megabytes(options[kVLContextPlexaMemoryPoolID].get());
  return o;
}

// The settings of a context. A setter returns false for an unsuitable value.
namespace {

// Makes a setter for the table out of a function that takes a bool. As that function is a template
// argument, nothing is captured, and the result fits the plain function pointer in Setting.
template <auto set>
bool setSwitch(VL::Context& c, const BWObject* o) {
  if (const auto on = asSwitch(o)) set(c, *on);
  return true;  // ignores values that are no switch
}
// A context without a space reports BWNull, which sets it apart from the nil that contextSetting()
// returns for a key it can't read.
Ref<BWObject> spaceOrNull(const Ref<LXColorSpace>& space) {
  return space ? Ref<BWObject>(space) : Ref<BWObject>(BWNull::null());
}

struct Setting {
  const char* key;
  Ref<BWObject> (*get)(const VL::Context&);  // null if the setting is write-only
  bool (*set)(VL::Context&, const BWObject*);
  // Read only by countsAsOption(), when a new context gets its options. Later changes rely on the
  // checks in the setter itself.
  enum Kind { Text, Number, Switch, ColorSpace } kind;
};

// A key must be listed here for changeContextSetting() to accept it. A new context gets its
// settings in this order.
constexpr Setting kSettings[] = {
    {kVLContextName, nullptr,
     [](VL::Context& c, const BWObject* o) {
       auto* text = bwCast<BWString>(o);
       if (text) c.setClientName(text->str());
       return text != nullptr;
     },
     Setting::Text},
    {kVLContextQuality, [](const VL::Context& c) -> Ref<BWObject> { return BWNumber::box(c.quality()); },
     [](VL::Context& c, const BWObject* o) {
       c.setQuality(o ? o->floatValue() : 0);
       return true;
     },
     Setting::Number},
    {kVLContextHLGOpticalScale,
     [](const VL::Context& c) -> Ref<BWObject> { return BWNumber::box(c.HLGOpticalScale()); },
     [](VL::Context& c, const BWObject* o) {
       // Nil is allowed and sets 0. An object of another type is refused and leaves the scale as
       // it was.
       if (o && !o->isKindOf<BWNumber>()) return false;
       c.setHLGOpticalScale(o ? o->floatValue() : 0);
       return true;
     },
     Setting::Number},
    {kVLContextHighQualityDownsample,
     [](const VL::Context& c) -> Ref<BWObject> { return BWNumber::box(c.downsampleQuality()); },
     setSwitch<[](VL::Context& c, bool on) { c.setDownsampleQuality(on); }>, Setting::Switch},
    {kVLContextAllowClampToAlpha,
     [](const VL::Context& c) -> Ref<BWObject> { return BWNumber::box(c.allowClampToAlpha()); },
     setSwitch<[](VL::Context& c, bool on) { c.setAllowClampToAlpha(on); }>, Setting::Switch},
    {kVLContextLossyCompressedIntermediates,
     [](const VL::Context& c) -> Ref<BWObject> { return BWNumber::box(c.lossyIntermediates()); },
     setSwitch<[](VL::Context& c, bool on) { c.setLossyIntermediates(on); }>, Setting::Switch},
    {kVLContextOutputColorSpace, [](const VL::Context& c) { return spaceOrNull(c.outputColorSpace()); },
     [](VL::Context& c, const BWObject* o) {
       const auto space = outputSpace(o);
       c.updateColorSpace(space);
       return static_cast<bool>(space);
     },
     Setting::ColorSpace},
    {kVLContextWorkingColorSpace, [](const VL::Context& c) { return spaceOrNull(c.workingColorSpace()); },
     [](VL::Context& c, const BWObject* o) {
       const auto space = workingSpace(o);
       c.updateWorkingSpace(space);
       return static_cast<bool>(space);
     },
     Setting::ColorSpace},
};

// Compares the text of the keys, not their addresses, as key is a string_view. Returns null for an
// unknown key.
const Setting* setting(std::string_view key) {
  for (auto& s : kSettings)
    if (s.key == key) return &s;
  return nullptr;
}

}  // namespace

void changeContextSetting(VL::Context& c, std::string_view key, const Any& value, const char* method) {
  // Happens before the key and the value are checked, so a refused change invalidates the
  // dictionary too.
  c.invalidate_switch_dictionary();
  const Setting* s = setting(key);
  if (!s)
    complain("%{public}s unsupported key %{public}@.", method, key);
  else if (!s->set(c, value.get()))
    complain("%{public}s unsupported object %{public}@ for key %{public}@.", method, value, key);
}

Ref<BWObject> contextSetting(const VL::Context& c, std::string_view key, const char* method) {
  const Setting* s = setting(key);
  // A write-only setting, such as the name, ends in the same message as an unknown key.
  if (s && s->get) return s->get(c);
  complain("%{public}s unsupported key %{public}@.", method, key);
  return nullptr;
}

// Reads a switch from the options. Returns nothing, with a message in the log, for any other value.
static std::optional<bool> OptionIsTrueOrFalse(const BWDictionary& options, const char* key) {
  const auto value = options[key];
  const auto on = asSwitch(value.get());
  if (value && !on) complain("Unsupported object %{public}@ for key %{public}@.", value, key);
  return on;
}

// Whether the options hold a suitable value of the setting. Colour spaces don't count, as they were read before the
// context was made.
static bool countsAsOption(const Setting& s, const BWDictionary& options) {
  switch (s.kind) {
    case Setting::Text: return options[s.key]->isKindOf<BWString>();
    case Setting::Number: return options[s.key]->isKindOf<BWNumber>();
    // Of these kinds, only a switch logs an unsuitable value here; text and numbers of the wrong
    // type are passed over silently.
    case Setting::Switch: return OptionIsTrueOrFalse(options, s.key).has_value();
    case Setting::ColorSpace: break;
  }
  return false;
}

void applyContextSettings(VL::Context& c, const BWDictionary& options, const char* method) {
  // Comes before the table is applied, so that a name given by kVLContextName replaces this one.
  if (options[kSkinframe]) c.setClientName(kSkinframe);
  for (auto& s : kSettings)
    if (options[s.key] && countsAsOption(s, options)) s.set(c, options[s.key].get());
  // The loop has skipped a scale of the wrong type without a word, so the message is given here.
  if (const auto scale = options[kVLContextHLGOpticalScale]; scale && !scale->isKindOf<BWNumber>())
    complain("%{public}s unsupported object %{public}@ for key kVLContextHLGOpticalScale.", method, scale);
  const auto isOn = [&](const char* key) { return asSwitch(options[key].get()); };
  // The switch may be true, false or not given, and only an explicit false turns the cache off.
  // The value -1 is also what WithoutCaching sets for a single render, after which it restores the
  // one from here.
  if (isOn(kVLContextCacheIntermediates) == false) c.setCacheVolatility(-1);
  // High priority wins if both are on. If neither is, the priority isn't touched.
  if (isOn(kVLContextPriorityRequestHigh) == true)
    c.setPriority(1);
  else if (isOn(kVLContextPriorityRequestLow) == true)
    c.setPriority(-1);
  if (const auto on = OptionIsTrueOrFalse(options, kVLContextEnableBlending)) c.setDefaultBlendingEnabled(*on);
}
