// A filter as text: an archive of its name and inputs, compressed, in lines of Base64.
#include "Basework/Basework.h"
#include "Basework/Formats/Base64.h"
#include "Basework/Formats/Compression.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "Velorin/filter/filter-registry.h"
#include "core/log.h"
#include "filters/filter-kit.h"

namespace {

// The name lies in the same dictionary as the inputs, so no filter may have an input with this
// key.
constexpr const char* kNameKey = "FILTERNAME";

// Returns a null that converts to a Ref of any type, so callers can log and give up in one
// statement.
template <class... A>
std::nullptr_t fail(std::string_view who, std::string_view format, const A&... a) {
  vl_logger_filter().log(BWLog::Error, "%{public}@: %s", who, bwFormat(format, a...));
  return nullptr;
}

// Gives the form in which an input goes into the archive; restored() is its counterpart. Null
// means that the input can't be stored, and packed() then gives up the whole filter.
Ref<BWObject> stored(const char* who, const std::string& key, const Ref<BWObject>& value) {
  if (const auto metadata = as<LXImageMetadata>(value)) {
    const auto xmp = LXImageMetadataCreateXMPData(metadata);
    return xmp ? xmp : fail(who, "Unable to create XMP data from LXImageMetadataRef for key %{public}@", key);
  }
  // An image is reduced to its type, extent and description, without pixels. restored() reads the
  // first two.
  if (const auto image = as<VLImage>(value))
    return BWDictionary::of(
        {{"type", VLImage::class_.name}, {"extent", image->extent()}, {"description", image->description()}});
  if (const auto calibration = as<RQCameraCalibrationData>(value))
    return RQCameraCalibrationDataDictionary(calibration);
  if (as<LXColorSpace>(value)) return fail(who, "LXColorSpaceRef does not conform to BWCoding protocol; skipping.");
  return value;
}

// Undoes stored(). The archive doesn't say what a value was, so the key decides: data are XMP
// under one key, a dictionary is a calibration under another, and any other dictionary has to
// describe an image. A filter with metadata or a calibration under a new key needs a case here.
Ref<BWObject> restored(const char* who, const std::string& key, const Ref<BWObject>& value) {
  if (const auto xmp = as<BWData>(value); xmp && key == "inputAuxDataMetadata") {
    const auto metadata = LXImageMetadataCreateFromXMPData(*xmp);
    return metadata ? metadata : fail(who, "Unable extract XMP metadata for key %{public}@", key);
  }
  const auto fields = as<BWDictionary>(value);
  if (!fields) return value;
  if (key == "inputCalibrationData") {
    const auto calibration = RQFDepthCameraCalibrationDataInitWithDictionary(fields);
    return calibration ? calibration : fail(who, "Unable to load camera calibration data %{public}@", fields);
  }
  if (as<BWString>((*fields)["type"])->str() != VLImage::class_.name)
    return fail(who, "The dictionary for key %{public}@ describes no image", key);
  // A white image takes the place of the original, cropped to the stored extent.
  return VLImage::whiteImage()
      ->imageByCroppingToRect(as<VLVector>((*fields)["extent"])->LXRectValue())
      ->imageByInsertingIntermediate(false);
}

// Breaks come before each line except the first, so the text doesn't end with one. 130 characters
// become lines of 64, 64 and 2, which makes 134 characters with the two breaks.
std::string inLines(std::string_view text) {
  constexpr size_t kLength = 64;
  std::string lines;
  for (size_t i = 0; i < text.size(); i += kLength) lines.append(i ? "\r\n" : "").append(text.substr(i, kLength));
  return lines;
}

Ref<BWData> packed(const VLFilter& filter) {
  const char* who = filter.isa().name;
  const auto payload = BWDictionary::of({{kNameKey, who}});
  for (const std::string& key : filter.inputKeys()) {
    const auto value = filter.valueForKey(key);
    // Unset inputs are left out. On the way back, prewarmedFilterFromString() logs their absence
    // and goes on.
    if (!value) continue;
    payload->set(key, stored(who, key, value));
    // Reads the entry back to find out whether stored() gave null.
    if (!(*payload)[key]) return nullptr;
  }
  Ref<BWError> error;
  const auto archive = bwArchivedData(payload, &error);
  if (!archive) return fail(who, "Error encoding dict = %{public}@", error);
  const auto compressed = bwCompressed(*archive, &error);
  return compressed ? compressed : fail(who, "Unable to compress data = %{public}@", error);
}

}  // namespace

// Empty if there is no filter or any step of packing it failed.
std::string prewarmingString(const Ref<VLFilter>& filter) {
  const auto bytes = filter ? packed(*filter) : nullptr;
  return bytes ? inLines(bwBase64(*bytes)) : "";
}

// Takes the steps of prewarmingString() in reverse: Base64, decompression, archive, then the
// filter by its name and its inputs. Text that yields no bytes returns null without a message;
// later failures are logged.
Ref<VLFilter> prewarmedFilterFromString(std::string_view text) {
  const char* who = VLFilter::class_.name;
  const auto compressed = bwDataFromBase64(text);
  if (!compressed->length()) return nullptr;
  Ref<BWError> error;
  const auto archive = bwDecompressed(*compressed, &error);
  if (!archive) return fail(who, "Unable to decompress data: = %{public}@", error);
  // The archive may hold objects of the listed classes. An input type that stored() passes on
  // unchanged has to be in this list, or strings with it can't be read.
  const auto payload = as<BWDictionary>(
      bwUnarchivedObject({&BWDictionary::class_, &BWArray::class_, &BWNumber::class_, &BWValue::class_, &BWData::class_,
                          &BWString::class_, &BWURL::class_, &BWNull::class_, &VLVector::class_, &VLColor::class_,
                          &VLImage::class_, &VLFilter::class_, &BWAffineTransform::class_},
                         *archive, &error));
  if (!payload) return fail(who, "Unable to unarchive data: = %{public}@", error);

  const auto name = as<BWString>((*payload)[kNameKey]);
  if (!name) return fail(who, "Unable to find name of filter to create");
  const auto filter = filterFromOutside(*name);
  if (!filter) return fail(who, "Unable to create filter with name %{public}@", name);
  // The keys are those of the new filter, so entries that it doesn't know are ignored. An entry
  // that can't be restored discards the filter, whereas a missing one leaves the input as it was
  // created.
  for (const std::string& key : filter->inputKeys()) {
    if (const auto value = (*payload)[key]) {
      const auto input = restored(who, key, value);
      if (!input) return nullptr;
      filter->setValue(input, key);
    } else if (key != "inputShape") {
      fail(who, "Unable to find value in dictionary for key %{public}@", key);
    }
  }
  return filter;
}
