/*
 * Turns the options dictionary of an image source into LeafOptions, and wraps the source's leaf in
 * the steps that they ask for. The constructor reads the dictionary once; a caller may then change
 * fields, as the texture sources do, before it passes them to finishedLeaf. That function attaches
 * the companions and adds colour matching, flip and orientation, in this order. matchingSpace
 * picks the colour space for it, and withOriginal ties the result to the object it came from.
 * Unusable values are mostly logged or replaced by a default, and don't stop the image from being
 * made.
 */
#include "Velorin/image/leaf-options.h"

#include <cmath>

#include "Basework/DeepCopy.h"
#include "Basework/Null.h"
#include "Mediary/DepthData.h"
#include "Mediary/Mattes.h"
#include "Velorin/image/orientation.h"
#include "color/color-space.h"
#include "core/hash.h"
#include "image/color-match-image.h"
#include "image/geometric-images.h"
#include "image/marker-images.h"
#include "image/raster-image.h"

// Null options read like an empty dictionary, so callers needn't check.
static Ref<BWObject> option(const BWDictionary* options, const char* key) {
  return options ? (*options)[key] : nullptr;
}

bool optionFlag(const BWDictionary* options, const char* key) {
  const auto value = option(options, key);
  // Compares with the one object for true, so a number 1 doesn't count; it is logged below and
  // gives false.
  if (value == BWNumber::yes()) return true;
  if (value->boolValue()) vl_logger_api().log(BWLog::Error, "\"%s\" counts only when it is true, not 1.", key);
  return false;
}

// The first key that is present decides, even when its value is false, so the order of the keys is
// their priority. The standard value counts only when all are missing.
bool optionBool(const BWDictionary* options, std::initializer_list<const char*> keys, bool standard) {
  for (const char* key : keys)
    if (const auto value = option(options, key)) return value->boolValue();
  return standard;
}

float OptionHeadroom(const BWDictionary* options) {
  const float headroom = option(options, kVLImageContentHeadroom)->floatValue();
  // A headroom of 0 passes without a message, while 0.5 is logged and replaced by 0.
  if (headroom == 0 || !(headroom < 1)) return headroom;
  vl_logger_api().log(BWLog::Error, "kVLImageContentHeadroom option should be 0 or greater than or equal to 1.0.");
  return 0;
}

// A number is the digest itself, with -1 wrapping to the largest uint64_t. Data and strings are
// hashed if they have at least 16 bytes; 15 bytes are logged and give 0, and so does a missing
// value or one of another type.
uint64_t getContentDigestFromOptions(const BWDictionary* options, const char* key) {
  constexpr size_t kShortest = 16;
  // The problem is used as the format string, so each message needs two placeholders, for the
  // function's name and then the key.
  const auto hashed = [&](const void* bytes, size_t length, const char* problem) -> uint64_t {
    if (length >= kShortest) {
      VL::XXHashHelper hash;
      hash.add(bytes, length);
      return hash.digest();
    }
    vl_logger_api().log(BWLog::Error, problem, "getContentDigestFromOptions", key);
    return 0;
  };
  const auto value = option(options, key);
  if (const auto number = as<BWNumber>(value)) return static_cast<uint64_t>(number->integerValue());
  if (const auto data = as<BWData>(value))
    return hashed(data->bytes(), data->length(), "%{public}s %{public}@ value is not BWData of at least 16 bytes.");
  if (const auto text = as<BWString>(value))
    return hashed(text->str().data(), text->str().size(),
                  "%{public}s %{public}@ value is not a BWString of at least length 16.");
  return 0;
}

static constexpr const char* kOrientation = "Orientation";

static Ref<BWDictionary> deepCopy(const BWDictionary* from, bool withOrientation) {
  if (!from) return nullptr;
  auto to = make<BWDictionary>();
  for (auto& [key, value] : *from) {
    if (!withOrientation && key == kOrientation) continue;
    // Nested dictionaries recurse, so that the orientation is left out at every depth. Other
    // values are copied whole, and a dictionary inside an array therefore keeps its orientation.
    auto* nested = bwCast<BWDictionary>(value.get());
    to->set(key, nested ? Ref<BWObject>(deepCopy(nested, withOrientation)) : bwDeepCopy(value));
  }
  return to;
}
Ref<BWDictionary> dictionaryDeepCopy(const BWDictionary* d) { return deepCopy(d, true); }
Ref<BWDictionary> dictionaryDeepCopyExceptOrientation(const BWDictionary* d) { return deepCopy(d, false); }

// BWNull means no matching and gives null, whereas a missing or unusable option falls back to the
// source's own space. That is passed as a function, so it is worked out only when needed.
Ref<LXColorSpace> matchingSpace(const BWDictionary* options, const std::function<Ref<LXColorSpace>()>& own) {
  const auto given = option(options, kVLImageColorSpace);
  if (VL_NO_CM() || given->isKindOf<BWNull>()) return nullptr;
  const auto space = VL::given_ColorSpace(given, kVLImageColorSpace);
  return space ? space : own();
}

LeafOptions::LeafOptions(const BWDictionary* options, const char* caller)
    : flipped(optionBool(options, {kVLImageFlipped, kVLImageFlipped_Pell}, true)),
      headroom(OptionHeadroom(options)),
      digest(getContentDigestFromOptions(options)) {
  // These options must be exactly true, unlike those read with optionBool, which accept a 1.
  const auto set = [&](const char* key) { return optionFlag(options, key); };
  clearEdges = set(kVLImageEdgesAreClear);
  toneMap = set(kVLImageToneMapHDRtoSDR);
  modes.edge = set(kVLImageClampToEdge) ? VL::EdgeMode::Clamp : VL::EdgeMode::Black;
  modes.nearest = set(kVLImageNearestSampling);
  modes.cache = set(kVLImageCacheHint);
  if (set(kVLImageEdgeRepeat))
    vl_logger_api().log(BWLog::Error, "[VLImage %{public}s] kVLImageEdgeRepeat option not supported. Ignoring.",
                        caller);

  takeCompanions(options);
  const auto given = as<BWDictionary>(option(options, kVLImageProperties));
  // An orientation that gets applied is removed from the properties, or whoever reads them later
  // would turn the image again.
  if (optionBool(options, {kVLImageApplyOrientationProperty}, false)) {
    const int64_t stored = (*given)[kOrientation]->integerValue();
    // Values outside 1 to 8 become 0, which turns nothing: 9 is treated as if there were no
    // orientation.
    orientation = stored >= 1 && stored <= 8 ? static_cast<int>(stored) : 0;
    properties = dictionaryDeepCopyExceptOrientation(given.get());
  } else {
    properties = dictionaryDeepCopy(given.get());
  }
}

// An object of the wrong type becomes null and is dropped without a message.
void LeafOptions::takeCompanions(const BWDictionary* options) {
  depthData = as<RQDepthData>(option(options, kVLImageRQDepthData));
  portraitMatte = as<RQPortraitEffectsMatte>(option(options, kVLImageRQPortraitEffectsMatte));
  segmentationMatte = as<RQSemanticSegmentationMatte>(option(options, kVLImageRQSemanticSegmentationMatte));
}

static void attachCompanions(VL::Image* leaf, const LeafOptions& o) {
  while (leaf->child_count()) leaf = leaf->child(0);
  // The cast is unchecked: following the first children of any recipe given to finishedLeaf must
  // end at a RasterImage.
  auto& source = static_cast<VL::RasterImage&>(*leaf);
  source.set_rqdepthdata(o.depthData);
  source.set_rqmatte(o.portraitMatte);
  source.set_ssmatte(o.segmentationMatte);
  source.set_turned_upright(o.orientation >= 2);
}

// Only the two modes with meaningful alpha have a form for clear edges; the others stay as they
// are.
VL::AlphaMode alphaMode(VL::AlphaMode mode, bool clearEdges) {
  using enum VL::AlphaMode;
  if (!clearEdges) return mode;
  return mode == Premultiplied ? PremultipliedClearEdges : mode == Unpremultiplied ? UnpremultipliedClearEdges : mode;
}

// The size is that of the leaf before it is turned. The flip must precede the orientation, whose
// transform is made for the flipped image in the same rectangle.
Ref<VLImage> finishedLeaf(Ref<VL::Image> leaf, ISize size, const Ref<LXColorSpace>& space, const LeafOptions& o) {
  const auto width = static_cast<double>(size.width), height = static_cast<double>(size.height);
  attachCompanions(leaf.get(), o);
  // An SDR image in an HDR colour space: its white is that of the display, and it isn't tone mapped.
  const bool endsAtWhite = o.headroom == 1 && LXColorSpaceIsHDR(space);
  // Tone mapping waits when the image ends at white, because its headroom is set only by the next
  // step.
  if (space) leaf = VL::ColorMatchImage::append_and_unref(std::move(leaf), space, o.toneMap && !endsAtWhite);
  // Reads the light of the leaf after colour matching, so it can't move above that step.
  if (endsAtWhite) leaf = make<VL::SetPropsImage>(leaf, VL::BrightLight{leaf->bright_light().space, 1}, 1);
  if (endsAtWhite && o.toneMap)
    leaf = VL::ColorMatchImage::fromSpace(VL::ColorMatchImage::toSpace(std::move(leaf), space), space, true);
  // With a height of 480, y becomes 480 - y, so the row from 0 to 1 lands at 479 to 480. A single
  // row would land on itself and needs no step.
  if (o.flipped && size.height != 1)
    leaf = VL::AffineImage::append_and_unref(std::move(leaf), {1, 0, 0, -1, 0, height});
  // Orientation 1 is already upright, and 0 stands for none.
  if (o.orientation >= 2)
    leaf =
        VL::AffineImage::append_and_unref(std::move(leaf), orientationTransform(o.orientation, {0, 0, width, height}));
  return VLImage::imageWithInternalRepresentation(std::move(leaf));
}

Ref<BWDictionary> editableOptions(const Ref<BWDictionary>& options) {
  return options ? as<BWDictionary>(options->copy()) : make<BWDictionary>();
}

// The original is attached only if every option is on the list. Keys count and not values, so even
// kVLImageFlipped set to false prevents it. Null or empty options always allow it.
Ref<VLImage> withOriginal(Ref<VLImage> image, const Ref<BWObject>& original, const BWDictionary* options) {
  static constexpr std::string_view kHarmless[] = {kVLImageCacheHint,
                                                   kVLImageCacheImmediately,
                                                   kVLImageContentDigest,
                                                   kVLImageEdgesAreClear,
                                                   kVLImageProperties,
                                                   kVLImageRQDepthData,
                                                   kVLImageRQPortraitEffectsMatte,
                                                   kVLImageRQSemanticSegmentationMatte};
  const auto harmless = [](const auto& entry) { return std::ranges::count(kHarmless, entry.first) > 0; };
  if (image && (!options || std::all_of(options->begin(), options->end(), harmless)))
    image->_internalRepresentation()->set_base_obj(original);
  return image;
}
