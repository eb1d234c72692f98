/*
 * Gives a processor access to the surfaces it reads and writes: for the CPU through a base
 * address, for the device through a texture. The base class does this for both directions, and the
 * `writes_` that the two constructors pass decides the lock flags and the texture usage. Locking,
 * the texture and the output's command buffer wait until they are first asked for, and are then
 * kept in the object, so repeated calls return the same ones. An error of the processor goes
 * through the output to the render task.
 */
#include "Velorin/VLImageProcessorInOut.h"

#include "Dequel/PixelBuffer.h"
#include "Quarn/Command.h"
#include "Velorin/VLFilterShape.h"
#include "core/log.h"
#include "format/platform-format.h"
#include "render/context.h"
#include "render/tile-task.h"

// The record is `constinit`, so it is complete before any static constructor runs, and registrars
// in other files can point to it in whatever order they start.
#define VL_ABSTRACT_CLASS(Self, Super)                                                  \
  constinit BWClass Self::class_{#Self, &Super::class_, nullptr, nullptr, bwInLibrary}; \
  static const BWRegistrar Self##_registrar{Self::class_};
VL_ABSTRACT_CLASS(VLImageProcessorInOut, BWObject)
VL_ABSTRACT_CLASS(VLImageProcessorInput, VLImageProcessorInOut)
VL_ABSTRACT_CLASS(VLImageProcessorOutput, VLImageProcessorInOut)

VLImageProcessorInOut::VLImageProcessorInOut(Ref<Plexa> surface, uint64_t digest, const LXRect& region,
                                             VL::Context& context, bool writes)
    : context_(context),
      region_(LXRectIntegral(region)),
      surface_(std::move(surface)),
      digest_(digest),
      writes_(writes) {}

VLImageProcessorInOut::~VLImageProcessorInOut() {
  // Unlocks only after a lock that succeeded, and with the same flags, because a surface has to be
  // unlocked the way it was locked.
  if (locked_) PlexaUnlock(surface_, writes_ ? 0 : kPlexaLockReadOnly);
}

bool VLImageProcessorInOut::isEmpty() const { return !surface_ || LXRectIsEmpty(region_); }
size_t VLImageProcessorInOut::bytesPerRow() const { return isEmpty() ? 0 : PlexaGetBytesPerRow(surface_); }
VLFormat VLImageProcessorInOut::format() const { return isEmpty() ? 0 : VL::format_from_Plexa_ignore_values(surface_); }
Ref<Plexa> VLImageProcessorInOut::surface() const { return surface_; }
Ref<DQPixelBuffer> VLImageProcessorInOut::pixelBuffer() const {
  return isEmpty() ? nullptr : DQPixelBufferCreateWithPlexa(surface_);
}
uint64_t VLImageProcessorInOut::digest() const { return isEmpty() ? 0 : digest_; }

void* VLImageProcessorInOut::pixels() {
  if (isEmpty()) return nullptr;
  // Several planes have no common address and row length, so one pointer could not describe them.
  if (PlexaGetPlaneCount(surface_) > 1) {
    vl_logger_api().log(BWLog::Error,
                        "%{public}s a biplanar VLProcessor%{public}s cannot be accessed via its base address.",
                        "baseAddress", writes_ ? "Output" : "Input");
    return nullptr;
  }
  // Locks once, however often the address is asked for. After a failed lock `locked_` stays false,
  // so this call returns nil and the next one tries again.
  if (!locked_) locked_ = PlexaLock(surface_, writes_ ? 0 : kPlexaLockReadOnly) == kPlexaSuccess;
  return locked_ ? PlexaGetBaseAddress(surface_) : nullptr;
}

// The device's names for the formats that processors may ask for.
static uint32_t deviceFormat(VL::PixelFormat f) {
  switch (f) {
    case VL::kVLFormatR8: return QRNPixelFormatR8Unorm;
    case VL::kVLFormatRG8: return QRNPixelFormatRG8Unorm;
    case VL::kVLFormatRGBA8: return QRNPixelFormatRGBA8Unorm;
    case VL::kVLFormatBGRA8: return QRNPixelFormatBGRA8Unorm;
    // The two naming schemes list packed channels from opposite ends, so A2RGB10 pairs with
    // BGR10A2, and A2BGR10 with RGB10A2.
    case VL::kVLFormatA2RGB10: return QRNPixelFormatBGR10A2Unorm;
    case VL::kVLFormatA2BGR10: return QRNPixelFormatRGB10A2Unorm;
    case VL::kVLFormatRh: return QRNPixelFormatR16Float;
    case VL::kVLFormatRGh: return QRNPixelFormatRG16Float;
    case VL::kVLFormatRGBAh: return QRNPixelFormatRGBA16Float;
    case VL::kVLFormatRf: return QRNPixelFormatR32Float;
    case VL::kVLFormatRGf: return QRNPixelFormatRG32Float;
    case VL::kVLFormatRGBAf: return QRNPixelFormatRGBA32Float;
    default: return QRNPixelFormatInvalid;
  }
}

Ref<QRNTexture> VLImageProcessorInOut::quarnTexture() {
  if (texture_ || isEmpty()) return texture_;
  // A format without a counterpart ends in the same error as several planes do. The test below
  // relies on the invalid format being 0.
  const uint32_t f = PlexaGetPlaneCount(surface_) > 1 ? QRNPixelFormatInvalid : deviceFormat(format());
  if (!f) {
    vl_logger_api().log(BWLog::Error, "%{public}s The VLProcessor%{public}s cannot be accessed via a Quarn texture.",
                        "quarnTexture", writes_ ? "Output" : "Input");
    return nullptr;
  }
  // The texture is created on plane 0 of the surface, in the surface's full size. An output's
  // usage covers shader writes and rendering but no shader reads; an input's covers reads only.
  texture_ = QRNCreateSystemDefaultDevice()->newTextureWithDescriptor(
      {.pixelFormat = f,
       .width = PlexaGetWidth(surface_),
       .height = PlexaGetHeight(surface_),
       .usage = writes_ ? QRNTextureUsageShaderWrite | QRNTextureUsageRenderTarget : QRNTextureUsageShaderRead},
      surface_, 0);
  return texture_;
}

std::string VLImageProcessorInOut::description() const {
  return bwFormat("<%s: %p %s region %s>", isa().name, this, format() ? VL::name_for_format(format()) : "",
                  VLFilterShape::extentText(region_));
}

VLImageProcessorInput::VLImageProcessorInput(Ref<Plexa> surface, uint64_t digest, const LXRect& region,
                                             VL::Context& context, size_t tile, size_t tileCount)
    : VLImageProcessorInOut(std::move(surface), digest, region, context, false), tile_(tile), tileCount_(tileCount) {}
VLImageProcessorInput::~VLImageProcessorInput() = default;

VLImageProcessorOutput::VLImageProcessorOutput(Ref<Plexa> surface, uint64_t digest, const LXRect& region,
                                               VL::Context& context, VL::TileTask* task)
    : VLImageProcessorInOut(std::move(surface), digest, region, context, true), task_(task) {}
VLImageProcessorOutput::~VLImageProcessorOutput() = default;

Ref<QRNCommandBuffer> VLImageProcessorOutput::quarnCommandBuffer() {
  // One queue serves all outputs. The first call creates it, and it is never destroyed, so no
  // destructor at exit can run while something still uses it.
  static const auto& queue = *new Ref<QRNCommandQueue>([] {
    auto q = QRNCreateSystemDefaultDevice()->newCommandQueue();
    if (q) q->setLabel(VL::kIdentifier);
    return q;
  }());
  // Without a queue this stays nil, and quarnCommandBufferRequested() then stays false, too.
  if (!commands_ && queue) commands_ = queue->commandBuffer();
  return commands_;
}
Ref<LXColorSpace> VLImageProcessorOutput::workingColorSpace() const { return context_.workingColorSpace(); }
uint32_t VLImageProcessorOutput::contextID() const { return context_.index(); }
void VLImageProcessorOutput::setError(const Ref<BWError>& error) {
  // Nil is ignored, so a caller can pass on its result without checking whether there was an
  // error. The task may be null as well.
  if (error && task_) task_->setCommandBufferError(error);
}
