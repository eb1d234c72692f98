// Two-dimensional codes as they are encoded: the payload after error correction, and the parameters of the symbol.
// Descriptors never change, and can be copied and archived. Parameters that no symbol can have give nil, also from an
// archive, with a message in the log.
#pragma once
#include "Basework/Coder.h"
#include "Basework/UserActivity.h"

class BW_EXPORT VLBarcodeDescriptor : public BWObject {
  BW_CLASS(VLBarcodeDescriptor)
  const Ref<BWData>& errorCorrectedPayload() const { return payload_; }
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 protected:
  VLBarcodeDescriptor() = default;
  template <class T>
  friend T* bwNil();
  Ref<BWData> payload_;
};

class BW_EXPORT VLQRCodeDescriptor final : public VLBarcodeDescriptor {
  BW_CLASS(VLQRCodeDescriptor)
  // Versions run from 1 to 40; the level is 'L', 'M', 'Q' or 'H'.
  static Ref<VLQRCodeDescriptor> descriptorWithPayload(const Ref<BWData>&, int64_t symbolVersion, uint8_t maskPattern,
                                                       int64_t errorCorrectionLevel);
  int64_t symbolVersion() const { return symbolVersion_; }
  uint8_t maskPattern() const { return maskPattern_; }
  int64_t errorCorrectionLevel() const { return errorCorrectionLevel_; }
  bool isValid() const;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  int64_t symbolVersion_ = 0, errorCorrectionLevel_ = 0;
  uint8_t maskPattern_ = 0;
};

class BW_EXPORT VLAztecCodeDescriptor final : public VLBarcodeDescriptor {
  BW_CLASS(VLAztecCodeDescriptor)
  // 1 to 32 layers, and 1 to 2048 code words.
  static Ref<VLAztecCodeDescriptor> descriptorWithPayload(const Ref<BWData>&, bool isCompact, int64_t layerCount,
                                                          int64_t dataCodewordCount);
  bool isCompact() const { return isCompact_; }
  int64_t layerCount() const { return layerCount_; }
  int64_t dataCodewordCount() const { return dataCodewordCount_; }
  bool isValid() const;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  bool isCompact_ = false;
  int64_t layerCount_ = 0, dataCodewordCount_ = 0;
};

class BW_EXPORT VLPDF417CodeDescriptor final : public VLBarcodeDescriptor {
  BW_CLASS(VLPDF417CodeDescriptor)
  // 3 to 90 rows, and 1 to 30 columns.
  static Ref<VLPDF417CodeDescriptor> descriptorWithPayload(const Ref<BWData>&, bool isCompact, int64_t rowCount,
                                                           int64_t columnCount);
  bool isCompact() const { return isCompact_; }
  int64_t rowCount() const { return rowCount_; }
  int64_t columnCount() const { return columnCount_; }
  bool isValid() const;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  bool isCompact_ = false;
  int64_t rowCount_ = 0, columnCount_ = 0;
};

class BW_EXPORT VLDataMatrixCodeDescriptor final : public VLBarcodeDescriptor {
  BW_CLASS(VLDataMatrixCodeDescriptor)
  // Any numbers will do.
  static Ref<VLDataMatrixCodeDescriptor> descriptorWithPayload(const Ref<BWData>&, int64_t rowCount,
                                                               int64_t columnCount, int64_t eccVersion);
  int64_t rowCount() const { return rowCount_; }
  int64_t columnCount() const { return columnCount_; }
  int64_t eccVersion() const { return eccVersion_; }
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  int64_t rowCount_ = 0, columnCount_ = 0, eccVersion_ = 0;
};

// A code that an activity carries to another program, as an archive under this identifier. Nil removes it.
inline constexpr const char* kVLDetectedBarcodePayloadIdentifier = "org.velorin.DetectedBarcode.UserActivityPayload";
BW_EXPORT void setDetectedCode(BWUserActivity&, const Ref<VLBarcodeDescriptor>&);
BW_EXPORT Ref<VLBarcodeDescriptor> detectedBarcodeDescriptor(const BWUserActivity&);
