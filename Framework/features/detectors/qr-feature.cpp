/*
 * Turns the record of a found QR code into a feature, and the feature into its message, a copy or
 * an archive. The message isn't stored: it is decoded from the descriptor whenever it is asked
 * for, so neither copy nor archive has to hold it. encodeWithCoder() and initWithCoder() have to
 * agree on their keys.
 */
#include "Lattix/GeometryCoding.h"
#include "Strixel/Strixel.h"
#include "Velorin/VLFeature.h"

BW_CLASS_IMPLEMENT(VLQRCodeFeature, VLQuadrilateralFeature)

Ref<VLQRCodeFeature> VLQRCodeFeature::featureWithInternalRepresentation(const InternalRepresentation& record) {
  auto code = make<VLQRCodeFeature>();
  code->shape_ = {record.bounds, record.topLeft, record.topRight, record.bottomLeft, record.bottomRight};
  code->descriptor_ = record.descriptor;
  return code;
}

Ref<BWString> VLQRCodeFeature::messageString() const {
  // The level's value is a character code, which the decoder gets as a string of one character: 77
  // becomes "M".
  const auto properties = BWDictionary::of(
      {{kSTXBErrorCorrectionLevel, std::string(1, static_cast<char>(descriptor_->errorCorrectionLevel()))},
       {kSTXBQRMask, descriptor_->maskPattern()},
       {kSTXBSymbolVersion, descriptor_->symbolVersion()}});
  const auto symbol = STXBCreateSymbolDescriptorFromBasicDescriptorWithDefaultPayloadEncoding(
      {{kSTXBBarcodeType, kSTXBSymbologyQR},
       {kSTXBBarcodeRawData, descriptor_->errorCorrectedPayload()},
       {kSTXBCodeProperties, properties}});
  return as<BWString>((*symbol)[kSTXBBarcodeString]);
}

// The descriptor is copied as well, and the factory puts the new feature together just as it does
// from a detector's record.
Ref<BWObject> VLQRCodeFeature::copy() const {
  if (isNil()) return nullptr;
  return featureWithInternalRepresentation(
      {bounds(), topLeft(), topRight(), bottomLeft(), bottomRight(), as<VLQRCodeDescriptor>(descriptor_->copy())});
}

void VLQRCodeFeature::encodeWithCoder(BWCoder& coder) const {
  encodeRectForKey(coder, "bounds", bounds());
  encodePointForKey(coder, "topLeft", topLeft());
  encodePointForKey(coder, "topRight", topRight());
  encodePointForKey(coder, "bottomLeft", bottomLeft());
  encodePointForKey(coder, "bottomRight", bottomRight());
  coder.encodeObject(descriptor_, "symbolDescriptor");
}

bool VLQRCodeFeature::initWithCoder(BWCoder& coder) {
  shape_ = {decodeRectForKey(coder, "bounds"), decodePointForKey(coder, "topLeft"),
            decodePointForKey(coder, "topRight"), decodePointForKey(coder, "bottomLeft"),
            decodePointForKey(coder, "bottomRight")};
  descriptor_ = coder.decode<VLQRCodeDescriptor>("symbolDescriptor");
  return true;
}
