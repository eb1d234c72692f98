// Reads a photo, filters it, and renders it into memory and a file. Prints the cost of a render, and log messages:
//
//   basics photo.jpg out.jpg
#include <Velorin/Velorin.h>

#include <cstdio>
#include <vector>

static Ref<VLImage> softened(const Ref<VLImage>& photo) {
  // Blurring reads beyond the edges. Clamping repeats the edge pixels outward without end, so the
  // borders don't fade into transparency. The crop afterwards makes the extent finite again.
  auto soft = photo->imageByClampingToExtent()
                  ->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 4}})
                  ->imageByCroppingToRect(photo->extent());
  return soft;
}

// Shows both ways to set up a filter: by name with values for keys, and through a typed filter
// with setters.
static Ref<VLImage> tinted(const Ref<VLImage>& soft) {
  auto tint = VLFilter::filterWithName("VLColorMonochrome");
  tint->setValue(soft, kVLInputImageKey);
  tint->setValue(VLColor::colorWithRed(0.9, 0.6, 0.3), "inputColor");

  auto vignette = vignetteFilter();
  vignette.setInputImage(tint->outputImage());
  vignette.setIntensity(0.8);
  auto image = vignette->outputImage();
  return image;
}

// Renders into a buffer of its own, with 4 bytes a pixel and no padding between rows. The pixels
// are thrown away; only the pass count and the time, converted from seconds to milliseconds, are
// of interest.
static void printCost(const Ref<VLContext>& context, const Ref<VLImage>& image, size_t width, size_t height) {
  std::vector<uint8_t> pixels(4 * width * height);
  auto destination = VLRenderDestination::withBitmapData(pixels.data(), width, height, 4 * width, kVLFormatRGBA8);
  Ref<BWError> error;
  // Starting and waiting are separate calls. The information about the render comes from waiting,
  // and without it the error is printed.
  auto info = context->startTaskToRender(image, destination, &error)->waitUntilCompleted(&error);
  if (info)
    std::printf("%d passes in %.1f ms\n", int(info->passCount()), 1000 * info->kernelExecutionTime());
  else
    std::fprintf(stderr, "%s\n", error->localizedDescription().c_str());
}

int main(int count, char** words) {
  if (count != 3) return std::fprintf(stderr, "basics <photo> <out.jpg>\n"), 2;
  const char *in = words[1], *out = words[2];

  // Set before the first image is read, so that messages about reading reach it too. Those below
  // the default level are dropped.
  BWLog::setSink([](const BWLog& log, BWLog::Level level, const std::string& text) {
    if (level >= BWLog::Default) std::fprintf(stderr, "Velorin (%s): %s\n", log.category(), text.c_str());
  });

  // Applies the orientation stored in the file, so the width and height below are those of the
  // upright picture.
  auto photo = VLImage::imageWithContentsOfFile(in, {{kVLImageApplyOrientationProperty, true}});
  if (!photo) return std::fprintf(stderr, "%s is no image file that can be read.\n", in), 1;
  auto image = tinted(softened(photo));

  auto context = VLContext::context();
  auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  size_t width = image->extent().width, height = image->extent().height;
  // Sized for 4 bytes a pixel, matching the row length of 4 * width passed to render().
  std::vector<uint8_t> pixels(4 * width * height);
  context->render(image, pixels.data(), 4 * width, image->extent(), kVLFormatRGBA8, sRGB);
  std::printf("The top left pixel is %d %d %d\n", pixels[0], pixels[1], pixels[2]);

  // Wraps the rendered bytes as a new image, with the same row length, format and color space as
  // they were written with. The cost printed next is therefore that of softening alone, without
  // decoding the file or tinting.
  auto again = VLImage::imageWithBitmapData(BWData::withBytes(pixels.data(), pixels.size()), 4 * width,
                                            LXSize{double(width), double(height)}, kVLFormatRGBA8, sRGB);
  printCost(context, softened(again), width, height);

  Ref<BWError> error;
  // Renders the image again from its recipe, this time into the file. On success main() ends
  // without a return statement, which means 0.
  if (!context->writeJPEGRepresentationOfImage(image, BWURL::fileURLWithPath(out), sRGB,
                                               {{kLXImageDestinationLossyCompressionQuality, 0.9}}, &error))
    return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;
}
