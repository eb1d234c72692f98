// Applies a colour, a warp, a general and a blend kernel to a photo, and one that was compiled beforehand. The results
// are side by side:
//
//   kernel-kinds photo.jpg build/release/examples/kernel-kinds.quarnlib out.png
#include <Velorin/Velorin.h>

#include <cstdio>

// Shows how the kinds of kernel differ in what they are given and what they must declare. A colour
// or blend kernel works on the pixels at one place, while a warp or general kernel that reads
// elsewhere also needs a region function, which tells which part of the input a part of the output
// depends on. Kernels with their source here are kept in static variables, so they are made once.
// main crops the five results to the photo's frame and joins them in a row.
static Ref<VLImage> tinted(const Ref<VLImage>& photo) {
  static const auto tint = VLColorKernel::kernelWithString(R"(
    kernel vec4 tint(__sample s, __color color, float amount) {
      float luma = dot(s.rgb, vec3(0.2126, 0.7152, 0.0722));
      return vec4(mix(s.rgb, luma * color.rgb, amount), s.a);
    })");
  return tint->applyWithExtent(photo->extent(), {photo, VLColor::colorWithRed(0.5, 0.8, 1), 0.9});
}

static Ref<VLImage> rippled(const Ref<VLImage>& photo, double height) {
  static const auto ripple = VLWarpKernel::kernelWithString(R"(
    kernel vec2 ripple(float height) {
      return destCoord() + vec2(0.0, height * sin(destCoord().x / 12.0));
    })");
  // The sine lies between -1 and 1, so the kernel reads at most height pixels above or below its
  // place. The region grows by that much, and so does the extent, since the waves reach over the
  // photo's edge.
  const auto region = [height](int, LXRect rect) { return LXRectInset(rect, 0, -height); };
  return ripple->applyWithExtent(LXRectInset(photo->extent(), 0, -height), region, photo, {height});
}

static Ref<VLImage> embossed(const Ref<VLImage>& photo) {
  static const auto emboss = VLKernel::kernelWithString(R"(
    kernel vec4 emboss(sampler image) {
      vec4 above = sample(image, destCoord() + vec2(-1.0, 1.0));
      vec4 below = sample(image, destCoord() + vec2(1.0, -1.0));
      return vec4(0.2 + above.rgb - below.rgb, 1.0) * sample(image, destCoord()).a;
    })");
  const auto region = [](int, LXRect rect) { return LXRectInset(rect, -1, -1); };
  // At the border the neighbours lie outside the photo. Clamping gives them the colour of the
  // edge, but makes the image endless, hence the crop.
  return emboss->applyWithExtent(LXRectInfinite, region, {photo->imageByClampingToExtent()})
      ->imageByCroppingToRect(photo->extent());
}

static Ref<VLImage> averaged(const Ref<VLImage>& one, const Ref<VLImage>& other) {
  static const auto average = VLBlendKernel::kernelWithString(
      "kernel vec4 average(__sample fore, __sample back) { return 0.5 * (fore + back); }");
  return average->applyWithForeground(one, other);
}

static Ref<VLImage> fringed(const Ref<VLImage>& photo, const char* library, Ref<BWError>* error) {
  const auto fringes = VLKernel::kernelWithFunctionName("fringes", BWURL::fileURLWithPath(library), nullptr, error);
  // Allows for reading 6 pixels to the left and right, the same number that the kernel receives as
  // its argument.
  const auto region = [](int, LXRect rect) { return LXRectInset(rect, -6, 0); };
  return fringes->applyWithExtent(LXRectInset(photo->extent(), -6, 0), region, {photo, 6});
}

int main(int count, char** words) {
  if (count != 4) return std::fprintf(stderr, "kernel-kinds <photo> <kernel-kinds.quarnlib> <out.png>\n"), 2;
  const auto photo = VLImage::imageWithContentsOfFile(words[1]);
  if (!photo) return std::fprintf(stderr, "%s is no image file that can be read.\n", words[1]), 1;

  Ref<BWError> error;
  const auto last = fringed(photo, words[2], &error);
  if (!last) return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;

  auto row = VLImage::emptyImage();
  // Orientation 2 mirrors the photo from left to right, so its average with the original is
  // symmetrical.
  const auto turned = photo->imageByApplyingOrientation(2);
  // The width of the row so far is the place of the next panel: 0, 800, 1600 for a photo 800
  // pixels wide. Without the crop, the wider results would shift those after them.
  for (const auto& panel : {tinted(photo), rippled(photo, 6), embossed(photo), averaged(photo, turned), last})
    row = panel->imageByCroppingToRect(photo->extent())
              ->imageByApplyingTransform(LXAffineTransformMakeTranslation(row->extent().width, 0))
              ->imageByCompositingOverImage(row);
  if (!VLContext::context()->writePNGRepresentationOfImage(row, BWURL::fileURLWithPath(words[3]), kVLFormatRGBA8,
                                                           LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr,
                                                           &error))
    return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;
}
