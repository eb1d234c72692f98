// Video pixel buffers: surfaces with attachments, which describe the colours of a video frame. Pixels, planes and locks
// are those of the surface. The surface also stores the attachments, so they remain when it is used without its buffer.
#pragma once
#include "Plexa/Plexa.h"

class DQPixelBuffer : public BWObject {
  BW_CLASS(DQPixelBuffer)
  DQPixelBuffer() = default;
  explicit DQPixelBuffer(const Ref<Plexa>& surface) : surface_(surface) {}
  const Ref<Plexa>& plexa() const { return surface_; }
  Ref<BWObject> attachment(std::string_view key) const { return PlexaCopyValue(surface_, key); }
  void setAttachment(std::string_view key, Any value) { PlexaSetValue(surface_, key, std::move(value)); }

 private:
  const Ref<Plexa> surface_ = nullptr;
};

// Returns nil for an empty size and for formats that can't be allocated.
Ref<DQPixelBuffer> DQPixelBufferCreate(uint64_t width, uint64_t height, uint32_t format);
Ref<DQPixelBuffer> DQPixelBufferCreateWithPlexa(const Ref<Plexa>&);  // nil for nil

// Keys of attachments, and the values of some.
inline constexpr const char* kDQImageBufferLXColorSpaceKey = "LXColorSpace";
inline constexpr const char* kDQImageBufferICCProfileKey = "ICCProfile";
inline constexpr const char* kDQImageBufferAlphaChannelIsOpaque = kPlexaAlphaIsOpaque;
inline constexpr const char* kDQImageBufferAlphaChannelModeKey = "AlphaChannelMode";
inline constexpr const char* kDQImageBufferAlphaChannelMode_StraightAlpha = "StraightAlpha";
inline constexpr const char* kDQImageBufferGammaLevelKey = kPlexaGammaLevel;
inline constexpr const char* kDQImageBufferYCbCrMatrixKey = kPlexaYCbCrMatrix;
inline constexpr const char* kDQImageBufferYCbCrMatrix_ITU_R_601_4 = kPlexaYCbCrMatrix_ITU_R_601_4_String;
inline constexpr const char* kDQImageBufferYCbCrMatrix_ITU_R_709_2 = kPlexaYCbCrMatrix_ITU_R_709_2_String;
inline constexpr const char* kDQImageBufferYCbCrMatrix_SMPTE_240M_1995 = "SMPTE_240M_1995";
inline constexpr const char* kDQImageBufferYCbCrMatrix_ITU_R_2020 = "ITU_R_2020";
inline constexpr const char* kDQImageBufferYCbCrMatrix_DCI_P3 = "DCI_P3";
inline constexpr const char* kDQImageBufferYCbCrMatrix_P3_D65 = "P3_D65";
inline constexpr const char* kDQImageBufferContentLightLevelInfoKey =
    "ContentLightLevelInfo";  // data with the maximum and the average light level, big-endian
inline constexpr const char* kDQImageBufferColorPrimariesKey = kPlexaColorPrimaries;
inline constexpr const char* kDQImageBufferColorPrimaries_ITU_R_709_2 = "ITU_R_709_2";
inline constexpr const char* kDQImageBufferColorPrimaries_EBU_3213 = "EBU_3213";
inline constexpr const char* kDQImageBufferColorPrimaries_SMPTE_C = "SMPTE_C";
inline constexpr const char* kDQImageBufferColorPrimaries_ITU_R_2020 = "ITU_R_2020";
inline constexpr const char* kDQImageBufferColorPrimaries_DCI_P3 = "DCI_P3";
inline constexpr const char* kDQImageBufferColorPrimaries_P3_D65 = "P3_D65";
inline constexpr const char* kDQImageBufferColorPrimaries_P22 = "P22";
// Only set for HDR videos, together with their primaries. Other videos only get the matrix, even if their files name
// bt709 as transfer function, because players show them with another curve.
inline constexpr const char* kDQImageBufferTransferFunctionKey = kPlexaTransferFunction;
inline constexpr const char* kDQImageBufferTransferFunction_UseGamma = "UseGamma";
inline constexpr const char* kDQImageBufferTransferFunction_ITU_R_709_2 = "ITU_R_709_2";
inline constexpr const char* kDQImageBufferTransferFunction_SMPTE_240M_1995 = "SMPTE_240M_1995";
inline constexpr const char* kDQImageBufferTransferFunction_ITU_R_2020 = "ITU_R_2020";
inline constexpr const char* kDQImageBufferTransferFunction_SMPTE_ST_428_1 = "SMPTE_ST_428_1";
inline constexpr const char* kDQImageBufferTransferFunction_SMPTE_ST_2084_PQ = "SMPTE_ST_2084_PQ";
inline constexpr const char* kDQImageBufferTransferFunction_ITU_R_2100_HLG = "ITU_R_2100_HLG";
inline constexpr const char* kDQImageBufferTransferFunction_sRGB = "sRGB";
inline constexpr const char* kDQImageBufferTransferFunction_Linear = "Linear";
