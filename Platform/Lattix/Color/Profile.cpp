/*
 * Turns ICC profiles into colour space definitions and back, and builds lcms2 conversions for CMYK
 * and L*a*b* pixels. For RGB, a cicp tag with PQ or HLG settles everything; otherwise the profile
 * is checked for tables and then read as a matrix with a curve per channel. A curve stays a
 * formula only if it can be inverted, else it becomes samples that must end higher than they
 * start. Pixels are converted in place into an RGB space, which is returned together with the
 * function because the values mean nothing without it.
 */
#include "Lattix/Color/Profile.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "Basework/Formats/BigEndian.h"
#include "Basework/Formats/UTF8.h"
#include "Lattix/Color/ForeignColors.h"
#include "Lattix/Color/NamedSpaces.h"
#include "Lattix/Color/OpenProfile.h"
#include "Lattix/Color/ProfileTables.h"
#include "Lattix/Color/ToneCurve.h"
#include "Lattix/Color/ToneMapping.h"

namespace {

using Profile = LXOpenProfile;
struct FreeCurve {
  void operator()(cmsToneCurve* c) const { cmsFreeToneCurve(c); }
};
using Curve = std::unique_ptr<cmsToneCurve, FreeCurve>;
struct DeleteTransform {
  void operator()(void* t) const { cmsDeleteTransform(t); }
};
using Transform = std::unique_ptr<void, DeleteTransform>;

// Tells whether lxInverseCurve can work with the formula, since that divides by g and a, and by c
// for the types with a linear part. A tiny c is accepted if d <= 0, because the linear part then
// covers no positive input. Comparisons with NaN fail, so such formulas are refused.
bool hasInverse(const LXColorTRCFunction& k) {
  if (!(k.g > 0.01f && k.g < 1000)) return false;
  return k.type == kLXColorTRCPower || (k.a > 0.001f && (k.type < kLXColorTRCType3 || k.c > 1e-5f || k.d <= 0));
}

// lcms2 rejects tables of more than 32,767 values as an attack. This reads them directly; they are resampled to
// a shorter table.
std::vector<float> readLongTable(const Profile& p, cmsTagSignature signature) {
  constexpr size_t kHeader = 12;  // type, four reserved bytes and the number of values
  // Without a buffer the call returns only the size. A missing tag gives 0 and is rejected by the
  // header check below.
  std::vector<uint8_t> tag(cmsReadRawTag(p.get(), signature, nullptr, 0));
  if (cmsReadRawTag(p.get(), signature, tag.data(), static_cast<cmsUInt32Number>(tag.size())) != tag.size()) return {};
  if (tag.size() < kHeader || !std::equal(tag.begin(), tag.begin() + 4, "curv")) return {};
  const size_t count = BWBigNumber(tag, 8);
  // Counts of 0 and 1 stand for the identity and a plain gamma, not for a table. The division
  // avoids an overflow in the check that all values are present: 65,536 values need a tag of 12 +
  // 131,072 bytes.
  if (count < 2 || count > (tag.size() - kHeader) / 2) return {};
  std::vector<float> samples(count);
  for (size_t i = 0; i < count; i++) samples[i] = static_cast<float>(BWBigNumber(tag, kHeader + 2 * i, 2)) / 65535;
  return samples;
}

// The parametric curve if it is invertible, otherwise a table.
Ref<LXColorTRC> readCurve(const Profile& p, cmsTagSignature signature) {
  const auto* curve = lxReadTag<cmsToneCurve>(p, signature);
  if (curve)
    if (auto formula = lxFormulaOf(*curve); formula && hasInverse(formula->function())) return formula;
  // No curve means that lcms2 found none or refused it. Only a long table can still be read then;
  // for a missing tag the result is empty.
  std::vector<float> samples = curve ? lxSamplesOf(*curve) : readLongTable(p, signature);
  if (samples.empty()) return nullptr;
  // inverseSamples searches forward through rising values, so a table that is flat or falls
  // overall is of no use.
  if (!std::ranges::all_of(samples, [](float v) { return std::isfinite(v); }) || !(samples.back() > samples.front()))
    return nullptr;
  return lxCurveFromSamples(std::move(samples));
}

// Gray profiles map to luminance (XYZ) or to lightness (L*a*b*).
Ref<LXColorTRC> readGrayCurve(const Profile& p) {
  const auto curve = readCurve(p, cmsSigGrayTRCTag);
  // With L*a*b* the curve yields lightness from 0 to 1, so each sample is converted to light. A
  // lightness of 0.5 becomes (0.66 / 1.16)^3, about 0.184.
  if (!curve || cmsGetPCS(p.get()) != cmsSigLabData) return curve;
  std::vector<float> samples(kLXCurveSamples);
  for (size_t i = 0; i < kLXCurveSamples; i++)
    samples[i] = static_cast<float>(
        lxLightFromLightness(lxEvaluateCurve(curve->function(), static_cast<double>(i) / (kLXCurveSamples - 1))));
  return lxCurveFromSamples(std::move(samples));
}

bool same(const LXColorTRC& a, const LXColorTRC& b) {
  for (int i = 0; i <= 64; i++)
    if (std::fabs(lxEvaluateCurve(a.function(), i / 64.0) - lxEvaluateCurve(b.function(), i / 64.0)) > 1e-4)
      return false;
  return true;
}

// Fills the curves, the matrix and the luminance weights. On failure some of them may already be
// set, so the caller has to clear the curves.
bool readMatrixAndCurves(const Profile& p, LXColorSpaceDefinition& d) {
  static constexpr cmsTagSignature curves[] = {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag};
  static constexpr cmsTagSignature colors[] = {cmsSigRedColorantTag, cmsSigGreenColorantTag, cmsSigBlueColorantTag};
  // lcms2 returns the same object for tags that share their data, so comparing pointers is enough
  // to find a shared curve and read it once.
  const auto* first = lxReadTag<cmsToneCurve>(p, curves[0]);
  for (int i = 0; i < 3; i++) {
    const auto* xyz = lxReadTag<cmsCIEXYZ>(p, colors[i]);
    const auto* curve = lxReadTag<cmsToneCurve>(p, curves[i]);
    // All channels may share one curve.
    d.decode[i] = i > 0 && curve && curve == first ? d.decode[0] : readCurve(p, curves[i]);
    if (!xyz || !d.decode[i]) return false;
    // Each colorant is a column of the matrix; the rows are X, Y and Z.
    d.toXYZ[i] = xyz->X, d.toXYZ[3 + i] = xyz->Y, d.toXYZ[6 + i] = xyz->Z;
  }
  // Red and blue (0 and 2) are compared with green. Curves that agree within 0.0001 at 65 points
  // become one object, even if the profile stores them separately.
  for (int i = 0; i < 3; i += 2)
    if (d.decode[i] != d.decode[1] && same(*d.decode[i], *d.decode[1])) d.decode[i] = d.decode[1];
  LXMatrix3Whiten(d.toXYZ);
  // The inverse is computed only as a test and then dropped. Colorants that lie almost in one
  // plane give huge values or NaN, and both fail the comparison below.
  LXMatrix3 inverse;
  if (!LXMatrix3Invert(d.toXYZ, inverse)) return false;
  for (int i = 0; i < 9; i++)
    if (!(std::fabs(inverse[i]) < 1000)) return false;
  d.luminance = {d.toXYZ[3], d.toXYZ[4], d.toXYZ[5]};
  return true;
}

std::string readDescription(const Profile& p) {
  wchar_t text[256] = {};
  if (!cmsGetProfileInfo(p.get(), cmsInfoDescription, "en", "US", text, sizeof text)) return {};
  std::string utf8;
  // Stops before the last element, which stays zero, so the text needs no terminator of its own.
  // Surrogates and characters from 0x10000 up are dropped without a replacement.
  for (size_t i = 0; i < std::size(text) - 1 && text[i]; i++)
    if (const auto c = static_cast<uint32_t>(text[i]); c < 0x10000 && (c < 0xd800 || c > 0xdfff)) bwAppendUTF8(utf8, c);
  return utf8;
}

// Null if the table has no such name. The gray case of lxDefinitionFromProfile dereferences the
// result directly, so linear gray must stay in the table.
const LXNamedSpace* namedSpace(std::string_view name) {
  for (auto& space : lxNamedSpaces())
    if (name == space.name) return &space;
  return nullptr;
}

// The cicp tag: type, four reserved bytes, primaries, transfer function, matrix and range.
constexpr size_t kSignalTag = 12;
// lcms2 2.14 expects four more reserved bytes before the numbers. It wrote the tag like that to earlier profiles
// of this library.
constexpr size_t kLongSignalTag = 16;

// Reads the primaries and transfer function of PQ and HLG from the cicp tag.
bool readSignal(const Profile& p, LXColorSpaceDefinition& d) {
  std::array<uint8_t, kLongSignalTag> tag{};
  const size_t size = cmsReadRawTag(p.get(), cmsSigcicpTag, tag.data(), tag.size());
  if (size < kSignalTag) return false;
  // Primaries code 0 is reserved, so a zero at byte 8 of a 16-byte tag marks the longer layout.
  // BT.2020 with PQ has 9 and 16 at bytes 8 and 9 of the short tag, but at 12 and 13 of the long
  // one.
  const uint8_t* code = &tag[size == kLongSignalTag && !tag[8] ? 12 : 8];
  const auto coded = LXColorSpaceCreateWithCode({code[0], code[1]});
  if (!LXColorSpaceIsHDR(coded)) return false;
  const LXColorSpaceDefinition& told = coded->definition();
  d.transfer = told.transfer;
  d.code = told.code;
  d.decode = told.decode;
  d.toXYZ = told.toXYZ;
  d.luminance = told.luminance;
  return true;
}

}  // namespace

std::unique_ptr<LXColorSpaceDefinition> lxDefinitionFromProfile(const Ref<BWData>& data) {
  const Profile p = data ? lxOpenProfile(*data) : nullptr;
  if (!p) return nullptr;
  const auto deviceClass = cmsGetDeviceClass(p.get());
  // Device links, abstract profiles and named colour profiles don't describe the space of an
  // image.
  if (deviceClass != cmsSigInputClass && deviceClass != cmsSigDisplayClass && deviceClass != cmsSigOutputClass &&
      deviceClass != cmsSigColorSpaceClass)
    return nullptr;
  auto d = std::make_unique<LXColorSpaceDefinition>();
  d->profile = data;
  d->description = readDescription(p);
  switch (cmsGetColorSpace(p.get())) {
    case cmsSigGrayData:
      d->model = kLXColorSpaceModelMonochrome;
      d->components = 1;
      d->decode.fill(readGrayCurve(p));
      lxSetPrimaries(*d, *namedSpace(kLXColorSpaceLinearGray)->primaries);
      return d->isReadable() ? std::move(d) : nullptr;
    case cmsSigRgbData:
      // The curves in a PQ or HLG profile may be just a fallback like that of signalCurve, so they
      // must not be read once the signal is known. The RGB case sets neither model nor components
      // and relies on their defaults.
      if (readSignal(p, *d)) return d;
      // Tables take precedence over curves and a matrix. Those are used in a direction that has no table.
      for (const bool intoSpace : {false, true}) d->hasTables[intoSpace] = lxHasTables(p, intoSpace);
      // Clears curves that were read before the failure, so that no incomplete set is used.
      if (!readMatrixAndCurves(p, *d)) d->decode.fill(nullptr);
      return d->isReadable() ? std::move(d) : nullptr;
    // For inks neither curves nor a matrix are read. LXForeignColorsFromInks opens the profile
    // again and leaves the conversion to lcms2.
    case cmsSigCmykData:
      d->model = kLXColorSpaceModelCMYK;
      d->components = 4;
      return d;
    case cmsSigLabData: d->model = kLXColorSpaceModelLab; return d;
    default: return nullptr;
  }
}

// A fallback curve for applications that support neither PQ nor HLG. It keeps the brightness of grays up to white.
static Curve signalCurve(LXTransfer transfer) {
  std::vector<float> samples(4096);
  for (size_t i = 0; i < samples.size(); i++) {
    const double x = static_cast<double>(i) / static_cast<double>(samples.size() - 1);
    // With d = 1/12 the factor 12 · d cancels, which leaves scene light from 0 to 1. A signal of
    // 0.5 gives 1/12. The system gamma then turns it into the light of the display.
    const double scene = lxEvaluateCurve({.type = kLXColorTRCHLGInverse, .d = 1 / 12.0f}, x);
    const double light =
        transfer == LXTransfer::PQ ? lxLightFromPQ(x) * kLXPQPeak : std::pow(scene, kLXHLGSystemGamma) * kLXHLGPeak;
    // Reference white becomes 1, and everything brighter is cut off there.
    samples[i] = static_cast<float>(std::min(light / LXColorConversionOptions().referenceWhite, 1.0));
  }
  return Curve(cmsBuildTabulatedToneCurveFloat(nullptr, static_cast<cmsUInt32Number>(samples.size()), samples.data()));
}

static Curve writtenCurve(const LXColorTRC& curve) {
  const LXColorTRCFunction& k = curve.function();
  if (k.type == kLXColorTRCSampled)
    return Curve(
        cmsBuildTabulatedToneCurveFloat(nullptr, static_cast<cmsUInt32Number>(k.samples.size()), k.samples.data()));
  // The order is that of lcms2, and its types are one higher than ours. lxFormulaOf does the
  // reverse, so the two must change together.
  const double parameters[] = {k.g, k.a, k.b, k.c, k.d, k.e, k.f, 0, 0, 0};
  return Curve(cmsBuildParametricToneCurve(nullptr, k.type + 1, parameters));
}

static bool writeText(const Profile& p, cmsTagSignature signature, const std::string& text) {
  cmsMLU* mlu = cmsMLUalloc(nullptr, 1);
  // lcms2 stores its own copy of the text, so it is freed on success and failure alike. cmsMLUfree
  // accepts null.
  const bool written = mlu && cmsMLUsetASCII(mlu, "en", "US", text.c_str()) && cmsWriteTag(p.get(), signature, mlu);
  cmsMLUfree(mlu);
  return written;
}

static bool writeColors(const Profile& p, const LXColorSpaceDefinition& d) {
  static constexpr cmsTagSignature curves[] = {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag};
  static constexpr cmsTagSignature colors[] = {cmsSigRedColorantTag, cmsSigGreenColorantTag, cmsSigBlueColorantTag};
  for (int i = 0; i < 3; i++) {
    const cmsCIEXYZ xyz{d.toXYZ[i], d.toXYZ[3 + i], d.toXYZ[6 + i]};
    const Curve curve = d.transfer == LXTransfer::Curve ? writtenCurve(*d.decode[i]) : signalCurve(d.transfer);
    if (!curve || !cmsWriteTag(p.get(), colors[i], &xyz)) return false;
    // Red is always written in full, and first, because a link needs an existing tag. With one
    // curve, green and blue then refer to its data.
    if (i > 0 && d.hasOneCurve() ? !cmsLinkTag(p.get(), curves[i], curves[0])
                                 : !cmsWriteTag(p.get(), curves[i], curve.get()))
      return false;
  }
  // Written as raw bytes to get the 12-byte layout, whatever layout lcms2 itself would use. The
  // last two numbers are matrix 0, which means RGB, and the full range.
  const std::array<uint8_t, kSignalTag> signal = {
      'c', 'i', 'c', 'p', 0, 0, 0, 0, uint8_t(d.code.primaries), uint8_t(d.code.transfer), 0, 1};
  return d.transfer == LXTransfer::Curve || cmsWriteRawTag(p.get(), cmsSigcicpTag, signal.data(), kSignalTag);
}

Ref<BWData> lxProfileFromDefinition(const LXColorSpaceDefinition& d) {
  const Profile p(cmsCreateProfilePlaceholder(nullptr));
  if (!p || !d.decode[0]) return nullptr;
  // The cicp tag belongs to version 4.4 of the ICC specification.
  cmsSetProfileVersion(p.get(), d.transfer == LXTransfer::Curve ? 4.3 : 4.4);
  cmsSetDeviceClass(p.get(), cmsSigDisplayClass);
  cmsSetColorSpace(p.get(), d.isGray() ? cmsSigGrayData : cmsSigRgbData);
  cmsSetPCS(p.get(), cmsSigXYZData);
  cmsSetHeaderRenderingIntent(p.get(), INTENT_PERCEPTUAL);
  bool written = writeText(p, cmsSigProfileDescriptionTag, d.description) &&
                 writeText(p, cmsSigCopyrightTag, "No copyright, use freely") &&
                 cmsWriteTag(p.get(), cmsSigMediaWhitePointTag, cmsD50_XYZ());
  if (written && d.isGray())
    written = cmsWriteTag(p.get(), cmsSigGrayTRCTag, writtenCurve(*d.decode[0]).get());
  else if (written)
    written = writeColors(p, d);
  cmsUInt32Number size = 0;
  // The first call only measures the profile; the second one fills a buffer of exactly that size.
  if (!written || !cmsSaveProfileToMem(p.get(), nullptr, &size)) return nullptr;
  uint8_t* bytes = nullptr;
  auto data = BWData::withLength(size, &bytes);
  if (!data || !cmsSaveProfileToMem(p.get(), bytes, &size)) return nullptr;
  // The header contains the time and the platform. They are overwritten, because digests need the same
  // bytes every time.
  static constexpr uint8_t created[12] = {0x07, 0xd5, 0, 4, 0, 1, 0, 1, 0, 1, 0, 1};
  // In an ICC header the creation time takes bytes 24 to 35 and the platform bytes 40 to 43.
  std::memcpy(bytes + 24, created, sizeof created);
  std::memset(bytes + 40, 0, 4);
  return data;
}

// Null if either profile can't be opened or lcms2 can't connect them. Both formats must have four
// 16-bit values per pixel, because the result overwrites the input.
static LXForeignConversion conversion(const Profile& from, cmsUInt32Number format, const Ref<LXColorSpace>& rgb,
                                      cmsUInt32Number flags) {
  const Profile to = lxOpenProfile(*LXColorSpaceCopyEquivalentICCData(rgb));
  if (!from || !to) return nullptr;
  Transform made(cmsCreateTransformTHR(lxProfileContext(), from.get(), format, to.get(), TYPE_RGBA_16,
                                       INTENT_RELATIVE_COLORIMETRIC, flags | cmsFLAGS_NOCACHE));
  if (!made) return nullptr;
  // The transform doesn't need the two profiles any more, so they may close on return. Copies of
  // the function share the transform, and the last one deletes it.
  return [transform = std::shared_ptr<void>(std::move(made))](uint16_t* pixels, size_t count) {
    cmsDoTransform(transform.get(), pixels, pixels, static_cast<cmsUInt32Number>(count));
  };
}

static void convertPlainInks(uint16_t* p, size_t count) {
  // Each ink and black reduce the light by multiplication: no ink at all gives 0xffff, and full
  // black gives 0. The largest product, 0xffff squared, just fits into 32 unsigned bits. The
  // fourth value keeps the black ink.
  for (const uint16_t* end = p + 4 * count; p != end; p += 4)
    for (int c = 0; c < 3; c++) p[c] = static_cast<uint16_t>((0xffffu - p[c]) * (0xffffu - p[3]) / 0xffffu);
}

// Printed colours may be outside the sRGB gamut.
static Ref<LXColorSpace> wideSpace() { return LXColorSpaceCreateWithName(kLXColorSpaceITUR_2020); }

// Renames D2B and B2D tags, so that lcms2 uses the ordinary tables. These tags may contain any number of steps: a
// profile of a few kilobytes can repeat one step thousands of times, for each pixel.
static Profile withTablesAlone(const BWData& profile) {
  constexpr size_t kCount = 128, kTags = 132, kTagSize = 12;
  // The names are changed in a copy, since the colour space still uses the original bytes. Offsets
  // and sizes stay as they are.
  std::vector<uint8_t> bytes(profile.bytes(), profile.bytes() + profile.length());
  if (bytes.size() < kTags) return nullptr;
  // Number of tags, of which lcms2 accepts at most 100.
  const size_t count = size_t{bytes[kCount + 2]} << 8 | bytes[kCount + 3];
  for (size_t i = 0, at = kTags; i < count && at + kTagSize <= bytes.size(); i++, at += kTagSize)
    if (std::memcmp(&bytes[at], "D2B", 3) == 0 || std::memcmp(&bytes[at], "B2D", 3) == 0) bytes[at] = 'x';
  // lcms2 copies the memory that it opens for reading, so the vector may end with this function.
  return lxOpenProfile(*BWData::withBytesNoCopy(bytes.data(), bytes.size()));
}

// With black point compensation, as in other applications: the darkest print becomes black.
LXForeignColors LXForeignColorsFromInks(const Ref<LXColorSpace>& inks, size_t pixels) {
  constexpr size_t kWorthATable = 1 << 19;
  auto rgb = wideSpace();
  // Calculating a fine table in advance pays off only from 524,288 pixels. Smaller images go
  // through the steps of the profile pixel by pixel.
  const cmsUInt32Number table = pixels < kWorthATable ? cmsFLAGS_NOOPTIMIZE : cmsFLAGS_HIGHRESPRECALC;
  if (auto convert = conversion(withTablesAlone(*LXColorSpaceCopyICCData(inks)), TYPE_CMYK_16, rgb,
                                cmsFLAGS_BLACKPOINTCOMPENSATION | table))
    return {std::move(convert), std::move(rgb)};
  // Without a usable profile a plain formula takes over. Its results count as sRGB, not as the
  // wide space.
  return {convertPlainInks, LXColorSpaceCreateWithName(kLXColorSpaceSRGB)};
}

// Returns the RGB space of values that were converted from L*a*b* as if its white were D50, although it is `white`.
static Ref<LXColorSpace> seenUnder(const LXTriple& white, const LXColorSpaceDefinition& rgb) {
  LXMatrix3 relative{};
  for (int i = 0; i < 3; i++) relative[4 * i] = white[i] / LXWhiteD50[i];
  auto d = std::make_unique<LXColorSpaceDefinition>();
  d->decode = rgb.decode;
  // Applied from right to left: RGB to XYZ, then a scale on each axis that moves D50 to `white`,
  // then the adaptation to D50.
  d->toXYZ = LXMatrix3Multiply(LXAdaptationToD50(white), LXMatrix3Multiply(relative, rgb.toXYZ));
  return make<LXColorSpace>(std::move(d));
}

LXForeignColors LXForeignColorsFromLab(const LXTriple& white) {
  auto rgb = wideSpace();
  // The extra channel makes an L*a*b* pixel as long as an RGBA one, as converting in place
  // requires.
  auto convert = conversion(Profile(cmsCreateLab4ProfileTHR(lxProfileContext(), nullptr)), TYPE_Lab_16 | EXTRA_SH(1),
                            rgb, cmsFLAGS_NOOPTIMIZE);
  return {std::move(convert), white == LXWhiteD50 ? std::move(rgb) : seenUnder(white, rgb->definition())};
}
