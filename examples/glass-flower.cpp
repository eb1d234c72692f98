// A flower of glass: one petal, rotated, coloured and blended into rings.
//   glass-flower [file.png]
#include <Velorin/VLBlendKernel.h>
#include <Velorin/VLColor.h>
#include <Velorin/VLContext.h>

#include <cmath>
#include <cstdio>
#include <numbers>

constexpr double kSide = 1600, kPetalWidth = 360, kPetalLength = 720;

// Returns the brightness of the petal at a point: dark glass with a bright rim and a vein.
float brightness(double x, double y) {
  const double along = y / kPetalLength,
               half = kPetalWidth / 2 * std::pow(std::sin(std::numbers::pi * std::sqrt(along)), 0.8);
  const double across = std::fabs(x - kPetalWidth / 2), edge = std::clamp(half - across, 0.0, 1.0);
  if (edge <= 0) return 0;
  const double rim = std::exp((across - half) / 9), vein = std::exp(-across / 2.5) * (1 - along);
  return float(edge * std::min(1.0, 0.10 + 0.25 * along + 0.75 * rim + 0.4 * vein));
}

// An image whose pixels come from a function. A render calls it for the pixels that it needs.
Ref<VLImage> petal() {
  return VLImage::withImageProvider(
      [](void* memory, size_t bytesPerRow, size_t x, size_t y, size_t width, size_t height) {
        for (size_t row = 0; row < height; ++row) {
          auto* pixel = reinterpret_cast<float*>(static_cast<char*>(memory) + row * bytesPerRow);
          for (size_t column = 0; column < width; ++column)
            pixel[column] = brightness(double(x + column) + 0.5, kPetalLength - double(y + row) - 0.5);
        }
      },
      size_t(kPetalWidth), size_t(kPetalLength), kVLFormatLf, LXColorSpaceCreateWithName(kLXColorSpaceLinearGray));
}

int main(int argc, char** argv) {
  const auto one = petal();
  const auto light = VLBlendKernel::screen(), tint = VLBlendKernel::componentMultiply();

  // This only adds steps to the recipe, and computes nothing.
  auto picture = VLImage::imageWithColor(VLColor::colorWithRed(0.03, 0.03, 0.09));
  constexpr double kGlass[][3] = {{0.05, 0.30, 0.60}, {0.20, 0.20, 0.70}, {0.50, 0.10, 0.55},
                                  {0.80, 0.12, 0.30}, {0.95, 0.30, 0.10}, {1.00, 0.60, 0.10}};
  constexpr int kRings = 6, kPetals = 12;
  for (int ring = 0; ring < kRings; ++ring) {
    const double size = std::pow(0.74, ring);
    const auto& [red, green, blue] = kGlass[ring];
    const auto colored =
        tint->applyWithForeground(one, VLImage::imageWithColor(VLColor::colorWithRed(red, green, blue)));
    for (int i = 0; i < kPetals; ++i) {
      auto place = LXAffineTransformMakeTranslation(kSide / 2, kSide / 2);
      place = LXAffineTransformConcat(LXAffineTransformMakeRotation(2 * std::numbers::pi * (i + ring / 2.0) / kPetals),
                                      place);
      place = LXAffineTransformConcat(LXAffineTransformMakeScale(size, size), place);
      place = LXAffineTransformTranslate(place, -kPetalWidth / 2, 0);
      picture = light->applyWithForeground(colored->imageByApplyingTransform(place), picture);
    }
  }

  // This renders the image and writes the file.
  const char* path = argc > 1 ? argv[1] : "glass-flower.png";
  Ref<BWError> error;
  if (!VLContext::context()->writePNGRepresentationOfImage(
          picture->imageByCroppingToRect({0, 0, kSide, kSide}), BWURL::fileURLWithPath(path), kVLFormatRGBX8,
          LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error)) {
    std::fprintf(stderr, "%s\n", error->localizedDescription().c_str());
    return 1;
  }
  std::printf("%s\n", path);
}
