// Two-dimensional codes as they are encoded: the payload after error correction, and the parameters of the symbol.
// Descriptors never change, and can be copied and archived. Parameters that no symbol can have give nil, also from an
// archive, with a message in the log.
#pragma once
#include <array>
#include <span>

#include "Basework/Coder.h"
#include "Basework/UserActivity.h"

class BW_EXPORT VLBarcodeDescriptor : public BWObject {
  BW_CLASS(VLBarcodeDescriptor)
  const Ref<BWData>& errorCorrectedPayload() const { return payload_; }
  bool isValid() const;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 protected:
  struct Parameter;
  using Values = std::array<int64_t, 3>;

  VLBarcodeDescriptor() = default;
  template <class T>
  friend T* bwNil();
  template <class Code>
  static Ref<Code> described(const Ref<BWData>&, const Values&);  // nil if the values aren't valid
  virtual std::span<const Parameter> parameters() const { return {}; }

  Ref<BWData> payload_;
  Values values_{};
};

class BW_EXPORT VLQRCodeDescriptor final : public VLBarcodeDescriptor {
  BW_CLASS(VLQRCodeDescriptor)
  // Versions run from 1 to 40; the level is 'L', 'M', 'Q' or 'H'.
  static Ref<VLQRCodeDescriptor> descriptorWithPayload(const Ref<BWData>&, int64_t symbolVersion, uint8_t maskPattern,
                                                       int64_t errorCorrectionLevel);
  int64_t symbolVersion() const { return values_[0]; }
  uint8_t maskPattern() const { return static_cast<uint8_t>(values_[1]); }
  int64_t errorCorrectionLevel() const { return values_[2]; }

 private:
  std::span<const Parameter> parameters() const override;
};

class BW_EXPORT VLAztecCodeDescriptor final : public VLBarcodeDescriptor {
  BW_CLASS(VLAztecCodeDescriptor)
  // 1 to 32 layers, and 1 to 2048 code words.
  static Ref<VLAztecCodeDescriptor> descriptorWithPayload(const Ref<BWData>&, bool isCompact, int64_t layerCount,
                                                          int64_t dataCodewordCount);
  bool isCompact() const { return values_[0]; }
  int64_t layerCount() const { return values_[1]; }
  int64_t dataCodewordCount() const { return values_[2]; }

 private:
  std::span<const Parameter> parameters() const override;
};

class BW_EXPORT VLPDF417CodeDescriptor final : public VLBarcodeDescriptor {
  BW_CLASS(VLPDF417CodeDescriptor)
  // 3 to 90 rows, and 1 to 30 columns.
  static Ref<VLPDF417CodeDescriptor> descriptorWithPayload(const Ref<BWData>&, bool isCompact, int64_t rowCount,
                                                           int64_t columnCount);
  bool isCompact() const { return values_[0]; }
  int64_t rowCount() const { return values_[1]; }
  int64_t columnCount() const { return values_[2]; }

 private:
  std::span<const Parameter> parameters() const override;
};

class BW_EXPORT VLDataMatrixCodeDescriptor final : public VLBarcodeDescriptor {
  BW_CLASS(VLDataMatrixCodeDescriptor)
  // The numbers aren't checked.
  static Ref<VLDataMatrixCodeDescriptor> descriptorWithPayload(const Ref<BWData>&, int64_t rowCount,
                                                               int64_t columnCount, int64_t eccVersion);
  int64_t rowCount() const { return values_[0]; }
  int64_t columnCount() const { return values_[1]; }
  int64_t eccVersion() const { return values_[2]; }

 private:
  std::span<const Parameter> parameters() const override;
};

// A code that an activity carries to another application, as an archive under this identifier. Nil removes it.
inline constexpr const char* kVLDetectedBarcodePayloadIdentifier = "org.velorin.DetectedBarcode.UserActivityPayload";
BW_EXPORT void setDetectedCode(BWUserActivity&, const Ref<VLBarcodeDescriptor>&);
BW_EXPORT Ref<VLBarcodeDescriptor> detectedBarcodeDescriptor(const BWUserActivity&);
