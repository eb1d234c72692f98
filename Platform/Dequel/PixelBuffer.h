// Video pixel buffers: surfaces with the tags that video gives its pictures. Pixels, planes and locks are the
// surface's, and so are the tags, so that a surface taken out of its buffer still has them.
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
  const Ref<Plexa> surface_;
};

// Nil for an empty size and for formats that can't be allocated.
Ref<DQPixelBuffer> DQPixelBufferCreate(uint64_t width, uint64_t height, uint32_t format);
Ref<DQPixelBuffer> DQPixelBufferCreateWithPlexa(const Ref<Plexa>&);  // nil for nil

// The keys of attachments, and the texts that some of them hold.
#define DQ_TEXT(name, text) inline constexpr const char* kDQImageBuffer##name = text;
DQ_TEXT(LXColorSpaceKey, "LXColorSpace")
DQ_TEXT(ICCProfileKey, "ICCProfile")
DQ_TEXT(AlphaChannelIsOpaque, kPlexaAlphaIsOpaque)
DQ_TEXT(AlphaChannelModeKey, "AlphaChannelMode")
DQ_TEXT(AlphaChannelMode_StraightAlpha, "StraightAlpha")
DQ_TEXT(GammaLevelKey, kPlexaGammaLevel)
DQ_TEXT(YCbCrMatrixKey, kPlexaYCbCrMatrix)
DQ_TEXT(YCbCrMatrix_ITU_R_601_4, kPlexaYCbCrMatrix_ITU_R_601_4_String)
DQ_TEXT(YCbCrMatrix_ITU_R_709_2, kPlexaYCbCrMatrix_ITU_R_709_2_String)
DQ_TEXT(YCbCrMatrix_SMPTE_240M_1995, "SMPTE_240M_1995")
DQ_TEXT(YCbCrMatrix_ITU_R_2020, "ITU_R_2020")
DQ_TEXT(YCbCrMatrix_DCI_P3, "DCI_P3")
DQ_TEXT(YCbCrMatrix_P3_D65, "P3_D65")
DQ_TEXT(ContentLightLevelInfoKey, "ContentLightLevelInfo")  // data: the largest and the mean level, big-endian
DQ_TEXT(ColorPrimariesKey, kPlexaColorPrimaries)
DQ_TEXT(ColorPrimaries_ITU_R_709_2, "ITU_R_709_2")
DQ_TEXT(ColorPrimaries_EBU_3213, "EBU_3213")
DQ_TEXT(ColorPrimaries_SMPTE_C, "SMPTE_C")
DQ_TEXT(ColorPrimaries_ITU_R_2020, "ITU_R_2020")
DQ_TEXT(ColorPrimaries_DCI_P3, "DCI_P3")
DQ_TEXT(ColorPrimaries_P3_D65, "P3_D65")
DQ_TEXT(ColorPrimaries_P22, "P22")
DQ_TEXT(TransferFunctionKey, kPlexaTransferFunction)
DQ_TEXT(TransferFunction_UseGamma, "UseGamma")
DQ_TEXT(TransferFunction_ITU_R_709_2, "ITU_R_709_2")
DQ_TEXT(TransferFunction_SMPTE_240M_1995, "SMPTE_240M_1995")
DQ_TEXT(TransferFunction_ITU_R_2020, "ITU_R_2020")
DQ_TEXT(TransferFunction_SMPTE_ST_428_1, "SMPTE_ST_428_1")
DQ_TEXT(TransferFunction_SMPTE_ST_2084_PQ, "SMPTE_ST_2084_PQ")
DQ_TEXT(TransferFunction_ITU_R_2100_HLG, "ITU_R_2100_HLG")
DQ_TEXT(TransferFunction_sRGB, "sRGB")
DQ_TEXT(TransferFunction_Linear, "Linear")
#undef DQ_TEXT
