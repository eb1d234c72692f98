/*
 * Converts rendering parameters between a blob of 32-bit words, a tuning of nested dictionaries,
 * and Base64 text in a metadata tag. On reading, parse() checks a blob and copies it into a record
 * of fixed size, from which tuningOf() takes the values. packedTuning() goes the other way. Both
 * walk storedFields() in order, so that list is the layout of the blob. Versions that the portrait
 * reader handles aren't unpacked from metadata: their tuning holds just the version.
 */
#include "depth/tuning/stored-parameters.h"

#include <bit>
#include <cstring>

#include "Basework/Formats/Base64.h"
#include "Codexa/AuxiliaryData.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "core/log.h"
#include "depth/tuning/stored-fields.h"
#include "depth/tuning/tuning.h"

namespace {

// Words are copied to and from blobs without swapping bytes, which fits the stored order on
// little-endian machines alone.
static_assert(std::endian::native == std::endian::little);
// With the lowest byte first, the blob starts with 52 45 4E 44, which reads as these letters.
constexpr uint32_t kMarker = 0x444E4552;  // "REND"
constexpr size_t kMarkerWord = 0, kVersionWord = 1, kSizeWord = 2, kHeaderWords = 3;
// Indexed by version. Version 0 doesn't exist, and its entry keeps the others in place.
constexpr uint32_t kSizes[] = {0, sizeof(KipDepthBlurEffectRenderingParametersV1),
                               sizeof(KipDepthBlurEffectRenderingParametersV2),
                               sizeof(KipDepthBlurEffectRenderingParametersV3)};
// The bytes in a short blob of version 2: 28 words, of which 3 are the header.
constexpr uint32_t kShortSize = 112;
constexpr const char* kPath = "depthBlurEffect:RenderingParameters";

// Copies the bytes, because a blob needn't be aligned for a uint32_t. The caller makes sure that
// the word lies within the blob.
uint32_t wordOf(const uint8_t* bytes, size_t index) {
  uint32_t word;
  std::memcpy(&word, bytes + index * sizeof word, sizeof word);
  return word;
}

BlobStatus refuse(BlobStatus status, const char* why) {
  vl_logger_api().log(BWLog::Error, why);
  return status;
}

// Fills the record if length, marker, version and size word are right, and otherwise leaves it
// untouched. The length has to be tested first, since the other tests read the header. A blob may
// be longer than its record.
BlobStatus parse(const Ref<BWData>& blob, uint32_t version, std::span<uint8_t> record) {
  const auto isShort = [version](size_t size) { return version == 2 && size == kShortSize; };
  if (blob->length() < record.size() && !isShort(blob->length())) return refuse(kBlobTooSmall, "Params data too small");
  if (wordOf(blob->bytes(), kMarkerWord) != kMarker)
    return refuse(kBlobWithoutMarker, "Invalid parameters data; no start marker found");
  if (wordOf(blob->bytes(), kVersionWord) != version)
    return refuse(kBlobOfWrongVersion, "Incorrect parameters version");
  const size_t size = wordOf(blob->bytes(), kSizeWord);
  if (size != record.size() && !isShort(size)) return refuse(kBlobOfWrongSize, "Size mismatch");
  // The record is cleared first because the copy can be shorter: if the size word or the blob's
  // length is 112, 112 bytes are copied and the rest stays 0.
  std::ranges::fill(record, 0);
  std::copy_n(blob->bytes(), std::min(size, blob->length()), record.begin());
  return kBlobParsed;
}

// Creates the group at its first key.
void put(BWDictionary& tuning, const char* group, const char* key, const Any& value) {
  if (!tuning[group]) tuning.set(group, make<BWDictionary>());
  tuning[group]->setValue(value, key);
}

Ref<BWDictionary> tuningOf(const uint8_t* record, uint32_t version, bool isFullForm) {
  const auto tuning = BWDictionary::of({{"Version", static_cast<int>(version)}});
  size_t index = kHeaderWords;
  for (const StoredField& field : storedFields(version)) {
    // The index moves on even if the short form replaces the value; otherwise the fields after it
    // would be read from the wrong words.
    const uint32_t word = wordOf(record, index++);
    // The kind decides how the bits are read: 0x3F800000 is 1.0 as a Float, and 0xFFFFFFFF is -1
    // as an Int but 4294967295 as a UInt.
    put(*tuning, field.group, field.key,
        !isFullForm && field.inShortForm         ? Any(*field.inShortForm)
        : field.kind == StoredField::Kind::Float ? Any(std::bit_cast<float>(word))
        : field.kind == StoredField::Kind::Int   ? Any(static_cast<int32_t>(word))
                                                 : Any(word));
  }
  // These values are the same for all blobs of a version. They are set after the fields, so they
  // would replace a field with the same key.
  if (version == 1) {
    put(*tuning, "SLM", "maximumSimulatedAperture", 0.0f);
    put(*tuning, "SLM", "defaultSimulatedAperture", 0.0f);
  } else {
    put(*tuning, "HighlightRecovery", "mode", 0);
    put(*tuning, "Rendering", "maxBlur", 0.03f);
    put(*tuning, "Rendering", "basePixelWeight", 1e-12f);
  }
  return tuning;
}

}  // namespace

BlobStatus KipDepthBlurEffectRenderingParametersV1FromHXData(const Ref<BWData>& blob,
                                                             KipDepthBlurEffectRenderingParametersV1& record) {
  return parse(blob, 1, record);
}

BlobStatus KipDepthBlurEffectRenderingParametersV2FromHXData(const Ref<BWData>& blob,
                                                             KipDepthBlurEffectRenderingParametersV2& record,
                                                             bool& isFullForm) {
  const BlobStatus status = parse(blob, 2, record);
  // The size word decides, not the length of the blob. The flag is left alone on failure, as the
  // record then holds nothing.
  if (status == kBlobParsed) isFullForm = wordOf(record.data(), kSizeWord) != kShortSize;
  return status;
}

BlobStatus KipDepthBlurEffectRenderingParametersV3FromHXData(const Ref<BWData>& blob,
                                                             KipDepthBlurEffectRenderingParametersV3& record) {
  return parse(blob, 3, record);
}

// Empty if the blob is shorter than its 12-byte header. The marker isn't checked, so having a
// version doesn't yet make a blob valid.
std::optional<uint32_t> versionOfBlob(const Ref<BWData>& blob) {
  if (blob->length() < kHeaderWords * sizeof(uint32_t)) return {};
  return wordOf(blob->bytes(), kVersionWord);
}

// The version picks the one record that is filled and later read. The status is reported on
// success and on failure alike, unless the caller passes null.
Ref<BWDictionary> unpackedTuning(const Ref<BWData>& blob, BlobStatus* reported) {
  KipDepthBlurEffectRenderingParametersV1 first;
  KipDepthBlurEffectRenderingParametersV2 second;
  KipDepthBlurEffectRenderingParametersV3 third;
  bool isFullForm = true;
  const uint32_t version = versionOfBlob(blob).value_or(0);
  const BlobStatus status = version == 1   ? KipDepthBlurEffectRenderingParametersV1FromHXData(blob, first)
                            : version == 2 ? KipDepthBlurEffectRenderingParametersV2FromHXData(blob, second, isFullForm)
                            : version == 3 ? KipDepthBlurEffectRenderingParametersV3FromHXData(blob, third)
                                           : kBlobOfWrongVersion;
  if (reported) *reported = status;
  if (status != kBlobParsed) return nullptr;
  return tuningOf(version == 1 ? first.data() : version == 2 ? second.data() : third.data(), version, isFullForm);
}

// The inverse of unpackedTuning(). Version 2 is written in its full form, and versions outside 1
// to 3 give null.
Ref<BWData> packedTuning(const Ref<BWDictionary>& tuning) {
  const auto version = static_cast<uint32_t>(tuning->valueForKey("Version")->intValue());
  if (version < 1 || version > 3) return nullptr;
  std::vector<uint32_t> words{kMarker, version, kSizes[version]};
  for (const StoredField& field : storedFields(version)) {
    // The other name goes first, so a tuning that states both keeps the value under that one.
    auto value = field.otherKey ? statedValue(tuning, field.group, field.otherKey) : nullptr;
    if (!value) value = statedValue(tuning, field.group, field.key);
    words.push_back(field.kind == StoredField::Kind::Float ? std::bit_cast<uint32_t>(value->floatValue())
                                                           : static_cast<uint32_t>(value->integerValue()));
  }
  // Adds zeroes or cuts, so that the words fill exactly the size that the header states and that
  // is copied below.
  words.resize(kSizes[version] / sizeof(uint32_t));
  return BWData::withBytes(words.data(), kSizes[version]);
}

Ref<BWData> headerForBundle(int version) {
  if (version < minSDOFRenderingVersionSupported() || version > maxSDOFRenderingVersionSupported()) return nullptr;
  // The size word counts just these 3 words, so it is 12. parse() expects fields as well and
  // refuses such a blob.
  const std::array<uint32_t, kHeaderWords> words{kMarker, static_cast<uint32_t>(version), sizeof words};
  return BWData::withBytes(words.data(), sizeof words);
}

Ref<BWData> getRenderingParametersFromLXImageMetadata(const Ref<LXImageMetadata>& metadata) {
  const auto tag = LXImageMetadataCopyTagWithPath(metadata, kPath);
  return tag && tag->kind() == LXImageMetadataTag::Kind::Text ? bwDataFromBase64(tag->text()) : nullptr;
}

Ref<LXImageMetadata> withRenderingParameters(const Ref<LXImageMetadata>& metadata, const Ref<BWData>& blob) {
  return LXImageMetadataCreateWithTag(
      metadata, make<LXImageMetadataTag>(LXImageMetadataTag::Content{.space = kVLDepthBlurEffectNamespace,
                                                                     .prefix = kVLDepthBlurEffectPrefix,
                                                                     .name = "RenderingParameters",
                                                                     .text = bwBase64(*blob)}));
}

// Text and data are parsed as XMP, and metadata are returned as they are. Other types give null.
Ref<LXImageMetadata> metadataFromValue(const Ref<BWObject>& value) {
  if (const auto text = as<BWString>(value))
    return LXImageMetadataCreateFromXMPData({reinterpret_cast<const uint8_t*>(text->str().data()), text->str().size()});
  if (const auto data = as<BWData>(value)) return LXImageMetadataCreateFromXMPData(*data);
  return as<LXImageMetadata>(value);
}

Ref<LXImageMetadata> metadataFromImage(const Ref<VLImage>& image) {
  return as<LXImageMetadata>(image->properties()->valueForKey(kLXImageAuxiliaryDataInfoMetadata));
}

// A dictionary is taken as the tuning itself. Everything else yields at least a version, which is
// 0 if there is no blob or it can't be used.
Ref<BWDictionary> tuningParametersFromMetaData(const Ref<BWObject>& value) {
  if (const auto tuning = as<BWDictionary>(value)) return tuning;
  const auto blob = getRenderingParametersFromLXImageMetadata(as<LXImageMetadata>(value));
  if (const auto word = versionOfBlob(blob)) {
    // A word of 2^31 or more becomes negative here and is refused as unknown.
    const auto version = static_cast<int32_t>(*word);
    // Versions up to 3 can be unpacked here, even if the portrait reader's newest version is
    // lower.
    if (version < 1 || version > std::max(maxSDOFRenderingVersionSupported(), 3))
      vl_logger_api().log(BWLog::Error, "Failed to parse rendering parameters; unknown version %d", version);
    else if (version >= minSDOFRenderingVersionSupported())
      return {{"Version", version}};
    else if (const auto tuning = unpackedTuning(blob))
      return tuning;
  }
  return {{"Version", 0}};
}

// Without metadata the tuning is empty, with no version at all, unlike the version 0 of metadata
// without a usable blob.
Ref<BWDictionary> tuningParametersFromImage(const Ref<VLImage>& image) {
  const auto stored = image->properties()->valueForKey(kLXImageAuxiliaryDataInfoMetadata);
  return stored ? tuningParametersFromMetaData(stored) : make<BWDictionary>();
}

// Metadata come from the value if it has any, otherwise from the map. A dictionary as value
// becomes the tuning and is completed, while its metadata still come from the map. A tuning read
// from metadata isn't completed, and stays empty if they lack the parameters' tag.
RenderingSettings::RenderingSettings(const Ref<BWObject>& value, const Ref<VLImage>& map)
    : metadata(metadataFromValue(value)) {
  if (!metadata) metadata = metadataFromImage(map);
  if (const auto given = as<BWDictionary>(value))
    tuning = completedTuning(given);
  else if (!metadata)
    tuning = completedTuning(tuningParametersFromImage(map));
  else
    tuning =
        LXImageMetadataCopyTagWithPath(metadata, kPath) ? tuningParametersFromMetaData(metadata) : make<BWDictionary>();
}
