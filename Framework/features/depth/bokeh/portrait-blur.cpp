// Blurs a photo by its blur map. The blur is computed at the size of the map, and mixed into the photo at the photo's
// size.
#include "core/settings.h"
#include "depth/bokeh/blur.vlkl.h"
#include "depth/bokeh/bokeh.h"
#include "depth/maps.h"
#include "depth/stage-image.h"

// Fills transparent pixels with the colours around them, as far as the widest blur reaches.
static Ref<VLImage> madeOpaque(const Ref<VLImage>& photo, float maxBlur) {
  if (photo->isOpaque()) return photo;
  const LXRect extent = photo->extent();
  // Clamping first keeps the emptiness beyond the photo's edge out of the blur. The sigma is half
  // the widest radius: with a maxBlur of 0.05 and a longer side of 1000 pixels, the radius is 50
  // and the sigma 25.
  const auto around = photo->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(
      maxBlur * std::max(extent.width, extent.height) / 2);
  return kernelImage(VL::_overItsSurroundings, extent, {photo, around});
}

// Both images take the size of the narrower one: a photo 4032 wide with a map 2016 wide is worked
// on at 2016, and a photo 1000 wide with that map at 1000. The photo must be made opaque before
// the map goes in, because the map takes over its alpha. Both blurs start from this image and find
// their radii in that alpha.
Ref<VLImage> photoWithBlurMap(const Ref<VLImage>& photo, const Ref<VLImage>& blurMap, const Ref<BWDictionary>& tuning) {
  const LXSize size = sizeOf(photo->extent().width <= blurMap->extent().width ? photo : blurMap);
  return madeOpaque(resizedTo(photo, size), maxBlurOf(tuning))
      ->imageByApplyingFilter("VLPortraitBlurPreProcess", {{"inputBlurmapImage", resizedTo(blurMap, size)}});
}

namespace {

class VLPortraitBlurPreProcess final : public VLFilter {
  VL_FILTER(VLPortraitBlurPreProcess, VLFilter, .about = "Puts a blur map into the alpha of a photo.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputBlurmapImage);
  VL_INPUT(BWNumber, inputUseQuarn, .about = "Changes nothing.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputBlurmapImage) return orEmpty(inputImage);
    return stageImage(VL::_VLBlurPreProcess, inputImage->extent(), {inputImage, inputBlurmapImage}, kVLFormatRGBAh);
  }
};

// Chooses between the two blurs and declares the inputs for both. VLPortraitBlurV2 derives from it
// to inherit these inputs, canBlur and scale, and replaces output.
class VLPortraitBlur : public VLFilter {
  VL_FILTER(VLPortraitBlur, VLFilter, "11", "10.13", {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Blurs each pixel of a photo as a lens would, by as much as a map says.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputBlurmapImage, .about = "In red, the square root of the radius as a part of the largest.");
  VL_INPUT(VLImage, inputMatteImage, .about = "Which pixels show the person; from version 2 on.");
  VL_INPUT(BWNumber, inputLumaNoiseScale, .type = Scalar, .def = 0.0175, .min = 0.0, .max = 0.1, .sliderMin = 0.0,
           .sliderMax = 0.1, .about = "The grain of what is blurred.");
  VL_INPUT(BWNumber, inputScale, .about = "The size of the image as a part of the whole photo's.");
  VL_INPUT(BWNumber, inputAperture, .type = Scalar, .def = 0.0, .min = 0.0, .max = 22.0, .sliderMin = 1.0,
           .sliderMax = 22.0, .about = "The f-number that the map was made for.");
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(BWString, inputShape,
           .about = "Of lights in version 1: hearts, pentagons, rings, stars, swirl, warp, lens1 or lens2.");
  VL_INPUT(BWNumber, inputDraftMode, .type = Integer, .def = 0, .sliderMin = 0, .sliderMax = 2,
           .about = "Changes nothing.");

  Ref<VLImage> output() override {
    if (!canBlur()) return orEmpty(inputImage);
    // Clearing the lowest bit lets versions 2 and 3 through and no others: 3 becomes 2, while 1
    // becomes 0 and 4 stays 4. Any other version, or the setting being off, leads to the scattered
    // samples below.
    if (VL_ENABLE_NEW_PORTRAIT() && (renderingVersion(inputTuningParameters) & ~1) == 2) {
      const auto rings = filterWithName("VLPortraitBlurV2");
      // The other filter inherits every input of this one, so each key fits. Its own output
      // doesn't come back here.
      for (const std::string& key : inputKeys()) rings->setValue(valueForKey(key), key);
      return rings->outputImage();
    }
    return scatteredSampleBlur(inputImage, inputBlurmapImage, inputTuningParameters, scale(),
                               inputLumaNoiseScale->floatValue(), inputShape->str());
  }

 protected:
  // The photo must have a finite area, as sizes and radii are worked out from it. The map only has
  // to be non-empty: an infinite one passes, and photoWithBlurMap then works at the photo's size.
  bool canBlur() const { return hasFiniteArea(inputImage) && !LXRectIsEmpty(inputBlurmapImage->extent()); }
  // Zero, negative, infinite and NaN scales all count as 1, the whole photo. The blurs rely on a
  // positive finite number, since they divide by it and take its root.
  float scale() const {
    const float given = inputScale->floatValue();
    return given > 0 && std::isfinite(given) ? given : 1;
  }
};

class VLPortraitBlurV2 final : public VLPortraitBlur {
  VL_FILTER(VLPortraitBlurV2, VLPortraitBlur, "12", "10.14",
            {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Blurs a photo by a map with rings of samples, brings out its lights and spares the person.")

  Ref<VLImage> output() override {
    if (!canBlur()) return orEmpty(inputImage);
    const auto blur = outputBlurImage();
    if (!blur) return nullptr;
    // The matte is fitted to the blur and not to the photo, whose size may differ.
    return inputImage->imageByApplyingFilter("VLPortraitBlurCombiner",
                                             {{"inputBlurImage", blur},
                                              {"inputMatteImage", matte(sizeOf(blur))},
                                              {"inputTuningParameters", inputTuningParameters}});
  }

  // The blurred image that the combiner mixes into the photo. It is as large as the blur map, which it has in its
  // alpha.
  VL_OUTPUT(VLImage, outputBlurImage) {
    if (!canBlur()) return nullptr;
    const Ref<BWDictionary> tuning = inputTuningParameters;
    const auto value = [&](const char* key) { return SDOFRenderingValue(key, tuning); };
    const Ref<BWDictionary> lens = {{"inputScale", scale()},
                                    {"inputApertureScaling", apertureScaling(tuning, inputAperture->floatValue())},
                                    {"inputTuningParameters", tuning}};

    auto image = photoWithBlurMap(inputImage, inputBlurmapImage, tuning);
    const LXRect extent = image->extent();
    const auto person = matte(sizeOf(image));
    image = image->imageByApplyingFilter("VLHighlightRecovery", lens);
    if (value("preFilterRadius") > 0 && value("preFilterBlurStrength") > 0)
      image = image->imageByApplyingFilter("VLSparseRendererPreFiltering", lens);
    // The prefilter has no inputs of these names, so they join the shared dictionary only after
    // it.
    lens->set("inputAperture", inputAperture);
    lens->set("inputMatteImage", person);
    image = image->imageByApplyingFilter("VLSparseRenderer", lens)->imageByCroppingToRect(extent);

    // The gap between two rings in pixels at the widest blur: a radius of 50 pixels over 10 rings
    // gives 5. The ring count must come from the same scale, draft level and aperture as in the
    // renderer, or the smoothing won't fit the gaps that the rings leave.
    const double betweenRings = maxBlurOf(tuning) * std::max(extent.width, extent.height) /
                                nRingsFromTuningParameters(tuning, scale(), 0, inputAperture);
    const LXSize sensor = sensorSize();
    // An infinite map has no usable width, so the working width stands in. The scale given below
    // compares this with half the sensor: 1008 pixels against 4032 / 2 gives 0.5.
    const double mapWidth = hasFiniteArea(inputBlurmapImage) ? inputBlurmapImage->extent().width : extent.width;
    return image->imageByApplyingFilter("VLPortraitAntialias",
                                        {{"inputMaxBlurInPixels", value("antiAliasBlurStrength") * betweenRings},
                                         {"inputAntiAliasRadius", value("antiAliasRadius")},
                                         {"inputLumaNoiseAmpl", inputLumaNoiseScale},
                                         {"inputLumaNoiseModelCoeff", value("lumaNoiseModelCoeff")},
                                         {"inputScale", static_cast<float>(mapWidth / (sensor.width / 2))},
                                         {"inputRect", extent},
                                         {"inputSensorSize", vec(sensor.width, sensor.height)}});
  }

  Ref<VLImage> matte(LXSize size) const {
    return ringsHeedMatte(inputImage, inputMatteImage, inputTuningParameters) ? resizedTo(inputMatteImage, size)
                                                                              : nullptr;
  }

  // Some sensors have a margin that is no part of their photos.
  LXSize sensorSize() const {
    // Zero and the side with its margin both give the usual side: a stated width of 0 or 4224
    // becomes 4032, while 4000 is kept. Each side is judged by itself.
    const auto side = [&](const char* key, int usual, int withMargin) -> double {
      const int stated = countOf((*inputTuningParameters)[key]->doubleValue(), kMostReferenceSize);
      return stated == 0 || stated == withMargin ? usual : stated;
    };
    return {side("SensorWidth", 4032, 4224), side("SensorHeight", 3024, 3168)};
  }
};

}  // namespace
