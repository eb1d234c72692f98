// One-touch looks. Each is a colour cube in a file that is named after the class and its version; tools/lookgen makes
// the files.
#include <cmath>
#include <map>

#include "Basework/Process/Module.h"
#include "Work/Queue.h"
#include "core/host.h"
#include "core/log.h"
#include "filters/color/photo-effect.vlkl.h"
#include "filters/filter-kit.h"

namespace {

// A cube filter for each file that has been asked for, so that it is read and made into a table once. For any thread.
class CubeCache {
 public:
  // `space` is the colour space of the cubes.
  CubeCache(const char* label, Ref<LXColorSpace> space)
      : queue_(work::Queue::create(std::string(VL::kIdentifier) + "." + label)), space_(std::move(space)) {}

  // Nil, with the cube filter's message, when the file is missing or damaged.
  Ref<VLImage> apply(const std::string& cubeName, const Ref<VLImage>& image, bool extrapolate = false) {
    return queue_->sync([&] {
      Ref<VLFilter>& filter = filters_[cubeName];
      if (!filter) filter = load(cubeName);
      filter->setValue(image, kVLInputImageKey);
      filter->setValue(extrapolate, "inputExtrapolate");
      const auto result = filter->outputImage();
      filter->setValue(nullptr, kVLInputImageKey);
      if (!result) filters_.erase(cubeName);  // tries again the next time, when the file may be there
      return result;
    });
  }

 private:
  // A file is the entries of its cube as bytes, and nothing else.
  Ref<VLFilter> load(const std::string& cubeName) const {
    const auto data = BWData::withContentsOfFile(bwProductFile("looks/" + cubeName + ".scube"));
    // Rounded: the root of a perfect cube may come out just below the whole number.
    const auto dimension = std::lround(std::cbrt(static_cast<double>(data->length() / 4)));
    return VLFilter::filterWithName(
        "VLColorCubeWithColorSpace",
        {{"inputCubeData", data}, {"inputCubeDimension", dimension}, {"inputColorSpace", space_}});
  }

  const std::shared_ptr<work::Queue> queue_;
  const Ref<LXColorSpace> space_;
  std::map<std::string, Ref<VLFilter>> filters_;
};

class CubeEffect : public VLFilter {
 public:
  // Resets the version even of effects that have only one, because the look of their background may have more.
  void setDefaults() override {
    VLFilter::setDefaults();
    setValue(_defaultVersion(), kVLInputVersionKey);
  }

 protected:
  std::string cubeName(const char* suffix, int maxVersion) const {
    const int version = std::min(compatibilityVersion(), maxVersion);
    const std::string base = isa().name + std::string(suffix);
    return version > 0 ? base + "." + std::to_string(version) : base;
  }
  std::string cubeName() const { return cubeName("", _maxVersion()); }
};

class VLPhotoEffect : public CubeEffect {
  VL_FILTER(VLPhotoEffect, VLFilter, "7", "10.9",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn, XMPSerializable},
            "What the looks for photos have in common; it has no look of its own.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputExtrapolate, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Whether the look goes on beyond black and white, rather than stop there.");

  Ref<VLImage> output() override {
    static auto& cubes = *new CubeCache("photoEffectsIsolation", LXColorSpaceCreateDeviceRGB());
    return inputImage ? cubes.apply(cubeName(), inputImage, inputExtrapolate->boolValue()) : nullptr;
  }
};

class VLPhotoEffect3D : public CubeEffect {
  VL_FILTER(VLPhotoEffect3D, VLFilter, "10", "10.11",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn, XMPSerializable},
            "What the looks for photos with depth have in common; it has no look of its own.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputDepthMap,
           .about = "Its red rises from 0 at the subject to 0.5 in the background, which gets a quieter look.");
  VL_INPUT(BWNumber, inputThreshold, .type = Scalar, .def = 0.1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .identity = 0.5, .about = "How much of the way to the background still counts as the subject.");
  VL_INPUT(BWNumber, inputGrainAmount, .type = Scalar, .def = 0, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .identity = 0, .about = "How much film grain an image with a depth map gets.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1, .min = 0, .max = 2, .sliderMin = 0, .sliderMax = 2,
           .identity = 1, .about = "The size of the image against that of the photo; smaller ones get less grain.");

  Ref<VLImage> output() override {
    if (LXRectIsEmpty(inputImage->extent())) return nullptr;
    const auto foreground = through(cubeName());
    if (!foreground || LXRectIsEmpty(inputDepthMap->extent())) return foreground;
    const auto background = through(cubeName("BG", kMaxVersionBG));
    if (!background) return nullptr;
    const auto blended = kernelImage(VL::_photoEffectDepthBlend, foreground->extent(),
                                     {foreground, background, fittedDepth(), inputThreshold->floatValue()});
    const float scale = inputScale->floatValue(), grain = inputGrainAmount->floatValue() * scale;
    if (!(std::fabs(grain) > 0.001)) return blended;
    return blended->imageByApplyingFilter("VLPhotoGrain", {{"inputAmount", scale * grain}, {"inputISO", 50}});
  }

 private:
  static constexpr int kMaxVersionBG = 1;

  Ref<VLImage> through(const std::string& name) const {
    static auto& cubes = *new CubeCache("photoEffects3DIsolation", LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3));
    return cubes.apply(name, inputImage);
  }
  // Scales the map to the image, wherever the two lie. It is clamped, or its edge would fade to the depth of the
  // subject.
  Ref<VLImage> fittedDepth() const {
    const LXRect image = inputImage->extent(), d = inputDepthMap->extent();
    if (isEndless(*this, inputImage) || isEndless(*this, inputDepthMap)) return inputDepthMap;
    return atOrigin(inputDepthMap)
        ->imageByClampingToExtent()
        ->imageByApplyingTransform({image.width / d.width, 0, 0, image.height / d.height, image.x, image.y});
  }
};

// The newest version is the default, but old hosts keep the one that they were made with.
#define VL_LOOK(Self, Super, oldHosts, newest, what)                                        \
  class Self final : public Super {                                                         \
    VL_FILTER(Self, Super, .about = what)                                                   \
    int _defaultVersion() const override { return VL::host().current ? newest : oldHosts; } \
    int _maxVersion() const override { return newest; }                                     \
  };
VL_LOOK(VLPhotoEffectNoir, VLPhotoEffect, 1, 1, "Black and white with hard contrast and dark skies.")
VL_LOOK(VLPhotoEffectMono, VLPhotoEffect, 1, 2, "Black and white with soft contrast.")
VL_LOOK(VLPhotoEffectTonal, VLPhotoEffect, 1, 1, "Black and white with the contrast that the image has.")
VL_LOOK(VLPhotoEffectStageMono, VLPhotoEffect, 0, 0,
        "Black and white as under a spotlight, with shadows gone to black.")
VL_LOOK(VLPhotoEffectInstant, VLPhotoEffect, 1, 1, "The milky shadows and creamy lights of an instant print.")
VL_LOOK(VLPhotoEffectTransfer, VLPhotoEffect, 1, 1, "The warm, rich colours of an old print.")
VL_LOOK(VLPhotoEffectChrome, VLPhotoEffect, 0, 0, "The strong colours and contrast of slide film.")
VL_LOOK(VLPhotoEffectFade, VLPhotoEffect, 0, 0, "The pale colours of a print that has hung in the sun.")
VL_LOOK(VLPhotoEffectProcess, VLPhotoEffect, 0, 0, "The cool cast of film that was developed in the wrong bath.")
VL_LOOK(VLPhotoEffect3DVivid, VLPhotoEffect3D, 0, 1, "Bright, strong colours.")
VL_LOOK(VLPhotoEffect3DVividWarm, VLPhotoEffect3D, 0, 1, "Bright, strong colours in a warm light.")
VL_LOOK(VLPhotoEffect3DVividCool, VLPhotoEffect3D, 0, 1, "Bright, strong colours in a cool light.")
VL_LOOK(VLPhotoEffect3DDramatic, VLPhotoEffect3D, 0, 1, "Deep shadows and muted colours.")
VL_LOOK(VLPhotoEffect3DDramaticWarm, VLPhotoEffect3D, 0, 1, "Deep shadows and muted colours in a warm light.")
VL_LOOK(VLPhotoEffect3DDramaticCool, VLPhotoEffect3D, 0, 1, "Deep shadows and muted colours in a cool light.")
VL_LOOK(VLPhotoEffect3DSilverplate, VLPhotoEffect3D, 0, 1, "The gleaming grays of a picture on a silver plate.")
VL_LOOK(VLPhotoEffect3DCommercial, VLPhotoEffect3D, 0, 0, "The clean, light tones of a studio.")

class VLPhotoEffect3DNoir final : public VLPhotoEffect3D {
  VL_FILTER(VLPhotoEffect3DNoir, VLPhotoEffect3D, .about = "Black and white with hard contrast, and grain.")
  int _defaultVersion() const override { return VL::host().current ? 1 : 0; }
  int _maxVersion() const override { return 1; }
  void setDefaults() override {
    VLPhotoEffect3D::setDefaults();
    setValue(0.5, "inputGrainAmount");
  }
};

}  // namespace
