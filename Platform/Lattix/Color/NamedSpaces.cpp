/*
 * Keeps the built-in colour spaces as a constant table and creates each one when it is first
 * requested. A lookup by name finds the row, turns it into a definition and publishes the finished
 * object in an atomic slot with the row's index. Later calls and other threads then get the same
 * object. The curves defined here and the connection space are also created once and never
 * destroyed, so they can still be used while the process exits.
 */
#include "Lattix/Color/NamedSpaces.h"

#include <atomic>

#include "Basework/Log.h"
#include "Lattix/Color/ToneCurve.h"

static constexpr LXChromaticity kD65{0.3127, 0.329};
static constexpr LXPrimaries k709{{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, kD65};
static constexpr LXPrimaries kP3{{0.68, 0.32}, {0.265, 0.69}, {0.15, 0.06}, kD65};
static constexpr LXPrimaries k2020{{0.708, 0.292}, {0.17, 0.797}, {0.131, 0.046}, kD65};
static constexpr LXPrimaries kAdobe{{0.64, 0.33}, {0.21, 0.71}, {0.15, 0.06}, kD65};
static constexpr LXPrimaries kGeneric{{0.63, 0.34}, {0.295, 0.605}, {0.155, 0.077}, kD65};

// Each exponent gets its own function, whose address can be stored in the table of spaces:
// power<1800> is the exponent 1.8. Spaces with the same exponent share one curve object, so their
// curves compare as equal without a look at the numbers.
template <int thousandths>
static const Ref<LXColorTRC>& power() {
  static const auto& curve = *new Ref<LXColorTRC>(lxPowerCurve(thousandths / 1000.0));
  return curve;
}
// The exponent is 2.19921875, which isn't a whole number of thousandths and so can't be had from
// power().
static const Ref<LXColorTRC>& adobe() {
  static const auto& curve = *new Ref<LXColorTRC>(lxPowerCurve(563 / 256.0));
  return curve;
}
static const Ref<LXColorTRC>& video() {
  // Decodes to linear light: ((x + 0.099) / 1.099)^(1 / 0.45) from 0.081 up, and x / 4.5 below.
  // Both parts give about 0.018 at 0.081, so the curve has no visible step there.
  static const auto& curve = *new Ref<LXColorTRC>(
      make<LXColorTRC>(LXColorTRCFunction{kLXColorTRCType3, 1 / 0.45f, 1 / 1.099f, 0.099f / 1.099f, 1 / 4.5f, 0.081f}));
  return curve;
}

// The order of the rows is free, but LXColorSpaceCreateWithName() has one slot for each row and
// room for 64. A name must occur only once, as the first match is used.
std::span<const LXNamedSpace> lxNamedSpaces() {
  constexpr auto RGB = kLXColorSpaceModelRGB, Gray = kLXColorSpaceModelMonochrome;
  // For PQ and HLG rows the transfer decides how values are converted. Their linear curve isn't
  // applied by the conversion steps, but it must be there, because a definition without curves or
  // tables counts as neither readable nor writable.
  constexpr auto Curve = LXTransfer::Curve, PQ = LXTransfer::PQ, HLG = LXTransfer::HLG;
  // The table stores functions instead of curves. This keeps it constexpr, and a curve is only
  // created when a space needs it.
  constexpr auto& linear = lxLinearCurve;
  constexpr auto& srgb = lxSRGBCurve;
  // Generic gray gamma 2.2 has the sRGB curve, which is close to its name. Gray files without a profile are read in
  // this space, so that they look like the same values in sRGB.
  // clang-format off
  static constexpr LXNamedSpace spaces[] = {
    {kLXColorSpaceSRGB,                    "sRGB IEC61966-2.1",       RGB,  &k709,     srgb,        Curve, false, {1, 13}},
    {kLXColorSpaceExtendedSRGB,            "Extended sRGB",           RGB,  &k709,     srgb,        Curve, true,  {}},
    {kLXColorSpaceLinearSRGB,              "Linear sRGB",             RGB,  &k709,     linear,      Curve, false, {1, 8}},
    {kLXColorSpaceExtendedLinearSRGB,      "Extended linear sRGB",    RGB,  &k709,     linear,      Curve, true,  {}},
    {kLXColorSpaceDisplayP3,               "Display P3",              RGB,  &kP3,      srgb,        Curve, false, {12, 13}},
    {kLXColorSpaceExtendedDisplayP3,       "Extended Display P3",     RGB,  &kP3,      srgb,        Curve, true,  {}},
    {kLXColorSpaceLinearDisplayP3,         "Linear Display P3",       RGB,  &kP3,      linear,      Curve, false, {12, 8}},
    {kLXColorSpaceExtendedLinearDisplayP3, "Extended linear P3",      RGB,  &kP3,      linear,      Curve, true,  {}},
    {kLXColorSpaceDisplayP3_PQ,            "Display P3 PQ",           RGB,  &kP3,      linear,      PQ,    false, {12, 16}},
    {kLXColorSpaceDisplayP3_HLG,           "Display P3 HLG",          RGB,  &kP3,      linear,      HLG,   false, {12, 18}},
    {kLXColorSpaceITUR_709,                "Rec. ITU-R BT.709",       RGB,  &k709,     video,       Curve, false, {1, 1}},
    {kLXColorSpaceITUR_709_PQ,             "Rec. ITU-R BT.709 PQ",    RGB,  &k709,     linear,      PQ,    false, {1, 16}},
    {kLXColorSpaceITUR_709_HLG,            "Rec. ITU-R BT.709 HLG",   RGB,  &k709,     linear,      HLG,   false, {1, 18}},
    {kLXColorSpaceITUR_2020,               "Rec. ITU-R BT.2020",      RGB,  &k2020,    video,       Curve, false, {9, 14}},
    {kLXColorSpaceExtendedITUR_2020,       "Extended BT.2020",        RGB,  &k2020,    video,       Curve, true,  {}},
    {kLXColorSpaceLinearITUR_2020,         "Linear BT.2020",          RGB,  &k2020,    linear,      Curve, false, {9, 8}},
    {kLXColorSpaceExtendedLinearITUR_2020, "Extended linear BT.2020", RGB,  &k2020,    linear,      Curve, true,  {}},
    {kLXColorSpaceITUR_2100_PQ,            "Rec. ITU-R BT.2100 PQ",   RGB,  &k2020,    linear,      PQ,    false, {9, 16}},
    {kLXColorSpaceITUR_2100_HLG,           "Rec. ITU-R BT.2100 HLG",  RGB,  &k2020,    linear,      HLG,   false, {9, 18}},
    {kLXColorSpaceAdobeRGB1998,            "Adobe RGB (1998)",        RGB,  &kAdobe,   adobe,       Curve, false, {}},
    {kLXColorSpaceGenericRGB,              "Generic RGB",             RGB,  &kGeneric, power<1800>, Curve, false, {}},
    {kLXColorSpaceGenericRGBLinear,        "Generic linear RGB",      RGB,  &kGeneric, linear,      Curve, false, {}},
    {kLXColorSpaceGenericGray,             "Generic gray",            Gray, &k709,     power<1800>, Curve, false, {}},
    {kLXColorSpaceGenericGrayGamma2_2,     "Generic gray gamma 2.2",  Gray, &k709,     srgb,        Curve, false, {}},
    {kLXColorSpaceLinearGray,              "Linear gray",             Gray, &k709,     linear,      Curve, false, {}},
    {kLXColorSpaceExtendedLinearGray,      "Extended linear gray",    Gray, &k709,     linear,      Curve, true,  {}},
  };
  // clang-format on
  return spaces;
}

void lxSetPrimaries(LXColorSpaceDefinition& d, const LXPrimaries& primaries) {
  const LXMatrix3 xyz = LXPrimariesToXYZ(primaries);
  // Taken before the adaptation, so that the weights are those of the space's own white. The
  // middle row of the adapted matrix differs slightly.
  d.luminance = {xyz[3], xyz[4], xyz[5]};
  // The adaptation is the left factor because it works on XYZ, after the primaries have been
  // applied.
  d.toXYZ = LXMatrix3Multiply(LXAdaptationToD50(LXChromaticityToXYZ(primaries.white)), xyz);
}

// Leaves everything that only profiles or calibrated spaces have at its default. Gray spaces get
// primaries too, though their conversions use just the first channel.
std::unique_ptr<LXColorSpaceDefinition> lxDefineNamedSpace(const LXNamedSpace& space) {
  auto d = std::make_unique<LXColorSpaceDefinition>();
  d->name = space.name;
  d->description = space.description;
  d->model = space.model;
  d->components = space.model == kLXColorSpaceModelRGB ? 3 : 1;
  // All three channels get the same object, also for gray, so hasOneCurve() is true for each named
  // space.
  d->decode.fill(space.curve());
  d->transfer = space.transfer;
  d->extended = space.extended;
  d->code = space.code;
  lxSetPrimaries(*d, *space.primaries);
  return d;
}

// Repeated calls with a name return the same object. Code such as LXColorCreateCopyInSRGB() and
// the shortcut for equal spaces in lxMakeSteps() can therefore compare identities.
Ref<LXColorSpace> LXColorSpaceCreateWithName(std::string_view name) {
  static std::atomic<LXColorSpace*> shared[64];
  const auto spaces = lxNamedSpaces();
  for (size_t i = 0; i < spaces.size(); i++) {
    if (name != spaces[i].name) continue;
    // Acquire pairs with the release in the exchange below, so a thread that sees the pointer also
    // sees the finished definition.
    LXColorSpace* space = shared[i].load(std::memory_order_acquire);
    if (!space) {
      // Two threads may both get here. The exchange succeeds for one, whose object is leaked into
      // the slot. For the other it fails and sets `space` to the winner's object, and its own is
      // released at the end of the block.
      auto made = make<LXColorSpace>(lxDefineNamedSpace(spaces[i]));
      // The table keeps its reference forever. Another thread may have created the space first.
      if (shared[i].compare_exchange_strong(space, made.get(), std::memory_order_acq_rel)) space = made.leak();
    }
    return space;
  }
  // Logged, because a caller for whom nil means "no colour space" wouldn't notice the mistake.
  BWLog("org.velorin", "color").log(BWLog::Error, "There is no colour space named '%s'.", name);
  return nullptr;
}

// Linear (1, 1, 1) becomes D50 here, as in the other spaces, so matrices to and from this space
// need no further adaptation.
const LXColorSpaceDefinition& lxConnectionSpace() {
  static const auto& space = *[] {
    auto d = std::make_unique<LXColorSpaceDefinition>();
    d->decode.fill(lxLinearCurve());
    // Only the diagonal of the identity matrix changes, at the indices 0, 4 and 8.
    for (size_t i = 0; i < 3; i++) d->toXYZ[4 * i] = LXWhiteD50[i];
    return d.release();
  }();
  return space;
}
