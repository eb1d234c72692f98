// Everyday tasks, a function for each. Their pictures go into the folder where the program runs:
//
//   recipes photo.jpg logo.png mask.png
#include <Velorin/Velorin.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

static Ref<VLImage> thumbnail(const std::string& path, int side) {
  return VLImage::imageWithContentsOfFile(
      path, {{kLXImageSourceThumbnailMaxPixelSize, side}, {kVLImageApplyOrientationProperty, true}});
}

static Ref<VLImage> captioned(const Ref<VLImage>& photo, const std::string& words) {
  auto white = LXColorCreate(LXColorSpaceCreateWithName(kLXColorSpaceSRGB), std::vector{1.0, 1.0, 1.0, 1.0});
  Ref<BWDictionary> style = {{kGYFontAttributeName, GYFontCreateWithName("Sans Bold", photo->extent().height / 16)},
                             {kGYForegroundColorAttributeName, white}};
  auto text = VLImage::imageWithAttributedString(make<BWAttributedString>(words, style), kVLFormatRGBA8);
  return text->imageByApplyingTransform(LXAffineTransformMakeTranslation(20, 20))
      ->imageByCompositingOverImage(photo)
      ->imageBySettingProperties(photo->properties());
}

static Ref<VLImage> watermarked(const Ref<VLImage>& photo, const Ref<VLImage>& logo) {
  double x = photo->extent().width - logo->extent().width - 20;
  return logo->imageByApplyingFilter("VLOpacity", {{"inputOpacity", 0.5}})
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, 20))
      ->imageByCompositingOverImage(photo)
      ->imageBySettingProperties(photo->properties());
}

static void convert(const Ref<VLContext>& context, const std::vector<std::string>& paths) {
  for (const std::string& path : paths) {
    auto photo = VLImage::imageWithContentsOfFile(path);
    auto url = BWURL::fileURLWithPath(path + ".jpg");
    if (!context->writeJPEGRepresentationOfImage(photo, url, photo->colorSpace()))
      std::fprintf(stderr, "%s can't be converted.\n", path.c_str());
  }
}

static Ref<VLImage> grayOutside(const Ref<VLImage>& photo, const std::string& path) {
  auto mask = VLImage::imageWithContentsOfFile(path, {{kVLImageColorSpace, BWNull::null()}});
  auto gray = photo->imageByApplyingFilter("VLPhotoEffectTonal");
  return photo->imageByApplyingFilter("VLBlendWithMask", {{"inputBackgroundImage", gray}, {"inputMaskImage", mask}});
}

static Ref<VLImage> rounded(const Ref<VLImage>& photo, double radius) {
  auto shape = VLFilter::filterWithName("VLRoundedRectangleGenerator",
                                        {{"inputExtent", photo->extent()}, {"inputRadius", radius}});
  auto round = photo->imageByApplyingFilter("VLSourceInCompositing", {{"inputBackgroundImage", shape->outputImage()}});
  return round->imageByCompositingOverImage(VLImage::whiteImage()->imageByCroppingToRect(photo->extent()));
}

static Ref<VLImage> redInGray(const Ref<VLImage>& photo) {
  static const auto onlyRed = VLColorKernel::kernelWithString(R"(
    kernel vec4 onlyRed(__sample s) {
      float gray = dot(s.rgb, vec3(0.2126, 0.7152, 0.0722));
      float red = smoothstep(0.3, 0.6, (s.r - max(s.g, s.b)) / max(s.r, 0.001));
      return vec4(mix(vec3(gray), s.rgb, red), s.a);
    })");
  return onlyRed->applyWithExtent(photo->extent(), {photo});
}

static Ref<VLImage> beforeAndAfter(const Ref<VLImage>& photo, const Ref<VLImage>& edited) {
  LXRect right = photo->extent();
  right.x += right.width /= 2;
  return edited->imageByCroppingToRect(right)->imageByCompositingOverImage(photo);
}

// Draws a frame for each place of a slider, and answers the milliseconds that one takes.
static double preview(const Ref<VLContext>& context, const Ref<VLImage>& small, const Ref<LXColorSpace>& screen) {
  const size_t width = size_t(small->extent().width), height = size_t(small->extent().height);
  std::vector<uint8_t> window(4 * width * height);
  const auto filter = VLFilter::filterWithName("VLColorControls", {{kVLInputImageKey, small}});
  const auto draw = [&](double slider) {
    filter->setValue(slider, "inputSaturation");
    context->render(filter->outputImage(), window.data(), 4 * width, small->extent(), kVLFormatBGRA8, screen);
  };
  draw(0);  // compiles the program
  const auto start = std::chrono::steady_clock::now();
  for (int frame = 1; frame <= 60; frame++) draw(frame / 30.0);
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count() / 60;
}

int main(int count, char** words) {
  if (count != 4) return std::fprintf(stderr, "recipes <photo> <logo> <mask>\n"), 2;
  const auto context = VLContext::context();
  const auto photo = VLImage::imageWithContentsOfFile(words[1], {{kVLImageApplyOrientationProperty, true}});
  const auto write = [&](const char* name, const Ref<VLImage>& image) {
    if (!context->writeJPEGRepresentationOfImage(image, BWURL::fileURLWithPath(name), photo->colorSpace()))
      std::fprintf(stderr, "%s can't be written.\n", name), std::exit(1);
  };
  write("thumbnail.jpg", thumbnail(words[1], 320));
  write("caption.jpg", captioned(photo, "Summer"));
  write("watermark.jpg", watermarked(photo, VLImage::imageWithContentsOfFile(words[2])));
  write("mask.jpg", grayOutside(photo, words[3]));
  write("rounded.jpg", rounded(photo, photo->extent().width / 8));
  write("red.jpg", redInGray(photo));
  write("compared.jpg", beforeAndAfter(photo, photo->imageByApplyingFilter("VLSepiaTone")));
  convert(context, {words[1]});
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  std::printf("%.1f ms for a frame of the preview\n", preview(context, thumbnail(words[1], 1200), sRGB));
}
