// Translates between pixel formats and the device's texture formats. `srgb` stands for textures that decode sRGB when
// they are read and encode it when they are written.
#pragma once
#include "Quarn/Device.h"
#include "device/render-types.h"
#include "format/pixel-format.h"

// These return 0 or kVLFormatNil if there is no such format.
uint32_t VLQuarnFormatForFormat(VL::PixelFormat, bool srgb);
uint32_t VLQuarnFormatForSource(const VL::TextureDescriptor&);
VL::PixelFormat VLFormatFromVLQuarnTextureFormat(uint32_t format, bool* srgb = nullptr);
bool formatIsReadable(const Ref<QRNDevice>&, uint32_t format);
bool formatIsWritable(const Ref<QRNDevice>&, uint32_t format);
const char* stringForQuarnTextureFormat(uint32_t format);  // "RGBA8Unorm"; "Unknown"
