// Writes a JPEG file that is two stops brighter on HDR displays, and reads both versions of the image:
//
//   gain-map photo.jpg out.jpg
#include <Velorin/Velorin.h>

#include <cstdio>

// Measures the effect of a gain map by comparing the average green of the same file, read once
// plainly and once expanded to HDR. The averaging filter reduces an image to one pixel, which is
// rendered as four floats so that values above 1 survive. main has to write the file before it
// reads it back, and both readings use the same context.
static float meanGreen(const Ref<VLContext>& context, const Ref<VLImage>& image) {
  const auto mean = image->imageByApplyingFilter("VLAreaAverage", {{"inputExtent", image->extent()}});
  float pixel[4] = {};
  context->render(mean, pixel, sizeof pixel, mean->extent(), kVLFormatRGBAf, nullptr);
  return pixel[1];
}

int main(int count, char** words) {
  if (count != 3) return std::fprintf(stderr, "gain-map <photo> <out.jpg>\n"), 2;
  const auto photo = VLImage::imageWithContentsOfFile(words[1]);
  if (!photo) return std::fprintf(stderr, "%s is no image file that can be read.\n", words[1]), 1;
  const auto context = VLContext::context();
  const auto url = BWURL::fileURLWithPath(words[2]);
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  Ref<BWError> error;

  // An exposure step doubles the light, so 2 stops make the image 2 * 2 = 4 times as bright.
  const auto bright = photo->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 2}});
  if (!context->writeJPEGRepresentationOfImage(photo, url, sRGB, {{kVLImageRepresentationHDRImage, bright}}, &error))
    return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;

  const auto plain = VLImage::imageWithContentsOfURL(url);
  const auto expanded = VLImage::imageWithContentsOfURL(url, {{kVLImageExpandToHDR, true}});
  std::printf("With its gain map it is %.1f times as bright\n",
              meanGreen(context, expanded) / meanGreen(context, plain));
}
