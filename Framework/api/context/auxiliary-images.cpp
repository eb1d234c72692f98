/*
 * Adds depth, mattes and gain maps to an image file, beside its main image. The entry point merges
 * the caller's options with those for gain maps, and a writer then looks up one kind after another
 * in the result. A map given as an image is rendered into memory and stored with its layout and
 * metadata, while depth data and matte objects supply their own dictionary for the file. An image
 * that carries depth data takes both paths: its pixels are rendered, then put into that data. What
 * can't be rendered is skipped, and the writer goes on with the next kind.
 */
#include "Velorin/context/auxiliary-images.h"

#include <charconv>

#include "Codexa/Metadata.h"
#include "Mediary/DepthData.h"
#include "Mediary/Mattes.h"
#include "Velorin/VLImageRepresentation.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/image/gain-map.h"
#include "core/log.h"
#include "format/pixel-format.h"

namespace {

// Metadata of auxiliary images.

// Returns the shortest text that reads as the same float.
std::string text(float value) {
  // The shortest form of a float is far below 32 characters, so the error code needs no check.
  // to_chars() writes no terminating zero, hence the string is built from the start and the end
  // pointer. 0.5 gives "0.5" and 2.0 gives "2".
  char digits[32];
  return {digits, std::to_chars(digits, std::end(digits), value).ptr};
}

Ref<LXImageMetadata> ownMetadata(const VLImage& image) {
  return as<LXImageMetadata>((*image.properties())[kLXImageAuxiliaryDataInfoMetadata]);
}

// Takes the headroom from the option if there is one. Failing that, it is 0 if the map's own
// metadata tell a headroom, so that these are kept, or else the value from the main image's maker
// note. An option of 4 gives version 131072 with the headroom "4"; one of 0.8 gives version 65536
// without a headroom; one of 0 keeps the map's own metadata.
Ref<LXImageMetadata> gainMapMetadata(const VLImage& map, const VLImage& main, const BWDictionary& options) {
  const bool tellsHeadroom =
      static_cast<bool>(LXImageMetadataCopyTagWithPath(ownMetadata(map), "HDRGainMap:HDRGainMapHeadroom"));
  const auto given = as<BWNumber>(options[kVLImageRepresentationHDRGainMapHeadroom]);
  const float headroom = given ? given->floatValue() : tellsHeadroom ? 0 : main._makernoteCindralHeadroom();
  // The negated comparison also holds for NaN, which thus keeps the map's own metadata.
  if (!(headroom > 0)) return ownMetadata(map);
  constexpr const char *kSpace = "http://ns.velorin.org/hdr-gain-map/1.0/", *kPrefix = "HDRGainMap";
  if (!(headroom > 1)) return LXImageMetadataCreateWithValues(kSpace, kPrefix, {{"HDRGainMapVersion", "65536"}});
  return LXImageMetadataCreateWithValues(kSpace, kPrefix,
                                         {{"HDRGainMapVersion", "131072"}, {"HDRGainMapHeadroom", text(headroom)}});
}

// Without an alternate headroom in the options, the metadata are those of the map's own file, if any. Nil if one of the
// values isn't a number.
Ref<LXImageMetadata> toneMapMetadata(const VLImage& map, const BWDictionary& options) {
  const auto own = ownMetadata(map);
  // The alternate headroom decides whether new metadata are made, as the other values have
  // defaults. The map's own metadata pass only if they hold a tone map version, since they may
  // describe something else.
  if (!options[kVLImageRepresentationISOGainMapAlternateHeadroom])
    return LXImageMetadataCopyTagWithPath(own, "HDRToneMap:Version") ? own : nullptr;
  const auto number = [&](const char* key, const Any& standard) {
    return as<BWNumber>(options[key] ? options[key] : Ref<BWObject>(standard));
  };
  const auto base = number(kVLImageRepresentationISOGainMapBaseHeadroom, 0.0);
  const auto alternate = number(kVLImageRepresentationISOGainMapAlternateHeadroom, nullptr);
  // The range of gains defaults to the two headrooms. With nothing but an alternate headroom of 2,
  // the base is 0, the gains run from 0 to 2, and both offsets are written as "1e-05".
  const auto least = number(kVLImageRepresentationISOGainMapMin, base);
  const auto most = number(kVLImageRepresentationISOGainMapMax, alternate);
  const auto offset = number(kVLImageRepresentationISOGainMapOffset, 0.00001);
  if (!base || !alternate || !least || !most || !offset) return nullptr;
  return LXImageMetadataCreateWithValues("http://ns.velorin.org/hdr-tone-map/1.0/", "HDRToneMap",
                                         {{"Version", "1"},
                                          {"BaseHeadroom", text(base->floatValue())},
                                          {"AlternateHeadroom", text(alternate->floatValue())},
                                          {"BaseColorIsWorkingColor", "True"},
                                          {"ChannelMetadata[0].BaseOffset", text(offset->floatValue())},
                                          {"ChannelMetadata[0].AlternateOffset", text(offset->floatValue())},
                                          {"ChannelMetadata[0].GainMapMin", text(least->floatValue())},
                                          {"ChannelMetadata[0].GainMapMax", text(most->floatValue())},
                                          {"ChannelMetadata[0].Gamma", "1"}});
}

// By default, a map has a gain for each colour channel if it did in its own file.
bool hasGainsForColors(const VLImage& map, const BWDictionary& options) {
  // An option that is present decides, even if it says false.
  if (const auto told = options[kVLImageRepresentationHDRGainMapAsRGB]) return told->boolValue();
  // The colour model counts only for a map that came with metadata; without them the map is stored
  // in grey, even if its pixels are RGB.
  return ownMetadata(map) &&
         (*map.properties())[kLXImagePropertyColorModel]->description() == kLXImagePropertyColorModelRGB;
}

// Renders auxiliary images and adds them to the file.

struct PixelKind {
  VL::PixelFormat format;
  uint32_t code;  // the file's code for this pixel format
};
// Depth and disparity share one pixel format and differ only in the code, which tells them apart
// in the file.
constexpr PixelKind kGray{VL::kVLFormatL8, 'L008'}, kRGB{VL::kVLFormatRGBX8, 'RGBA'},
    kDepth{VL::kVLFormatLh, kRQDepthDataTypeDepthFloat16},
    kDisparity{VL::kVLFormatLh, kRQDepthDataTypeDisparityFloat16};

// Pairs each option with the type under which its matte is stored. MATTE(Skin) fills in both long
// names, so a further matte takes one more entry here.
constexpr struct {
  const char *option, *type;
} kSegmentationMattes[] = {
#define MATTE(name)                                              \
  {kVLImageRepresentationSemanticSegmentation##name##MatteImage, \
   kLXImageAuxiliaryDataTypeSemanticSegmentation##name##Matte}
    MATTE(Skin), MATTE(Hair), MATTE(Teeth), MATTE(Glasses), MATTE(Sky),
#undef MATTE
};

// Returns the image that an option holds. Nil unless it has a finite extent.
Ref<VLImage> usableImage(const Ref<BWObject>& value) {
  const auto image = as<VLImage>(value);
  // The extent becomes the size of the bitmap in add(), so an empty or infinite one can't be
  // stored.
  return LXRectIsEmpty(image->extent()) || LXRectIsInfinite(image->extent()) ? nullptr : image;
}

// Depth and mattes are in red, whatever the other channels hold; a grey format would get their luminance.
Ref<VLImage> redAsGray(const Ref<VLImage>& map) {
  // All three colour channels get the red value: (0.5, 0.2, 0.9) becomes (0.5, 0.5, 0.5), whose
  // luminance is 0.5 again, so the change to grey keeps the number.
  return map->_imageByApplyingColorMatrixRed({1, 0, 0}, {1, 0, 0}, {1, 0, 0}, {});
}

// Writes one family of auxiliary images per public method. It keeps references only, even to the
// file's Ref, so the context, the file and the options must outlive it. Failures aren't reported
// to the caller, as the methods return nothing.
class AuxiliaryWriter {
 public:
  AuxiliaryWriter(VLContext& context, const Ref<LXImageDestination>& file, const BWDictionary& options)
      : context_(context), file_(file), options_(options) {}

  void addSegmentationImages() const {
    for (const auto& [option, type] : kSegmentationMattes)
      add(type, redAsGray(imageOrComplaint(option)), kGray, nullptr);
  }

  // The two maps are independent, and a file can get both. The first is stored in grey whatever
  // the options say; the second has three channels if hasGainsForColors() agrees.
  void addGainMaps(const VLImage& main) const {
    if (const auto map = imageOrComplaint(kVLImageRepresentationHDRGainMapImage))
      add(kLXImageAuxiliaryDataTypeHDRGainMap, map, kGray, gainMapMetadata(*map, main, options_));
    if (const auto map = imageOrComplaint(kVLImageRepresentationISOGainMapImage))
      add(kLXImageAuxiliaryDataTypeISOGainMap, map, hasGainsForColors(*map, options_) ? kRGB : kGray,
          toneMapMetadata(*map, options_));
  }

  void addSegmentationObjects() const {
    const auto mattes = as<BWArray>(options_[kVLImageRepresentationRQSemanticSegmentationMattes]);
    for (const auto& matte : *mattes)
      add(as<RQSemanticSegmentationMatte>(matte), RQSemanticSegmentationMatteDictionaryRepresentationForAuxiliaryType);
  }

  // A usable image takes precedence over a matte object. The object's turn comes if the image is
  // missing or has no finite extent, and no message is logged then.
  void addPortraitMatte() const {
    if (const auto image = usableImage(options_[kVLImageRepresentationPortraitEffectsMatteImage]))
      add(kLXImageAuxiliaryDataTypePortraitEffectsMatte, redAsGray(image), kGray,
          LXImageMetadataCreateWithValues("PortraitEffectsMatteVersion", "portraitEffectsMatte",
                                          {{"PortraitEffectsMatteVersion", "65536"}}));
    else
      add(as<RQPortraitEffectsMatte>(options_[kVLImageRepresentationRQPortraitEffectsMatte]),
          RQPortraitEffectsMatteDictionaryRepresentation);
  }

  void addDepth() const {
    // Disparity takes precedence as soon as its option is set. If its image then proves unusable,
    // the depth image isn't tried, and the depth data object is next.
    const auto disparity = options_[kVLImageRepresentationDisparityImage];
    const auto image = usableImage(disparity ? disparity : options_[kVLImageRepresentationDepthImage]);
    const PixelKind& kind = disparity ? kDisparity : kDepth;
    // An image with depth data of its own keeps what these say about the scene, and only the map
    // is replaced. An image without them is stored as a bare map with its own metadata.
    if (!image)
      add(as<RQDepthData>(options_[kVLImageRepresentationRQDepthData]), RQFDepthDataDictionaryRepresentation);
    else if (image->depthData())
      add(withMapOf(image, kind), RQFDepthDataDictionaryRepresentation);
    else
      add(disparity ? kLXImageAuxiliaryDataTypeDisparity : kLXImageAuxiliaryDataTypeDepth, redAsGray(image), kind,
          ownMetadata(*image));
  }

 private:
  // An absent option gives nil without a message. The log hears only of a value that is there but
  // can't be used, and the text tells a wrong type from a wrong extent.
  Ref<VLImage> imageOrComplaint(const char* option) const {
    const auto value = options_[option];
    const auto image = usableImage(value);
    if (value && !image)
      vl_logger_api().log(BWLog::Error,
                          as<VLImage>(value)
                              ? "Saving %{public}@ option requires an image with a finite non-empty extent."
                              : "Saving %{public}@ option requires a VLImage object.",
                          option);
    return image;
  }

  // Renders the image's extent, without colour matching.
  bool render(const Ref<VLImage>& image, const Ref<VLRenderDestination>& destination) const {
    destination->setColorSpace(nullptr);
    // Waits for the render, so that the pixels are in the caller's memory on return. The wait
    // gives nil on failure, which becomes false here.
    return static_cast<bool>(context_.startTaskToRender(image, image->extent(), destination, {})->waitUntilCompleted());
  }

  // Returns the depth data of the image, with what the camera knew of the scene, but with the image's pixels as the
  // map.
  Ref<RQDepthData> withMapOf(const Ref<VLImage>& image, const PixelKind& kind) const {
    const LXRect extent = image->extent();
    const auto map =
        DQPixelBufferCreate(static_cast<uint64_t>(extent.width), static_cast<uint64_t>(extent.height), kind.code);
    if (!map || !render(redAsGray(image), VLRenderDestination::withPixelBuffer(map))) return nullptr;
    return RQFDepthDataByReplacingDepthDataMapWithPixelBuffer(image->depthData(), map);
  }

  void add(const char* type, const Ref<VLImage>& image, const PixelKind& kind,
           const Ref<LXImageMetadata>& metadata) const {
    if (!image) return;
    // Fractions are cut off, so a width of 640.5 gives 640 pixels.
    const auto width = static_cast<size_t>(image->extent().width), height = static_cast<size_t>(image->extent().height);
    constexpr size_t kAlignment = 16;
    // Rounds the length of a row up to a multiple of 16 bytes. A row of 100 bytes gets (100 + 15)
    // / 16 * 16 = 112, as the integer division yields 7.
    const size_t rowBytes = (VL::format_bytes_per_row(kind.format, width) + kAlignment - 1) / kAlignment * kAlignment;
    uint8_t* bytes = nullptr;
    // The bytes belong to data, and the render writes straight into them, so data must stay alive
    // until it is done.
    const auto data = BWData::withLength(rowBytes * height, &bytes);
    if (!data || !render(image, VLRenderDestination::withBitmapData(bytes, width, height, rowBytes, kind.format)))
      return;
    // The rows may be padded, so a reader needs BytesPerRow as well as the width to find the start
    // of each row.
    const Ref<BWDictionary> description = {
        {"Width", width}, {"Height", height}, {"BytesPerRow", rowBytes}, {"PixelFormat", kind.code}};
    LXImageDestinationAddAuxiliaryDataInfo(file_, type,
                                           {{kLXImageAuxiliaryDataInfoData, data},
                                            {kLXImageAuxiliaryDataInfoDataDescription, description},
                                            {kLXImageAuxiliaryDataInfoMetadata, metadata}});
  }

  // Adds depth data or a matte, given as an object that knows its own type.
  template <class T>
  void add(const Ref<T>& object, Ref<BWDictionary> (*representation)(const Ref<T>&, std::string*)) const {
    std::string type;
    // The call also fills in type, so it has to come before type is used. Without a dictionary
    // nothing is added.
    if (const auto info = representation(object, &type)) LXImageDestinationAddAuxiliaryDataInfo(file_, type, info);
  }

  VLContext& context_;
  const Ref<LXImageDestination>& file_;
  const BWDictionary& options_;
};

}  // namespace

void addAuxiliaryImages(VLContext& context, const Ref<LXImageDestination>& file, const Ref<VLImage>& image,
                        const Ref<LXColorSpace>& space, const BWDictionary& given) {
  // The given options are const, so the gain map entries go into a copy.
  const auto options = make<BWDictionary>();
  options->addEntriesFrom(given);
  // These entries must be in place before addGainMaps() looks for its maps.
  options->addEntriesFrom(*gainMapOptions(context, image, as<VLImage>(given[kVLImageRepresentationHDRImage]), space,
                                          given[kVLImageRepresentationHDRGainMapAsRGB]->boolValue()));
  const AuxiliaryWriter writer(context, file, *options);
  writer.addSegmentationImages();
  writer.addGainMaps(*image);
  writer.addSegmentationObjects();
  writer.addPortraitMatte();
  writer.addDepth();
}
