// Helpers for the device, also for those parts of the library that do GPU work of their own. The objects that they
// create have the library's labels and usual settings.
#pragma once
#include "Quarn/Quarn.h"
#include "core/geometry.h"
#include "core/modes.h"
#include "device/render-types.h"
#include "surface/pixel-memory.h"

// Preferences for the choice of a device.
struct QuarnDeviceChoice {
  bool allowLowPower = false, preferRemovable = false;
};
Ref<QRNDevice> VLQuarnCopyDefaultDevice(QuarnDeviceChoice = {});  // nil if there is none
bool can_use_quarn();                                             // whether a device can compile programs; checked once
struct VLQuarnDeviceLimits {
  uint64_t textureSize = 0, textures = 0, bufferLength = 0;
  uint64_t readAlignment = 0, writeAlignment = 0;  // required for the rows of surfaces, in bytes
  uint64_t sharedMemory = 0, dedicatedMemory = 0;
};
VLQuarnDeviceLimits VLQuarnDeviceGetLimits(const Ref<QRNDevice>&);

Ref<QRNCommandQueue> VLQuarnCommandQueueCreate(const char* label, const Ref<QRNDevice>&);
void VLQuarnCommandQueueSetPriority(const Ref<QRNCommandQueue>&, int priority);  // below 0: low priority, above 0: high
Ref<QRNCommandBuffer> VLQuarnCommandBufferCreate(const char* label, const Ref<QRNCommandQueue>&);
// Logs errors before it calls the block.
void VLQuarnCommandBufferAddCompletionHandler(const Ref<QRNCommandBuffer>&, QRNCommandBuffer::Handler);
// For tracing: marks the interval from when the device gets the buffer until it is done.
void VLQuarnCommandBufferMarkInterval(const Ref<QRNCommandBuffer>&, uint64_t id, const char* name,
                                      const std::string& message);
void VLQuarnCommandBufferWaitUntilCompleted(const Ref<QRNCommandBuffer>&);  // logs if the buffer was never committed
double VLQuarnCommandBufferGetGPUTime(const QRNCommandBuffer&);             // seconds; -1 until it is done
void VLQuarnCommandBufferCopyTexture(const Ref<QRNCommandBuffer>&, const Ref<QRNTexture>& to,
                                     const Ref<QRNTexture>& from, IPoint place, const IRect& region);

// Textures, samplers, pipelines. All return nil on failure.
Ref<QRNTexture> VLQuarnTextureCreate(const char* label, const Ref<QRNDevice>&, uint32_t format, uint64_t width,
                                     uint64_t height, uint32_t usage);
Ref<QRNTexture> VLQuarnTextureCreateFromPaddedPlexa(uint64_t width, uint64_t height, const char* label,
                                                    const Ref<QRNDevice>&, const Ref<Plexa>&, uint64_t plane,
                                                    uint32_t format, uint32_t usage);
Ref<QRNTexture> VLQuarnTextureCreateFromPlexa(const char* label, const Ref<QRNDevice>&, const Ref<Plexa>&,
                                              uint64_t plane, uint32_t format, uint32_t usage);
void VLQuarnTextureGetBytes(const Ref<QRNTexture>&, void* bytes, uint64_t rowBytes);  // copies the whole texture
void VLQuarnTextureSetBytes(const Ref<QRNTexture>&, const void* bytes, uint64_t rowBytes);
VL::PixelMemory VLQuarnTextureGetMemory(const Ref<QRNTexture>&);
// The surface behind a texture, as a view with the texture's size, format and plane. Nil if there is none.
Ref<Plexa> VLQuarnTextureCopyPlexa(const Ref<QRNTexture>&);
Ref<QRNSamplerState> VLQuarnSamplerCreate(const char* label, const Ref<QRNDevice>&, VL::SampleMode, VL::EdgeMode);
using QRNBinaryArchives = std::vector<Ref<QRNBinaryArchive>>;
Ref<QRNComputePipelineState> CreateComputePipelineState(const Ref<QRNDevice>&, const Ref<QRNFunction>&,
                                                        const QRNBinaryArchives&);
