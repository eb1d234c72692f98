// Gain maps: small images that say how much brighter HDR displays show each pixel of a photo.
#include <algorithm>
#include <cmath>

#include "Basework/Number.h"
#include "Codexa/AuxiliaryData.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata.h"
#include "Velorin/image/own-kernels.h"
#include "api/image/image-kernels.vlkl.h"
#include "core/log.h"
#include "values/vector.h"

namespace {

// Reads the values in a gain map's metadata: NaN for missing ones.
class Values {
 public:
  explicit Values(Ref<LXImageMetadata> metadata) : metadata_(std::move(metadata)) {}
  std::string text(const std::string& path) const {
    const auto tag = LXImageMetadataCopyTagWithPath(metadata_, path);
    return tag->kind() == LXImageMetadataTag::Kind::Text ? tag->text() : "";
  }
  int64_t version(const char* path) const { return BWNumber::truncated(bwDoubleFromText(text(path))); }
  // Half floats end 16 stops above white. Larger gains would make infinite pixels, which show even below opaque layers.
  static constexpr float kMostStops = 16;
  float stops(const std::string& path) const { return inRange(number(path)); }
  vec3 inRangeOfChannels(const char* name) const {
    const vec3 v = channels(name);
    return {inRange(v.x), inRange(v.y), inRange(v.z)};
  }
  float number(const std::string& path) const {
    const std::string t = text(path);
    return t.empty() ? NAN : static_cast<float>(bwDoubleFromText(t));
  }
  // Returns a value for each channel. Channels without a value get that of the first one.
  vec3 channels(const char* name) const {
    float v[3];
    for (int c = 0; c < 3; ++c) {
      v[c] = number(bwFormat("HDRToneMap:ChannelMetadata[%d].%s", c, name));
      if (std::isnan(v[c])) v[c] = v[0];
    }
    return {v[0], v[1], v[2]};
  }

 private:
  static float inRange(float value) { return std::clamp(value, -kMostStops, kMostStops); }  // keeps NaN
  const Ref<LXImageMetadata> metadata_;
};

bool isFinite(const vec3& v) { return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z); }
bool isPositive(const vec3& v) { return v.x > 0 && v.y > 0 && v.z > 0; }
Ref<VL::Object> argument(const vec3& v) { return make<VL::Vector>(v.x, v.y, v.z); }

std::nullptr_t ignored(const char* why) {
  vl_logger_api().log(BWLog::Default, "Image's gain map will be ignored because %s", why);
  return nullptr;
}

// Stretches the gain map to the rectangle of the image. A map always covers the whole photo, whatever its own position
// and size.
Ref<VLImage> stretched(const Ref<VLImage>& map, const LXRect& over) {
  const LXRect own = map->_extentOfPicture();
  const double sx = over.width / own.width, sy = over.height / own.height;
  return map->imageByApplyingTransform({sx, 0, 0, sy, over.x - own.x * sx, over.y - own.y * sy});
}

// Applies an ISO gain map, which has a range for each channel. The headrooms in its metadata are in stops.
Ref<VLImage> withFlexibleRange(const Ref<VLImage>& base, const Ref<VLImage>& map, const Values& values,
                               float headroom) {
  const float from = values.stops("HDRToneMap:BaseHeadroom"), to = values.stops("HDRToneMap:AlternateHeadroom");
  const vec3 least = values.inRangeOfChannels("GainMapMin"), most = values.inRangeOfChannels("GainMapMax"),
             gamma = values.channels("Gamma"), before = values.inRangeOfChannels("BaseOffset"),
             after = values.inRangeOfChannels("AlternateOffset");
  const vec3 inverse{1 / gamma.x, 1 / gamma.y, 1 / gamma.z};
  if (!std::isfinite(from + to) || !isFinite(least) || !isFinite(most) || !isFinite(inverse) || !isFinite(before) ||
      !isFinite(after))
    return ignored("some of its values are missing.");
  if (!isPositive(gamma)) return ignored("its gamma is no power that a curve can have.");

  const float lowest = std::exp2(std::min(from, to)), highest = std::exp2(std::max(from, to));
  const float target = headroom == 0 ? highest : std::fmax(lowest, std::fmin(headroom, highest));
  const float stops = std::log2(target);
  const float part = from == to ? 0 : std::clamp((stops - from) / (to - from), 0.0f, 1.0f);
  const auto own = values.text("HDRToneMap:BaseColorIsWorkingColor") == "True" ? base->colorSpace() : nullptr;
  auto space = LXColorSpaceCreateExtendedLinearized(own);  // nil for profiles with tables
  if (!space) space = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearITUR_2020);
  const auto linear = base->imageByColorMatchingWorkingSpaceToColorSpace(space);
  if (!linear) return nullptr;
  return applied(VL::_flexMap, linear->extent(),
                 {linear->_internalRepresentation(), map->_internalRepresentation(), argument(inverse), argument(least),
                  argument(most), make<VL::Vector>(from < stops ? part : -part), argument(before), argument(after)},
                 target)
      ->imageByColorMatchingColorSpaceToWorkingSpace(space);
}

// Applies a gain map with one headroom for all channels, from the camera's maker note or the map's metadata.
Ref<VLImage> withOneStrength(const Ref<VLImage>& base, const Ref<VLImage>& map, const Values& values, float headroom) {
  float most = base->_makernoteCindralHeadroom();
  if (std::isnan(most)) most = values.number("HDRGainMap:HDRGainMapHeadroom");
  if (!std::isfinite(most)) return ignored("no headroom metadata was present.");
  most = std::min(most, std::exp2(Values::kMostStops));
  const float amount = headroom == 0 ? most : std::min(most, std::max(headroom, 1.0f));
  if (!(amount > 1)) return nullptr;
  return applied(VL::_gainMap, base->extent(),
                 {base->_internalRepresentation(), map->_internalRepresentation(), make<VL::Vector>(amount)}, amount);
}

Ref<VLImage> combined(const Ref<VLImage>& base, const Ref<VLImage>& map, float headroom) {
  const LXRect all = base->extent(), own = map->_extentOfPicture();
  if (LXRectIsEmpty(all) || LXRectIsInfinite(all) || LXRectIsEmpty(own) || LXRectIsInfinite(own)) return nullptr;
  const Values values(as<LXImageMetadata>((*map->properties())[kLXImageAuxiliaryDataInfoMetadata]));
  const int64_t flexible = values.version("HDRToneMap:Version");
  const int64_t simple = values.version("HDRGainMap:HDRGainMapVersion");
  if (flexible == 1) return withFlexibleRange(base, stretched(map, all), values, headroom);
  if (flexible > 1) ignored("FlexRange version value was not supported.");
  if (simple == 0x10000 || simple == 0x20000) return withOneStrength(base, stretched(map, all), values, headroom);
  if (flexible > 1) return nullptr;
  return ignored(simple ? "GainMap version value was not supported." : "no version tag was present.");
}

}  // namespace

Ref<VLImage> VLImage::imageByApplyingGainMap(const Ref<VLImage>& map, float headroom) const {
  if (isNil()) return nullptr;
  if (const LXRect photo = _extentOfPicture(); LXRectIsInfinite(extent()) && !LXRectIsInfinite(photo))
    return imageByCroppingToRect(photo)->imageByApplyingGainMap(map, headroom)->imageByClampingToRect(photo);
  const auto bright = map ? combined(self(), map, headroom) : nullptr;
  return bright ? bright : self();
}

// Computes the headroom from two numbers in the maker note, by the curves of the camera's maker.
float VLImage::_makernoteCindralHeadroom() const {
  const auto notes = as<BWDictionary>((*properties())[kLXImagePropertyMakerTavrinDictionary]);
  const auto first = (*notes)["33"], second = (*notes)["48"];
  if (!first || !second) return NAN;
  const float b = second->floatValue();
  const bool steep = b <= 0.01f;
  const float stops = first->floatValue() < 1 ? (steep ? -20.0f * b + 1.8f : -0.101f * b + 1.601f)
                                              : (steep ? -70.0f * b + 3.0f : -0.303f * b + 2.303f);
  return std::exp2(stops);
}
