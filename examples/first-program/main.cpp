// Opens photo.jpg, gives it a sepia tone, and saves it as sepia.jpg.
#include <Velorin/Velorin.h>

#include <cstdio>

int main() {
  auto photo = VLImage::imageWithContentsOfFile("photo.jpg", {{kVLImageApplyOrientationProperty, true}});
  if (!photo) return std::fprintf(stderr, "photo.jpg can't be read.\n"), 1;
  auto sepia = photo->imageByApplyingFilter("VLSepiaTone", {{"inputIntensity", 0.6}});  // computes nothing yet

  auto context = VLContext::context();
  auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  bool saved = context->writeJPEGRepresentationOfImage(sepia, BWURL::fileURLWithPath("sepia.jpg"), sRGB);
  return saved ? 0 : 1;
}
