/*
 * Gives a processor access to the pixels of its inputs and its output, as a memory address, a
 * pixel buffer or a Quarn texture of one Plexa surface. The lock, the texture, the command buffer
 * and the context are obtained when first asked for and then kept, so later calls return the same
 * ones. Inputs add their tile and how to read beyond the window, while the output adds what is
 * needed to encode work and to report an error to the tile's task. When there is no surface or the
 * region is empty, the pixel accessors return nil or 0 instead of touching the surface.
 */
#include "Velorin/VLImageProcessorInOut.h"

#include "Dequel/PixelBuffer.h"
#include "Quarn/KernelBank.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLFilterShape.h"
#include "Velorin/kernel/processor-call.h"
#include "core/complaints.h"
#include "format/platform-format.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-formats.h"
#include "gpu/quarn-texture-manager.h"
#include "render/tiles/tile-task.h"

// The class object is constinit, so it is complete before the registrar, whose constructor may run
// at load time, takes its address.
#define VL_ABSTRACT_CLASS(Self, Super)                                                  \
  constinit BWClass Self::class_{#Self, &Super::class_, nullptr, nullptr, bwInLibrary}; \
  static const BWRegistrar Self##_registrar{Self::class_};
VL_ABSTRACT_CLASS(VLImageProcessorInOut, BWObject)
VL_ABSTRACT_CLASS(VLImageProcessorInput, VLImageProcessorInOut)
VL_ABSTRACT_CLASS(VLImageProcessorOutput, VLImageProcessorInOut)

VLImageProcessorInOut::VLImageProcessorInOut(const VL::ProcessorPixels& p, VL::Context& context, bool writes)
    : context_(context),
      region_(LXRectIntegral(p.region)),
      surface_(p.surface),
      digest_(p.digest),
      writes_(writes),
      hasCurve_(p.reading.of_node().srgbUnderAlpha || p.writing.srgbUnderAlpha) {
  if (object_cast<VL::QuarnContext>(&context)) texture_ = VL::plane_of(p.texture);
  // Replaces the texture above. It has to be made here, because quarnTexture() derives the format
  // from the surface alone and knows nothing of the stored one.
  if (const VL::ProcessorReading& r = p.reading.of_node(); r.stored)
    texture_ = VLQuarnTextureCreateFromPlexa(VL::kIdentifier, device(), surface_, 0,
                                             VLQuarnFormatForFormat(r.stored, r.srgb), QRNTextureUsageShaderRead);
}

// The flags must be those that pixels() locked with. The address that it returned is good only
// until here.
VLImageProcessorInOut::~VLImageProcessorInOut() {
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

// Locks at the first call and stays locked until destruction. If the lock fails, nil is returned
// and locked_ stays false, so the next call tries again.
void* VLImageProcessorInOut::pixels() {
  if (isEmpty()) return nullptr;
  if (PlexaGetPlaneCount(surface_) > 1)
    return refuse("%{public}s a biplanar VLProcessor%{public}s cannot be accessed via its base address.", "baseAddress",
                  side());
  if (!locked_) locked_ = PlexaLock(surface_, writes_ ? 0 : kPlexaLockReadOnly) == kPlexaSuccess;
  return locked_ ? PlexaGetBaseAddress(surface_) : nullptr;
}

// With a context that isn't a Quarn one, the default device is used, and the context still decides
// whether that may be a low-power one.
Ref<QRNDevice> VLImageProcessorInOut::device() const {
  const auto* gpu = object_cast<VL::QuarnContext>(&context_);
  return gpu ? gpu->device() : VLQuarnCopyDefaultDevice({context_.allowLowPower});
}

Ref<QRNTexture> VLImageProcessorInOut::quarnTexture() {
  constexpr const char* kMethod = "quarnTexture";
  if (isEmpty()) return nullptr;
  if (PlexaGetPlaneCount(surface_) > 1)
    return refuse("%{public}s A biplanar VLProcessor%{public}s cannot be accessed via a Quarn texture.", kMethod,
                  side());
  // A texture from the constructor or an earlier call is returned without the format check below.
  if (texture_) return texture_;
  const uint32_t f = VLQuarnFormatForFormat(static_cast<VL::PixelFormat>(format()), false);
  if (!(writes_ ? formatIsWritable(device(), f) : formatIsReadable(device(), f)))
    return refuse(
        "%{public}s The VLProcessor%{public}s cannot be accessed via a Quarn texture because the format %{public}s is "
        "not %{public}s.",
        kMethod, side(), stringForQuarnTextureFormat(f), writes_ ? "writable" : "readable");
  // An output can be written by a compute kernel or serve as a render target. An input can only be
  // read.
  return texture_ = VLQuarnTextureCreateFromPlexa(
             VL::kIdentifier, device(), surface_, 0, f,
             writes_ ? QRNTextureUsageShaderWrite | QRNTextureUsageRenderTarget : QRNTextureUsageShaderRead);
}

std::string VLImageProcessorInOut::description() const {
  return bwFormat("<%s: %p %s region %s>", isa().name, this,
                  format() ? VL::name_for_format(static_cast<VL::PixelFormat>(format())) : "",
                  VLFilterShape::extentText(region_));
}

std::string VLImageProcessorInOut::debugDescription() const {
  const std::string name = context_.clientName();
  return description() + bwFormat("\n    Plexa: %p(%d)\n    VLContext: (%s context %d%s%s)",
                                  static_cast<const void*>(surface_.get()), PlexaGetID(surface_), context_.name(),
                                  context_.index(), name.empty() ? "" : ":", name);
}

// Lists the earlier steps in the order in which they run, by recursing before it appends. If
// reading R0 has first N1, whose reading R1 has first N2, whose reading R2 has none, the result is
// N2 with the window of R1, then N1 with the window of R0. So a kernel is paired with the window
// of the reading that follows it, and the window of R2 isn't in the list.
static std::vector<VLImageProcessorInput::Step> stepsOf(const VL::ProcessorReading& reading) {
  if (!reading.first) return {};
  auto steps = stepsOf(reading.first->reading);
  steps.push_back({reading.first->bankKernel(), {reading.window, reading.clamped, false, false}});
  return steps;
}

VLImageProcessorInput::VLImageProcessorInput(const VL::ProcessorPixels& p, VL::Context& context, size_t tile,
                                             size_t tileCount)
    : VLImageProcessorInOut(p, context, false),
      tile_(tile),
      tileCount_(tileCount),
      part_(p.part),
      surroundings_{p.reading.of_node().window, p.reading.of_node().clamped, p.reading.of_node().opaque,
                    p.reading.of_node().gray},
      firstSteps_(stepsOf(p.reading)) {}
VLImageProcessorInput::~VLImageProcessorInput() = default;

VLImageProcessorOutput::VLImageProcessorOutput(const VL::ProcessorPixels& p, VL::Context& context, VL::TileTask* task)
    : VLImageProcessorInOut(p, context, true),
      task_(task),
      clampsToAlpha_(p.writing.clampsToAlpha),
      isGray_(p.writing.gray) {}
VLImageProcessorOutput::~VLImageProcessorOutput() = default;

// A Quarn context lends its current command buffer, so the processor's work joins the rendering's
// own. Other contexts get a new buffer from a queue that all outputs share.
Ref<QRNCommandBuffer> VLImageProcessorOutput::quarnCommandBuffer() {
  if (commands_) return commands_;
  if (const auto* gpu = object_cast<VL::QuarnContext>(&context_)) return commands_ = gpu->current_command_buffer();
  // Made once and never destroyed, so that no destructor runs at exit while a thread still uses
  // the queue.
  static const auto& queue = *new Ref<QRNCommandQueue>(VLQuarnCommandQueueCreate(VL::kIdentifier, device()));
  return commands_ = VLQuarnCommandBufferCreate(VL::kIdentifier, queue);
}

// Returns a context of the processor's own, made from the one that renders, and not that one
// itself. Contexts that are neither Quarn nor GL give nil, as does GL where Quarn can't be used.
Ref<VLContext> VLImageProcessorOutput::quarnContext() {
  if (quarnContext_) return quarnContext_;
  Ref<VL::QuarnContext> own;
  if (const auto* gpu = object_cast<VL::QuarnContext>(&context_))
    own = make<VL::QuarnContext>(*gpu);
  else if (context_.type() == VL::Type::GLContext && can_use_quarn())
    own = make<VL::QuarnContext>(context_, VL::kIdentifier);
  if (!own) return nullptr;
  own->setCacheVolatility(-1);
  return quarnContext_ = make<VLContext>(own);
}

Ref<LXColorSpace> VLImageProcessorOutput::workingColorSpace() const { return context_.workingColorSpace(); }
uint32_t VLImageProcessorOutput::contextID() const { return context_.index(); }
// A nil error leaves the task alone, so it doesn't clear one set before. Without a task the error
// is dropped.
void VLImageProcessorOutput::setError(const Ref<BWError>& error) {
  if (error && task_) task_->setCommandBufferError(error);
}
