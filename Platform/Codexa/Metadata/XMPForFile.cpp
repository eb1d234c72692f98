// The XMP of a picture that may have been turned, cropped, scaled or converted since it was read.
#include <algorithm>
#include <map>

#include "Basework/Log.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/GainMapXMP.h"
#include "Codexa/Metadata/Regions.h"
#include "Codexa/Metadata/SharedTexts.h"

// Whether a property describes other data of the old file, or has an old version of the image,
// which may show what was cropped.
static bool isOfTheOldFile(const LXImageMetadataTag& tag) {
  constexpr std::string_view kSpaces[] = {kLXGainMapSpace, kLXContainerSpace, "http://ns.google.com/photos/1.0/image/"};
  constexpr std::string_view kBasic = "http://ns.adobe.com/xap/1.0/", kMedia = "http://ns.adobe.com/xap/1.0/mm/",
                             kCamera = "http://ns.google.com/photos/1.0/camera/";
  return std::ranges::count(kSpaces, tag.space()) ||
         (tag.space() == kBasic && (tag.name() == "Thumbnails" || tag.name() == "PageInfo")) ||
         (tag.space() == kMedia && tag.name() == "Pantry") ||
         (tag.space() == kCamera && (tag.name().starts_with("MotionPhoto") || tag.name().starts_with("MicroVideo")));
}

// Whether a property tells another colour mode or profile than the image has now.
static bool tellsOfOtherColors(const LXImageMetadataTag& tag, const Ref<LXColorSpace>& space) {
  if (tag.space() != "http://ns.adobe.com/photoshop/1.0/") return false;
  constexpr std::string_view kGray = "1", kRGB = "3";
  if (tag.name() == "ColorMode")
    return tag.text() != (LXColorSpaceGetModel(space) == kLXColorSpaceModelMonochrome ? kGray : kRGB);
  return tag.name() == "ICCProfile" && tag.text() != LXColorSpaceCopyICCProfileDescription(space);
}

// Whether a property marks regions, such as faces.
static bool tellsOfRegions(const LXImageMetadataTag& tag) {
  constexpr std::string_view kNames[] = {"Regions", "RegionInfo", "ImageRegion"};
  return std::ranges::count(kNames, tag.name());
}
// Whether a property is a stored edit that applies to a part of the image: its crop, or a repair.
static bool isEditInAPlace(const LXImageMetadataTag& tag) {
  constexpr std::string_view kSpaces[] = {"http://ns.adobe.com/camera-raw-settings/1.0/",
                                          "http://ns.velorin.org/camera-raw-settings/1.0/",
                                          "http://ns.velorin.org/adjustment-settings/1.0/"};
  constexpr std::string_view kNames[] = {"HasCrop", "ImageWidth", "ImageHeight"},
                             kStarts[] = {"Crop", "Affine", "RedEye", "Retouch"};
  return std::ranges::count(kSpaces, tag.space()) &&
         (std::ranges::count(kNames, tag.name()) || tag.name().ends_with("BasedCorrections") ||
          std::ranges::any_of(kStarts, [&](std::string_view start) { return tag.name().starts_with(start); }));
}
static bool liesOverThePicture(const LXImageMetadataTag& tag) {
  constexpr std::string_view kSpaces[] = {"http://ns.google.com/photos/1.0/depthmap/",
                                          "http://ns.google.com/photos/1.0/panorama/"};
  return tellsOfRegions(tag) || isEditInAPlace(tag) || std::ranges::count(kSpaces, tag.space());
}

// Updates XMP properties that have positions in the image. Those from the file refer to the image as it was there.
// Others were set by the application, and refer to the image as it was at that time.
class Marks {
 public:
  explicit Marks(const LXWrittenPicture& p)
      : record_(p.record()),
        width_(static_cast<double>(p.width)),
        height_(static_cast<double>(p.height)),
        turn_(p.turn()),
        liesTheSame_(!record_ || (turn_ == 1 && p.hasItsFirstSize())),
        areCutOff_(wasTurnedToEitherSide(p) || p.isCropped()),
        areMoved_((*p.properties)[kLXImagePropertyIsMovedSinceMetadata]->boolValue()) {
    if (record_ && record_->xmp)
      for (const auto& tag : record_->xmp->tags())
        if (liesOverThePicture(*tag)) ofTheFile_[{tag->space(), tag->name()}] = tag;
  }

  // Returns the property with positions that fit the image now; nil if there are none.
  Ref<LXImageMetadataTag> now(Ref<LXImageMetadataTag> tag) const {
    const bool isRegion = tellsOfRegions(*tag);
    const auto found = ofTheFile_.find({tag->space(), tag->name()});
    const auto first = found == ofTheFile_.end() ? nullptr : found->second;
    if (first && (first == tag || first->description() == tag->description())) {
      if (areCutOff_ || (turn_ > 1 && !isRegion)) return nullptr;
      if (isRegion) tag = placed(tag);
    } else {
      if (areMoved_) return nullptr;
      if (first && isRegion)
        tag = LXRegionsWithOldOnes(tag, first, [&](const auto& r) { return areCutOff_ ? nullptr : placed(r); });
    }
    return first && isRegion && !liesTheSame_ ? withSizeOfPicture(tag, first) : tag;
  }

 private:
  bool wasTurnedToEitherSide(const LXWrittenPicture& p) const {
    return record_ && turn_ == 1 &&
           ((p.width > p.height && record_->width < record_->height) ||
            (p.width < p.height && record_->width > record_->height));
  }
  Ref<LXImageMetadataTag> placed(Ref<LXImageMetadataTag> tag) const {
    if (!liesTheSame_) tag = LXRegionsInShares(tag, record_->width, record_->height);
    return turn_ == 1 ? tag : LXRegionsMadeUpright(tag, turn_, firstWidth() / firstHeight());
  }
  Ref<LXImageMetadataTag> withSizeOfPicture(const Ref<LXImageMetadataTag>& tag,
                                            const Ref<LXImageMetadataTag>& first) const {
    const bool onItsSide = turn_ >= 5;
    return LXRegionsOfPicture(tag, first, turn_, width_ / (onItsSide ? firstHeight() : firstWidth()),
                              height_ / (onItsSide ? firstWidth() : firstHeight()));
  }
  double firstWidth() const { return static_cast<double>(record_->width); }
  double firstHeight() const { return static_cast<double>(record_->height); }

  const Ref<LXFileRecord> record_;
  const double width_, height_;
  const int turn_;
  const bool liesTheSame_, areCutOff_, areMoved_;
  std::map<std::pair<std::string, std::string>, Ref<LXImageMetadataTag>> ofTheFile_;
};

// Whether a property still applies. A copy of an Exif tag does as long as the tag wasn't
// changed, also if the tag is missing.
static bool holds(const LXImageMetadataTag& tag, const LXWrittenPicture& p, const LXTagBlock& before,
                  const LXTagBlock& now) {
  if (isOfTheOldFile(tag) || tellsOfOtherColors(tag, p.colorSpace)) return false;
  if (tag.space() != kLXTIFFSpace && tag.space() != kLXExifSpace && tag.space() != kLXNewerExifSpace) return true;
  constexpr std::string_view kForm[] = {"BitsPerSample",
                                        "Compression",
                                        "PhotometricInterpretation",
                                        "SamplesPerPixel",
                                        "PlanarConfiguration",
                                        "YCbCrSubSampling",
                                        "YCbCrPositioning",
                                        "YCbCrCoefficients",
                                        "WhitePoint",
                                        "PrimaryChromaticities",
                                        "TransferFunction",
                                        "ReferenceBlackWhite",
                                        "ColorSpace",
                                        "CompressedBitsPerPixel",
                                        "NativeDigest"};
  if (std::ranges::count(kForm, tag.name())) return false;
  constexpr std::string_view kSizes[] = {"ImageWidth", "ImageLength", "PixelXDimension", "PixelYDimension"};
  if (std::ranges::count(kSizes, tag.name())) return p.hasItsFirstSize();
  // Some programs use XMP's orientation if the Exif tag is missing.
  if (tag.name() == "Orientation") {
    const LXTag* told = LXTagOfXMPProperty(now, tag.space(), tag.name());
    return tag.text() == std::to_string(told ? static_cast<int>(told->number()) : 1);
  }
  if (tag.name() == "XResolution" || tag.name() == "YResolution" || tag.name() == "ResolutionUnit")
    if (const auto record = p.record(); record && record->hasResolutionOf(*p.properties)) return true;
  if (tag.name().starts_with("GPS") && !before.gps.empty() && now.gps.empty()) return false;
  const auto isAsBefore = [&](const std::string& name) {
    const LXTag *old = LXTagOfXMPProperty(before, tag.space(), name),
                *other = LXTagOfXMPProperty(now, tag.space(), name);
    return old && other ? *old == *other : !old && !other;
  };
  // XMP has no "LatitudeRef": the text of its "GPSLatitude" ends with the side.
  return isAsBefore(tag.name()) && (!tag.name().starts_with("GPS") || isAsBefore(tag.name().substr(3) + "Ref"));
}

LXImageMetadataTag::Children LXXMPPropertiesForFile(const LXWrittenPicture& p, const LXTagBlock& now,
                                                    const LXOldTexts& old) {
  const auto metadata = as<LXImageMetadata>((*p.properties)[kLXImagePropertyMetadata]);
  if (!metadata) return {};
  const auto record = p.record();
  const LXTagBlock before = record ? record->tags : LXTagBlock();
  const Marks marks(p);
  LXImageMetadataTag::Children tags;
  for (Ref<LXImageMetadataTag> tag : metadata->tags()) {
    if (!holds(*tag, p, before, now) || old.has(*tag)) continue;
    if (tag && liesOverThePicture(*tag)) tag = marks.now(tag);
    if (tag) tags.push_back(tag);
  }
  return tags;
}

void LXTellOfLostXMP() {
  BWLog("codexa", "xmp").log(BWLog::Error, "XMP that can't be read has no place in the new file, and is left out.");
}

Ref<BWData> LXUnreadXMPForFile(const LXWrittenPicture& p) {
  const auto record = p.record();
  if (!record || record->unreadXMP.empty()) return nullptr;
  // XMP that couldn't be parsed may describe any tag and any part of the image.
  const LXTagBlock now = LXTagsWithoutForm(LXTagsWithProperties(p.properties)), &before = record->tags;
  const bool isAsItWas = (*p.properties)[kLXImagePropertyMetadata] == record->xmp && p.liesAsInItsFile() &&
                         now.main == before.main && now.exif == before.exif && now.gps == before.gps;
  if (isAsItWas) return BWData::withBytes(record->unreadXMP.data(), record->unreadXMP.size());
  LXTellOfLostXMP();
  return nullptr;
}
