// The device's names for pixel formats. The flag asks for, or tells of, textures that decode sRGB when they are read
// and encode it when written.
#pragma once
#include "Quarn/Device.h"
#include "device/render-types.h"
#include "format/pixel-format.h"

// 0 is no format of the device, or none of the library.
uint32_t VLQuarnFormatForFormat(VL::PixelFormat, bool srgb);
uint32_t VLQuarnFormatForSource(const VL::TextureDescriptor&);
VL::PixelFormat VLFormatFromVLQuarnTextureFormat(uint32_t format, bool* srgb = nullptr);
bool formatIsReadable(const Ref<QRNDevice>&, uint32_t format);
bool formatIsWritable(const Ref<QRNDevice>&, uint32_t format);
const char* stringForQuarnTextureFormat(uint32_t format);  // "RGBA8Unorm"; "Unknown"
