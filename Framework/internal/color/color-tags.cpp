/*
 * Translates between the colour tags of video surfaces and colour spaces, in both directions. Tags
 * are texts, which rowOf looks up in tables to get a number. From the numbers,
 * CreateColorSpaceFromInfo takes a named space, a coded one for PQ and HLG, or a profile that it
 * makes and caches. CopySurfaceColorSpace tries more direct sources first and uses the tags last.
 * CreateColorAttributesForColorSpace goes back from a space to tags by comparing its numbers with
 * the same primaries and with known curves.
 */
#include "color/color-tags.h"

#include <array>
#include <cmath>
#include <map>
#include <mutex>

#include "Basework/Basework.h"
#include "Lattix/Color/CodedSpaces.h"
#include "Lattix/Color/ColorSpaceDefinition.h"
#include "Lattix/Color/ToneCurve.h"
#include "Tintwell/Profile.h"
#include "color/color-space.h"
#include "core/log.h"
#include "format/pixel-format-type.h"

using namespace VL;

namespace {

// Codes of primaries and transfer functions in video streams (ITU-T H.273).
constexpr int kNotTold = 2, kITUR2020 = 9, kP22 = 22;
// The result of LXPrimariesWithCode is dereferenced untested, so a new row needs a code that the
// platform knows. Primaries that aren't told are taken as those of P22.
struct Primaries {
  const char* text;
  int code;
  bool describes;  // whether a colour space with these primaries gets this tag

  const LXPrimaries& xy() const { return *LXPrimariesWithCode(code == kNotTold ? kP22 : code); }
};
// As in the other tables for rowOf, the row without a text must stay last, since it answers for
// unknown tags.
constexpr Primaries primariesTable[] = {
    {kDQImageBufferColorPrimaries_ITU_R_709_2, 1, true}, {kDQImageBufferColorPrimaries_P3_D65, 12, true},
    {kDQImageBufferColorPrimaries_ITU_R_2020, 9, true},  {kDQImageBufferColorPrimaries_DCI_P3, 11, true},
    {kDQImageBufferColorPrimaries_EBU_3213, 5, false},   {kDQImageBufferColorPrimaries_SMPTE_C, 6, false},
    {kDQImageBufferColorPrimaries_P22, 22, false},       {nullptr, 2, false},
};

// Of these, only PQ and HLG are handed to the platform as codes. The others are compared here or
// appear in a profile's name.
enum : int { kUseGamma = 0, kPQ = 16, kHLG = 18, kSRGB = 19, kLinear = 20 };
// The gamma is for profiles. The rows of PQ and HLG don't use theirs, because those curves never
// get a profile, and the 1 of kUseGamma counts only if no gamma level is given.
constexpr struct Transfer {
  const char* text;
  int code;
  double gamma;
} transferTable[] = {
    {kDQImageBufferTransferFunction_UseGamma, kUseGamma, 1},
    {kDQImageBufferTransferFunction_ITU_R_709_2, 1, 1.961},
    {kDQImageBufferTransferFunction_SMPTE_240M_1995, 7, 1.961},
    {kDQImageBufferTransferFunction_ITU_R_2020, 14, 1.961},
    {kDQImageBufferTransferFunction_SMPTE_ST_2084_PQ, kPQ, 1},
    {kDQImageBufferTransferFunction_SMPTE_ST_428_1, 17, 1.8},
    {kDQImageBufferTransferFunction_ITU_R_2100_HLG, kHLG, 1},
    {kDQImageBufferTransferFunction_sRGB, kSRGB, 1},
    {kDQImageBufferTransferFunction_Linear, kLinear, 1},
    {nullptr, 2, 1.8},
};

// The standard is what SurfaceGetYCCMatrix returns: 0 for the two P3 matrices as well as for
// unknown tags.
constexpr struct Matrix {
  const char* text;
  int code;
  int32_t standard;
} matrixTable[] = {
    {kDQImageBufferYCbCrMatrix_ITU_R_709_2, 1, 709},
    {kDQImageBufferYCbCrMatrix_ITU_R_601_4, 6, 601},
    {kDQImageBufferYCbCrMatrix_SMPTE_240M_1995, 7, 240},
    {kDQImageBufferYCbCrMatrix_ITU_R_2020, 9, 2020},
    {kDQImageBufferYCbCrMatrix_DCI_P3, 11, 0},
    {kDQImageBufferYCbCrMatrix_P3_D65, 12, 0},
    {nullptr, 2, 0},
};

// Returns a tag's row in one of the tables above; the last row for unknown tags.
template <class Row, size_t N>
const Row& rowOf(const Ref<BWObject>& tag, const Row (&table)[N]) {
  // Tags that are missing or aren't strings end up in the last row too.
  const auto text = as<BWString>(tag);
  for (auto& row : table)
    if (text && row.text && text->str() == row.text) return row;
  return table[N - 1];
}

// These pairs give a space of the platform at once, without a profile and whatever the matrix is.
constexpr struct {
  int primaries, transfer;
  const char* name;
} namedSpaces[] = {
    {12, 1, kLXColorSpaceDisplayP3},
    {1, kSRGB, kLXColorSpaceSRGB},
    {1, kLinear, kLXColorSpaceLinearSRGB},
};

// Mind the order: the matrix comes before the curve here, but after it in the parameters of
// describe().
constexpr struct {
  int primaries, matrix, curve;
  const char* text;
} descriptions[] = {
    {1, 1, 1, "HDTV"},
    {6, 6, 1, "Composite NTSC"},
    {5, 6, 1, "Composite PAL"},
    {6, 7, 7, "HDTV Interim Color Implementation"},
    {11, 11, 14, "Digital Cinema P3"},
    {12, 12, 14, "D65 P3"},
};

// Combinations without a name of their own get their numbers instead, such as (9,14,9).
std::string describe(int primaries, int curve, int matrix) {
  for (auto& d : descriptions)
    if (d.primaries == primaries && d.matrix == matrix && d.curve == curve) return d.text;
  return bwFormat("Reelcase 'nclc' Video (%d,%d,%d)", primaries, curve, matrix);
}

}  // namespace

Ref<LXColorSpace> CreateColorSpaceFromInfo(const Ref<BWObject>& primariesTag, const Ref<BWObject>& transferTag,
                                           const Ref<BWObject>& matrixTag, const Ref<BWObject>& gammaLevel) {
  // Without primaries or a transfer function there is no answer and the caller must choose a
  // space. A missing matrix only changes the profile's name.
  if (!primariesTag || !transferTag) return nullptr;
  const Primaries& primaries = rowOf(primariesTag, primariesTable);
  const Transfer& transfer = rowOf(transferTag, transferTable);
  for (auto& n : namedSpaces)
    if (n.transfer == transfer.code && n.primaries == primaries.code) return LXColorSpaceCreateWithName(n.name);
  // ICC profiles can't contain these curves. If a video doesn't name its primaries, those of the curve's
  // standard are used.
  if (transfer.code == kPQ || transfer.code == kHLG) {
    // A PQ video with unknown primaries thus gets the codes 9 and 16.
    const int own = primaries.code == kNotTold ? kITUR2020 : primaries.code;
    return LXColorSpaceCreateWithCode({static_cast<uint16_t>(own), static_cast<uint16_t>(transfer.code)});
  }
  // Such profiles bypass the cache, because the key doesn't hold the gamma level: videos with 1.8
  // and 2.2 would otherwise share one space.
  const bool ownGamma = transfer.code == kUseGamma;
  const int matrix = rowOf(matrixTag, matrixTable).code;
  // Cached, since creating a profile takes longer than many filters, and each frame of a video asks for
  // one of a few dozen.
  static constinit std::mutex lock;
  // Never destroyed, so that threads still running while the process exits can use it.
  static auto& known = *new std::map<std::array<int, 3>, Ref<LXColorSpace>>;
  const std::array key{primaries.code, transfer.code, matrix};
  if (!ownGamma) {
    const std::lock_guard guard(lock);
    if (const auto found = known.find(key); found != known.end()) return found->second;
  }
  // Later frames find the cached space above and don't get here, which keeps a video from logging
  // this for every frame.
  if (!transfer.text)
    vl_logger_api().log(BWLog::Error,
                        "\"%@\" isn't a value of kDQImageBufferTransferFunctionKey: the video is read as SDR.",
                        transferTag);
  TintwellDescription d;
  d.primaries = primaries.xy();
  // A gamma level counts only together with the tag that asks for it; other tags use their table's
  // value.
  d.gamma = ownGamma && gammaLevel ? gammaLevel->doubleValue() : transfer.gamma;
  d.sRGBCurve = transfer.code == kSRGB;
  d.name = describe(primaries.code, ownGamma ? 2 : transfer.code, matrix);
  auto space = LXColorSpaceCreateWithICCData(TintwellMakeProfile(d));
  if (ownGamma) return space;
  // The lock isn't held while a profile is made, so two threads may make the same one. emplace
  // keeps the first, and both return that.
  const std::lock_guard guard(lock);
  return known.emplace(key, std::move(space)).first->second;
}

int32_t SurfaceGetYCCMatrix(const Ref<Plexa>& surface) {
  return rowOf(PlexaCopyValue(surface, kPlexaYCbCrMatrix), matrixTable).standard;
}

// The order is the rule here: a space set by the application wins over a stored property list,
// that over an ICC profile, and that over single tags.
Ref<LXColorSpace> CopySurfaceColorSpace(const Ref<Plexa>& surface) {
  const auto value = [&](const char* key) { return PlexaCopyValue(surface, key); };
  const uint32_t code = PlexaGetPixelFormat(surface);
  // These formats are settled by their code alone, before any tag is read.
  for (const uint32_t depth : {'fdep', 'fdis', 'hdep', 'hdis'})
    if (code == depth) return LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearGray);
  constexpr const char* kOwn = kDQImageBufferLXColorSpaceKey;
  if (auto space = given_ColorSpace(value(kOwn), kOwn)) return space;
  if (auto space = LXColorSpaceCreateWithPropertyList(value(kPlexaColorSpace))) return space;
  if (auto space = LXColorSpaceCreateWithICCData(as<BWData>(value(kDQImageBufferICCProfileKey)))) return space;
  const auto transfer = value(kPlexaTransferFunction);
  // One channel needs a gray space, so the primaries are ignored. Any transfer function but
  // linear, even a missing one, gives the gray space with gamma 2.2.
  if (format_is_luminance(format_from_PixelFormatType(code)))
    return LXColorSpaceCreateWithName(
        rowOf(transfer, transferTable).code == kLinear ? kLXColorSpaceLinearGray : kLXColorSpaceGenericGrayGamma2_2);
  auto space = CreateColorSpaceFromInfo(value(kPlexaColorPrimaries), transfer, value(kPlexaYCbCrMatrix),
                                        value(kPlexaGammaLevel));
  return space ? space : LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
}

// The tag for a transfer function, and the gamma if the tag needs one.
static std::pair<const char*, float> transferOf(const LXColorSpaceDefinition& d) {
  // PQ and HLG are settled before the curve is read. The caller must have made sure that there is
  // one.
  if (d.transfer == LXTransfer::PQ) return {kDQImageBufferTransferFunction_SMPTE_ST_2084_PQ, 0};
  if (d.transfer == LXTransfer::HLG) return {kDQImageBufferTransferFunction_ITU_R_2100_HLG, 0};
  const LXColorTRC& curve = *d.decode[0];
  // Goes before the test for a power, so that a linear curve gets its own tag and not a gamma of
  // 1.
  if (lxCurveIsLinear(curve)) return {kDQImageBufferTransferFunction_Linear, 0};
  if (LXColorTRCGetGammaID(curve.function()) == kLXColorGammaSRGB) return {kDQImageBufferTransferFunction_sRGB, 0};
  if (curve.function().type == kLXColorTRCPower) return {kDQImageBufferTransferFunction_UseGamma, curve.function().g};
  // Compares values and not parameters, at a dark, a middle and a bright point, and only if both
  // curves are of the same type.
  const auto& video = LXColorSpaceCreateWithName(kLXColorSpaceITUR_709)->definition().decode[0]->function();
  bool same = video.type == curve.function().type;
  for (const double x : {0.05, 0.3, 0.7})
    same = same && std::fabs(lxEvaluateCurve(curve.function(), x) - lxEvaluateCurve(video, x)) < 1e-5;
  return {same ? kDQImageBufferTransferFunction_ITU_R_709_2 : nullptr, 0};
}

Ref<BWDictionary> CreateColorAttributesForColorSpace(const Ref<LXColorSpace>& space) {
  if (!space) return nullptr;
  const auto& d = space->definition();
  // Tags can tell only one curve for all channels and a set of primaries, so spaces with tables or
  // differing curves have none.
  if (!d.decode[0] || d.hasTables[false] || !d.hasOneCurve()) return nullptr;
  // A sampled curve has no tag either, but for PQ and HLG the transfer function is enough.
  if (d.transfer == LXTransfer::Curve && d.decode[0]->function().type == kLXColorTRCSampled) return nullptr;
  auto attributes = make<BWDictionary>();
  for (auto& row : primariesTable) {
    if (!row.describes) continue;
    LXColorSpaceDefinition reference;
    lxSetPrimaries(reference, row.xy());
    double apart = 0;
    // The greatest difference between the two matrices decides. If no row is near enough, the
    // result has no tag for primaries.
    for (size_t i = 0; i < 9; i++) apart = std::max(apart, std::fabs(reference.toXYZ[i] - d.toXYZ[i]));
    if (apart > 2e-4) continue;  // profiles round the primaries
    attributes->set(kDQImageBufferColorPrimariesKey, row.text);
    break;
  }
  const auto [transfer, gamma] = transferOf(d);
  attributes->set(kDQImageBufferTransferFunctionKey, transfer);
  // Rounded to four decimals, so 2.19921875 becomes 2.1992. A gamma of 0 means that the tag needs
  // none.
  if (gamma) attributes->set(kDQImageBufferGammaLevelKey, std::round(gamma * 10000) / 10000);
  return attributes;
}
