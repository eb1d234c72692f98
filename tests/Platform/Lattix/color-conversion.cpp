/*
 * Tests colour conversion against published numbers, round trips and lcms2 as a second
 * implementation. convert() gives the result for one colour, while stepsOf() spells out the
 * curves, matrices and other functions a conversion consists of, so a test can check the path as
 * well as the values. Test profiles are built in memory with lcms2 and handed over as ICC data by
 * fromProfile(), which also closes them. Extended linear sRGB is the usual meeting point, because
 * it keeps values below 0 and above 1. The last tests turn to single colours with alpha and to the
 * models that can only be converted from.
 */
#include <gtest/gtest.h>
#include <lcms2.h>

#include <cmath>

#include "Basework/Basework.h"
#include "Lattix/Color.h"
#include "Lattix/Color/ColorConversion.h"
#include "Lattix/Color/ColorSteps.h"
#include "Lattix/Color/ForeignColors.h"
#include "named-spaces.h"
#include "support/log-capture.h"

namespace {

using Triple = std::array<double, 3>;

// The result starts as NaN, so a component that the call leaves unwritten fails an EXPECT_NEAR
// instead of passing as 0. Triple has room for three components, which rules out CMYK on either
// side.
Triple convert(const Ref<LXColorSpace>& from, const Ref<LXColorSpace>& to, Triple in) {
  Triple out{NAN, NAN, NAN};
  EXPECT_TRUE(LXColorTransformConvertColorComponents(LXColorTransformCreate(to), from, in.data(), out.data()));
  return out;
}

// Lists the steps in the order they run, each followed by a space. An empty text means that
// nothing needs to be done, "none" that there is no conversion.
std::string stepsOf(const Ref<LXColorSpace>& from, const Ref<LXColorSpace>& to,
                    const LXColorConversionOptions& options = {}) {
  std::string text;
  const LXColorConversionCallbacks callbacks{
      .curve =
          [&](auto& c) {
            const auto f = LXColorTRCGetFunction(c[0]);
            // The number is the type of the first curve alone. "each" tells that the three aren't
            // the same: gamma, sRGB, gamma gives "curve0each", although sRGB by itself would be
            // type 3.
            text += bwFormat("curve%d%s%s ", f.type, c[0] == c[1] && c[1] == c[2] ? "" : "each",
                             LXColorTRCGetGammaID(f) ? "=sRGB" : "");
            return true;
          },
      .matrix = [&](auto&) { return text += "matrix ", true; },
      .transform = [&](auto& t) { return text += bwFormat("transform%d ", t->function().format), true; },
  };
  return LXColorConversionInfoIterateColorSpaceFunctionsWithCallbacks(to, from, callbacks, options) ? text : "none";
}

Ref<LXColorSpace> named(const char* name) { return LXColorSpaceCreateWithName(name); }

// Takes over the profile and closes it, so the caller must not use the handle again.
Ref<LXColorSpace> fromProfile(cmsHPROFILE profile) {
  cmsUInt32Number size = 0;
  // Without a buffer lcms2 just reports the size. The second call fills the memory that was
  // allocated for it.
  cmsSaveProfileToMem(profile, nullptr, &size);
  uint8_t* bytes;
  auto data = BWData::withLength(size, &bytes);
  cmsSaveProfileToMem(profile, bytes, &size);
  cmsCloseProfile(profile);
  return LXColorSpaceCreateWithICCData(data);
}

// Differs from the sRGB primaries below in its green, 0.21, 0.71 instead of 0.30, 0.60.
// Conversions to sRGB therefore need a matrix, and a pure green gets a negative red there.
constexpr cmsCIExyY kD65{0.3127, 0.329, 1};
constexpr cmsCIExyYTRIPLE kWide{{0.64, 0.33, 1}, {0.21, 0.71, 1}, {0.15, 0.06, 1}};

// Converts with lcms2 between the profile and linear sRGB, without clipping.
class Reference {
 public:
  Reference(const BWData& profile, bool intoProfile) {
    const cmsCIExyYTRIPLE primaries{{0.64, 0.33, 1}, {0.30, 0.60, 1}, {0.15, 0.06, 1}};
    cmsToneCurve* flat = cmsBuildGamma(nullptr, 1);
    cmsToneCurve* const curves[] = {flat, flat, flat};
    cmsHPROFILE own = cmsOpenProfileFromMem(profile.bytes(), profile.length());
    cmsHPROFILE linear = cmsCreateRGBProfile(&kD65, &primaries, curves);
    // A gray profile reads or writes one double, so operator() then uses just the first value of
    // its input or leaves the other two results at 0.
    const auto format = cmsGetColorSpace(own) == cmsSigGrayData ? TYPE_GRAY_DBL : TYPE_RGB_DBL;
    // With doubles lcms2 calculates in floating point, and cmsFLAGS_NOOPTIMIZE keeps it from
    // replacing the steps with a coarser table, whose error would count against the code under
    // test.
    transform_ = cmsCreateTransform(intoProfile ? linear : own, intoProfile ? TYPE_RGB_DBL : format,
                                    intoProfile ? own : linear, intoProfile ? format : TYPE_RGB_DBL,
                                    INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOCACHE | cmsFLAGS_NOOPTIMIZE);
    // The transform keeps what it needs, so the profiles and the curve can go now.
    cmsCloseProfile(own);
    cmsCloseProfile(linear);
    cmsFreeToneCurve(flat);
  }
  // The object owns its transform, and a copy would delete it twice.
  Reference(const Reference&) = delete;
  ~Reference() { cmsDeleteTransform(transform_); }
  Triple operator()(const Triple& in) const {
    Triple v{};
    cmsDoTransform(transform_, in.data(), v.data(), 1);
    return v;
  }

 private:
  cmsHTRANSFORM transform_;
};

// The sRGB curve, mirrored for negative values.
double encoded(double v) {
  const double x = std::fabs(v);
  return std::copysign(x <= 0.0031308 ? 12.92 * x : 1.055 * std::pow(x, 1 / 2.4) - 0.055, v);
}

}  // namespace

TEST(ColorConversion, GivesPublishedValues) {
  // NaN in `out` marks a component that isn't compared, as a gray target has just one. The 9s
  // after a gray input must have no effect. In the first case 0.04 lies on the straight part of
  // the sRGB curve, below 0.04045, and gives 0.04 / 12.92 = 0.0030960, while 0.5 takes the power.
  const struct {
    const char *from, *to;
    Triple in, out;
    double tolerance;
  } cases[] = {
      {kLXColorSpaceSRGB, kLXColorSpaceLinearSRGB, {0.5, 0.04, 1}, {0.21404114, 0.0030960, 1}, 1e-6},
      {kLXColorSpaceLinearDisplayP3, kLXColorSpaceExtendedLinearSRGB, {1, 0, 0}, {1.2249, -0.0420, -0.0196}, 1e-4},
      {kLXColorSpaceDisplayP3, kLXColorSpaceExtendedSRGB, {1, 0, 0}, {1.0930, -0.2267, -0.1501}, 1e-4},
      {kLXColorSpaceITUR_2020, kLXColorSpaceExtendedLinearSRGB, {0, 1, 0}, {-0.5876, 1.1329, -0.1006}, 1e-4},
      // The signals of reference white, 203 cd/m², in PQ and HLG.
      {kLXColorSpaceITUR_2100_PQ, kLXColorSpaceExtendedLinearSRGB, {0.58069, 0.58069, 0.58069}, {1, 1, 1}, 1e-3},
      {kLXColorSpaceITUR_2100_HLG, kLXColorSpaceExtendedLinearSRGB, {0.75, 0.75, 0.75}, {1, 1, 1}, 5e-3},
      // Brighter than the signal 1: kept in an extended space, white in sRGB.
      {kLXColorSpaceITUR_2100_HLG,
       kLXColorSpaceExtendedLinearSRGB,
       {1.09018, 1.09018, 1.09018},
       {8.921, 8.921, 8.921},
       1e-2},
      {kLXColorSpaceITUR_2100_HLG, kLXColorSpaceSRGB, {1.09, 1.08, 1.07}, {1, 1, 1}, 1e-3},
      {kLXColorSpaceITUR_709_PQ, kLXColorSpaceITUR_709_HLG, {0.58069, 0.58069, 0.58069}, {0.75, 0.75, 0.75}, 1e-3},
      {kLXColorSpaceDisplayP3, kLXColorSpaceLinearGray, {1, 1, 1}, {1, NAN, NAN}, 1e-4},
      {kLXColorSpaceLinearGray, kLXColorSpaceLinearDisplayP3, {0.25, 9, 9}, {0.25, 0.25, 0.25}, 1e-6},
  };
  for (auto& c : cases) {
    const Triple out = convert(named(c.from), named(c.to), c.in);
    for (int i = 0; i < 3; i++)
      if (!std::isnan(c.out[i])) EXPECT_NEAR(out[i], c.out[i], c.tolerance) << c.from << " to " << c.to << " " << i;
  }
}

TEST(ColorConversion, WhiteIs1ThoughADisplaysCurveReachesItEarlier) {
  const auto linear = named(kLXColorSpaceExtendedLinearSRGB);
  // The curve stops rising at sample 230 of 255, or a little earlier at 0.97, and stays flat from
  // there. Several signals thus mean the brightest light, and with 0.97 no sample reaches 1 at
  // all.
  for (const double brightest : {1., 0.97}) {
    std::array<uint16_t, 256> samples;
    for (size_t i = 0; i < 256; i++)
      samples[i] = static_cast<uint16_t>(65535 * std::min(std::pow(static_cast<double>(i) / 230, 2.), brightest));
    cmsToneCurve* curve = cmsBuildTabulatedToneCurve16(nullptr, samples.size(), samples.data());
    cmsToneCurve* const curves[] = {curve, curve, curve};
    const auto screen = fromProfile(cmsCreateRGBProfile(&kD65, &kWide, curves));
    cmsFreeToneCurve(curve);
    // 0.9998 is just short of white. Following the curve backwards alone would give about 230 /
    // 255 = 0.90, but a display's white has to be the signal 1.
    const Triple white = convert(linear, screen, {0.9998, 0.9998, 0.9998}),
                 gray = convert(linear, screen, {0.5, 0.5, 0.5});
    for (int i = 0; i < 3; i++) {
      EXPECT_NEAR(white[i], 1, 1e-3) << brightest;
      // Below the flat part the curve is inverted as it stands: light 0.5 belongs to sample 230 *
      // sqrt(0.5) = 162.6, which is the signal 0.638 for both curves.
      EXPECT_NEAR(gray[i], std::sqrt(0.5) * 230 / 255, 1e-3) << brightest;
    }
  }
}

TEST(ColorConversion, ConvertsToEverySpaceAndBack) {
  const auto linear = named(kLXColorSpaceExtendedLinearSRGB);
  // Gray spaces are left out, since they can't give three different components back.
  for (const char* name : kNamedSpaces)
    if (auto space = named(name); LXColorSpaceGetModel(space) == kLXColorSpaceModelRGB) {
      for (Triple in : {Triple{0.02, 0.5, 0.9}, Triple{1, 1, 1}, Triple{0, 0.3, 0.01}}) {
        // The inner call goes to extended linear sRGB, where colours of wider spaces fall below 0
        // or above 1. Clipping them on the way would show as a difference here.
        const Triple back = convert(linear, space, convert(space, linear, in));
        for (int i = 0; i < 3; i++) EXPECT_NEAR(back[i], in[i], 1e-4) << name << i;
      }
    }
}

TEST(ColorConversion, HasNoUnnecessarySteps) {
  const auto linear = named(kLXColorSpaceExtendedLinearSRGB), flat = named(kLXColorSpaceLinearSRGB);
  LXColorConversionOptions bright, scene;
  bright.targetHeadroom = 2;
  scene.hlgOpticalScale = 2;
  EXPECT_EQ(stepsOf(linear, flat), "");
  // sRGB has the primaries of the linear space, so no matrix appears. In the other direction, as
  // for Display P3 below, the matrix comes first and the curve has type 4 instead of 3.
  EXPECT_EQ(stepsOf(named(kLXColorSpaceSRGB), linear), "curve3=sRGB ");
  EXPECT_EQ(stepsOf(linear, named(kLXColorSpaceDisplayP3)), "matrix curve4=sRGB ");
  EXPECT_EQ(stepsOf(named(kLXColorSpaceAdobeRGB1998), linear), "curve0 matrix ");
  EXPECT_EQ(stepsOf(named(kLXColorSpaceITUR_2100_PQ), linear), "curve6 matrix ");
  // HLG takes one function more than PQ between its curve and the matrix. Setting hlgOpticalScale,
  // as `scene` does, removes it.
  EXPECT_EQ(stepsOf(named(kLXColorSpaceITUR_2100_HLG), linear), "curve8 transform7 matrix ");
  EXPECT_EQ(stepsOf(named(kLXColorSpaceITUR_2100_HLG), linear, scene), "curve8 matrix ");
  // A target without extended range adds a tone mapping step, which the extended space above does
  // without. A headroom of 2 selects another function for it, 11 instead of 9.
  EXPECT_EQ(stepsOf(named(kLXColorSpaceITUR_2100_PQ), flat), "curve6 transform9 matrix ");
  EXPECT_EQ(stepsOf(named(kLXColorSpaceITUR_2100_PQ), flat, bright), "curve6 transform11 matrix ");
  EXPECT_EQ(stepsOf(linear, LXColorSpaceCreateDeviceCMYK()), "none");
}

TEST(ColorConversion, ToneMappingKeepsDarkTonesAndEndsAtTheTarget) {
  const auto pq = named(kLXColorSpaceITUR_2100_PQ);
  // Signals of 50, 100, 203, 500 and 1000 cd/m².
  const double signals[] = {0.44028, 0.50808, 0.58069, 0.67658, 0.75183};
  double last = 0;
  for (double s : signals) {
    const double mapped = convert(pq, named(kLXColorSpaceLinearSRGB), {s, s, s})[0];
    EXPECT_GT(mapped, last);
    last = mapped;
    // Reference white, 203 cd/m², is 1 in linear values, so 50 cd/m² has to stay at 50 / 203 =
    // 0.246, untouched by the mapping.
    if (s == signals[0]) EXPECT_NEAR(mapped, 50 / 203.0, 1e-3);
  }
  // 1000 cd/m² is 4.93 times the reference white and must land on the target's 1, not above it.
  EXPECT_NEAR(last, 1, 1e-3);

  // Tone mapping is monotonic for every headroom of the target.
  for (const float headroom : {1.0f, 2.0f, 3.5f, 4.0f, 4.9f, 8.0f}) {
    LXColorConversionSteps steps;
    // Goes below the public transform, because the headroom is given to lxMakeSteps() with the
    // options.
    ASSERT_TRUE(lxMakeSteps(pq->definition(), named(kLXColorSpaceLinearSRGB)->definition(),
                            {.targetHeadroom = headroom}, steps));
    double before = 0;
    for (double signal = 0.5; signal <= 1.1; signal += 0.01) {
      LXTriple light{signal, signal, signal};
      // Evaluates in place: `light` holds the signal before and the linear result after.
      lxEvaluateSteps(steps, light);
      EXPECT_GE(light[1], before - 1e-3) << signal << " for " << headroom;
      before = light[1];
    }
    // At the end of the loop the signal is about 1.1, beyond the brightest PQ value, and the
    // result should rest at the headroom. The signals above already test the end for a headroom of
    // 1.
    if (headroom > 1) EXPECT_NEAR(before, headroom, 0.01);
  }
}

TEST(ColorConversion, AgreesWithLcmsOnProfiles) {
  // This is 563 / 256, which the fixed-point numbers of a profile hold without rounding.
  cmsToneCurve* gamma = cmsBuildGamma(nullptr, 2.19921875);
  // Type 4 of lcms2 takes gamma, a, b, c and d: (a * x + b) ^ gamma from d upwards and c * x
  // below, here the sRGB curve.
  const double p[5] = {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045};
  cmsToneCurve* srgb = cmsBuildParametricToneCurve(nullptr, 4, p);
  std::vector<cmsUInt16Number> table(4096), odd(256);
  // Samples of a plain power, which the cases expect to be recognised as a gamma. `odd` below is
  // the mean of a straight line and a fourth power, which no single gamma fits, so it stays a
  // sampled curve.
  for (size_t i = 0; i < table.size(); i++) table[i] = std::lround(65535 * std::pow(i / 4095.0, 2.2));
  for (size_t i = 0; i < odd.size(); i++) odd[i] = std::lround(65535 * (0.5 * i / 255 + 0.5 * std::pow(i / 255.0, 4)));
  cmsToneCurve* sampled = cmsBuildTabulatedToneCurve16(nullptr, 4096, table.data());
  cmsToneCurve* strange = cmsBuildTabulatedToneCurve16(nullptr, 256, odd.data());
  // The profile gets copies of the curves. The same curve can serve several profiles and is freed
  // once, at the end of the test.
  const auto rgb = [](cmsToneCurve* r, cmsToneCurve* g, cmsToneCurve* b, const cmsCIExyYTRIPLE& primaries = kWide) {
    cmsToneCurve* const curves[] = {r, g, b};
    return cmsCreateRGBProfile(&kD65, &primaries, curves);
  };
  // Makes a profile with a table from these primaries into Lab or XYZ, and one back unless it is `OneWay`.
  // `WrongMatrix` adds curves and a matrix that contradict the tables.
  enum Kind { ThereAndBack, OneWay, WrongMatrix };
  const auto tables = [&](const cmsCIExyYTRIPLE& primaries, Kind kind, bool lab = true) {
    cmsHPROFILE source = rgb(srgb, srgb, srgb, primaries);
    cmsHPROFILE connection = lab ? cmsCreateLab4Profile(nullptr) : cmsCreateXYZProfile();
    const auto format = lab ? TYPE_Lab_16 : TYPE_XYZ_16;
    cmsHPROFILE made = kind == WrongMatrix ? rgb(gamma, gamma, gamma, kWide) : cmsCreateProfilePlaceholder(nullptr);
    // The version has to be set before tags are written, because lcms2 chooses their encoding by
    // it.
    cmsSetProfileVersion(made, 4.3);
    cmsSetDeviceClass(made, cmsSigInputClass);
    cmsSetColorSpace(made, cmsSigRgbData);
    cmsSetPCS(made, lab ? cmsSigLabData : cmsSigXYZData);
    // Turns a transform into a device link and copies the link's table into the profile under
    // another signature. The tag that was read belongs to the link, so it must be written before
    // the link is closed. The transform is deleted here too, which lets callers pass a new one
    // directly.
    const auto write = [&](cmsTagSignature signature, cmsHTRANSFORM t) {
      cmsHPROFILE link = cmsTransform2DeviceLink(t, 4.3, 0);
      cmsWriteTag(made, signature, cmsReadTag(link, cmsSigAToB0Tag));
      cmsCloseProfile(link);
      cmsDeleteTransform(t);
    };
    constexpr auto intent = INTENT_RELATIVE_COLORIMETRIC;
    write(cmsSigAToB0Tag, cmsCreateTransform(source, TYPE_RGB_16, connection, format, intent, 0));
    // Without this tag there is no way from the connection space back to the device, so the space
    // can't be a target.
    if (kind != OneWay) write(cmsSigBToA0Tag, cmsCreateTransform(connection, format, source, TYPE_RGB_16, intent, 0));
    cmsWriteTag(made, cmsSigMediaWhitePointTag, cmsD50_XYZ());
    for (cmsHPROFILE profile : {source, connection}) cmsCloseProfile(profile);
    return made;
  };
  // The connection space decides what the curve means. With XYZ it gives light, with Lab
  // lightness, so the same gamma is expected as curve0 in one case and as the sampled curve5 in
  // the other.
  const auto gray = [&](cmsToneCurve* curve, cmsColorSpaceSignature connection) {
    cmsHPROFILE made = cmsCreateGrayProfile(cmsD50_xyY(), curve);
    cmsSetPCS(made, connection);
    return made;
  };
  const cmsCIExyYTRIPLE imaginary{{0.7347, 0.2653, 1}, {0.1596, 0.8404, 1}, {0.0366, 0.0001, 1}};

  // `steps` is the way from the profile to linear sRGB. A table into Lab has a curve that one into
  // XYZ lacks, because Lab's cube roots must be undone. `output` is false for the profile without
  // a table back.
  const struct {
    const char* what;
    cmsHPROFILE profile;
    const char* steps;
    bool output = true;
  } cases[] = {
      {"gamma", rgb(gamma, gamma, gamma), "curve0 matrix "},
      {"sampled gamma", rgb(sampled, sampled, sampled), "curve0 matrix "},
      {"other samples", rgb(strange, strange, strange), "curve5 matrix "},
      {"curves that differ", rgb(gamma, srgb, gamma), "curve0each matrix "},
      {"table", tables(kWide, ThereAndBack), "transform2 matrix curve4 matrix "},
      {"table with imaginary primaries", tables(imaginary, ThereAndBack), "transform2 matrix curve4 matrix "},
      {"table into XYZ", tables(imaginary, ThereAndBack, false), "transform2 matrix matrix "},
      {"scanner's table", tables(kWide, OneWay), "transform2 matrix curve4 matrix ", false},
      {"table beside a matrix", tables(imaginary, WrongMatrix), "transform2 matrix curve4 matrix "},
      {"gray", gray(gamma, cmsSigXYZData), "curve0 matrix "},
      {"lightness", gray(gamma, cmsSigLabData), "curve5 matrix "},
  };
  const auto linear = named(kLXColorSpaceExtendedLinearSRGB);
  for (auto& c : cases) {
    SCOPED_TRACE(c.what);
    // This closes the profile of the case, so the reference has to be made from the ICC data that
    // the space returns.
    const auto space = fromProfile(c.profile);
    ASSERT_TRUE(space);
    EXPECT_EQ(stepsOf(space, linear), c.steps);
    EXPECT_EQ(LXColorSpaceSupportsOutput(space), c.output);
    if (!c.output) EXPECT_EQ(stepsOf(linear, space), "none");
    const auto profile = LXColorSpaceCopyICCData(space);
    const Reference reference(*profile, false);
    const auto intoProfile = c.output ? std::make_unique<Reference>(*profile, true) : nullptr;
    constexpr double kThirdOfAStep = 0.3 / 255;
    for (int i = 0; i < 125; i++) {
      // Counts through a grid of 5 * 5 * 5 colours in steps of a quarter: i = 37 gives {0.5, 0.5,
      // 0.25}.
      const Triple in{i % 5 / 4.0, i / 5 % 5 / 4.0, i / 25 / 4.0};
      const Triple got = convert(space, linear, in), expected = reference(in);
      for (int k = 0; k < 3; k++) EXPECT_NEAR(encoded(got[k]), encoded(expected[k]), kThirdOfAStep) << "from " << i;
      if (!c.output) continue;
      // Convert both results back before comparing them, because several values may mean black.
      const Triple written = reference(convert(linear, space, in)), stored = reference((*intoProfile)(in));
      for (int k = 0; k < 3; k++) EXPECT_NEAR(encoded(written[k]), encoded(stored[k]), kThirdOfAStep) << "to " << i;
    }
  }
  for (cmsToneCurve* curve : {gamma, srgb, sampled, strange}) cmsFreeToneCurve(curve);
}

TEST(ColorConversion, TablesKeepDarkTones) {
  // A measured display, and one that stays black up to its middle.
  std::vector<cmsUInt16Number> display(1024), late(256);
  // The power is raised by up to 6% in the middle. The sine is 0 at both ends, so the curve still
  // ends at 65535 and doesn't overflow before it.
  for (size_t i = 0; i < display.size(); i++)
    display[i] = std::lround(65535 * std::pow(i / 1023.0, 2.2) * (1 + 0.06 * std::sin(M_PI * i / 1023)));
  // Samples 0 to 127 remain 0. The rise starts with 512 at 128 and reaches 65535 at 255.
  for (size_t i = 128; i < late.size(); i++) late[i] = std::lround(65535 * (i - 127) / 128.0);
  const auto linear = named(kLXColorSpaceExtendedLinearSRGB);
  for (const auto& table : {display, late}) {
    cmsToneCurve* curve = cmsBuildTabulatedToneCurve16(nullptr, table.size(), table.data());
    cmsToneCurve* const curves[] = {curve, curve, curve};
    const auto space = fromProfile(cmsCreateRGBProfile(&kD65, &kWide, curves));
    // 0.0003 is about one step of 255 once encoded, 12.92 * 0.0003 * 255 = 0.99, so turning it
    // into black would miss the tolerance of half a step.
    for (double light : {0.0, 0.0003, 0.001, 0.01}) {
      const double back = convert(space, linear, convert(linear, space, {light, light, light}))[1];
      EXPECT_NEAR(encoded(back), encoded(light), 0.5 / 255) << light;
    }
    // In `late` many signals mean black, and the lowest of them has to be chosen.
    EXPECT_EQ(convert(linear, space, {0, 0, 0})[1], 0);
    cmsFreeToneCurve(curve);
  }
}

TEST(Color, ConvertsWithItsAlpha) {
  // A colour in a gray space needs two numbers, the gray and its alpha, so a single one is
  // refused.
  const double gray[] = {0.5, 0.25}, wrong[] = {0.5};
  EXPECT_FALSE(LXColorCreate(LXColorSpaceCreateDeviceGray(), wrong));
  EXPECT_FALSE(LXColorCreate(nullptr, gray));
  const auto color = LXColorCreate(LXColorSpaceCreateDeviceGray(), gray);
  const auto rgb = LXColorTransformConvertColor(LXColorTransformCreate(LXColorSpaceCreateDeviceRGB()), color);
  ASSERT_EQ(LXColorGetNumberOfComponents(rgb), 4u);
  EXPECT_NEAR(LXColorGetComponents(rgb)[2], 0.5, 1e-6);
  // Compared exactly, because alpha is carried over and not converted.
  EXPECT_EQ(LXColorGetAlpha(rgb), 0.25);
  EXPECT_TRUE(LXColorEqualToColor(color, LXColorCreate(LXColorSpaceCreateDeviceGray(), gray)));
  EXPECT_FALSE(LXColorEqualToColor(color, rgb));
  EXPECT_FALSE(LXColorTransformCreate(LXColorSpaceCreateDeviceCMYK()));
}

TEST(Color, WarnsAboutComponentsUpTo255AndMissingAlpha) {
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const LogCapture log;
  // Values a little outside 0 to 1 give no warning, nor does 500 in an extended space. The log
  // must be checked for emptiness before the next colour, which is made but warns. Too few
  // components give no colour at all.
  EXPECT_TRUE(LXColorCreate(sRGB, std::array{1.5, 0., -0.5, 1.}));
  EXPECT_TRUE(LXColorCreate(LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB), std::array{500., 0., 0., 1.}));
  EXPECT_EQ(log.text(), "");
  EXPECT_TRUE(LXColorCreate(sRGB, std::array{30., 20., 0., 255.}));
  EXPECT_TRUE(log.has("from 0 to 1, not to 255"));
  EXPECT_FALSE(LXColorCreate(sRGB, std::array{1., 0., 0.}));
  EXPECT_TRUE(log.has("has 4 components, the last one alpha, not 3"));
}

// DToB tags may have any number of steps, which would run for each pixel.
TEST(ForeignColors, AreConvertedWithoutDToBTags) {
  const std::unique_ptr<void, decltype(&cmsCloseProfile)> profile(cmsCreateProfilePlaceholder(nullptr),
                                                                  cmsCloseProfile);
  cmsSetDeviceClass(profile.get(), cmsSigOutputClass);
  cmsSetColorSpace(profile.get(), cmsSigCmykData);
  cmsSetPCS(profile.get(), cmsSigXYZData);
  const std::unique_ptr<cmsPipeline, decltype(&cmsPipelineFree)> black(cmsPipelineAlloc(nullptr, 4, 3),
                                                                       cmsPipelineFree);
  // Three rows of four zeros send any mixture of inks to XYZ 0. Using one of these tags would
  // therefore turn even bare paper black.
  constexpr double kNothing[12] = {};
  ASSERT_TRUE(cmsPipelineInsertStage(black.get(), cmsAT_END, cmsStageAllocMatrix(nullptr, 3, 4, kNothing, nullptr)));
  ASSERT_TRUE(cmsWriteTag(profile.get(), cmsSigDToB0Tag, black.get()));
  ASSERT_TRUE(cmsWriteTag(profile.get(), cmsSigDToB1Tag, black.get()));
  cmsUInt32Number size = 0;
  ASSERT_TRUE(cmsSaveProfileToMem(profile.get(), nullptr, &size));
  std::vector<uint8_t> bytes(size);
  ASSERT_TRUE(cmsSaveProfileToMem(profile.get(), bytes.data(), &size));
  const auto inks = LXColorSpaceCreateWithICCData(BWData::withBytes(bytes.data(), size));
  ASSERT_EQ(LXColorSpaceGetModel(inks), kLXColorSpaceModelCMYK);
  // No ink at all, so the result should be white. convert() writes over its input, and `paper` has
  // the four values of an ink pixel for that reason.
  uint16_t paper[4] = {};
  LXForeignColorsFromInks(inks, 1).convert(paper, 1);
  EXPECT_EQ(paper[0], 0xffff);
}

TEST(Color, ConvertsFromEveryModelToRGB) {
  const auto lab = [](const LXTriple& white, double range) {
    return LXColorSpaceCreateLab({white, {}, {-range, range, -range, range}});
  };
  const auto sRGB = named(kLXColorSpaceSRGB), inks = LXColorSpaceCreateDeviceCMYK();
  // Index tables hold the components of one entry after another. Entry 1 of `red` is 0, 255, 255
  // in RGB, and entry 1 of `inked` is full magenta and yellow, which gives red. Read as gray, the
  // first table has six entries, and number 4 is white.
  const uint8_t red[] = {0, 0, 0, 0, 255, 255}, inked[] = {0, 0, 0, 0, 0, 255, 255, 0};
  // The last component is alpha, 0.5 throughout. For inks the first case works out as (1 - 0) * (1
  // - 0.2) = 0.8 for red and 0 for the others. Index 9 lies beyond the last entry, 1, and is
  // expected to give that entry.
  const struct {
    Ref<LXColorSpace> space;
    std::vector<double> components;
    Triple rgb;
  } cases[] = {
      {inks, {0, 1, 1, 0.2, 0.5}, {0.8, 0, 0}},
      {lab(LXWhiteD50, 100), {50, 60, 20, 0.5}, {0.8259, 0.2405, 0.3494}},
      {lab(LXWhiteD50, 128), {50, 60, 20, 0.5}, {0.8259, 0.2405, 0.3494}},
      {lab({0.95047, 1, 1.08883}, 100), {100, 0, 0, 0.5}, {1, 1, 1}},
      {LXColorSpaceCreateIndexed(sRGB, 1, red), {1, 0.5}, {0, 1, 1}},
      {LXColorSpaceCreateIndexed(inks, 1, inked), {9, 0.5}, {1, 0, 0}},
      {LXColorSpaceCreateIndexed(LXColorSpaceCreateDeviceGray(), 5, red), {4, 0.5}, {1, 1, 1}},
  };
  const auto transform = LXColorTransformCreate(sRGB);
  for (const auto& c : cases) {
    const auto color = LXColorTransformConvertColor(transform, LXColorCreate(c.space, c.components));
    ASSERT_TRUE(color) << c.space->description();
    for (size_t i = 0; i < 3; i++) EXPECT_NEAR(color->components()[i], c.rgb[i], 2e-3) << i << c.space->description();
    EXPECT_EQ(LXColorGetAlpha(color), 0.5);
  }
}
