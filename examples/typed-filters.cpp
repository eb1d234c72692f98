// Uses filters whose inputs the compiler checks. Draws a glowing plate of gold on crystals, in typed-filters.png.
#include <Velorin/Velorin.h>

int main() {
  const LXRect sheet{0, 0, 600, 400};

  auto sky = linearGradientFilter();
  sky.setPoint1({600, 400});
  sky.setColor0(VLColor::colorWithRed(0, 0.1, 0.3));
  sky.setColor1(VLColor::colorWithRed(0.2, 0.6, 0.7));
  auto crystals = crystallizeFilter();
  crystals.setInputImage(sky->outputImage());
  crystals.setRadius(40);

  auto plate = roundedRectangleGeneratorFilter();
  // The inset takes 120 from the left and right and 100 from the top and bottom, which leaves
  // {120, 100, 360, 200}.
  plate.setExtent(LXRectInset(sheet, 120, 100));
  plate.setRadius(50);
  // The plate serves just as a mask: the heights rise inward from its edge, and their slopes pick
  // the gold's shades below.
  auto heights = heightFieldFromMaskFilter();
  heights.setInputImage(plate->outputImage());
  heights.setRadius(16);

  auto gold = radialGradientFilter();
  gold.setCenter({70, 190});
  gold.setRadius1(190);
  gold.setColor0(VLColor::colorWithRed(1, 0.95, 0.6));
  gold.setColor1(VLColor::colorWithRed(0.25, 0.12, 0));
  auto relief = shadedMaterialFilter();
  relief.setInputImage(heights->outputImage());
  // A gradient has no edges, so the crop makes it a finite picture of the shades. Its bright
  // center is off the middle, (128, 128), so slopes facing that side look lit.
  relief.setShadingImage(gold->outputImage()->imageByCroppingToRect({0, 0, 256, 256}));
  relief.setScale(30);

  auto bloom = bloomFilter();
  // Compositing comes before the bloom, so that the gold's glow spills onto the crystals.
  bloom.setInputImage(relief->outputImage()->imageByCompositingOverImage(crystals->outputImage()));
  bloom.setRadius(12);

  // The crystals come from an endless gradient, so the crop to the sheet gives the file its size
  // of 600 by 400.
  const bool written = VLContext::context()->writePNGRepresentationOfImage(
      bloom->outputImage()->imageByCroppingToRect(sheet), BWURL::fileURLWithPath("typed-filters.png"), kVLFormatRGBA8,
      LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  return written ? 0 : 1;
}
