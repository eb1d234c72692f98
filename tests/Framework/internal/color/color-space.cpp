/*
 * Checks the text, the kind, the SDR and PQ variants and the digest derived from a color space.
 * Two helpers supply many of the inputs: one looks a space up by name, the other builds a gray ICC
 * profile in memory, so that spaces known only by a profile are covered too. Each test also passes
 * a null space, which has to be tolerated.
 */
#include "color/color-space.h"

#include <gtest/gtest.h>
#include <lcms2.h>

#include "Lattix/Color.h"
#include "core/hash.h"
#include "core/print.h"

using namespace VL;

static Ref<LXColorSpace> named(const char* name) { return LXColorSpaceCreateWithName(name); }

// Builds the profile with Little CMS and hands over its bytes. Equal descriptions have to give
// equal bytes, because the digest test compares profiles made by separate calls.
static Ref<LXColorSpace> profileNamed(const char* description) {
  cmsToneCurve* gamma = cmsBuildGamma(nullptr, 1.9);
  cmsHPROFILE p = cmsCreateGrayProfile(cmsD50_xyY(), gamma);
  cmsMLU* text = cmsMLUalloc(nullptr, 1);
  cmsMLUsetASCII(text, "en", "US", description);
  cmsWriteTag(p, cmsSigProfileDescriptionTag, text);
  uint8_t bytes[2000];
  cmsUInt32Number size = 0;
  // With a null buffer this call only computes the size, which the next one needs to fill the
  // bytes.
  cmsSaveProfileToMem(p, nullptr, &size);
  cmsSaveProfileToMem(p, bytes, &size);
  // Left in, the date would make two profiles of the same description differ whenever the clock
  // moves on a second between them.
  std::fill_n(bytes + 24, 12, 0);  // the date of creation
  cmsMLUfree(text);
  cmsCloseProfile(p);
  cmsFreeToneCurve(gamma);
  return LXColorSpaceCreateWithICCData(BWData::withBytes(bytes, size));
}

TEST(ColorSpaceText, IsShort) {
  // The D50 values are floats widened to double, so they aren't exactly 0.9642 and 0.8249, and the
  // text must still say wp=d50.
  const std::array<double, 3> d50{0.9642f, 1.0f, 0.8249f}, d65{0.95, 1, 1.089}, none{}, black{0.01, 0.01, 0.01};
  const std::array<double, 9> identity{1, 0, 0, 0, 1, 0, 0, 0, 1};
  const auto rgb = [&](std::array<double, 3> gamma) {
    return LXColorSpaceCreateCalibratedRGB({d65, none, gamma, identity});
  };
  const std::string matrix = "mtx=1.000,0.000,0.000,0.000,1.000,0.000,0.000,0.000,1.000)";
  // Among these cases only the profile's description gets quotes, so an empty `bare` means the
  // same text as `quoted`.
  const struct {
    Ref<LXColorSpace> space;
    std::string quoted, bare;
  } cases[] = {
      {nullptr, "nil", ""},
      {LXColorSpaceCreateDeviceGray(), "devicegray", ""},
      {LXColorSpaceCreateDeviceRGB(), "devicergb", ""},
      {named(kLXColorSpaceSRGB), "sRGB", ""},
      {named(kLXColorSpaceExtendedSRGB), "ExtendedSRGB", ""},
      {profileNamed("Profile A"), "\"Profile A\"", "Profile A"},
      {LXColorSpaceCreateCalibratedGray({d50, none, 2.2}), "calGray(wp=d50 gamma=2.200)", ""},
      {LXColorSpaceCreateCalibratedGray({d65, black, 1}), "calGray(wp=0.950,1.000,1.089 bp=0.010,0.010,0.010 gamma=1)",
       ""},
      {rgb({1, 1, 1}), "calRGB(wp=0.950,1.000,1.089 gamma=1 " + matrix, ""},
      {rgb({1.8, 1.8, 1.8}), "calRGB(wp=0.950,1.000,1.089 gamma=1.800 " + matrix, ""},
      {rgb({1.8, 1, 1.8}), "calRGB(wp=0.950,1.000,1.089 gamma=1.800,1.000,1.800 " + matrix, ""},
  };
  for (auto& c : cases) {
    EXPECT_EQ(description_cs(c.space.get(), true), c.quoted);
    EXPECT_EQ(description_cs(c.space.get(), false), c.bare.empty() ? c.quoted : c.bare);
  }
  EXPECT_EQ(stream_to_string([](FILE* f) { fprintf_cs(f, nullptr, true); })->str(), "nil");
}

TEST(ColorSpaceKind, ToleratesEveryObject) {
  const auto gray = LXColorSpaceCreateDeviceGray(), rgb = LXColorSpaceCreateDeviceRGB();
  // The text spells a constant's name, yet it is a string object, so the checks must go by the
  // object's type.
  const auto text = BWString::box("kLXColorSpaceSRGB");
  EXPECT_TRUE(ColorSpace_is_RGB(rgb.get()) && ColorSpace_is_RGB_and_supports_output(rgb.get()));
  EXPECT_TRUE(ColorSpace_is_RGB_or_Gray(gray.get()) && ColorSpace_is_RGB_or_Gray_and_supports_output(gray.get()));
  EXPECT_FALSE(ColorSpace_is_RGB(gray.get()) || ColorSpace_is_RGB(text.get()) || ColorSpace_is_RGB(nullptr));
  EXPECT_FALSE(ColorSpace_is_RGB_or_Gray(LXColorSpaceCreateDeviceCMYK().get()));
  EXPECT_FALSE(ColorSpace_is_HDR(nullptr));
}

TEST(ColorSpaceVariants, FollowTheGamut) {
  // Spaces that are already SDR or PQ come back as themselves. Adobe RGB gets the PQ space of
  // ITU-R 2100, and so does the HLG space of 709, though a 709 PQ space exists.
  const struct {
    const char *from, *sdr, *pq;
  } cases[] = {
      {kLXColorSpaceITUR_2100_HLG, kLXColorSpaceDisplayP3, kLXColorSpaceITUR_2100_PQ},
      {kLXColorSpaceDisplayP3_PQ, kLXColorSpaceDisplayP3, kLXColorSpaceDisplayP3_PQ},
      {kLXColorSpaceITUR_709_PQ, kLXColorSpaceSRGB, kLXColorSpaceITUR_709_PQ},
      {kLXColorSpaceITUR_709_HLG, kLXColorSpaceSRGB, kLXColorSpaceITUR_2100_PQ},
      {kLXColorSpaceSRGB, kLXColorSpaceSRGB, kLXColorSpaceITUR_709_PQ},
      {kLXColorSpaceDisplayP3, kLXColorSpaceDisplayP3, kLXColorSpaceDisplayP3_PQ},
      {kLXColorSpaceAdobeRGB1998, kLXColorSpaceAdobeRGB1998, kLXColorSpaceITUR_2100_PQ},
  };
  for (auto& c : cases) {
    EXPECT_EQ(ColorSpaceCreateSDRCopy(named(c.from)), named(c.sdr)) << c.from;
    EXPECT_EQ(ColorSpaceCreatePQBasedCopy(named(c.from)), named(c.pq)) << c.from;
  }
  EXPECT_FALSE(ColorSpaceCreateSDRCopy(nullptr) || ColorSpaceCreatePQBasedCopy(nullptr));
}

TEST(ColorSpaceDigest, IsTheSameOnlyForEqualSpaces) {
  const auto digest = [](const auto& object) {
    XXHashHelper hash;
    hash.add(object.get());
    return hash.digest();
  };
  const auto gray = [](double gamma) { return LXColorSpaceCreateCalibratedGray({{0.95, 1, 1.089}, {}, gamma}); };
  EXPECT_EQ(digest(gray(2)), digest(gray(2)));
  EXPECT_EQ(digest(profileNamed("A")), digest(profileNamed("A")));
  // A set drops equal values, so one collision among the eight, the null space included, would
  // lower its size.
  const std::set<uint64_t> different{digest(gray(2)),
                                     digest(gray(1)),
                                     digest(profileNamed("A")),
                                     digest(profileNamed("B")),
                                     digest(named(kLXColorSpaceSRGB)),
                                     digest(named(kLXColorSpaceLinearSRGB)),
                                     digest(LXColorSpaceCreateDeviceRGB()),
                                     digest(Ref<LXColorSpace>())};
  EXPECT_EQ(different.size(), 8u);
  // The components are gray and alpha. The space is the same in both colors, so the digest must
  // take in the values too.
  const double half[] = {0.5, 1}, full[] = {1, 1};
  EXPECT_NE(digest(LXColorCreate(gray(2), half)), digest(LXColorCreate(gray(2), full)));
}
