/*
 * Keeps a barcode as a payload and a row of integers, with a table for each kind of symbol that
 * names the integers and sets their limits. Checking, archiving and unarchiving walk the table and
 * the integers in step, so the order of a table must match the order in which
 * descriptorWithPayload() passes the values. The factories hand out a descriptor only after
 * isValid() has accepted it. The last two functions put a descriptor into a user activity and get
 * it back, either as the object itself or from its archive.
 */
#include <algorithm>

#include "Velorin/VLBarcodeDescriptor.h"
#include "core/log.h"

BW_CLASS_IMPLEMENT(VLBarcodeDescriptor, BWObject)
BW_CLASS_IMPLEMENT(VLQRCodeDescriptor, VLBarcodeDescriptor)
BW_CLASS_IMPLEMENT(VLAztecCodeDescriptor, VLBarcodeDescriptor)
BW_CLASS_IMPLEMENT(VLPDF417CodeDescriptor, VLBarcodeDescriptor)
BW_CLASS_IMPLEMENT(VLDataMatrixCodeDescriptor, VLBarcodeDescriptor)

// A parameter of one kind of symbol, with the values that it may have.
struct VLBarcodeDescriptor::Parameter {
  // Serves as the key in archives as well as in messages, so a renamed parameter is no longer
  // found in archives written before.
  const char* name;
  int64_t least = INT64_MIN, most = INT64_MAX;
  std::string_view letters = {};  // if given, the value must be one of these letters, and not a number
  bool isTruth = false;
};

std::span<const VLBarcodeDescriptor::Parameter> VLQRCodeDescriptor::parameters() const {
  // Static, because the returned span points into this table after the function has ended.
  static constexpr Parameter kAll[] = {
      {"symbolVersion", 1, 40}, {"maskPattern"}, {.name = "errorCorrectionLevel", .letters = "LMQH"}};
  return kAll;
}
std::span<const VLBarcodeDescriptor::Parameter> VLAztecCodeDescriptor::parameters() const {
  static constexpr Parameter kAll[] = {
      {.name = "isCompact", .isTruth = true}, {"layerCount", 1, 32}, {"dataCodewordCount", 1, 2048}};
  return kAll;
}
std::span<const VLBarcodeDescriptor::Parameter> VLPDF417CodeDescriptor::parameters() const {
  static constexpr Parameter kAll[] = {
      {.name = "isCompact", .isTruth = true}, {"rowCount", 3, 90}, {"columnCount", 1, 30}};
  return kAll;
}
std::span<const VLBarcodeDescriptor::Parameter> VLDataMatrixCodeDescriptor::parameters() const {
  static constexpr Parameter kAll[] = {{"rowCount"}, {"columnCount"}, {"eccVersion"}};
  return kAll;
}

template <class Code>
Ref<Code> VLBarcodeDescriptor::described(const Ref<BWData>& payload, const Values& values) {
  // The values are stored first and then checked against the table of `Code`. If they are refused,
  // the new object is dropped and the caller gets null: a QR code of version 41 fails, as its
  // table allows 1 to 40.
  const auto code = make<Code>();
  code->payload_ = payload;
  code->values_ = values;
  return code->isValid() ? code : nullptr;
}

Ref<VLQRCodeDescriptor> VLQRCodeDescriptor::descriptorWithPayload(const Ref<BWData>& payload, int64_t symbolVersion,
                                                                  uint8_t maskPattern, int64_t errorCorrectionLevel) {
  return described<VLQRCodeDescriptor>(payload, {symbolVersion, maskPattern, errorCorrectionLevel});
}
Ref<VLAztecCodeDescriptor> VLAztecCodeDescriptor::descriptorWithPayload(const Ref<BWData>& payload, bool isCompact,
                                                                        int64_t layerCount, int64_t dataCodewordCount) {
  return described<VLAztecCodeDescriptor>(payload, {isCompact, layerCount, dataCodewordCount});
}
Ref<VLPDF417CodeDescriptor> VLPDF417CodeDescriptor::descriptorWithPayload(const Ref<BWData>& payload, bool isCompact,
                                                                          int64_t rowCount, int64_t columnCount) {
  return described<VLPDF417CodeDescriptor>(payload, {isCompact, rowCount, columnCount});
}
Ref<VLDataMatrixCodeDescriptor> VLDataMatrixCodeDescriptor::descriptorWithPayload(const Ref<BWData>& payload,
                                                                                  int64_t rowCount, int64_t columnCount,
                                                                                  int64_t eccVersion) {
  return described<VLDataMatrixCodeDescriptor>(payload, {rowCount, columnCount, eccVersion});
}

bool VLBarcodeDescriptor::isValid() const {
  if (isNil()) return false;
  const auto refuse = [&](const std::string& why) {
    vl_logger_api().log(BWLog::Error, "-[%{public}s isValid] %{public}s: %{public}s", isa().name, isa().name, why);
    return false;
  };
  const int64_t* value = values_.data();
  for (const Parameter& p : parameters()) {
    const int64_t v = *value++;
    // A letter is stored as its character code, so 'M' arrives as 77 and passes, while the number
    // 1 is refused. Parameters with letters keep the default limits, which the range test below
    // can't fail.
    if (!p.letters.empty() && std::ranges::find(p.letters, v) == p.letters.end())
      return refuse(bwFormat("invalid %s", p.name));
    if (v < p.least || v > p.most)
      return refuse(bwFormat("%s must be in the range of [%lld,%lld]", p.name, p.least, p.most));
  }
  return true;
}

Ref<BWObject> VLBarcodeDescriptor::copy() const {
  if (isNil()) return nullptr;
  // Creates an object of this object's own class, not of the base class, so that the copy finds
  // the same table and its values keep their meaning.
  const auto copy = Ref<VLBarcodeDescriptor>::adopt(static_cast<VLBarcodeDescriptor*>(isa().create()));
  copy->payload_ = payload_ ? BWData::withBytes(payload_->bytes(), payload_->length()) : nullptr;
  copy->values_ = values_;
  return copy;
}

void VLBarcodeDescriptor::encodeWithCoder(BWCoder& coder) const {
  coder.encodeObject(payload_, "errorCorrectedPayload");
  // The values carry no names of their own; the pointer must advance exactly once for each
  // parameter, in both branches.
  const int64_t* value = values_.data();
  for (const Parameter& p : parameters())
    p.isTruth ? coder.encodeBool(*value++, p.name) : coder.encodeInteger(*value++, p.name);
}

bool VLBarcodeDescriptor::initWithCoder(BWCoder& coder) {
  payload_ = coder.decode<BWData>("errorCorrectedPayload");
  int64_t* value = values_.data();
  for (const Parameter& p : parameters()) *value++ = p.isTruth ? coder.decodeBool(p.name) : coder.decodeInteger(p.name);
  // Archived values out of range are refused just like bad arguments of a factory. The members
  // have already been overwritten by then.
  return isValid();
}

// Codes as payloads of user activities.

void setDetectedCode(BWUserActivity& activity, const Ref<VLBarcodeDescriptor>& code) {
  // Captures the reference by value, so the descriptor stays alive for as long as the activity
  // keeps this function.
  const BWUserActivity::Bytes archive = [code] { return bwArchivedData(code); };
  activity.setPayload(kVLDetectedBarcodePayloadIdentifier, code, code ? archive : nullptr);
}

Ref<VLBarcodeDescriptor> detectedBarcodeDescriptor(const BWUserActivity& activity) {
  // An object that the activity still holds is preferred; the archive is only read without one.
  if (const auto code = activity.payloadObject(kVLDetectedBarcodePayloadIdentifier))
    return as<VLBarcodeDescriptor>(code);
  const auto archive = activity.payloadData(kVLDetectedBarcodePayloadIdentifier);
  return archive ? as<VLBarcodeDescriptor>(bwUnarchivedObject({&VLBarcodeDescriptor::class_}, *archive)) : nullptr;
}
