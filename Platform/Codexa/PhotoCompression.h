// Writes photographs from video pixel buffers into HEIF files, with 10 bits: from Y'CbCr ("xf20") as it is, and from
// gray ("L010", "LA16") and RGB ("l64r") in 16 bits with straight alpha. The colours and light level that the buffers'
// attachments tell go into the file.
#pragma once
#include "Basework/Data.h"
#include "Codexa/FileError.h"
#include "Dequel/PixelBuffer.h"

#define ZR_KEY(name) inline constexpr const char* kZRPhoto##name = "kZRPhoto" #name;
ZR_KEY(CompressionContainerOption_Format)          // must be 0: HEIF
ZR_KEY(CompressionContainerOption_ImageCountHint)  // ignored: a container holds one image
ZR_KEY(CompressionContainerOption_BackingType)     // must be 1: memory
ZR_KEY(CompressionOption_ImageOrientation)
ZR_KEY(CompressionOption_QualityControllerType)  // ignored: the quality is always a number
ZR_KEY(CompressionOption_QualityControllerParameters)
ZR_KEY(QualityControllerParameter_QualityValue)  // from 0 to 1
#undef ZR_KEY

using ZRStatus = int32_t;
inline constexpr ZRStatus kZRSuccess = 0, kZRUnsupported = -1, kZRWrongOrder = -2;
inline constexpr int kZRPhotoAuxiliaryAlpha = 3;

class ZRPhotoCompressionSession : public BWObject {
  BW_CLASS(ZRPhotoCompressionSession)
  bool open = false;
  Ref<DQPixelBuffer> image, alpha;
  Ref<BWDictionary> options, properties;
};

Ref<ZRPhotoCompressionSession> ZRPhotoCompressionSessionCreate();  // nil when HEIF files can't be written here
ZRStatus ZRPhotoCompressionSessionOpenEmptyContainer(const Ref<ZRPhotoCompressionSession>&,
                                                     const Ref<BWDictionary>& options);
ZRStatus ZRPhotoCompressionSessionAddImage(const Ref<ZRPhotoCompressionSession>&, const Ref<BWDictionary>& options,
                                           const Ref<DQPixelBuffer>&);
// Adds the alpha channel. The buffer must be the same one as the image. Without this call alpha isn't written.
ZRStatus ZRPhotoCompressionSessionAddAuxiliaryImage(const Ref<ZRPhotoCompressionSession>&, int type,
                                                    const Ref<DQPixelBuffer>&);
ZRStatus ZRPhotoCompressionSessionAddMetadataFromImageProperties(const Ref<ZRPhotoCompressionSession>&,
                                                                 const Ref<BWDictionary>& properties);
// Compresses the image and returns the file.
Ref<BWData> ZRPhotoCompressionSessionCloseContainerAndCopyBackingData(const Ref<ZRPhotoCompressionSession>&,
                                                                      Ref<BWError>* error = nullptr);
