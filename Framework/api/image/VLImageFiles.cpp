// Makes images from image files, and from the auxiliary images in them.
#include <algorithm>

#include "Basework/Null.h"
#include "Codexa/ImageSource.h"
#include "Codexa/RAWDecoding.h"
#include "Mediary/DepthData.h"
#include "Mediary/Mattes.h"
#include "Mediary/PicturePixels.h"
#include "Velorin/VLRAWFilter.h"
#include "Velorin/image/leaf-options.h"
#include "Work/OutOfMemory.h"
#include "color/color-space.h"
#include "image/image.h"

// Returns nil for images that the file doesn't have, or that can't be read. Throws if memory runs out: without its
// properties, a photo would lose its orientation and its copyright.
static Ref<BWDictionary> propertiesOf(const Ref<LXImageSource>& source, size_t index,
                                      const Ref<BWDictionary>& options = nullptr) {
  Ref<BWError> lack;
  auto properties = LXImageSourceCopyPropertiesAtIndex(source, index, options, &lack);
  // An error stands for lack of memory here, whereas absent properties are a plain nil. The
  // exception passes up through read to imageOf, which turns it into an error for the caller.
  if (lack) throw std::bad_alloc();
  return properties;
}

// Develops a RAW file with its highlights above white. Nil if the options don't ask for that, and for other files.
static Ref<VLImage> hdrRawImage(const Ref<LXImageSource>& source, const Ref<BWDictionary>& options) {
  if (!optionFlag(options.get(), kVLImageExpandToHDR) || !LXImageTypeIsRAW(LXImageSourceGetType(source)))
    return nullptr;
  const auto filter = VLRAWFilter::_filterWithImageSource(source);
  filter->setExtendedDynamicRangeAmount(1);
  const LXSize size = filter->nativeSize();
  const double most = (*options)[kLXImageSourceThumbnailMaxPixelSize]->doubleValue();
  const int64_t factor = (*options)[kLXImageSourceSubsampleFactor]->integerValue();
  // Including the limit itself in the maximum keeps the scale at 1 or below. For a 4000 by 3000
  // photo, a limit of 1000 gives 1000 / 4000 = 0.25, and a limit of 8000 gives 8000 / 8000 = 1. A
  // subsample factor counts only without such a limit: 4 gives 0.25, while 3 is ignored and leaves
  // the full size.
  if (most >= 1)
    filter->setScaleFactor(float(most / std::max({most, size.width, size.height})));
  else if (factor == 2 || factor == 4 || factor == 8)
    filter->setScaleFactor(1 / float(factor));
  const auto image = filter->outputImage();
  // Nil sends the callers on to the ordinary decoder instead of handing out an empty image.
  if (LXRectIsEmpty(image->extent())) return nullptr;
  return image->imageByTaggingWithColorSpace(LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ));
}

namespace {

// The auxiliary image that an option asks for.
struct Auxiliary {
  // The type is read for mattes only. Depth, disparity and gain maps are recognised by their
  // option, and their methods search for types of their own.
  const char *option, *type;
};
// The order decides when several options are set: read takes the first match, so a request for
// both depth and a sky matte gives depth.
constexpr Auxiliary kAuxiliaries[] = {
    {kVLImageAuxiliaryDepth, kLXImageAuxiliaryDataTypeDepth},
    {kVLImageAuxiliaryDisparity, kLXImageAuxiliaryDataTypeDisparity},
    {kVLImageAuxiliaryPortraitEffectsMatte, kLXImageAuxiliaryDataTypePortraitEffectsMatte},
    {kVLImageAuxiliarySemanticSegmentationSkinMatte, kLXImageAuxiliaryDataTypeSemanticSegmentationSkinMatte},
    {kVLImageAuxiliarySemanticSegmentationHairMatte, kLXImageAuxiliaryDataTypeSemanticSegmentationHairMatte},
    {kVLImageAuxiliarySemanticSegmentationTeethMatte, kLXImageAuxiliaryDataTypeSemanticSegmentationTeethMatte},
    {kVLImageAuxiliarySemanticSegmentationGlassesMatte, kLXImageAuxiliaryDataTypeSemanticSegmentationGlassesMatte},
    {kVLImageAuxiliarySemanticSegmentationSkyMatte, kLXImageAuxiliaryDataTypeSemanticSegmentationSkyMatte},
    {kVLImageAuxiliaryHDRGainMap, kLXImageAuxiliaryDataTypeHDRGainMap},
};

// Makes an image of one of the auxiliary images in a file.
class AuxiliaryPicture {
 public:
  // Use one object for one picture. A method first calls find, which fills info_, then collects
  // options in own_ and properties_, and ends in image, which hands them over. A second call would
  // start with the entries left by the first.
  AuxiliaryPicture(const Ref<LXImageSource>& source, size_t index, const Ref<BWDictionary>& options)
      : source_(source), index_(index), given_(options) {}

  Ref<VLImage> depth(uint32_t type) {
    // Disparity is preferred when the file has both. Whichever is found gets converted to the
    // requested type, so a file with disparity alone can still answer a request for depth.
    if (!find({kLXImageAuxiliaryDataTypeDisparity, kLXImageAuxiliaryDataTypeDepth})) return nullptr;
    const auto stored = RQFDepthDataByConvertingToDepthDataType(RQFDepthDataFromDictionary(info_), type);
    if (!stored) return nullptr;
    const auto map = upright(RQFDepthDataMap(stored));
    // The attached depth data gets the turned map as well, so that the object and the pixels of
    // the image agree.
    own_->set(kVLImageRQDepthData, RQFDepthDataByReplacingDepthDataMapWithPixelBuffer(stored, map));
    return image(map);
  }

  Ref<VLImage> matte(const char* type) {
    if (!find({type})) return nullptr;
    // own_ starts empty, so the caller's colour space has to be copied explicitly; other options
    // of the caller don't reach the matte's image.
    own_->set(kVLImageColorSpace, (*given_)[kVLImageColorSpace]);
    // The string_view makes this a comparison of text, not of pointers.
    return type == std::string_view(kLXImageAuxiliaryDataTypePortraitEffectsMatte)
               ? image(kVLImageRQPortraitEffectsMatte, RQPortraitEffectsMatteFromDictionary(info_))
               : image(kVLImageRQSemanticSegmentationMatte, RQSemanticSegmentationMatteFromDictionary(info_, type));
  }

  Ref<VLImage> gainMap() {
    // The ISO gain map is preferred when the file has both kinds.
    if (!find({kLXImageAuxiliaryDataTypeISOGainMap, kLXImageAuxiliaryDataTypeHDRGainMap})) return nullptr;
    const auto space = (*given_)[kVLImageColorSpace];
    // Without a colour space from the caller, the entry is an explicit null rather than absent.
    own_->set(kVLImageColorSpace, space ? space : BWNull::null());
    const auto description = as<BWDictionary>((*info_)[kLXImageAuxiliaryDataInfoDataDescription]);
    properties_->set(kLXImagePropertyColorModel, (*description)["PixelFormat"]->integerValue() == 'L008'
                                                     ? kLXImagePropertyColorModelGray
                                                     : kLXImagePropertyColorModelRGB);
    // Unlike depth maps and mattes, the gain map isn't turned here. Its pixels stay as stored, and
    // the orientation goes along as an option and a property for the new image. With 0, neither is
    // set.
    if (const int orientation = appliedOrientation()) {
      own_->set(kVLImageApplyOrientationProperty, true);
      properties_->set(kLXImagePropertyOrientation, orientation);
    }
    // A buffer that comes with the info is used as it is, with its own attachments; one that is
    // built from the raw data gets tagged as linear.
    const auto ready = as<DQPixelBuffer>((*info_)[kLXImageAuxiliaryDataInfoPixelBuffer]);
    return image(ready ? ready : linear(RQPixelBufferWithInfo(info_, {'L008'})));
  }

 private:
  // Finds the first of these types that the file has.
  bool find(std::initializer_list<const char*> types) {
    // The order of the list is the order of preference. Each attempt overwrites info_, so it
    // describes the type that was found, and is of use only after a result of true. An empty
    // dictionary counts as not found.
    for (const char* type : types) {
      Ref<BWError> lack;
      info_ = LXImageSourceCopyAuxiliaryDataInfoAtIndex(source_, index_, type, &lack);
      // Memory ran out; without the exception, the photo would seem to have no gain map.
      if (lack) throw std::bad_alloc();
      if (info_->count()) return true;
    }
    return false;
  }

  static Ref<DQPixelBuffer> linear(Ref<DQPixelBuffer> buffer) {
    // Only the attachments change, not the pixel values. A null buffer passes through, and image
    // then returns nil for it.
    if (buffer) {
      buffer->setAttachment(kDQImageBufferTransferFunctionKey, kDQImageBufferTransferFunction_Linear);
      buffer->setAttachment(kDQImageBufferColorPrimariesKey, kDQImageBufferColorPrimaries_ITU_R_709_2);
    }
    return buffer;
  }

  // The orientation that is applied to the main image, and so to this one; 0 if none is, or it isn't known.
  int appliedOrientation() const {
    // The file's properties are read only if the caller wants the orientation applied. A stored 6
    // is returned as 6, while values outside 1 to 8, such as 9, become 0.
    if (!optionBool(given_.get(), {kVLImageApplyOrientationProperty}, false)) return 0;
    const auto stored = (*propertiesOf(source_, index_))[kLXImagePropertyOrientation]->integerValue();
    return stored >= 1 && stored <= 8 ? static_cast<int>(stored) : 0;
  }

  // Depth maps and mattes are turned upright with their image, and saved that way.
  Ref<DQPixelBuffer> upright(const Ref<DQPixelBuffer>& buffer) const {
    auto turned = RQPixelBufferMadeUpright(buffer, appliedOrientation());
    // A missing result is treated as lack of memory, so a sideways map is not passed off as an
    // upright one.
    if (!turned) throw std::bad_alloc();
    return turned;
  }

  template <class Matte>
  Ref<VLImage> image(const char* option, const Ref<Matte>& stored) {
    if (!stored) return nullptr;
    const auto pixels = linear(upright(stored->mattingImage()));
    // The matte is rebuilt around the turned pixels with its type and metadata kept, so that the
    // attached object matches the image.
    own_->set(option, make<Matte>(stored->matteType(), pixels, stored->metadata()));
    return image(pixels);
  }
  Ref<VLImage> image(const Ref<DQPixelBuffer>& buffer) {
    if (!buffer) return nullptr;
    properties_->set(kLXImageAuxiliaryDataInfoMetadata, (*info_)[kLXImageAuxiliaryDataInfoMetadata]);
    // Tested after the metadata is added, and after gainMap has added its entries, so an empty
    // dictionary is not attached.
    if (properties_->count()) own_->set(kVLImageProperties, properties_);
    return VLImage::imageWithDQPixelBuffer(buffer, own_);
  }

  const Ref<LXImageSource> source_;
  const size_t index_;
  // The references are constant but the dictionaries behind them are filled step by step. given_
  // holds the caller's options and is only read; own_ holds the options of the new image.
  const Ref<BWDictionary> given_, own_ = make<BWDictionary>(), properties_ = make<BWDictionary>();
  Ref<BWDictionary> info_;
};

}  // namespace

// Depth and disparity share one method and differ in the sample type they ask for, both 16-bit
// floats. The comparisons are of text, because option is a string_view.
static Ref<VLImage> auxiliaryImage(const Auxiliary& which, const Ref<LXImageSource>& source, size_t index,
                                   const Ref<BWDictionary>& options) {
  AuxiliaryPicture picture(source, index, options);
  const std::string_view option = which.option;
  if (option == kVLImageAuxiliaryDepth) return picture.depth(kRQDepthDataTypeDepthFloat16);
  if (option == kVLImageAuxiliaryDisparity) return picture.depth(kRQDepthDataTypeDisparityFloat16);
  return option == kVLImageAuxiliaryHDRGainMap ? picture.gainMap() : picture.matte(which.type);
}

// Returns the caller's options with what the decoder and the image need to know about the file.
static Ref<BWDictionary> decodingOptions(const Ref<LXImageSource>& source, size_t index,
                                         const Ref<BWDictionary>& options) {
  auto own = editableOptions(options);
  // Renders can read the decoder's memory in place, which is faster than copying tiles. When open images hold more than
  // this, further ones aren't kept: they are decoded now, to detect damage, and again when they are rendered.
  constexpr uint64_t kMostBytes = 256 << 20;
  const auto cached = (*own)[kLXImageSourceShouldCacheImmediately];
  // The decoder's flag stands in for the image's flag, but doesn't override one that the caller
  // gave.
  if (cached && !(*own)[kVLImageCacheImmediately]) own->set(kVLImageCacheImmediately, cached->boolValue());
  const auto asked = (*own)[kVLImageCacheImmediately];
  const bool keeps = asked ? asked->boolValue() : LXImageSourceGetBytesInUse() < kMostBytes;
  own->set(kVLImageCacheImmediately, keeps);
  own->set(kLXImageSourceShouldCache, keeps);
  // If the caller asked, all three flags follow the answer, so false puts off decoding. If not,
  // this one is true in any case: with 300 MB in use, keeps is false, and the picture is decoded
  // now without being kept.
  own->set(kLXImageSourceShouldCacheImmediately, !asked || keeps);
  // Properties from the caller replace those of the file, which then isn't asked for them. The
  // surface format below isn't requested either.
  if ((*own)[kVLImageProperties]) return own;

  const auto properties = editableOptions(propertiesOf(source, index, own));
  const auto jpeg = as<BWDictionary>((*properties)[kLXImagePropertyJPEGDictionary]);
  // A factor of 1 in either direction is enough to request BGRA. Chroma halved both ways has
  // factors 2 and 2 and requests nothing; chroma halved only horizontally has 2 and 1 and does.
  for (const char* key : {kLXImagePropertyJPEGChromaSubsamplingX, kLXImagePropertyJPEGChromaSubsamplingY})
    if ((*jpeg)[key]->integerValue() == 1) own->set(kRequestSurfaceFormat, uint32_t{'BGRA'});
  // The loop has to read the JPEG entries before they are cleared from the properties.
  properties->set(kLXImagePropertyJPEGDictionary, nullptr);
  own->set(kVLImageProperties, properties);
  return own;
}

// Returns the image with its gain map applied, in an HDR colour space.
static Ref<VLImage> expanded(const Ref<VLImage>& image, const Ref<VLImage>& gainMap) {
  const auto bright = gainMap ? image->imageByApplyingGainMap(gainMap) : image;
  // If there is no gain map, or applying it gives back the same image, colour space and properties
  // must stay as they were, since nothing was brightened.
  if (bright == image) return image;
  const auto space = VL::ColorSpaceCreatePQBasedCopy(image->colorSpace());
  auto properties = editableOptions(image->properties());
  properties->set(kLXImagePropertyDepth, 10);
  const std::string profile = LXColorSpaceCopyICCProfileDescription(space);
  // Without a description of the new space, the earlier profile name stays.
  if (!profile.empty()) properties->set(kLXImagePropertyProfileName, profile);
  return bright->imageByTaggingWithColorSpace(space)->imageBySettingProperties(properties);
}

static Ref<VLImage> read(const Ref<LXImageSource>& source, size_t index, const Ref<BWDictionary>& options,
                         Ref<BWError>* error) {
  if (!source) return nullptr;
  // A request for an auxiliary image ends here, found or not; the main picture is not decoded in
  // its place.
  for (const auto& which : kAuxiliaries)
    if (optionBool(options.get(), {which.option}, false)) return auxiliaryImage(which, source, index, options);
  const auto own = decodingOptions(source, index, options);
  // A missing size or one below 1 means the full image.
  const bool small = (*own)[kLXImageSourceThumbnailMaxPixelSize]->doubleValue() >= 1;
  const auto picture =
      (small ? LXImageSourceCreateThumbnailAtIndex : LXImageSourceCreateImageAtIndex)(source, index, own, error);
  const auto image = picture ? VLImage::imageWithLXImage(picture, own) : nullptr;
  if (!image || !optionFlag(options.get(), kVLImageExpandToHDR)) return image;
  // The gain map is read with the caller's options, so it follows the same choice about
  // orientation as the main picture.
  return expanded(image, AuxiliaryPicture(source, index, options).gainMap());
}

// Returns nil without an error if the file lacks the auxiliary image that the options ask for.
static Ref<VLImage> imageOf(const Ref<LXImageSource>& source, size_t index, const Ref<BWDictionary>& options,
                            Ref<BWError>* error) {
  Ref<VLImage> image;
  // Exceptions thrown by the helpers when memory runs out end here and become an ordinary error.
  if (!work::tryAllocating([&] { image = read(source, index, options, error); }))
    return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
  return image;
}

Ref<VLImage> VLImage::imageWithLXImageSource(const Ref<LXImageSource>& source, size_t index,
                                             const Ref<BWDictionary>& options) {
  Ref<BWError> error;
  const auto image = imageOf(source, index, options, &error);
  // An error counts only when there is no image. Nil without an error, as for an absent auxiliary
  // image, is returned without a message.
  return error && !image ? refuse("No image can be read from the source: %s", error->localizedDescription()) : image;
}

Ref<VLImage> VLImage::imageWithContentsOfURL(const Ref<BWURL>& url, const Ref<BWDictionary>& options) {
  Ref<BWError> error;
  const auto source = LXImageSourceCreateWithURL(url, nullptr, &error);
  const auto developed = hdrRawImage(source, options);
  // If the source couldn't be opened, read returns nil without touching the error, so the message
  // below still tells why opening failed.
  const auto image = developed ? developed : imageOf(source, 0, options, &error);
  if (error && !image) return refuse("No image can be read from %@: %s", url, error->localizedDescription());
  if (image) image->image_->set_url(url);
  return image;
}

Ref<VLImage> VLImage::imageWithContentsOfFile(std::string_view path, const Ref<BWDictionary>& options) {
  return imageWithContentsOfURL(BWURL::fileURLWithPath(path), options);
}

Ref<VLImage> VLImage::imageWithData(const Ref<BWData>& data, const Ref<BWDictionary>& options) {
  auto own = make<BWDictionary>();
  // Just these two options matter when the source is opened; the full set is used again for
  // reading.
  for (const char* key : {kLXImageSourceTypeIdentifierHint, kLXImageSourceSubsampleFactor})
    own->set(key, (*options)[key]);
  Ref<BWError> error;
  const auto source = LXImageSourceCreateWithData(data, own, &error);
  if (const auto developed = hdrRawImage(source, options)) return developed;
  const auto image = imageOf(source, 0, options, &error);
  return error && !image ? refuse("No image can be read from the data: %s", error->localizedDescription()) : image;
}
