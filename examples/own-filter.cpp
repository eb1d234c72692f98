// A filter class of your own, which is listed, described and applied like those of the library, and a look that
// combines two filters:
//
//   own-filter photo.jpg out.png
#include <Velorin/Velorin.h>

#include <cstdio>

// Defines a filter that brightens a picture with its own blurred copy, and builds a second one by
// connecting sepia to a vignette. The class declares its inputs with their ranges, and output()
// turns them into an image. The connected pair hides behind three exported keys and gets a name
// through registerFilterName, after which it is applied by that name like a single filter. main
// writes the picture that this pair returns.
class SoftGlow final : public VLFilter {
  VL_FILTER(SoftGlow, VLFilter, .categories = {Stylize, StillImage}, .about = "Lays a blurred copy over a picture.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 10, .min = 0, .sliderMax = 50);
  VL_INPUT(BWNumber, inputAmount, .type = Scalar, .def = 0.5, .min = 0, .max = 1, .identity = 0);

  Ref<VLImage> output() override {
    static const auto glow = VLColorKernel::kernelWithString(R"(
      kernel vec4 glow(__sample sharp, __sample soft, float amount) {
        return vec4(sharp.rgb + amount * soft.rgb * max(sharp.a - sharp.rgb, 0.0), sharp.a);
      })");
    if (!inputImage) return nullptr;
    // Without the clamping, the blur would mix in transparency at the border and the glow would
    // fade there. The result is limited to the input's extent again below.
    const auto soft =
        inputImage->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(inputRadius->doubleValue());
    return glow->applyWithExtent(inputImage->extent(), {inputImage, soft, inputAmount});
  }
};

int main(int count, char** words) {
  if (count != 3) return std::fprintf(stderr, "own-filter <photo> <out.png>\n"), 2;
  const auto photo = VLImage::imageWithContentsOfFile(words[1]);
  if (!photo) return std::fprintf(stderr, "%s is no image file that can be read.\n", words[1]), 1;

  const auto glowing = photo->imageByApplyingFilter("SoftGlow", {{"inputAmount", 0.8}});

  // The library gets a function that makes a new filter for each call, and the description from an
  // instance made just for that.
  VLFilter::registerFilterName(
      "SoftGlow", [](std::string_view) { return make<SoftGlow>(); }, make<SoftGlow>()->attributes());
  for (const std::string& name : VLFilter::filterNamesInCategory(kVLCategoryStylize))
    std::printf("%s: %s\n", name.c_str(), VLFilter::localizedDescriptionForFilterName(name).c_str());

  const auto sepia = VLFilter::filterWithName("VLSepiaTone", {{"inputIntensity", 0.4}});
  const auto vignette = VLFilter::filterWithName("VLVignette", {{"inputIntensity", 1}});
  const auto look = make<VLFilterGenerator>();
  look->connectObject(sepia, "outputImage", vignette, "inputImage");
  look->exportKey("inputImage", sepia);
  look->exportKey("inputIntensity", sepia, "inputAge");
  look->exportKey("outputImage", vignette);

  // Works on a copy, so that the new name and default describe inputAge alone and not the sepia
  // filter's own input. The default repeats the 0.4 that sepia was created with.
  const auto age = as<BWDictionary>((*sepia->attributes())["inputIntensity"]->copy());
  age->set(kVLAttributeDisplayName, "Age");
  age->set(kVLAttributeDefault, 0.4);
  look->setAttributesForExportedKey(age, "inputAge");
  look->registerFilterName("OldPhoto");
  // The 0.7 arrives at sepia as its inputIntensity, in place of 0.4.
  const auto old = glowing->imageByApplyingFilter("OldPhoto", {{"inputAge", 0.7}});

  Ref<BWError> error;
  if (!VLContext::context()->writePNGRepresentationOfImage(old, BWURL::fileURLWithPath(words[2]), kVLFormatRGBA8,
                                                           LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr,
                                                           &error))
    return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;
}
