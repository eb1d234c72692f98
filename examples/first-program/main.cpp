// Two sheets, one turned and seen through the other, in picture.png.
#include <Velorin/Velorin.h>

int main() {
  auto sheet = VLImage::yellowImage()->imageByCroppingToRect({0, 0, 300, 200});
  auto turned = VLImage::cyanImage()
                    ->imageByCroppingToRect({60, 0, 300, 200})
                    ->imageByApplyingTransform(LXAffineTransformMakeRotation(0.3))
                    ->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 6}});
  auto picture = VLBlendKernel::multiply()->applyWithForeground(turned, sheet);

  auto context = VLContext::context();  // nothing was computed until here
  bool written = context->writePNGRepresentationOfImage(picture, BWURL::fileURLWithPath("picture.png"), kVLFormatRGBA8,
                                                        LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  return written ? 0 : 1;
}
