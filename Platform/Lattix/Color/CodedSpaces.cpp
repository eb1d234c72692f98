/*
 * Turns pairs of H.273 codes for primaries and transfer into shared colour spaces.
 * LXColorSpaceCreateWithCode fills in what is not told, then looks in a map guarded by a lock. On
 * a miss, makeSpace combines the table of primaries with the curve from transferOf, preferring an
 * equivalent named space to a new definition. Unknown codes come back as nil.
 */
#include "Lattix/Color/CodedSpaces.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>

#include "Lattix/Color/NamedSpaces.h"
#include "Lattix/Color/ToneCurve.h"

namespace {

constexpr uint16_t kNotTold = 2;
constexpr LXColorCode kSRGB{1, 13};

constexpr LXChromaticity kC{0.310, 0.316}, kD65{0.3127, 0.3290};
// Each entry lists red, green, blue and white as x and y chromaticities.
constexpr struct {
  int code;
  LXPrimaries primaries;
} kPrimaries[] = {
    {1, {{0.640, 0.330}, {0.300, 0.600}, {0.150, 0.060}, kD65}},              // ITU-R BT.709, sRGB
    {4, {{0.670, 0.330}, {0.210, 0.710}, {0.140, 0.080}, kC}},                // ITU-R BT.470, system M
    {5, {{0.640, 0.330}, {0.290, 0.600}, {0.150, 0.060}, kD65}},              // ITU-R BT.601 with 625 lines
    {6, {{0.630, 0.340}, {0.310, 0.595}, {0.155, 0.070}, kD65}},              // ITU-R BT.601 with 525 lines
    {7, {{0.630, 0.340}, {0.310, 0.595}, {0.155, 0.070}, kD65}},              // SMPTE ST 240
    {8, {{0.681, 0.319}, {0.243, 0.692}, {0.145, 0.049}, kC}},                // generic film
    {9, {{0.708, 0.292}, {0.170, 0.797}, {0.131, 0.046}, kD65}},              // ITU-R BT.2020 and BT.2100
    {11, {{0.680, 0.320}, {0.265, 0.690}, {0.150, 0.060}, {0.3140, 0.351}}},  // digital cinema
    {12, {{0.680, 0.320}, {0.265, 0.690}, {0.150, 0.060}, kD65}},             // Display P3
    {22, {{0.630, 0.340}, {0.295, 0.605}, {0.155, 0.077}, kD65}},             // EBU Tech 3213
};

// PQ and HLG are told by `kind` alone; their `curve` stays linear.
struct Transfer {
  LXTransfer kind = LXTransfer::Curve;
  Ref<LXColorTRC> curve = lxLinearCurve();
};

std::optional<Transfer> transferOf(int code) {
  const auto curve = [](Ref<LXColorTRC> c) { return Transfer{LXTransfer::Curve, std::move(c)}; };
  const auto formula = [&](const LXColorTRCFunction& f) { return curve(make<LXColorTRC>(f)); };
  switch (code) {
    case 4: return curve(lxPowerCurve(2.2));
    case 5: return curve(lxPowerCurve(2.8));
    // Below 0.0912 the curve is the line v / 4, above it ((v + 0.1115) / 1.1115) ^ (1 / 0.45).
    // Both give about 0.0228 where they meet.
    case 7: return formula({kLXColorTRCType3, 1 / 0.45f, 1 / 1.1115f, 0.1115f / 1.1115f, 0.25f, 0.0912f});
    case 8: return Transfer();
    case 13: return curve(lxSRGBCurve());
    case 16: return Transfer{LXTransfer::PQ};
    // The factor 52.37 / 48 is moved inside the power, hence its root: (a * v) ^ 2.6 gives about
    // 1.091 for v = 1.
    case 17: return formula({kLXColorTRCType1, 2.6f, std::pow(52.37f / 48, 1 / 2.6f)});
    case 18: return Transfer{LXTransfer::HLG};
    // BT.709, BT.601 and BT.2020 have the same curve. Codes 11 and 12 only extend it to values outside 0 to 1.
    case 1:
    case 6:
    case 11:
    case 12:
    case 14:
    case 15: return curve(LXColorSpaceCreateWithName(kLXColorSpaceITUR_709)->definition().decode[0]);
    default: return {};
  }
}

// Returns a named space if one has the same primaries and curve.
Ref<LXColorSpace> makeSpace(LXColorCode code, LXColorSpaceModel model) {
  const auto* primaries = LXPrimariesWithCode(code.primaries);
  const auto transfer = transferOf(code.transfer);
  const bool gray = model == kLXColorSpaceModelMonochrome;
  // Gray needs known primaries too, although they don't affect which space is chosen or how it is
  // defined.
  if (!primaries || !transfer || (gray && transfer->kind != LXTransfer::Curve)) return nullptr;
  for (auto& named : lxNamedSpaces())
    if (named.model == model && !named.extended && named.transfer == transfer->kind &&
        named.curve() == transfer->curve && (gray || named.code.primaries == code.primaries))
      return LXColorSpaceCreateWithName(named.name);
  auto d = std::make_unique<LXColorSpaceDefinition>();
  d->description = bwFormat("ITU-T H.273 (%d, %d)", code.primaries, code.transfer);
  d->model = model;
  d->components = gray ? 1 : 3;
  d->decode.fill(transfer->curve);
  d->transfer = transfer->kind;
  d->code = code;
  // Gray spaces are all defined with the primaries of sRGB, which is why the search above ignores
  // theirs.
  lxSetPrimaries(*d, gray ? *LXPrimariesWithCode(kSRGB.primaries) : *primaries);
  return make<LXColorSpace>(std::move(d));
}

}  // namespace

// The result points into the constant table, so it stays valid and must not be freed.
const LXPrimaries* LXPrimariesWithCode(int code) {
  const auto* found = std::ranges::find(kPrimaries, code, [](auto& p) { return p.code; });
  return found == std::end(kPrimaries) ? nullptr : &found->primaries;
}

LXColorCode LXColorSpaceGetCode(const Ref<LXColorSpace>& space) {
  return space ? space->definition().code : LXColorCode();
}

Ref<LXColorSpace> LXColorSpaceCreateWithCode(LXColorCode code, LXColorSpaceModel model) {
  if (code == LXColorCode()) return nullptr;
  // Done before the key is made, so that {9, 2} and {9, 13} share one entry.
  if (code.primaries == kNotTold) code.primaries = kSRGB.primaries;
  if (code.transfer == kNotTold) code.transfer = kSRGB.transfer;
  static constinit std::mutex lock;
  // Never destroyed, so that calls during the program's exit still find it.
  static auto& known = *new std::map<std::array<int, 3>, Ref<LXColorSpace>>;
  const std::array key{int{code.primaries}, int{code.transfer}, int{model}};
  {
    const std::lock_guard guard(lock);
    if (const auto found = known.find(key); found != known.end()) return found->second;
  }
  auto space = makeSpace(code, model);
  if (!space) return nullptr;  // not cached, since files can contain any number of wrong codes
  const std::lock_guard guard(lock);
  // The space was made without the lock, so another thread may have added the same one. emplace
  // then keeps the earlier object, and both callers get that.
  return known.emplace(key, std::move(space)).first->second;
}
