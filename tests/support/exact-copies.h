// Data that an application passes as an image must reach a kernel exactly, if the passes in between only copy it.
#pragma once
#include <gtest/gtest.h>

#include <cmath>

#include "Velorin/Velorin.h"
#include "support/pixels.h"

// Fills a 61 by 23 image with numbers that rounding would disturb, in two float formats and one of
// 16 bits, and compares rendered copies with them. The copies are of the whole image, of a part,
// and of a part that is turned around and back. Last, a single pixel must survive an average over
// many repetitions of itself.
inline void expectExactCopies(const Ref<VLContext>& context) {
  constexpr LXRect kPart{5, 4, 40, 11};
  const auto kernel = VLKernel::kernelWithString("kernel vec4 copy(sampler s) { return sample(s, samplerCoord(s)); }");
  const auto copied = [&](const Ref<VLImage>& image) {
    return kernel->applyWithExtent(image->extent(), [](int, const LXRect& r) { return r; }, {image});
  };
  for (const auto& [format, channels] : {std::pair{kVLFormatRGf, 2}, {kVLFormatRGBAf, 3}, {kVLFormatL16, 1}}) {
    SCOPED_TRACE(format);
    Pixels numbers(61, 23, format);
    const auto value = [&](size_t x, size_t y, size_t c) {
      const size_t n = (y * numbers.width + x) * 4 + c;
      // Near 4096 a half float has steps of 4, so these quarter steps show whether each pass kept
      // full floats. The factor 40503 is odd, which gives each L16 pixel a different number.
      return format == kVLFormatL16 ? float(n * 40503 % 65536) / 65535 : 4096.0625f + float(n) / 4;
    };
    for (size_t y = 0; y < numbers.height; ++y)
      for (size_t x = 0; x < numbers.width; ++x)
        if (format == kVLFormatL16)
          numbers.row<uint16_t>(y)[x] = uint16_t(std::lround(value(x, y, 0) * 65535));
        else if (format == kVLFormatRGf)
          for (size_t c = 0; c < 2; ++c) numbers.row<float>(y)[2 * x + c] = value(x, y, c);
        else
          for (size_t c = 0; c < 4; ++c) numbers.row<float>(y)[4 * x + c] = c < 3 ? value(x, y, c) : 1;
    const auto given = numbers.image({{kVLImageColorSpace, BWNull::null()}});
    const auto part = given->imageByCroppingToRect(kPart);
    const LXAffineTransform turn{-1, 0, 0, -1, 61, 23};
    for (const auto& image :
         {copied(given), copied(part), copied(part->imageByApplyingTransform(turn))->imageByApplyingTransform(turn)}) {
      Pixels got(size_t(kPart.width), size_t(kPart.height), kVLFormatRGBAf);
      got.render(context, image, {kPart.x, kPart.y});
      size_t wrong = 0;
      for (size_t y = 0; y < got.height; ++y)
        for (size_t x = 0; x < got.width; ++x)
          for (size_t c = 0; c < size_t(channels); ++c) {
            // Rows count from the top but y points up: the part covers y from 4 to 15, so its top
            // row is 23 - 4 - 11 = 8.
            const float want = value(x + 5, y + 23 - 4 - 11, c);
            // Negated so that NaN counts as wrong.
            wrong += !(std::fabs(got.at<float>(x, y)[c] - want) <= 1e-6f * std::max(want, 1.f));
          }
      EXPECT_EQ(wrong, 0u);
    }
    // This is column 7 and row 23 - 6 - 1 = 16 of the numbers.
    const auto pixel = part->imageByCroppingToRect({7, 6, 1, 1})->imageByClampingToExtent();
    Pixels mean(1, 1, kVLFormatRGBAf);
    mean.render(context, pixel->imageByApplyingFilter("VLAreaAverage", {{"inputExtent", kPart}}));
    EXPECT_NEAR(mean.at<float>(0, 0)[0], value(7, 16, 0), 1e-6 * std::max(value(7, 16, 0), 1.f));
  }
}
