// VLDepthBlurEffect collects the parameters, and applies two filters: one makes a blur map from the disparity, the
// other blurs the photo by that map.
#include "Velorin/VLDepthBlurEffect.h"
#include "core/log.h"
#include "depth/maps.h"
#include "depth/shot.h"
#include "depth/tuning/aperture.h"
#include "depth/tuning/stored-parameters.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

namespace {

constexpr VLFilterDeclaration kDeclaration{
    "11",
    "10.13",
    {VLFilter::Blur, VLFilter::Video, VLFilter::StillImage, VLFilter::BuiltIn},
    "Blurs what lies behind the focus as a wide lens would, by a map of how near each pixel is."};

// The names that older applications use for the inputs. Those without a successor are ignored.
constexpr std::pair<std::string_view, const char*> kOlderKeys[] = {
    {"inputShiftmapImage", "inputDisparityImage"},
    {"inputLeftEyePosition", "inputLeftEyePositions"},
    {"inputRightEyePosition", "inputRightEyePositions"},
    {"inputChinPosition", "inputChinPositions"},
    {"inputFaceMidPoint", "inputNosePositions"},
    {"inputScale", "inputScaleFactor"},
    {"inputShiftMin", nullptr},
    {"inputShiftMax", nullptr},
    {"inputUseMipmaps", nullptr},
    {"inputUseNativeImage", nullptr},
    {"inputUseNormalizedDisparity", nullptr},
    {"inputOriginalSize", nullptr},
};

// If there are metadata, the application's tuning is written into them, so that their other tags still count.
Ref<BWObject> metadataToHandOn(const Ref<BWObject>& given, const Ref<VLImage>& disparity) {
  // What is given can be the application's tuning, as a dictionary, or metadata. The result is
  // what both filters receive as inputAuxDataMetadata.
  const auto [metadata, tuning] = RenderingSettings(given, disparity);
  // Without a dictionary there is no tuning to write, so the metadata that RenderingSettings()
  // found go on unchanged.
  if (!as<BWDictionary>(given)) return metadata;
  // With no metadata to extend, new ones are made that hold just the header for the tuning's
  // version. If that version has no header, the dictionary itself goes on.
  if (!metadata) {
    const auto header = headerForBundle(renderingVersion(tuning));
    return header ? withRenderingParameters(nullptr, header) : given;
  }
  // If the tuning can't be packed, the metadata go on without it and the message below is logged.
  if (const auto blob = packedTuning(tuning)) return withRenderingParameters(metadata, blob);
  vl_logger_api().log(BWLog::Info, "Unknown depth blur effect rendering version %d",
                      given->valueForKey("Version")->intValue());
  return metadata;
}

// Tries the given value, then the photo's, then the tuning's. The choice between the first two is
// made before limiting: 1.7 is used as 1, but -0.2 counts as given, is limited to 0, and so leads
// straight to the tuning without a look at the photo.
float lumaNoise(const Ref<BWObject>& given, const Ref<VLImage>& photo, const Ref<BWDictionary>& tuning) {
  const auto noise = given->floatValue() != 0 ? given : lumaNoiseOf(photo);
  const auto scale = static_cast<float>(within(noise->doubleValue(), 0, 1));
  return scale != 0 ? scale : SDOFRenderingValue("lumaNoiseScale", tuning);
}

// Converts a value recursively: a dictionary becomes a structure with a child for each key, an
// array a sequence, and anything else text. Elements of an array have no key and repeat its name,
// so {"a": [1, 2]} gives a structure with a sequence "a" that holds two text tags, both named "a".
Ref<LXImageMetadataTag> tagOf(const std::string& name, const Ref<BWObject>& value) {
  LXImageMetadataTag::Content tag{kVLDepthBlurEffectNamespace, kVLDepthBlurEffectPrefix, name};
  if (const auto fields = as<BWDictionary>(value)) {
    tag.kind = LXImageMetadataTag::Kind::Structure;
    for (const auto& [key, field] : *fields) tag.children.push_back(tagOf(key, field));
  } else if (const auto elements = as<BWArray>(value)) {
    tag.kind = LXImageMetadataTag::Kind::Sequence;
    for (const auto& element : *elements) tag.children.push_back(tagOf(name, element));
  } else {
    tag.text = value->description();
  }
  return make<LXImageMetadataTag>(std::move(tag));
}

}  // namespace

// constinit has the class record ready before any dynamic initialization runs, so the registrar
// below can't meet it half made.
constinit BWClass VLDepthBlurEffect::class_{"VLDepthBlurEffect", &VLFilter::class_, &bwCreate<VLDepthBlurEffect>,
                                            &kDeclaration, bwInLibrary};
static const BWRegistrar registrar{VLDepthBlurEffect::class_};

// Settles the metadata and tuning first, then makes the blur map, then blurs by it. Where there is
// a photo but a step can't be done, the photo is returned as it is, so nil only means that there
// was no photo.
Ref<VLImage> VLDepthBlurEffect::output() {
  if (!inputImage) return nullptr;
  // A scale above 1 counts as 1. One below 0.001, such as 0.0005 or a negative value, gives the
  // photo without blur.
  const auto scale = static_cast<float>(within(inputScaleFactor->doubleValue(), 0, 1));
  if (!inputDisparityImage || scale < 0.001f || isEndless(*this, inputImage) || isEndless(*this, inputDisparityImage))
    return inputImage;

  const Ref<BWObject> handed = metadataToHandOn(inputAuxDataMetadata.object(), inputDisparityImage);
  // The settings are read again from what is handed on, not from the input, so that the aperture
  // and noise computed here rest on the same metadata that the filters get.
  const auto [metadata, tuning] = RenderingSettings(handed, inputDisparityImage);
  // Both filters receive these entries, so that the map is made and applied with the same
  // aperture, scale and metadata. The keys occur in neither of the other two dictionaries, so
  // merging replaces nothing.
  const Ref<BWDictionary> shared = {
      {"inputAperture", getSimulatedAperture(inputDisparityImage, metadata, inputAperture.object(), tuning)},
      {"inputScale", scale},
      {"inputAuxDataMetadata", handed},
      {"inputMatteImage", unlessPlaceholder(inputMatteImage)},
      {"inputGainMap", unlessPlaceholder(inputGainMap)}};

  const Ref<BWDictionary> making = {{"inputShiftmapImage", inputDisparityImage},
                                    {"inputFocusRect", _getFocusRect(inputImage, inputFocusRect)},
                                    {"inputCalibrationData", inputCalibrationData},
                                    {"inputLeftEyePosition", inputLeftEyePositions},
                                    {"inputRightEyePosition", inputRightEyePositions},
                                    {"inputChinPosition", inputChinPositions},
                                    {"inputFaceMidPoint", inputNosePositions},
                                    {"inputHairImage", unlessPlaceholder(inputHairImage)},
                                    {"inputGlassesImage", unlessPlaceholder(inputGlassesImage)}};
  making->addEntriesFrom(*shared);
  const auto blurMap = inputImage->imageByApplyingFilter("VLDepthEffectMakeBlurMap", making);
  // An empty map offers nothing to blur by, so the second filter is skipped.
  if (LXRectIsEmpty(blurMap->extent())) return inputImage;

  const Ref<BWDictionary> applying = {
      {"inputBlurMap", blurMap},
      {"inputLumaNoiseScale", lumaNoise(inputLumaNoiseScale.object(), inputImage, tuning)},
      {"inputShape", inputShape->str()}};
  applying->addEntriesFrom(*shared);
  const auto blurred = inputImage->imageByApplyingFilter("VLDepthEffectApplyBlurMap", applying);
  return blurred ? blurred : inputImage;
}

// An older name is set under its successor, so inputScale arrives as inputScaleFactor. Names
// listed with nullptr are dropped silently, and only names missing from the table get the base
// class's treatment of unknown keys.
void VLDepthBlurEffect::setValueForUndefinedKey(Any value, std::string_view key) {
  const auto* older = std::ranges::find(kOlderKeys, key, [](const auto& row) { return row.first; });
  if (older == std::end(kOlderKeys)) return VLFilter::setValueForUndefinedKey(std::move(value), key);
  if (older->second) setValue(std::move(value), older->second);
}

// An infinite rectangle counts as not given. Next comes the focus region of the photo, and last a
// square from 0.45 to 0.55 in both directions, whose center is 0.45 + 0.1 / 2 = 0.5.
Ref<VLVector> VLDepthBlurEffect::_getFocusRect(const Ref<VLImage>& photo, const Ref<VLVector>& given) {
  if (given && !LXRectIsInfinite(given->LXRectValue())) return given;
  const auto region = focusRegionOf(photo);
  return region ? region : vec(0.45, 0.45, 0.1, 0.1);
}

// Without tuning the result is nil, not the metadata that were passed in.
Ref<LXImageMetadata> VLDepthBlurEffect::metadataFromDictionary(const Ref<BWDictionary>& tuning,
                                                               const Ref<LXImageMetadata>& metadata) {
  return tuning ? LXImageMetadataCreateWithTag(metadata, tagOf("UnpackedRenderingParameters", tuning)) : nullptr;
}

Ref<LXImageMetadata> VLDepthBlurEffect::augmentMetadataWithRenderingPropertiesForImage(const Ref<VLImage>& image) {
  return metadataFromImage(image);
}
