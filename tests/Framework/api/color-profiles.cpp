// Colour conversion by ICC profiles, compared with what Little CMS returns.
#include <gtest/gtest.h>
#include <lcms2.h>

#include <cmath>
#include <numeric>

#include "Velorin/Velorin.h"
#include "support/copying-processor.h"
#include "support/dice.h"
#include "support/pictures.h"
#include "support/pixels.h"
#include "support/renderers.h"

namespace {

using ColorProfiles = OnBothRenderers;
VL_ON_BOTH_RENDERERS(ColorProfiles);

// Destination of most tests. Where a test converts both ways, it compares `to` with this object to
// label a failure as going in or out.
const Ref<LXColorSpace> sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);

// Takes over the profile: it is serialized, closed and returned as a colour space made from the
// ICC bytes. A caller must not use or close the handle afterwards.
Ref<LXColorSpace> spaceOf(cmsHPROFILE profile) {
  cmsUInt32Number size = 0;
  // With a null buffer, Little CMS only reports the number of bytes needed. The second call then
  // writes them into the storage of `data`, so the size has to be known before the allocation.
  cmsSaveProfileToMem(profile, nullptr, &size);
  uint8_t* bytes;
  const auto data = BWData::withLength(size, &bytes);
  cmsSaveProfileToMem(profile, bytes, &size);
  cmsCloseProfile(profile);
  return LXColorSpaceCreateWithICCData(data);
}

// Takes over the three curves and frees them as soon as the profile holds its own copies. Each
// element must therefore be a curve of its own: the same pointer passed for two channels would be
// freed twice.
Ref<LXColorSpace> displayWith(std::array<cmsToneCurve*, 3> curves) {
  // The white point is D65 in xy coordinates. Red, green and blue follow as xyY with Y at 1, since
  // Little CMS derives their relative luminances from the white point.
  const cmsCIExyY white{0.3127, 0.329, 1};
  const cmsCIExyYTRIPLE primaries{{0.66, 0.33, 1}, {0.28, 0.64, 1}, {0.15, 0.06, 1}};
  const cmsHPROFILE profile = cmsCreateRGBProfile(&white, &primaries, curves.data());
  cmsFreeToneCurveTriple(curves.data());
  return spaceOf(profile);
}

// Returns sRGB as lookup tables to and from L*a*b*. Scanners' profiles only have the table to L*a*b*.
enum class Tables { IntoLab, BothWays };
// Assembles a profile by hand, as Little CMS has no ready-made one of this kind: an empty
// placeholder gets its header fields, then one or two tables that are sampled from transforms
// between the built-in sRGB and Lab profiles.
Ref<LXColorSpace> spaceOf(Tables tables) {
  const cmsHPROFILE sRGB = cmsCreate_sRGBProfile(), lab = cmsCreateLab4Profile(nullptr);
  const cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
  // Has to agree with the version given to cmsTransform2DeviceLink below. Profiles of version 2
  // and 4 encode L*a*b* differently in 16 bits, and Little CMS adapts the table to the version it
  // is told.
  cmsSetProfileVersion(profile, 2.4);
  // An input profile is valid with just the table into Lab, whereas the display class goes with
  // tables for both directions.
  cmsSetDeviceClass(profile, tables == Tables::IntoLab ? cmsSigInputClass : cmsSigDisplayClass);
  cmsSetColorSpace(profile, cmsSigRgbData);
  cmsSetPCS(profile, cmsSigLabData);
  // Bakes the transform `t` into a device link, copies the link's table to `tag` of the new
  // profile, and frees both the link and `t`. So the transform can be created directly in the
  // call.
  const auto write = [&](cmsTagSignature tag, cmsHTRANSFORM t) {
    const cmsHPROFILE link = cmsTransform2DeviceLink(t, 2.4, 0);
    // A device link keeps its table under AToB0 whichever way it converts, so this tag is read for
    // Lab to RGB too; only the tag written differs. The pointer from cmsReadTag belongs to `link`,
    // which must stay open until cmsWriteTag has copied the data.
    cmsWriteTag(profile, tag, cmsReadTag(link, cmsSigAToB0Tag));
    cmsCloseProfile(link);
    cmsDeleteTransform(t);
  };
  // Both directions use the relative colorimetric intent, the same one as in byLittleCMS, so that
  // white maps to white.
  write(cmsSigAToB0Tag, cmsCreateTransform(sRGB, TYPE_RGB_16, lab, TYPE_Lab_16, INTENT_RELATIVE_COLORIMETRIC, 0));
  if (tables == Tables::BothWays)
    write(cmsSigBToA0Tag, cmsCreateTransform(lab, TYPE_Lab_16, sRGB, TYPE_RGB_16, INTENT_RELATIVE_COLORIMETRIC, 0));
  // The built-in profiles may go only after the last transform has been created from them.
  // `profile` stays open here because the other overload of spaceOf closes it.
  for (const cmsHPROFILE p : {sRGB, lab}) cmsCloseProfile(p);
  return spaceOf(profile);
}

// A curve given by a formula instead of samples. An exponent of 1 yields a straight line. The
// caller owns the result, which displayWith frees.
cmsToneCurve* power(double gamma) { return cmsBuildGamma(nullptr, gamma); }

// A measured tone curve, which no formula fits.
cmsToneCurve* measured(double gamma) {
  // Mixes 95% of a power function with 5% of a straight line. The ends stay at 0 and 65535, as
  // 0.95 + 0.05 = 1. The line keeps the dark end rising, so that the curve can be inverted: with
  // gamma 2.3, entry 1 becomes 13, where the power alone would round to 0 like entry 0.
  uint16_t table[256];
  for (int i = 0; i < 256; ++i) table[i] = uint16_t(65535 * (0.95 * std::pow(i / 255.0, gamma) + 0.05 * i / 255) + 0.5);
  return cmsBuildTabulatedToneCurve16(nullptr, 256, table);
}

// Computes the expected pixels. `layout` must describe how `p` is stored, such as TYPE_GRAY_8 for
// a picture with one byte per pixel; the result is RGBA with 8 bits whatever the input is. Little
// CMS doesn't copy alpha unless a flag asks for it, so only the first three channels of the result
// mean anything.
Pixels byLittleCMS(Pixels& p, const Ref<LXColorSpace>& from, cmsUInt32Number layout, const Ref<LXColorSpace>& to) {
  // Turns a colour space back into a profile through its ICC data. Hence Little CMS works from the
  // data that the space itself reports, also for named spaces that never came from a profile. The
  // caller closes the handle.
  const auto open = [](const Ref<LXColorSpace>& space) {
    const auto data = LXColorSpaceCopyICCData(space);
    return cmsOpenProfileFromMem(data->bytes(), cmsUInt32Number(data->length()));
  };
  const cmsHPROFILE a = open(from), b = open(to);
  // Without optimization, Little CMS evaluates the curves and matrices themselves rather than a
  // coarser precalculated table, which could be off by more than the one step that the tests
  // allow.
  const cmsHTRANSFORM t =
      cmsCreateTransform(a, layout, b, TYPE_RGBA_8, INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE);
  Pixels converted(p.width, p.height, kVLFormatRGBA8);
  // Converts row by row, so the rows needn't follow one another without gaps in memory.
  for (size_t y = 0; y < p.height; ++y)
    cmsDoTransform(t, p.row<uint8_t>(y), converted.row<uint8_t>(y), cmsUInt32Number(p.width));
  cmsDeleteTransform(t);
  cmsCloseProfile(a);
  cmsCloseProfile(b);
  return converted;
}

// Returns the largest difference in red, green or blue between two RGBA pictures with 8 bits.
// Alpha is ignored. `b` must be at least as large as `a`, whose size sets the loops. The bytes are
// promoted to int before the subtraction, so 3 and 5 are 2 apart instead of wrapping around.
int stepsApart(const Pixels& a, const Pixels& b) {
  int most = 0;
  for (size_t y = 0; y < a.height; ++y)
    for (size_t x = 0; x < a.width; ++x)
      for (size_t i = 0; i < 3; ++i) most = std::max(most, std::abs(a.at<uint8_t>(x, y)[i] - b.at<uint8_t>(x, y)[i]));
  return most;
}

// Unrolls a cube of 18 levels per channel into a flat picture: red runs within a group of 18
// columns, green selects the group and blue the row. Levels are 15 apart, so the last is 17 * 15 =
// 255. For example, the pixel at x = 37, y = 2 has red 1 * 15, green 2 * 15 and blue 2 * 15.
TEST_P(ColorProfiles, MayHaveACurveForEachChannel) {
  Pixels cube(18 * 18, 18, kVLFormatRGBA8);
  for (size_t y = 0; y < cube.height; ++y)
    for (size_t x = 0; x < cube.width; ++x)
      std::ranges::copy(std::array{uint8_t(x % 18 * 15), uint8_t(x / 18 * 15), uint8_t(y * 15), uint8_t(255)},
                        cube.row<uint8_t>(y) + 4 * x);
  // The channels differ on purpose in each display, so using one channel's curve for all three
  // would show. The last display also mixes formulas with a table, and its blue is linear.
  const std::pair<const char*, Ref<LXColorSpace>> displays[] = {
      {"powers", displayWith({power(2.2), power(2.21), power(2.19)})},
      {"tables", displayWith({measured(2.1), measured(2.2), measured(2.3)})},
      {"both", displayWith({power(2.2), measured(2.2), power(1)})}};
  // Each display serves as the source and as the destination, because the latter needs the curves
  // inverted.
  for (const auto& [what, display] : displays)
    for (const auto& [from, to] : {std::pair{display, sRGB}, {sRGB, display}}) {
      Pixels got(cube.width, cube.height, kVLFormatRGBA8);
      // The same bytes are interpreted in `from` by both converters, and one step of 255 is left
      // for rounding.
      got.render(context, cube.image({{kVLImageColorSpace, from}}), {}, to);
      EXPECT_LE(stepsApart(got, byLittleCMS(cube, from, TYPE_RGBA_8, to)), 1) << what << (to == sRGB ? " in" : " out");
    }
}

// Some profiles have nearly as many entries as there are 16-bit values.
TEST_P(ColorProfiles, MayHaveCurvesOfAnyLength) {
  // Builds a display whose three channels share one curve with the given number of entries. At
  // least two are needed, as the index is divided by `entries - 1`. The formula doesn't depend on
  // the length, so displays of different lengths describe the same colours.
  const auto display = [](size_t entries) {
    std::vector<uint16_t> table(entries);
    for (size_t i = 0; i < entries; ++i) {
      const double code = double(i) / double(entries - 1);
      table[i] = uint16_t(65535 * (0.9 * std::pow(code, 2.1) + 0.1 * code) + 0.5);
    }
    // Builds a new curve on each call, since displayWith frees all three of its curves and would
    // free a shared one repeatedly.
    const auto curve = [&] { return cmsBuildTabulatedToneCurve16(nullptr, cmsUInt32Number(entries), table.data()); };
    return displayWith({curve(), curve(), curve()});
  };
  // The short table is the reference for the long one; Little CMS isn't asked here. 65530 entries
  // is the most it accepts for a curve.
  const auto brief = display(4096), full = display(65530);
  // Stops here if no space could be made from the long profile, as the comparisons below would
  // mean nothing.
  ASSERT_TRUE(full);
  // The copies are taken before the ramp is filled; they only share its size and format.
  Pixels ramp(256, 1, kVLFormatRGBA8), want = ramp, got = ramp;
  // Red, green and blue rise by 1, 2 and 3 per pixel and wrap around at 256, which combines
  // different levels. Pixel 100 is 100, 200 and 300 - 256 = 44.
  for (size_t i = 0; i < ramp.bytes.size(); ++i) ramp.bytes[i] = i % 4 == 3 ? 255 : uint8_t(i / 4 * (i % 4 + 1));
  want.render(context, ramp.image({{kVLImageColorSpace, brief}}), {}, sRGB);
  got.render(context, ramp.image({{kVLImageColorSpace, full}}), {}, sRGB);
  EXPECT_LE(stepsApart(got, want), 1);
  // The other direction goes through the inverse of each curve.
  want.render(context, ramp.image({{kVLImageColorSpace, sRGB}}), {}, brief);
  got.render(context, ramp.image({{kVLImageColorSpace, sRGB}}), {}, full);
  EXPECT_LE(stepsApart(got, want), 1);
}

// Sends the same gray through three routes: as pixels with one channel, as a single colour, and
// through the space's ICC data in Little CMS.
TEST_P(ColorProfiles, GenericGrayHasOneCurveForPixelsColorsAndItsProfile) {
  const auto gray = LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2);
  Pixels ramp(256, 1, kVLFormatL8), got(256, 1, kVLFormatRGBA8), color(1, 1, kVLFormatRGBA8);
  // Byte x gets the value x, so the column of a pixel is also its gray level.
  std::iota(ramp.bytes.begin(), ramp.bytes.end(), 0);
  got.render(context, ramp.image({{kVLImageColorSpace, gray}}), {}, sRGB);
  EXPECT_LE(stepsApart(got, byLittleCMS(ramp, gray, TYPE_GRAY_8, sRGB)), 1);
  // Level 20 of 255 with an alpha of 1. It must come out exactly as pixel 20 of the ramp, which
  // holds the same level. A dark level is chosen because curves of similar gamma differ visibly
  // there.
  const double dark[] = {20 / 255.0, 1};
  color.render(context, VLImage::imageWithColor(VLColor::colorWithLXColor(LXColorCreate(gray, dark))), {}, sRGB);
  EXPECT_EQ(*color.at<uint8_t>(0, 0), *got.at<uint8_t>(20, 0));
}

// Tries a space without a table from Lab as the destination of each kind of output: pixels, a PNG,
// colour cube data and a frame. They must refuse by leaving the memory alone or by returning
// nothing.
TEST_P(ColorProfiles, OfScannersAreNeverDestinations) {
  const auto space = spaceOf(Tables::IntoLab);
  Pixels scan(4, 4, kVLFormatRGBA8), got(4, 4, kVLFormatRGBA8);
  // The alpha bytes become 128 too. The option for an opaque image below makes them count as 1, so
  // the colour stays 128 instead of being taken as half covered.
  std::ranges::fill(scan.bytes, 128);
  const auto image = scan.image({{kVLImageColorSpace, space}, {kVLImageAlphaOne, true}});
  got.render(context, image, {}, space);
  EXPECT_EQ(*got.at<uint8_t>(0, 0), Pixels::kUntouched);
  EXPECT_FALSE(context->PNGRepresentationOfImage(image, kVLFormatRGBA8, space));
  EXPECT_FALSE(context->createColorCubeDataForFilters({}, 2, space));
  const auto frame = DQPixelBufferCreate(4, 4, 'BGRA');
  // The frame learns its colour space only from this attachment, since the render call names none.
  // Its first byte is expected to be still 0 afterwards.
  frame->setAttachment(kDQImageBufferICCProfileKey, LXColorSpaceCopyICCData(space));
  context->render(image, frame);
  PlexaLock(frame->plexa(), kPlexaLockReadOnly);
  EXPECT_EQ(*static_cast<const uint8_t*>(PlexaGetBaseAddress(frame->plexa())), 0);
  PlexaUnlock(frame->plexa(), kPlexaLockReadOnly);
  // As a source, the same space works. This shows that the refusals above are due to the
  // destination and not to the image. The table describes sRGB, so 128 returns as 128.
  got.render(context, image, {}, sRGB);
  EXPECT_EQ(*got.at<uint8_t>(0, 0), 128);
}

// These filters raise saturation, which shows any tint that a conversion adds to gray.
TEST_P(ColorProfiles, GraysStayGray) {
  // Two rows are needed for the frames below, in which a block of two by two pixels shares its
  // chroma.
  Pixels ramp(256, 2, kVLFormatRGBA8);
  for (size_t y = 0; y < 2; ++y)
    for (size_t x = 0; x < 256; ++x)
      std::ranges::copy(std::array{uint8_t(x), uint8_t(x), uint8_t(x), uint8_t(255)}, ramp.row<uint8_t>(y) + 4 * x);
  std::vector<std::pair<std::string, Ref<VLImage>>> pictures;
  // Tags the same ramp with another space. Equal red, green and blue mean gray in each of them, so
  // every picture must stay neutral.
  const auto from = [&](std::string name, const Ref<LXColorSpace>& space) {
    pictures.emplace_back(std::move(name), ramp.image({{kVLImageColorSpace, space}}));
  };
  for (const char* name : {kLXColorSpaceDisplayP3, kLXColorSpaceITUR_2020, kLXColorSpaceAdobeRGB1998})
    from(name, LXColorSpaceCreateWithName(name));
  from("a display's profile", displayWith({power(2.2), power(2.2), power(2.2)}));
  for (const uint32_t code : {'420v', 'x420'}) {
    const auto frame = DQPixelBufferCreate(256, 2, code);
    frame->setAttachment(kDQImageBufferColorPrimariesKey, kDQImageBufferColorPrimaries_P3_D65);
    frame->setAttachment(kDQImageBufferTransferFunctionKey, kDQImageBufferTransferFunction_sRGB);
    // The ramp passes through the frame's luma and chroma here, so the pictures of frames also
    // cover the conversion to YCbCr and back.
    context->render(ramp.image({{kVLImageColorSpace, sRGB}}), frame);
    pictures.emplace_back("a frame", VLImage::imageWithDQPixelBuffer(frame));
  }
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  for (const auto& [name, picture] : pictures)
    for (const char* mode : {"VLHueBlendMode", "VLSaturationBlendMode", "VLColorBurnBlendMode"}) {
      // Flips the ramp: x becomes 256 - x, so pixel 0 lands on pixel 255. Each gray is thus
      // blended with a backdrop of another lightness.
      const auto mirrored = picture->imageByApplyingTransform({-1, 0, 0, 1, 256, 0});
      Pixels got(256, 2, kVLFormatRGBAf);
      got.render(context, picture->imageByApplyingFilter(mode, {{kVLInputBackgroundImageKey, mirrored}}), {}, p3);
      // Finds the largest distance of red or blue from green. Floats are compared with exactly 0,
      // as even the smallest difference could be amplified by a filter that follows.
      float tint = 0;
      for (size_t x = 0; x < 256; ++x) {
        const float* c = got.at<float>(x, 0);
        tint = std::max({tint, std::fabs(c[0] - c[1]), std::fabs(c[2] - c[1])});
      }
      EXPECT_EQ(tint, 0) << name << " " << mode;
    }
}

// Measurements and labels are stored as gray. A label of 2.9999998 would be truncated to 2.
TEST_P(ColorProfiles, IntegersStayExactInGray) {
  // Row y counts up from 1000 * y, so the largest label is 63 * 1000 + 1023 = 64023. A float holds
  // integers of this size exactly.
  Pixels labels(1024, 64, kVLFormatLf);
  for (size_t y = 0; y < 64; ++y) std::iota(labels.row<float>(y), labels.row<float>(y) + 1024, 1000.f * y);
  // Compared byte by byte below, without a tolerance: a label that is off in its last bit already
  // fails.
  Pixels got(1024, 64, kVLFormatLf);
  got.render(context, labels.image({{kVLImageColorSpace, BWNull::null()}}), {},
             LXColorSpaceCreateWithName(kLXColorSpaceLinearGray));
  EXPECT_TRUE(got.bytes == labels.bytes) << *got.at<float>(1, 0, 1) << " for 1";
}

// States one Lab colour twice, as bytes of an image and as components of a colour, and expects the
// same result in a space that can hold values below 0.
TEST_P(ColorProfiles, ColorsOutsideSRGBAreKeptFromLab) {
  const auto wide = LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB);
  const std::vector<uint8_t> green(16 * 3, 60);
  // The ranges span 255 units for a* and b*, so one step of a byte is one unit. Byte 60 means a* =
  // -255 + 60 = -195 and b* = 0 + 60 = 60.
  const auto lab = LXColorSpaceCreateLab({{0.9642, 1, 0.8249}, {}, {-255, 0, 0, 255}});
  const auto picture = LXImageCreate(
      {.width = 4, .height = 4, .bitsPerComponent = 8, .bitsPerPixel = 24, .bytesPerRow = 12, .colorSpace = lab},
      LXDataProviderCreateWithData(BWData::withBytes(green.data(), green.size())));
  // The components that the byte 60 stands for. Lightness runs to 100, hence 100 * 60 / 255, about
  // 23.5.
  const double same[] = {100 * 60 / 255.0, -195, 60, 1};
  const auto color = VLImage::imageWithColor(VLColor::colorWithLXColor(LXColorCreate(lab, same)));
  Pixels pixels(1, 1, kVLFormatRGBAf), stated(1, 1, kVLFormatRGBAf);
  pixels.render(context, VLImage::imageWithLXImage(picture), {}, wide);
  stated.render(context, color, {}, wide);
  // Red must be clearly negative. Otherwise both routes could clip the colour to sRGB and still
  // agree with each other.
  EXPECT_LT(stated.row<float>(0)[0], -0.1);
  for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(pixels.row<float>(0)[i], stated.row<float>(0)[i], 0.01) << i;
}

// Otherwise, soft edges would have another colour than their object.
TEST_P(ColorProfiles, HalfTransparentPixelsAreConvertedAsOpaqueOnes) {
  Dice dice(12);
  std::array<RGBA, 32> colors;
  const auto level = [&] { return dice.between(0, 255) / 255.0; };
  for (RGBA& c : colors) c = {level(), level(), level(), 1};
  // Returns the colours premultiplied with `alpha`, so covered(0.5) holds half of each component
  // of covered(1).
  const auto covered = [&](double alpha) {
    return floatPixels(32, 1, [&](size_t x, size_t) {
      const RGBA& c = colors[x];
      return RGBA{c[0] * alpha, c[1] * alpha, c[2] * alpha, alpha};
    });
  };
  const std::pair<const char*, Ref<LXColorSpace>> spaces[] = {
      {"tables", spaceOf(Tables::BothWays)},
      {"a display", displayWith({power(2.2), measured(2.2), power(1)})},
      {"PQ", LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ)},
      {"HLG", LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_HLG)}};
  // A curve has to be applied to the colour without its alpha. With gamma 2.2, white at half
  // coverage would otherwise become 0.5 to the power of 2.2, about 0.22, in place of 0.5.
  for (const auto& [name, space] : spaces)
    for (const auto& [from, to] : {std::pair{space, sRGB}, {sRGB, space}}) {
      Pixels whole(32, 1, kVLFormatRGBAf), half(32, 1, kVLFormatRGBAf);
      whole.render(context, covered(1).image({{kVLImageColorSpace, from}}), {}, to);
      half.render(context, covered(0.5).image({{kVLImageColorSpace, from}}), {}, to);
      // Runs over the components of 32 pixels. Doubling undoes the alpha of 0.5, so the colours
      // must match the opaque ones and every fourth component, alpha, must be 1.
      for (size_t i = 0; i < 128; ++i)
        EXPECT_NEAR(2 * half.row<float>(0)[i], i % 4 == 3 ? 1 : whole.row<float>(0)[i], 2e-3)
            << name << (to == sRGB ? " in " : " out ") << i;
    }
}

// Green has to lose its hue on the way through a space with one channel, and return as three equal
// values.
TEST_P(ColorProfiles, ConversionToGrayAndBackLeavesNoColor) {
  const auto gray = LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2);
  const auto proof = VLImage::greenImage()
                         ->imageByCroppingToRect({0, 0, 1, 1})
                         ->imageByColorMatchingWorkingSpaceToColorSpace(gray)
                         ->imageByColorMatchingColorSpaceToWorkingSpace(gray);
  Pixels got(1, 1, kVLFormatRGBAf);
  // The destination is linear, so the values can be compared with luminance directly: green's
  // share of it in sRGB is 0.7152.
  got.render(context, proof, {}, LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB));
  for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(got.row<float>(0)[i], 0.7152, 0.01) << i;
}

// Soft proofing: shows a photo as it will be printed.
TEST_P(ColorProfiles, ConversionToATableAndBackLosesColorsThatItLacks) {
  // The table holds the colours of sRGB, while `wide` can state values below 0 and above 1.
  // Reading the result in `wide` shows whether they were really lost in the table and not at the
  // output.
  const auto table = spaceOf(Tables::BothWays), wide = LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB);
  const auto green = floatPixels(1, 1, [](size_t, size_t) { return RGBA{-0.5, 1.02, -0.3, 1}; });
  const auto image = green.image({{kVLImageColorSpace, wide}});
  const auto proof =
      image->imageByColorMatchingWorkingSpaceToColorSpace(table)->imageByColorMatchingColorSpaceToWorkingSpace(table);
  Pixels got(1, 1, kVLFormatRGBAf);
  got.render(context, proof, {}, wide);
  // The green of (-0.5, 1.02, -0.3) clipped to the range of the table. The tolerance leaves room
  // for interpolation between the table's entries.
  const double most[] = {0, 1, 0};
  for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(got.row<float>(0)[i], most[i], 0.05) << i;
}

// Renders the same video in the usual context and in one that works in the video's own space. The
// slightly different slopes of the channels give the ramp a tint, so hue is compared as well as
// brightness.
TEST_P(ColorProfiles, HDRVideoIsToneMappedInAnyWorkingSpace) {
  const auto ramp = floatPixels(32, 1, [](size_t x, size_t) { return RGBA{x / 40.0, x / 45.0, x / 50.0, 1}; });
  for (const char* name : {kLXColorSpaceITUR_2100_PQ, kLXColorSpaceITUR_2100_HLG}) {
    const auto space = LXColorSpaceCreateWithName(name);
    const auto video = ramp.image({{kVLImageColorSpace, space}});
    Pixels usual(32, 1, kVLFormatRGBA8), own(32, 1, kVLFormatRGBA8);
    usual.render(context, video, {}, sRGB);
    own.render(newContext({{kVLContextWorkingColorSpace, space}}), video, {}, sRGB);
    EXPECT_LE(stepsApart(usual, own), 1) << name;
  }
}

// Lookup tables and blends in an HDR space keep values up to its maximum, not only up to white.
TEST_P(ColorProfiles, VideosEditedInAnHDRSpaceAreToneMappedForOrdinaryDisplays) {
  const auto ramp = floatPixels(32, 1, [](size_t x, size_t) { return RGBA{x / 42.0, x / 43.0, x / 44.0, 1}; });
  // Covers only the first pixel of the ramp. The comparison below starts at component 4 to skip
  // it.
  const auto title = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 1, 1});
  const char* const spaces[] = {kLXColorSpaceITUR_2100_PQ, kLXColorSpaceITUR_2100_HLG};
  for (const char* name : spaces) {
    const auto film = ramp.image({{kVLImageColorSpace, LXColorSpaceCreateWithName(name)}});
    std::vector<std::pair<std::string, Ref<VLImage>>> edits;
    // Edits happen in the film's own space and in the other HDR space, so values also have to
    // survive a change of transfer function and range.
    for (const char* codes : spaces) {
      const auto space = LXColorSpaceCreateWithName(codes);
      // The filters get no table or curve, just a space. They are expected to leave the picture as
      // it is.
      for (const char* filter : {"VLColorCubeWithColorSpace", "VLColorCurves"})
        edits.emplace_back(filter, film->imageByApplyingFilter(filter, {{"inputColorSpace", space}}));
      for (const auto& kernel : {VLBlendKernel::sourceOver(), VLBlendKernel::darken(), VLBlendKernel::screen()})
        edits.emplace_back(kernel->description(), kernel->applyWithForeground(title, film, space));
    }
    Pixels alone(32, 1, kVLFormatRGBA8), edited(32, 1, kVLFormatRGBA8);
    alone.render(context, film, {}, sRGB);
    // Beside the title, an edit must change nothing, so the unedited film is the reference for all
    // of them.
    for (const auto& [what, edit] : edits) {
      edited.render(context, edit, {}, sRGB);
      for (size_t i = 4; i < 128; ++i)
        EXPECT_NEAR(edited.row<uint8_t>(0)[i], alone.row<uint8_t>(0)[i], 2) << name << " " << what << " " << i;
    }
  }
}

// Such as a table with VLToneMapHeadroom baked in.
TEST_P(ColorProfiles, ALookupTableMayToneMapAVideo) {
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  // Eight entries of four bytes, all the same, so that any input comes out as one colour. 148 /
  // 255 is 0.580, about the PQ code of white. The loop after it makes the entries opaque.
  std::vector<uint8_t> white(2 * 2 * 2 * 4, 148);
  for (size_t i = 3; i < white.size(); i += 4) white[i] = 255;
  // 0.7 is brighter than white in PQ and in HLG alike or close to it, so the film itself may call
  // for tone mapping.
  const auto film = floatPixels(2, 1, [](size_t, size_t) { return RGBA{0.7, 0.7, 0.7, 1}; });
  for (const char* source : {kLXColorSpaceITUR_2100_PQ, kLXColorSpaceITUR_2100_HLG}) {
    Pixels got(2, 1, kVLFormatRGBA8);
    got.render(context,
               film.image({{kVLImageColorSpace, LXColorSpaceCreateWithName(source)}})
                   ->imageByApplyingFilter(
                       "VLColorCubeWithColorSpace",
                       {{"inputCubeData", BWData::withBytes(white.data(), white.size())}, {"inputColorSpace", pq}}),
               {}, sRGB);
    // The table's output is already white. If it were compressed again as bright video, it would
    // end up darker than 255.
    EXPECT_NEAR(got.row<uint8_t>(0)[0], 255, 1) << source;
  }
}

// 0.5807 is the code of white, 203 cd/m², in PQ. Whether it may be shown as full white depends on
// what the image says about its brightest light.
TEST_P(ColorProfiles, WhiteStaysWhiteInHDRSpacesWhenNothingIsBrighter) {
  const auto white = floatPixels(2, 1, [](size_t, size_t) { return RGBA{0.5807, 0.5807, 0.5807, 1}; });
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  // A headroom of 0 counts as not known: room is kept for brighter light and white is shown as
  // 229. At 1 nothing is brighter, so white is 255. The value just above 1 checks that there is no
  // jump at that limit.
  for (const auto& [headroom, shown] : {std::pair{0.0, 229}, {1.0, 255}, {1.001, 255}}) {
    Pixels got(2, 1, kVLFormatRGBA8);
    got.render(context, white.image({{kVLImageColorSpace, pq}, {kVLImageContentHeadroom, headroom}}), {}, sRGB);
    EXPECT_NEAR(got.row<uint8_t>(0)[0], shown, 1) << headroom;
  }
  const auto ordinary = [&](bool compressed) {
    return white.image({{kVLImageColorSpace, pq}, {kVLImageContentHeadroom, 1}, {kVLImageToneMapHDRtoSDR, compressed}});
  };
  // Requests for tone mapping, by an option or by a filter, must leave such an image alone as
  // well, since there is nothing to compress.
  EXPECT_EQ(ordinary(false)->contentHeadroom(), 1);
  for (const auto& image : {ordinary(true), ordinary(false)->imageByApplyingFilter("VLToneMapHeadroom")})
    EXPECT_NEAR(Pixels(2, 1, kVLFormatRGBA8).render(context, image, {}, sRGB).row<uint8_t>(0)[0], 255, 1);
}

// Stills store the video's headroom, so that they are tone-mapped like it.
TEST_P(ColorProfiles, StillsOfAVideoLookLikeTheVideo) {
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  // Codes 0.3, 0.45, 0.6 and 0.75: two darker and two brighter than white at 0.58.
  const auto film = floatPixels(4, 1, [](size_t x, size_t) {
                      const double code = 0.3 + 0.15 * double(x);
                      return RGBA{code, code, code, 1};
                    }).image({{kVLImageColorSpace, pq}, {kVLImageAlphaOne, true}});
  Pixels whites(4, 1, kVLFormatRGBA8);
  std::ranges::fill(whites.bytes, 255);
  const auto white = whites.image({{kVLImageColorSpace, sRGB}});
  // Returns the pixels by value, as the picture that they are rendered into is a temporary.
  const auto shown = [&](const Ref<VLImage>& image) {
    return Pixels(4, 1, kVLFormatRGBA8).render(context, image, {}, sRGB);
  };
  // The edits change the brightest light in different ways, and the last picture has no video in
  // it at all. A still that merely kept the headroom of the original film would not match them
  // all.
  const std::pair<const char*, Ref<VLImage>> pictures[] = {
      {"film", film},
      {"dimmed", film->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -1}})},
      {"half faded",
       film->imageByApplyingFilter("VLDissolveTransition", {{kVLInputTargetImageKey, white}, {kVLInputTimeKey, 0.5}})},
      {"compressed", film->imageByApplyingFilter("VLToneMapHeadroom")},
      {"no film", white},
  };
  for (const auto& [name, picture] : pictures) {
    // Renders the picture once as the reference for its stills. The capture is const inside the
    // lambda, hence the copy into `expected`.
    const auto expectSame = [&, want = shown(picture)](const Ref<VLImage>& still, const char* kind) {
      Pixels got = shown(still), expected = want;
      for (size_t i = 0; i < 16; ++i)
        EXPECT_NEAR(got.row<uint8_t>(0)[i], expected.row<uint8_t>(0)[i], 1) << name << ", " << kind << ", " << i;
    };
    for (const bool deferred : {false, true})
      expectSame(
          VLImage::imageWithLXImage(context->createLXImage(picture, picture->extent(), kVLFormatRGBAh, pq, deferred)),
          deferred ? "made on demand" : "made at once");
    // The frame takes its space and headroom from attachments, which are set before rendering
    // because the render call receives neither.
    const auto frame = DQPixelBufferCreate(4, 1, 'RGhA');
    frame->setAttachment(kDQImageBufferLXColorSpaceKey, pq);
    frame->setAttachment(kPlexaContentHeadroom, picture->_light());
    context->render(picture, frame);
    expectSame(VLImage::imageWithDQPixelBuffer(frame), "frame");
    // The best quality keeps the errors of lossy compression within the one step that is allowed.
    const auto best = BWDictionary::of({{kLXImageDestinationLossyCompressionQuality, 1}});
    expectSame(VLImage::imageWithData(context->PNGRepresentationOfImage(picture, kVLFormatNil, pq)), "PNG");
    expectSame(VLImage::imageWithData(context->HEIFRepresentationOfImage(picture, kVLFormatNil, pq, best)), "HEIF");
    expectSame(VLImage::imageWithData(context->HEIF10RepresentationOfImage(picture, pq, best)), "HEIF with 10 bits");
  }
}

// The headroom of a composite isn't known before it is rendered.
TEST_P(ColorProfiles, FilesInHDRSpacesStoreTheHeadroomOfAComposite) {
  // The page is 16 pixels wide and the gray covers its left half, so the right half stays white.
  const auto page = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 16, 16});
  const auto best = BWDictionary::of({{kLXImageDestinationLossyCompressionQuality, 1}});
  for (const double light : {0.25, 1.0, 4.0}) {
    const auto gray = floatPixels(8, 16, [&](size_t, size_t) { return RGBA{light, light, light, 1}; });
    const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
    const auto composite = gray.image({{kVLImageColorSpace, linear}})->imageByCompositingOverImage(page);
    for (const char* name : {kLXColorSpaceITUR_2100_PQ, kLXColorSpaceITUR_2100_HLG}) {
      const auto space = LXColorSpaceCreateWithName(name);
      for (const auto& file : {context->PNGRepresentationOfImage(composite, kVLFormatNil, space),
                               context->HEIFRepresentationOfImage(composite, kVLFormatNil, space, best),
                               context->HEIF10RepresentationOfImage(composite, space, best)}) {
        const auto still = VLImage::imageWithData(file);
        // The page contributes white, so the headroom never falls below 1: a light of 0.25 gives
        // 1, and a light of 4 gives 4.
        EXPECT_NEAR(still->contentHeadroom(), std::max(light, 1.0), 0.01) << name;
        Pixels got(16, 16, kVLFormatRGBA8);
        got.render(context, still, {}, sRGB);
        // Column 14 lies on the bare page. It must be full white as long as the gray isn't
        // brighter; with a light of 4, tone mapping may dim it, so it isn't checked.
        if (light <= 1) EXPECT_NEAR(got.row<uint8_t>(8)[4 * 14], 255, 1) << name << " at " << light;
      }
    }
  }
}

// The headroom isn't known after an application's kernel, so it must be measured.
TEST_P(ColorProfiles, FilesInHDRSpacesStoreTheHeadroomOfABrightenedVideo) {
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  // The pixels are about as bright as white, though the image states a headroom of 2.
  const auto film = floatPixels(8, 8, [](size_t, size_t) {
                      return RGBA{0.58, 0.58, 0.58, 1};
                    }).image({{kVLImageColorSpace, pq}, {kVLImageContentHeadroom, 2}});
  const auto kernel =
      VLColorKernel::kernelWithString("kernel vec4 f(__sample s) { return s * vec4(8.0, 8.0, 8.0, 1.0); }");
  const auto bright = kernel->applyWithExtent(film->extent(), BWArray::of(film));
  // 0 stands for not known. The stated 2 can't be carried over, because the kernel could do
  // anything to the values.
  EXPECT_EQ(bright->contentHeadroom(), 0);
  const auto still = VLImage::imageWithData(context->HEIF10RepresentationOfImage(bright, pq, nullptr));
  // White times 8 is 8. Neither the old value of 2 nor 2 * 8 = 16 would pass.
  EXPECT_NEAR(still->contentHeadroom(), 8, 0.3);
}

// The bright lamp fills just 40 by 40 pixels in a corner of a page of 700 by 600, so it is missed
// unless the whole picture is measured. A context with little memory must find the same headroom
// as the usual one.
TEST_P(ColorProfiles, LXImagesInHDRSpacesHaveAHeadroomWithinTheMemoryLimit) {
  const auto lamp = floatPixels(40, 40, [](size_t, size_t) { return RGBA{4, 4, 4, 1}; });
  const auto composite =
      lamp.image({{kVLImageColorSpace, LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB)}})
          ->imageByCompositingOverImage(VLImage::whiteImage()->imageByCroppingToRect({0, 0, 700, 600}));
  const auto limited =
      VLContext::contextWithOptions({{kVLContextWorkingFormat, kVLFormatRGBAf}, {kVLContextMemoryLimit, 8}});
  for (const auto& renderer : {context, limited})
    for (const bool deferred : {false, true}) {
      const auto image = renderer->createLXImage(composite, composite->extent(), kVLFormatRGBA16,
                                                 LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ), deferred);
      // A missing headroom becomes 0 and fails here. That matters for the comparison below, where
      // two missing values would count as equal.
      EXPECT_NEAR(LXImageGetHeadroomInfo(image).value_or(0), 4, 0.01) << deferred;
      // A cut-out reports the headroom of the whole image, so that parts of a picture are
      // tone-mapped alike.
      const auto part = LXImageCreateWithImageInRect(image, {0, 0, 9, 9});
      EXPECT_EQ(LXImageGetHeadroomInfo(part), LXImageGetHeadroomInfo(image)) << deferred;
    }
}

// Lamps count at any position, unless they are as small as noise.
TEST_P(ColorProfiles, LXImagesInHDRSpacesCountSmallLampsInTheirHeadroom) {
  constexpr double kWidth = 16000, kHeight = 140;  // measured in several parts
  const auto page = VLImage::whiteImage()->imageByCroppingToRect({0, 0, kWidth, kHeight});
  // Two stops of exposure multiply the light by 2 * 2 = 4, which is the headroom expected where a
  // lamp counts.
  const auto light = VLImage::whiteImage()->imageByApplyingFilter("VLExposureAdjust", {{kVLInputEVKey, 2}});
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  // Pairs the place of a lamp with the headroom expected. Two by two pixels count in the first and
  // last corner, but not at (70, 20); three by three count at both places tried inside. A single
  // pixel at the edge leaves the headroom at 1, that of the page.
  const std::pair<LXRect, double> lamps[] = {{{0, 0, 2, 2}, 4},   {{kWidth - 2, kHeight - 2, 2, 2}, 4},
                                             {{70, 64, 3, 3}, 4}, {{70, 74, 3, 3}, 4},
                                             {{70, 20, 2, 2}, 1}, {{kWidth - 1, 20, 1, 1}, 1}};
  for (const auto& [place, headroom] : lamps)
    for (const bool deferred : {false, true}) {
      const auto composite = light->imageByCroppingToRect(place)->imageByCompositingOverImage(page);
      const auto image = context->createLXImage(composite, page->extent(), kVLFormatRGBA16, pq, deferred);
      EXPECT_NEAR(LXImageGetHeadroomInfo(image).value_or(0), headroom, 0.01) << place.x << ' ' << place.y << deferred;
    }
}

// Counts how often a processor runs while an image is made. Measuring and converting have to share
// one rendering, as a second one would double the cost.
TEST_P(ColorProfiles, LXImagesAreRenderedOnceToMeasureTheirHeadroom) {
  constexpr LXRect kExtent{0, 0, 64, 48};
  int runs = 0;
  // The processor refuses partial output and asks for its whole input, so one rendering can't
  // split into several runs and distort the count.
  const auto counted = VL::testPicture()->imageWithExtent(
      kExtent, "count", 1, kVLFormatRGBAf, kVLFormatRGBAf, {{kVLImageProcessorAllowPartialOutputRegion, false}},
      [=](int, const LXRect&) { return kExtent; },
      [&](const auto& input, const auto& output) {
        ++runs;
        copyPixels(input, output);
      });
  // Without cached intermediates, a second rendering has to run the processor again and can't hide
  // behind a stored result.
  const auto forgetful = newContext({{kVLContextCacheIntermediates, false}});
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  const auto image = forgetful->createLXImage(counted, kExtent, kVLFormatRGBA16, pq, false);
  EXPECT_GE(LXImageGetHeadroomInfo(image).value_or(0), 1);
  EXPECT_EQ(runs, 1);
}

// These formats store 0 as 384 and 1 as 894. Linear spaces use the curve of sRGB, which turns 0.5 into 0.735.
TEST_P(ColorProfiles, WideGamutFramesHoldTheValuesOfTheirSpace) {
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  for (const char* name : {kLXColorSpaceExtendedSRGB, kLXColorSpaceExtendedLinearSRGB, kLXColorSpaceITUR_2100_PQ})
    for (const uint32_t code : {'w30r', 'w40a'}) {
      const auto space = LXColorSpaceCreateWithName(name);
      const auto gray = floatPixels(4, 1, [](size_t, size_t) { return RGBA{0.5, 0.5, 0.5, 1}; });
      const auto frame = DQPixelBufferCreate(4, 1, code);
      frame->setAttachment(kDQImageBufferLXColorSpaceKey, space);
      context->render(gray.image({{kVLImageColorSpace, space}}), frame);
      PlexaLock(frame->plexa(), kPlexaLockReadOnly);
      const auto* words = static_cast<const uint16_t*>(PlexaGetBaseAddress(frame->plexa()));
      // 0.5 is stored as 384 + 0.5 * 510 = 639. In the linear space the curve comes first: 384 +
      // 0.735 * 510 is about 759.
      const int expected = LXColorSpaceEqualToColorSpace(space, linear) ? 759 : 639;
      // The first format packs ten bits per channel into a word, so the lowest ten are one
      // channel. The other keeps its ten bits at the top of 16. Which channel is read doesn't
      // matter, as the pixel is gray.
      EXPECT_NEAR(code == 'w30r' ? *words & 1023 : *words >> 6, expected, 1) << name;
      PlexaUnlock(frame->plexa(), kPlexaLockReadOnly);
      Pixels got(4, 1, kVLFormatRGBAf);
      got.render(context, VLImage::imageWithDQPixelBuffer(frame), {}, space);
      EXPECT_NEAR(*got.at<float>(0, 0), 0.5, 2e-3) << name;

      // Alternates white and black columns, then shifts them by half a pixel, so that each sample
      // falls between two columns and must be their mean in light, 0.5. Averaging sRGB codes
      // instead would give about 0.21.
      const auto stripes = floatPixels(4, 1, [](size_t x, size_t) {
        const double light = x % 2 == 0;
        return RGBA{light, light, light, 1};
      });
      context->render(stripes.image({{kVLImageColorSpace, linear}}), frame);
      const auto between =
          VLImage::imageWithDQPixelBuffer(frame)->imageByApplyingTransform(LXAffineTransformMakeTranslation(0.5, 0));
      Pixels mixed(4, 1, kVLFormatRGBAf);
      mixed.render(context, between, {}, linear);
      // Pixel 2 is sampled between columns 1 and 2, away from the picture's ends.
      EXPECT_NEAR(*mixed.at<float>(2, 0), 0.5, 2e-3) << name << " mixes light";
    }
}

// A photo keeps its colours under a watermark, though the context works in a smaller space.
TEST_P(ColorProfiles, WideColorsOutliveAnyWorkingSpace) {
  const auto wide = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2020);
  // Channel c of pixel x is 255 where bit c of x is set and 20 elsewhere, so the eight pixels are
  // the corners of the colour cube. Pixel 5 is 255, 20, 255. Such saturated colours lie outside
  // the smaller working spaces.
  Pixels photo(8, 1, kVLFormatRGBA8);
  for (size_t x = 0; x < 8; ++x)
    for (size_t c = 0; c < 4; ++c) photo.row<uint8_t>(0)[4 * x + c] = c == 3 || x >> c & 1 ? 255 : 20;
  // The mark covers pixel 0, so the comparison starts with component 4.
  const auto mark = VLImage::redImage()->imageByCroppingToRect({0, 0, 1, 1});
  const auto marked = mark->imageByCompositingOverImage(photo.image({{kVLImageColorSpace, wide}}));
  for (const char* name :
       {kLXColorSpaceSRGB, kLXColorSpaceAdobeRGB1998, kLXColorSpaceGenericRGB, kLXColorSpaceITUR_709})
    for (const VLFormat format : {kVLFormatRGBAh, kVLFormatRGBAf}) {
      // Formats of half and full floats can hold values below 0 and above 1, which is how a small
      // working space states colours beyond its primaries.
      const auto working = newContext(
          {{kVLContextWorkingColorSpace, LXColorSpaceCreateWithName(name)}, {kVLContextWorkingFormat, format}});
      Pixels got(8, 1, kVLFormatRGBA8);
      got.render(working, marked, {}, wide);
      for (size_t i = 4; i < 32; ++i) EXPECT_NEAR(got.row<uint8_t>(0)[i], photo.row<uint8_t>(0)[i], 1) << name << i;
    }
}

// Tone mapping ends at the colours of the display, which may have more of them than sRGB.
TEST_P(ColorProfiles, VideosKeepTheirWideColorsOnWideDisplays) {
  for (const char* wide : {kLXColorSpaceDisplayP3, kLXColorSpaceAdobeRGB1998, kLXColorSpaceITUR_2020}) {
    const auto display = LXColorSpaceCreateWithName(wide);
    // The bits of x choose which channels are 0.7, as in a cube with eight corners: pixel 5 has
    // red and blue.
    const auto photo = floatPixels(8, 1, [](size_t x, size_t) {
                         return RGBA{x & 1 ? 0.7 : 0, x & 2 ? 0.7 : 0, x & 4 ? 0.7 : 0, 1};
                       }).image({{kVLImageColorSpace, display}});
    for (const char* name : {kLXColorSpaceITUR_2100_PQ, kLXColorSpaceITUR_2100_HLG}) {
      const auto space = LXColorSpaceCreateWithName(name);
      Pixels codes(8, 1, kVLFormatRGBAf), shown(8, 1, kVLFormatRGBAf);
      // Converts the photo into the codes of a video. The next steps read these as film and show
      // them on the display whose colours the photo uses, so the original values must return: 0.7
      // is below white and nothing needs compressing.
      codes.render(context, photo, {}, space);
      const auto film = codes.image({{kVLImageColorSpace, space}});
      shown.render(context, film, {}, display);
      for (size_t i = 0; i < 32; ++i)
        EXPECT_NEAR(shown.row<float>(0)[i], i % 4 == 3 ? 1 : i / 4 >> i % 4 & 1 ? 0.7 : 0, 0.02) << wide << name << i;
      // Colour matching as a step in the image must agree with rendering to the display. The null
      // destination is there so that the matched values are read as they are.
      Pixels matched(8, 1, kVLFormatRGBAf);
      matched.render(context, film->imageByColorMatchingWorkingSpaceToColorSpace(display), {}, nullptr);
      for (size_t i = 0; i < 32; ++i) EXPECT_NEAR(matched.row<float>(0)[i], shown.row<float>(0)[i], 2e-3) << i;
    }
  }
}

// A caption in a video's white, or in a brighter colour, looks like the video.
TEST_P(ColorProfiles, BrightColorsAreAsBrightAsImagesInAnyWorkingSpace) {
  const auto light = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  for (const char* name : {kLXColorSpaceITUR_2100_PQ, kLXColorSpaceITUR_2100_HLG})
    for (const char* working : {kLXColorSpaceSRGB, kLXColorSpaceExtendedSRGB, kLXColorSpaceLinearDisplayP3,
                                kLXColorSpaceITUR_2020, kLXColorSpaceITUR_2100_PQ}) {
      const auto space = LXColorSpaceCreateWithName(name);
      const auto own = newContext({{kVLContextWorkingColorSpace, LXColorSpaceCreateWithName(working)}});
      // In PQ, red and green are brighter than white and blue is about white, so clipping at white
      // would show in two channels.
      const auto pixel = floatPixels(1, 1, [](size_t, size_t) { return RGBA{0.6, 0.7, 0.58, 1}; });
      Pixels film(1, 1, kVLFormatRGBAf), caption(1, 1, kVLFormatRGBAf);
      film.render(own, pixel.image({{kVLImageColorSpace, space}}), {}, light);
      caption.render(own, VLImage::imageWithColor(VLColor::colorWithRed(0.6, 0.7, 0.58, 1, space)), {}, light);
      // Divides light by light, so the tolerance is 1% of each channel however bright it is.
      for (size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(caption.row<float>(0)[i] / film.row<float>(0)[i], 1, 0.01) << name << working << i;
    }
}

// The sky, a flame, a violet lamp and the sea, each brighter than the display: none turns cyan, yellow or pink.
TEST_P(ColorProfiles, BrightColorsOfVideosKeepTheirHueOnOrdinaryDisplays) {
  // Every light has a channel above 1, so the maximum taken below is a colour and never the alpha
  // of 1.
  const RGBA lights[] = {{0.43, 1, 1.91, 1}, {4, 1.5, 0.2, 1}, {1.2, 0.5, 3, 1}, {0.5, 2, 3, 1}};
  const auto scene = floatPixels(4, 1, [&](size_t x, size_t) {
                       return lights[x];
                     }).image({{kVLImageColorSpace, LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB)}});
  for (const char* name : {kLXColorSpaceITUR_2100_PQ, kLXColorSpaceITUR_2100_HLG, kLXColorSpaceITUR_709_PQ}) {
    const auto space = LXColorSpaceCreateWithName(name);
    Pixels codes(4, 1, kVLFormatRGBAf), shown(4, 1, kVLFormatRGBAf);
    codes.render(context, scene, {}, space);
    shown.render(context, codes.image({{kVLImageColorSpace, space}}), {},
                 LXColorSpaceCreateWithName(kLXColorSpaceLinearSRGB));
    // Keeping the hue means scaling the channels together until the brightest is 1: the flame (4,
    // 1.5, 0.2) becomes (1, 0.375, 0.05). Clipping each channel alone would give (1, 1, 0.2), a
    // yellow.
    for (size_t i = 0; i < 16; ++i)
      EXPECT_NEAR(shown.row<float>(0)[i], i % 4 == 3 ? 1 : lights[i / 4][i % 4] / std::ranges::max(lights[i / 4]), 0.13)
          << name << i;
  }
}

// PQ's maximum is ten times as bright as most displays that videos are made on. The sun reaches it, as do lamps in a
// photo's gain map.
TEST_P(ColorProfiles, TheBrightestLightsOfVideosKeepTheirHueOnOrdinaryDisplays) {
  const auto film = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ),
             display = LXColorSpaceCreateWithName(kLXColorSpaceLinearITUR_2020);
  // Its largest channel is 1, so after scaling by any of the lights below, a result with the right
  // hue is this very colour.
  const RGBA hue{0.3, 0.6, 1, 1};
  const auto scene = floatPixels(3, 1, [&](size_t x, size_t) {
                       // 49 is just within the range of PQ, whose maximum of 10000 cd/m² is 10000
                       // / 203, about 49.3 times white.
                       const double light = std::array{5, 15, 49}[x];
                       return RGBA{hue[0] * light, hue[1] * light, hue[2] * light, 1};
                     }).image({{kVLImageColorSpace, LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearITUR_2020)}});
  Pixels codes(3, 1, kVLFormatRGBAf), shown(3, 1, kVLFormatRGBAf);
  codes.render(context, scene, {}, film);
  shown.render(context, codes.image({{kVLImageColorSpace, film}}), {}, display);
  // The same codes are converted once more as single colours, which has to tone-map them like the
  // pixels.
  const auto toDisplay = LXColorTransformCreate(display);
  for (size_t x = 0; x < 3; ++x) {
    double color[3];
    std::copy_n(codes.at<float>(x, 0), 3, color);
    // Converts in place, with `color` as input and output.
    ASSERT_TRUE(LXColorTransformConvertColorComponents(toDisplay, film, color, color));
    for (size_t i = 0; i < 3; ++i) {
      EXPECT_NEAR(shown.at<float>(x, 0)[i], hue[i], 0.01) << x << i;
      EXPECT_NEAR(color[i], hue[i], 0.01) << x << i;
    }
  }
}

// HLG's maximum is lower than PQ's, and each space has its own primaries.
TEST_P(ColorProfiles, AVideoLooksTheSameBesideOneInAnotherSpace) {
  // Red rises along x and green along y, from 0.4 to 0.4375 above it, which spans dark and bright
  // codes on both sides of white.
  const auto film = floatPixels(8, 8, [](size_t x, size_t y) {
                      return RGBA{0.4 + x / 16.0, 0.4 + y / 16.0, 0.5, 1};
                    }).image({{kVLImageColorSpace, LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ)}});
  // One column narrower than the film, as rendering starts at x = 1 to leave out the pixel that
  // the clip covers.
  Pixels alone(7, 8, kVLFormatRGBA8), beside(7, 8, kVLFormatRGBA8);
  alone.render(context, film, {1, 0}, sRGB);
  for (const char* other : {kLXColorSpaceITUR_2100_HLG, kLXColorSpaceDisplayP3_PQ, kLXColorSpaceITUR_709_HLG}) {
    const auto clip = floatPixels(1, 1, [](size_t, size_t) {
                        return RGBA{0.5, 0.5, 0.5, 1};
                      }).image({{kVLImageColorSpace, LXColorSpaceCreateWithName(other)}});
    beside.render(context, clip->imageByCompositingOverImage(film), {1, 0}, sRGB);
    EXPECT_LE(stepsApart(alone, beside), 1) << other;
  }
}

// A hidden video must not change the tone mapping, also while the layers above it move, or white would flicker.
TEST_P(ColorProfiles, AHiddenVideoDoesntDimTheLayersAboveIt) {
  const auto film = floatPixels(8, 8, [](size_t, size_t) {
                      return RGBA{0.7, 0.7, 0.7, 1};
                    }).image({{kVLImageColorSpace, LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ)}});
  // Opaque and larger than the film, 12 pixels against 8, so it still covers all of the film after
  // the moves below.
  const auto clip = floatPixels(12, 12, [](size_t x, size_t y) {
                      return RGBA{x / 11.0, y / 11.0, 1, 1};
                    }).image({{kVLImageColorSpace, sRGB}, {kVLImageAlphaOne, true}});
  const auto shown = [&](const LXAffineTransform& m) {
    return clip->imageByApplyingTransform(m)->imageByCroppingToRect(film->extent());
  };
  // The pan and the slight turn use fractions of pixels, so samples are interpolated. Even so the
  // clip's edges stay outside the film: panned, it reaches from -1.5 to 10.5 in x and from -2 to
  // 10 in y.
  const auto still = shown({}), panned = shown({1, 0, 0, 1, -1.5, -2}), turned = shown({1, 0.1, -0.1, 1, -1.5, -2.5});
  const auto title = VLImage::redImage()->imageByCroppingToRect({1, 1, 3, 2});
  for (const auto& scene : {still, panned, turned, title->imageByCompositingOverImage(panned)}) {
    Pixels alone(8, 8, kVLFormatRGBA8), above(8, 8, kVLFormatRGBA8);
    alone.render(context, scene, {}, sRGB);
    // Since no part of the film shows, the scene must look as it does without it. The title adds a
    // case with two layers above.
    above.render(context, scene->imageByCompositingOverImage(film), {}, sRGB);
    EXPECT_LE(stepsApart(alone, above), 1) << scene->debugDescription();
  }
}

// In the video range, white is 940, but values go up to 1019.
TEST_P(ColorProfiles, HLGKeepsTheLightOfItsHighestCodes) {
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB),
             pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  // Lists the code, its light relative to white and its PQ signal. Code 940 is HLG's nominal peak
  // of 1000 cd/m², so its light is 1000 / 203 = 4.926. Code 1019 is (1019 - 64) / 876 = 1.09 on a
  // scale where 940 is 1.
  for (const auto& [code, light, signal] : {std::tuple{940, 4.926, 0.752}, {980, 6.649, 0.785}, {1019, 8.921, 0.817}}) {
    const auto frame = DQPixelBufferCreate(4, 4, 'x420');
    frame->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_2020);
    frame->setAttachment(kDQImageBufferColorPrimariesKey, kDQImageBufferColorPrimaries_ITU_R_2020);
    frame->setAttachment(kDQImageBufferTransferFunctionKey, kDQImageBufferTransferFunction_ITU_R_2100_HLG);
    PlexaLock(frame->plexa(), 0);
    auto* const luma = static_cast<uint16_t*>(PlexaGetBaseAddressOfPlane(frame->plexa(), 0));
    auto* const chroma = static_cast<uint16_t*>(PlexaGetBaseAddressOfPlane(frame->plexa(), 1));
    // Codes of ten bits sit at the top of 16, hence the shift by 6. The fill runs from one plane
    // to the next, padding included, and relies on the chroma plane lying after the luma plane in
    // the same memory.
    std::fill(luma, chroma, static_cast<uint16_t>(code << 6));
    auto* const end = static_cast<uint8_t*>(PlexaGetBaseAddress(frame->plexa())) + PlexaGetAllocSize(frame->plexa());
    // 512 is the neutral chroma, so the frame is gray. The fill ends with the surface's
    // allocation.
    std::fill(chroma, reinterpret_cast<uint16_t*>(end), static_cast<uint16_t>(512 << 6));
    PlexaUnlock(frame->plexa(), 0);
    const auto video = VLImage::imageWithDQPixelBuffer(frame);
    // Reads one pixel at (1, 1) and returns its red channel, which stands for all three as the
    // frame is gray.
    const auto gray = [&](const Ref<LXColorSpace>& space) {
      return *Pixels(1, 1, kVLFormatRGBAf).render(context, video, {1, 1}, space).at<float>(0, 0);
    };
    EXPECT_NEAR(gray(linear), light, 0.01) << code;
    EXPECT_NEAR(gray(pq), signal, 1e-3) << code;
    // An ordinary display shows all three codes as its white; the difference between them is only
    // kept in the wider spaces.
    EXPECT_NEAR(gray(sRGB), 1, 1e-3) << code;
  }
}

// Frames can hold values outside the range of their transfer function. These are clipped in the same way with and
// without a title.
TEST_P(ColorProfiles, BrightVideoKeepsItsColorsUnderATitle) {
  Dice dice(47);
  const auto title = VLImage::redImage()->imageByCroppingToRect({0, 0, 1, 1});
  for (const char* curve :
       {kDQImageBufferTransferFunction_ITU_R_2100_HLG, kDQImageBufferTransferFunction_SMPTE_ST_2084_PQ})
    for (const uint32_t code : {'420v', 'x420', '2vuy', 'RGhA'}) {
      const auto frame = DQPixelBufferCreate(32, 16, code);
      // The formats with more than 8 bits are tagged with the wider primaries, the others with P3.
      const bool wide = code == 'x420' || code == 'RGhA';
      frame->setAttachment(kDQImageBufferColorPrimariesKey,
                           wide ? kDQImageBufferColorPrimaries_ITU_R_2020 : kDQImageBufferColorPrimaries_P3_D65);
      frame->setAttachment(kDQImageBufferTransferFunctionKey, curve);
      PlexaLock(frame->plexa(), 0);
      auto* bytes = static_cast<uint8_t*>(PlexaGetBaseAddress(frame->plexa()));
      // Fills the whole allocation, padding too, two bytes at a time. For half floats a pixel
      // takes 8 bytes and its alpha begins at byte 6, where 0x3c00 is 1.0 and keeps the frame
      // opaque.
      for (size_t i = 0; i < PlexaGetAllocSize(frame->plexa()); i += 2) {
        // Half floats from 0.75 to 1.25, or random integers.
        const auto value = static_cast<uint16_t>(code != 'RGhA' ? dice.between(0, 0xffff)
                                                 : i % 8 == 6   ? 0x3c00
                                                                : dice.between(0x3a00, 0x3d00));
        std::memcpy(bytes + i, &value, 2);
      }
      PlexaUnlock(frame->plexa(), 0);
      const auto video = VLImage::imageWithDQPixelBuffer(frame);
      // Rendering starts at y = 1 and takes 15 of the 16 rows. This leaves out the row with the
      // title, so the remaining pixels must not notice it.
      Pixels alone(32, 15, kVLFormatRGBA8), titled(32, 15, kVLFormatRGBA8);
      alone.render(context, video, {0, 1}, sRGB);
      titled.render(context, title->imageByCompositingOverImage(video), {0, 1}, sRGB);
      EXPECT_LE(stepsApart(alone, titled), 2) << curve << " " << code;
    }
}

}  // namespace
