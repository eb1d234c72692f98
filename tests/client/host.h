// Helpers for tests of what the library does to the application's process.
#pragma once
#include <unistd.h>

#include "client.h"

inline constexpr LXRect kAll{0, 0, 160, 160};

// Returns an image that takes several passes. Their programs are compiled on first use.
inline Ref<VLImage> blurredSquare(double radius = 6) {
  std::vector<Pixel> pixels(64 * 64, {200, 100, 50, 255});
  return VLImage::imageWithBitmapData(BWData::withBytes(pixels.data(), 4 * pixels.size()), 4 * 64, {64, 64},
                                      kVLFormatRGBA8, sRGB())
      ->imageByApplyingTransform({1, 0, 0, 1, 48, 48})
      ->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", radius}})
      ->imageByApplyingFilter("VLColorInvert", nullptr);
}

inline Ref<VLRenderDestination> destinationOver(std::vector<Pixel>& pixels) {
  pixels.assign(160 * 160, {});
  return VLRenderDestination::withBitmapData(pixels.data(), 160, 160, 4 * 160, kVLFormatRGBA8);
}

// Runs the function in a process that has not used the library yet, and expects it to end well.
#define EXPECT_GOOD_PROCESS(function)             \
  GTEST_FLAG_SET(death_test_style, "threadsafe"); \
  EXPECT_EXIT((alarm(300), function(), std::exit(testing::Test::HasFailure())), testing::ExitedWithCode(0), "")
