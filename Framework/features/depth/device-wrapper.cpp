// Renders any filter as a single step on the device: for each tile, a processor creates the filter again, and applies
// it to the pixels of its inputs.
#include "Basework/Null.h"
#include "Plexa/Plexa.h"
#include "Quarn/Quarn.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "Velorin/VLImageOptions.h"
#include "Velorin/VLImageProcessorKernel.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "core/log.h"
#include "filters/filter-kit.h"

namespace {

// Builds the same recipe at two moments. roiForInput() builds it from dummy images to learn which
// pixels it reads, and processWithInputs() builds it from the real ones. Both go through
// outputWith(), so that filter, parameters and keys agree.
class VLQuarnProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLQuarnProcessor)

  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect& outputRect) const override {
    // There are no pixels to work with yet, so dummies take the inputs' places. dummyOf() hands
    // out the images stored in the arguments, so the one asked about below is the one that the
    // filter was given.
    const auto dummy = [&](size_t i) { return dummyOf(arguments, i); };
    const auto output = outputWith(arguments, dummy);
    const LXRect region = output->regionOfInterestForImage(dummy(input), outputRect);
    // A negative inset grows the rectangle: 20 by 20 pixels at (10, 10) become 24 by 24 at (8, 8).
    // An empty region gets no margin.
    constexpr double kMargin = 2;  // extra pixels for interpolation, which a recipe's regions of interest don't include
    return output && !LXRectIsEmpty(region) ? LXRectInset(region, -kMargin, -kMargin) : LXRectZero;
  }

  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                         const Ref<VLImageProcessorOutput>& output, Ref<BWError>* error) const override {
    const auto image = outputWith(arguments, [&](size_t i) { return imageOf(*inputs[i], dummyOf(arguments, i)); });
    const auto context = output->quarnContext();
    if (!image || !context) return false;
    const auto destination = VLRenderDestination::withQRNTexture(output->quarnTexture(), output->quarnCommandBuffer());
    destination->setFlipped(true);
    // imageOf() brings the pixels in with a null colour space as well, so they are converted
    // neither on the way in nor on the way out.
    destination->setColorSpace(nullptr);
    destination->setAlphaMode(VLRenderDestination::Premultiplied);
    return static_cast<bool>(context->startTaskToRender(image, output->region(), destination, {}, error));
  }

  std::string logDescription(const Ref<BWDictionary>& arguments) const override {
    const auto name = as<BWString>(arguments->valueForKey("filterName"));
    return "VLQuarnProcessor-" + (name ? name->str() : "nil");
  }

 private:
  static Ref<VLImage> dummyOf(const Ref<BWDictionary>& arguments, size_t i) {
    return as<VLImage>((*as<BWArray>((*arguments)["inputImages"]))[i]);
  }

  // Sets the parameters first, and then an image for each key in the order of inputImageKeys;
  // `image` decides whether dummies or pixels go in. Expects a name that makes a filter, which
  // VLQuarnWrapper::output() has checked before it passes the name on.
  static Ref<VLImage> outputWith(const Ref<BWDictionary>& arguments, const std::function<Ref<VLImage>(size_t)>& image) {
    const auto filter = VLFilter::filterWithName(as<BWString>((*arguments)["filterName"])->str(),
                                                 as<BWDictionary>((*arguments)["filterParameters"]));
    const auto keys = as<BWArray>((*arguments)["inputImageKeys"]);
    for (size_t i = 0; i < keys->count(); ++i) filter->setValue(image(i), as<BWString>((*keys)[i])->str());
    return filter->outputImage();
  }

  // The input's pixels as an image. It is clamped to their region, so that nothing is read beyond.
  static Ref<VLImage> imageOf(VLImageProcessorInput& input, const Ref<VLImage>& dummy) {
    // The surface starts at (0, 0) but shows this region, so for a region at (100, 50) the image
    // is moved by that much into the filter's coordinates. An empty region has no pixels to place,
    // and gives a clear image.
    const LXRect region = input.region();
    return like(dummy, LXRectIsEmpty(region)
                           ? VLImage::clearImage()
                           : VLImage::imageWithPlexa(input.surface(), {{kVLImageColorSpace, BWNull::null()}})
                                 ->imageByApplyingTransform(LXAffineTransformMakeTranslation(region.x, region.y))
                                 ->imageByClampingToRect(region));
  }

 public:
  // Gives the pixels the extent, the properties and the colour space of `model`, as filters may ask for these.
  static Ref<VLImage> like(const Ref<VLImage>& model, Ref<VLImage> pixels) {
    // Clamped pixels and the white image have no bounds, so this crop is what gives them the
    // model's. If the model has none either, they stay as they are.
    if (!LXRectIsInfinite(model->extent())) pixels = pixels->imageByCroppingToRect(model->extent());
    if (model->properties()->count()) pixels = pixels->imageBySettingProperties(model->properties());
    if (LXColorSpaceGetModel(model->colorSpace()) == kLXColorSpaceModelRGB)
      pixels = pixels->imageByTaggingWithColorSpace(model->colorSpace());
    return pixels;
  }
};

// Collects the inputs of the wrapped filter by key, whatever they are called, and fills a filter
// with them only when the output is asked for. Its only declared input is inputFilterName.
class VLQuarnWrapper final : public VLFilter {
  VL_FILTER(VLQuarnWrapper, VLFilter,
            .about = "Renders the filter of a name, with these inputs, as one step on the device.")
  VL_INPUT(BWString, inputFilterName);

  const std::vector<std::string>& inputKeys() const override { return wrapped()->inputKeys(); }
  Ref<BWDictionary> attributes() const override { return wrapped() ? wrapped()->attributes() : make<BWDictionary>(); }

  // Null is dropped, so a key that was set keeps its last value.
  void setValue(Any value, std::string_view key) override {
    if (value) VLFilter::setValue(std::move(value), key);
  }
  void setValueForUndefinedKey(Any value, std::string_view key) override { _dict->set(key, std::move(value)); }
  Ref<BWObject> valueForUndefinedKey(std::string_view key) const override { return (*_dict)[key]; }
  Ref<BWObject> copy() const override {
    const auto other = VLFilter::copy();
    other->setValue(inputFilterName, "inputFilterName");
    return other;
  }

  Ref<VLImage> output() override {
    const std::string& name = inputFilterName->str();
    // wrapped() is null for an unknown name and for the wrapper's own, which would nest without
    // end. The filter that gets the values is a new one, so the sample behind wrapped() stays
    // without them.
    const auto filter = wrapped() ? VLFilter::filterWithName(name, _dict) : nullptr;
    if (!filter) return VLImage::emptyImage();
    const auto plain = filter->outputImage();
    if (!plain) {
      vl_logger_api().log(BWLog::Error, "Unable to create filter wrapper image for filter %{public}@", name);
      return VLImage::emptyImage();
    }

    std::vector<Ref<VLImage>> images;
    const auto parameters = make<BWDictionary>();
    const auto dummies = make<BWArray>(), keys = make<BWArray>();
    for (const auto& [key, value] : *_dict) {
      // Images become inputs of the processor, which gets their pixels tile by tile; other values
      // go along as parameters. The same step fills `images`, `keys` and `dummies`, so index i
      // means the same input in all three.
      if (const auto image = as<VLImage>(value)) {
        images.push_back(image);
        keys->push_back(key);
        dummies->push_back(VLQuarnProcessor::like(image, VLImage::whiteImage()));
      } else {
        parameters->set(key, value);
      }
    }
    const auto processed = VLQuarnProcessor::shared().applyWithExtent(
        plain->extent(), images,
        {{"filterName", name}, {"filterParameters", parameters}, {"inputImages", dummies}, {"inputImageKeys", keys}});
    // Quarn contexts render the processed image, others the plain recipe.
    if (processed) return VLImage::imageForRenderingWithQuarn(processed, plain);
    vl_logger_api().log(BWLog::Error,
                        "Unable to create Quarn wrapper image for filter %{public}@; will not render on OpenGL/OpenCL "
                        "based VLContexts.",
                        name);
    return plain;
  }

 private:
  // A filter of the wrapped class, for its keys and attributes. A wrapper doesn't wrap itself.
  const Ref<VLFilter>& wrapped() const {
    const std::string& name = inputFilterName->str();
    // Looks the class up only when the name has changed. A name that found nothing is remembered
    // too.
    if (name != sampleName_) sample_ = name == class_.name ? nullptr : VLFilter::filterWithName(name);
    sampleName_ = name;
    return sample_;
  }

  const Ref<BWDictionary> _dict = make<BWDictionary>();
  mutable std::string sampleName_;
  mutable Ref<VLFilter> sample_;
};

}  // namespace

Ref<VLFilter> quarnFilterWithName(std::string_view name, const Ref<BWDictionary>& inputs) {
  const auto wrapper = VLFilter::filterWithName("VLQuarnWrapper", inputs);
  // Set after the inputs, so that an inputFilterName among them doesn't win.
  wrapper->setValue(name, "inputFilterName");
  return wrapper;
}

Ref<VLImage> quarnImageByApplyingFilter(const Ref<VLImage>& image, std::string_view name,
                                        const Ref<BWDictionary>& inputs) {
  if (!image) return nullptr;
  const auto wrapper = quarnFilterWithName(name, inputs);
  wrapper->setValue(image, kVLInputImageKey);
  return wrapper->outputImage();
}
