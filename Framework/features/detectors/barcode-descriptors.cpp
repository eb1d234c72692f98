#include "Velorin/VLBarcodeDescriptor.h"
#include "core/log.h"

BW_CLASS_IMPLEMENT(VLBarcodeDescriptor, BWObject)
BW_CLASS_IMPLEMENT(VLQRCodeDescriptor, VLBarcodeDescriptor)
BW_CLASS_IMPLEMENT(VLAztecCodeDescriptor, VLBarcodeDescriptor)
BW_CLASS_IMPLEMENT(VLPDF417CodeDescriptor, VLBarcodeDescriptor)
BW_CLASS_IMPLEMENT(VLDataMatrixCodeDescriptor, VLBarcodeDescriptor)

static bool refuse(const VLBarcodeDescriptor& code, const std::string& why) {
  const char* name = code.isa().name;
  vl_logger_api().log(BWLog::Error, "-[%{public}s isValid] %{public}s: %{public}s", name, name, why);
  return false;
}

static bool isInRange(const VLBarcodeDescriptor& code, const char* field, int64_t value, int low, int high) {
  return (value >= low && value <= high) ||
         refuse(code, bwFormat("%s must be in the range of [%d,%d]", field, low, high));
}

static Ref<BWData> ownCopyOf(const Ref<BWData>& payload) {
  return payload ? BWData::withBytes(payload->bytes(), payload->length()) : nullptr;
}

void VLBarcodeDescriptor::encodeWithCoder(BWCoder& coder) const {
  coder.encodeObject(payload_, "errorCorrectedPayload");
}

bool VLBarcodeDescriptor::initWithCoder(BWCoder& coder) {
  payload_ = coder.decode<BWData>("errorCorrectedPayload");
  return true;
}

// QR

Ref<VLQRCodeDescriptor> VLQRCodeDescriptor::descriptorWithPayload(const Ref<BWData>& payload, int64_t symbolVersion,
                                                                  uint8_t maskPattern, int64_t errorCorrectionLevel) {
  const auto code = make<VLQRCodeDescriptor>();
  code->payload_ = payload;
  code->symbolVersion_ = symbolVersion;
  code->maskPattern_ = maskPattern;
  code->errorCorrectionLevel_ = errorCorrectionLevel;
  return code->isValid() ? code : nullptr;
}

bool VLQRCodeDescriptor::isValid() const {
  const int64_t level = errorCorrectionLevel_;
  return !isNil() && isInRange(*this, "symbolVersion", symbolVersion_, 1, 40) &&
         (level == 'L' || level == 'M' || level == 'Q' || level == 'H' ||
          refuse(*this, "invalid errorCorrectionLevel"));
}

Ref<BWObject> VLQRCodeDescriptor::copy() const {
  return isNil() ? nullptr
                 : descriptorWithPayload(ownCopyOf(payload_), symbolVersion_, maskPattern_, errorCorrectionLevel_);
}

void VLQRCodeDescriptor::encodeWithCoder(BWCoder& coder) const {
  VLBarcodeDescriptor::encodeWithCoder(coder);
  coder.encodeInteger(symbolVersion_, "symbolVersion");
  coder.encodeInteger(maskPattern_, "maskPattern");
  coder.encodeInteger(errorCorrectionLevel_, "errorCorrectionLevel");
}

bool VLQRCodeDescriptor::initWithCoder(BWCoder& coder) {
  symbolVersion_ = coder.decodeInteger("symbolVersion");
  maskPattern_ = static_cast<uint8_t>(coder.decodeInteger("maskPattern"));
  errorCorrectionLevel_ = coder.decodeInteger("errorCorrectionLevel");
  return VLBarcodeDescriptor::initWithCoder(coder) && isValid();
}

// Aztec

Ref<VLAztecCodeDescriptor> VLAztecCodeDescriptor::descriptorWithPayload(const Ref<BWData>& payload, bool isCompact,
                                                                        int64_t layerCount, int64_t dataCodewordCount) {
  const auto code = make<VLAztecCodeDescriptor>();
  code->payload_ = payload;
  code->isCompact_ = isCompact;
  code->layerCount_ = layerCount;
  code->dataCodewordCount_ = dataCodewordCount;
  return code->isValid() ? code : nullptr;
}

bool VLAztecCodeDescriptor::isValid() const {
  return !isNil() && isInRange(*this, "layerCount", layerCount_, 1, 32) &&
         isInRange(*this, "dataCodewordCount", dataCodewordCount_, 1, 2048);
}

Ref<BWObject> VLAztecCodeDescriptor::copy() const {
  return isNil() ? nullptr : descriptorWithPayload(ownCopyOf(payload_), isCompact_, layerCount_, dataCodewordCount_);
}

void VLAztecCodeDescriptor::encodeWithCoder(BWCoder& coder) const {
  VLBarcodeDescriptor::encodeWithCoder(coder);
  coder.encodeBool(isCompact_, "isCompact");
  coder.encodeInteger(layerCount_, "layerCount");
  coder.encodeInteger(dataCodewordCount_, "dataCodewordCount");
}

bool VLAztecCodeDescriptor::initWithCoder(BWCoder& coder) {
  isCompact_ = coder.decodeBool("isCompact");
  layerCount_ = coder.decodeInteger("layerCount");
  dataCodewordCount_ = coder.decodeInteger("dataCodewordCount");
  return VLBarcodeDescriptor::initWithCoder(coder) && isValid();
}

// PDF417

Ref<VLPDF417CodeDescriptor> VLPDF417CodeDescriptor::descriptorWithPayload(const Ref<BWData>& payload, bool isCompact,
                                                                          int64_t rowCount, int64_t columnCount) {
  const auto code = make<VLPDF417CodeDescriptor>();
  code->payload_ = payload;
  code->isCompact_ = isCompact;
  code->rowCount_ = rowCount;
  code->columnCount_ = columnCount;
  return code->isValid() ? code : nullptr;
}

bool VLPDF417CodeDescriptor::isValid() const {
  return !isNil() && isInRange(*this, "rowCount", rowCount_, 3, 90) &&
         isInRange(*this, "columnCount", columnCount_, 1, 30);
}

Ref<BWObject> VLPDF417CodeDescriptor::copy() const {
  return isNil() ? nullptr : descriptorWithPayload(ownCopyOf(payload_), isCompact_, rowCount_, columnCount_);
}

void VLPDF417CodeDescriptor::encodeWithCoder(BWCoder& coder) const {
  VLBarcodeDescriptor::encodeWithCoder(coder);
  coder.encodeBool(isCompact_, "isCompact");
  coder.encodeInteger(rowCount_, "rowCount");
  coder.encodeInteger(columnCount_, "columnCount");
}

bool VLPDF417CodeDescriptor::initWithCoder(BWCoder& coder) {
  isCompact_ = coder.decodeBool("isCompact");
  rowCount_ = coder.decodeInteger("rowCount");
  columnCount_ = coder.decodeInteger("columnCount");
  return VLBarcodeDescriptor::initWithCoder(coder) && isValid();
}

// Data Matrix

Ref<VLDataMatrixCodeDescriptor> VLDataMatrixCodeDescriptor::descriptorWithPayload(const Ref<BWData>& payload,
                                                                                  int64_t rowCount, int64_t columnCount,
                                                                                  int64_t eccVersion) {
  const auto code = make<VLDataMatrixCodeDescriptor>();
  code->payload_ = payload;
  code->rowCount_ = rowCount;
  code->columnCount_ = columnCount;
  code->eccVersion_ = eccVersion;
  return code;
}

Ref<BWObject> VLDataMatrixCodeDescriptor::copy() const {
  return isNil() ? nullptr : descriptorWithPayload(ownCopyOf(payload_), rowCount_, columnCount_, eccVersion_);
}

void VLDataMatrixCodeDescriptor::encodeWithCoder(BWCoder& coder) const {
  VLBarcodeDescriptor::encodeWithCoder(coder);
  coder.encodeInteger(rowCount_, "rowCount");
  coder.encodeInteger(columnCount_, "columnCount");
  coder.encodeInteger(eccVersion_, "eccVersion");
}

bool VLDataMatrixCodeDescriptor::initWithCoder(BWCoder& coder) {
  rowCount_ = coder.decodeInteger("rowCount");
  columnCount_ = coder.decodeInteger("columnCount");
  eccVersion_ = coder.decodeInteger("eccVersion");
  return VLBarcodeDescriptor::initWithCoder(coder);
}

// In activities

void setDetectedCode(BWUserActivity& activity, const Ref<VLBarcodeDescriptor>& code) {
  const BWUserActivity::Bytes archive = [code] { return bwArchivedData(code); };
  activity.setPayload(kVLDetectedBarcodePayloadIdentifier, code, code ? archive : nullptr);
}

Ref<VLBarcodeDescriptor> detectedBarcodeDescriptor(const BWUserActivity& activity) {
  if (const auto code = activity.payloadObject(kVLDetectedBarcodePayloadIdentifier))
    return as<VLBarcodeDescriptor>(code);
  const auto archive = activity.payloadData(kVLDetectedBarcodePayloadIdentifier);
  return archive ? as<VLBarcodeDescriptor>(bwUnarchivedObject({&VLBarcodeDescriptor::class_}, *archive)) : nullptr;
}
