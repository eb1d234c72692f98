/*
 * Wraps the device API in free functions that choose a device, create queues, buffers, textures,
 * samplers and pipelines, and copy pixels in and out. Most creators pass the new object through
 * labelled, and those for textures and pipelines return nil before asking the device if the
 * format, surface or function they need is missing. The only state kept between calls is the
 * parsed environment options, the counter for cycling through devices and the cached answer of
 * can_use_quarn.
 */
#include "gpu/quarn-utilities.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "Basework/Error.h"
#include "Plexa/DeviceWork.h"
#include "Quarn/Errors.h"
#include "core/log.h"
#include "core/signpost.h"
#include "device/texture-size.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "gpu/quarn-formats.h"
#include "surface/surface.h"

using namespace VL;

namespace {

// Does nothing to a null object, so creators can pass on the result of a failed creation without a
// check of their own.
template <class T>
Ref<T> labelled(Ref<T> object, const char* label) {
  if (object && label && VL_ENABLE_QUARN_LABEL()) object->setLabel(label);
  return object;
}

QRNRegion whole(const Ref<QRNTexture>& t) { return {{}, {t->width(), t->height(), 1}}; }

// Words that may follow the number in "VL_ENABLE_QUARN_GPU".
struct DeviceOptions {
  bool noExternal = false, allowLowPower = false, cycle = false;

  // Runs once, for the static in VLQuarnCopyDefaultDevice, so a later change of the variable does
  // not alter these options.
  DeviceOptions() {
    const char* text = std::getenv("VL_ENABLE_QUARN_GPU");
    if (!text || !*text) return;
    vl_logger_render().log(BWLog::Info, "VL_ENABLE_QUARN_GPU device options:\n");
    // A word counts wherever it occurs in the text, whatever separates it from the rest, but its
    // case must match: "1,no-external,cycle-devices" sets noExternal and cycle.
    for (const auto& [word, option] :
         {std::pair{"no-external", &noExternal}, {"allowLowPower", &allowLowPower}, {"cycle-devices", &cycle}}) {
      *option = std::strstr(text, word);
      vl_logger_render().log(BWLog::Info, " %s%s\n", word, *option ? " (set)" : "");
    }
  }
};
}  // namespace

Ref<QRNDevice> VLQuarnCopyDefaultDevice(QuarnDeviceChoice choice) {
  if (!VL_ENABLE_QUARN_GPU()) return nullptr;
  static const DeviceOptions options;
  static std::atomic<size_t> turn;
  const auto& all = QRNCopyAllDevices();
  // Cycling comes before the preferences and the headless test, so neither applies to it. With
  // three devices, successive calls return entries 0, 1, 2 and 0 again. The counter is atomic, so
  // concurrent callers take separate turns.
  if (options.cycle && !all.empty()) return all[turn++ % all.size()];
  const bool allowLowPower = choice.allowLowPower || options.allowLowPower;
  const bool preferRemovable = choice.preferRemovable && !options.noExternal;
  const Ref<QRNDevice>& usual = QRNCreateSystemDefaultDevice();
  Ref<QRNDevice> same, lowPower, removable;
  for (const Ref<QRNDevice>& d : all) {
    if (d->isHeadless()) continue;
    const bool isUsual = d->registryID() == usual->registryID();
    if (d->isLowPower() && !lowPower) lowPower = d;
    // The first removable device is kept, unless the system's default is removable too: that one
    // replaces an earlier find.
    if (d->isRemovable() && (!removable || isUsual)) removable = d;
    if (isUsual) same = d;
  }
  // Low power goes before removable, and a preference that no device meets falls through to the
  // next choice. The last choice is the list's own entry for the system's default, which stays nil
  // if that device is headless or not in the list.
  return allowLowPower && lowPower ? lowPower : preferRemovable && removable ? removable : same;
}

bool can_use_quarn() {
  // The initializer of a static runs once even if several threads arrive together, so later calls
  // cost only a read and do not repeat the messages.
  static const bool can = [] {
    if (!VL_ENABLE_QUARN_GPU()) {
      vl_logger_render().log(BWLog::Error, "Quarn disabled via VL_ENABLE_QUARN_GPU envar.");
      return false;
    }
    const bool found = VLQuarnCopyDefaultDevice({.allowLowPower = true})->canCompile();
    if (!found) vl_logger_render().log(BWLog::Default, "No Quarn renderer available.");
    return found;
  }();
  return can;
}

VLQuarnDeviceLimits VLQuarnDeviceGetLimits(const Ref<QRNDevice>& d) {
  // The smaller side bounds both dimensions, so that one number serves for width and height: 16384
  // by 8192 gives 8192, which then goes through allowed_texture_size.
  const uint64_t side = std::min(d->maxTextureWidth2D(), d->maxTextureHeight2D());
  // These values fill VLQuarnDeviceLimits by position. Its fields share one type, so a change of
  // their order there must be made here too, or values would end up in the wrong field without an
  // error.
  return {VL::allowed_texture_size(side),
          std::min(d->maxComputeTextures(), d->maxComputeSamplers()),
          d->maxBufferLength(),
          d->plexaReadOnlyTextureAlignmentBytes(),
          d->plexaTextureAlignmentBytes(),
          d->sharedMemorySize(),
          d->dedicatedMemorySize()};
}

Ref<QRNCommandQueue> VLQuarnCommandQueueCreate(const char* label, const Ref<QRNDevice>& device) {
  return labelled(device->newCommandQueue(), label);
}
void VLQuarnCommandQueueSetPriority(const Ref<QRNCommandQueue>& queue, int priority) {
  // The device's scale runs the other way, and only the sign of the argument counts: -5 becomes 2,
  // 0 stays in the middle as 1, and 3 becomes 0.
  queue->setGPUPriority(priority < 0 ? 2 : priority == 0 ? 1 : 0);
}

Ref<QRNCommandBuffer> VLQuarnCommandBufferCreate(const char* label, const Ref<QRNCommandQueue>& queue) {
  return labelled(queue->commandBuffer(), label);
}

void VLQuarnCommandBufferAddCompletionHandler(const Ref<QRNCommandBuffer>& buffer, QRNCommandBuffer::Handler block) {
  // Without a block no handler is added at all, so errors of such a buffer are not logged here
  // either.
  if (!block) return;
  buffer->addCompletedHandler([block = std::move(block)](QRNCommandBuffer& done) {
    const Ref<BWError> error = done.error();
    // Cancelled work is not worth an error in the log. The block is called in either case, and has
    // to look at the status itself.
    if (error && done.status() == QRNCommandBufferStatusError && error->code() != kQRNErrorCancelled)
      vl_logger_render().log(BWLog::Error, "Error excuting command buffer = %{public}@ (%{public}s)",
                             error->description(), done.label());
    block(done);
  });
}

void VLQuarnCommandBufferMarkInterval(const Ref<QRNCommandBuffer>& buffer, uint64_t id, const char* name,
                                      const std::string& message) {
  // The two handlers share this optional. The signpost begins when the first one creates it and
  // ends when the second destroys it; if the buffer completes without having been scheduled, the
  // reset finds it empty and does nothing. The message is copied into the handler, but the name is
  // kept as a pointer and must stay valid until the handler has run.
  const auto interval = std::make_shared<std::optional<VL::Signpost>>();
  buffer->addScheduledHandler(
      [=](QRNCommandBuffer&) { interval->emplace(vl_signpost_log_render(), id, name, "%s", message); });
  buffer->addCompletedHandler([=](QRNCommandBuffer&) { interval->reset(); });
}

void VLQuarnCommandBufferWaitUntilCompleted(const Ref<QRNCommandBuffer>& buffer) {
  // Only a committed buffer is waited for. With any other, the call logs and returns at once, so a
  // return does not prove that the work was done.
  if (buffer->status() >= QRNCommandBufferStatusCommitted) return buffer->waitUntilCompleted();
  vl_logger_render().log(BWLog::Default,
                         "Quarn command buffer was not committed due to some compile/render failure.\n");
}
double VLQuarnCommandBufferGetGPUTime(const QRNCommandBuffer& buffer) {
  return buffer.status() >= QRNCommandBufferStatusCompleted ? buffer.GPUEndTime() - buffer.GPUStartTime() : -1.0;
}

void VLQuarnCommandBufferCopyTexture(const Ref<QRNCommandBuffer>& buffer, const Ref<QRNTexture>& to,
                                     const Ref<QRNTexture>& from, IPoint place, const IRect& region) {
  // A negative origin is dropped, not clipped: the casts below would turn -1 into 2^64 - 1.
  // Callers get no sign that nothing was copied.
  if (!buffer || !to || !from || place.x < 0 || place.y < 0 || region.x < 0 || region.y < 0) return;
  const auto blit = buffer->blitCommandEncoder();
  blit->copyFromTexture(from, 0, {static_cast<uint64_t>(region.x), static_cast<uint64_t>(region.y), 0},
                        {region.width, region.height, 1}, to, 0,
                        {static_cast<uint64_t>(place.x), static_cast<uint64_t>(place.y), 0});
  blit->endEncoding();
}

static QRNTextureDescriptor textureDescriptor(uint32_t format, uint64_t width, uint64_t height, uint32_t usage) {
  QRNTextureDescriptor d;
  d.pixelFormat = format, d.width = width, d.height = height, d.usage = usage;
  return d;
}

Ref<QRNTexture> VLQuarnTextureCreate(const char* label, const Ref<QRNDevice>& device, uint32_t format, uint64_t width,
                                     uint64_t height, uint32_t usage) {
  if (!format) return nullptr;
  QRNTextureDescriptor d = textureDescriptor(format, width, height, usage);
  // Only exactly this pair of flags gets private storage. One more flag, such as the render target
  // that QuarnTextureManager adds, leaves the descriptor's default mode.
  if (usage == (QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite)) d.storageMode = QRNStorageModePrivate;
  return labelled(device->newTextureWithDescriptor(d), label);
}

Ref<QRNTexture> VLQuarnTextureCreateFromPaddedPlexa(uint64_t width, uint64_t height, const char* label,
                                                    const Ref<QRNDevice>& device, const Ref<Plexa>& surface,
                                                    uint64_t plane, uint32_t format, uint32_t usage) {
  // The size is the caller's and need not be that of the plane, so a texture can leave out a
  // surface's padding. VLQuarnTextureCreateFromPlexa passes the plane's own size instead.
  if (!surface || !width || !height || !format) return nullptr;
  return labelled(device->newTextureWithDescriptor(textureDescriptor(format, width, height, usage), surface, plane),
                  label);
}

Ref<QRNTexture> VLQuarnTextureCreateFromPlexa(const char* label, const Ref<QRNDevice>& device,
                                              const Ref<Plexa>& surface, uint64_t plane, uint32_t format,
                                              uint32_t usage) {
  if (!surface) return nullptr;
  const PlexaPlane& p = PlexaGetPlane(surface, plane);
  return VLQuarnTextureCreateFromPaddedPlexa(p.width, p.height, label, device, surface, plane, format, usage);
}

void VLQuarnTextureGetBytes(const Ref<QRNTexture>& t, void* bytes, uint64_t rowBytes) {
  t->getBytes(bytes, rowBytes, whole(t));
}
void VLQuarnTextureSetBytes(const Ref<QRNTexture>& t, const void* bytes, uint64_t rowBytes) {
  t->replaceRegion(whole(t), bytes, rowBytes);
}

PixelMemory VLQuarnTextureGetMemory(const Ref<QRNTexture>& t) {
  // The length counts whole rows with their padding: 100 rows of 512 bytes give 51200, even if the
  // pixels fill only 400 bytes of each.
  const QRNTexture::Memory m = t->memory();
  return {m.first, m.bytesPerRow * t->height(), m.bytesPerRow,
          QRNPixelFormatGetInfoForDevice(nullptr, t->pixelFormat()).bytesPerPixel};
}

Ref<Plexa> VLQuarnTextureCopyPlexa(const Ref<QRNTexture>& t) {
  const Ref<Plexa> whole = t->plexa();
  const PixelFormat format = VLFormatFromVLQuarnTextureFormat(t->pixelFormat());
  const bool isWhole = PlexaGetWidth(whole) == t->width() && PlexaGetHeight(whole) == t->height();
  // The surface itself will do if the texture shows all of it in the same format, or if the
  // texture's format has no counterpart here. Otherwise it needs a view: a 960 by 540 texture on
  // the second plane of a 1920 by 1080 surface gets a surface of 960 by 540, built on the
  // texture's own address and row length.
  if (!whole || !format || (isWhole && format == format_from_Plexa(whole))) return whole;
  const auto [first, rowBytes] = t->memory();
  const Ref<Plexa> shown = CreateSurfaceWrapped(t->width(), t->height(), PixelFormatType_from_format(format), rowBytes,
                                                const_cast<uint8_t*>(first));
  PlexaSetWhole(shown, whole);
  return shown;
}

// Texture coordinates count pixels.
Ref<QRNSamplerState> VLQuarnSamplerCreate(const char* label, const Ref<QRNDevice>& device, SampleMode sample,
                                          EdgeMode edge) {
  QRNSamplerDescriptor d;
  // One filter serves for shrinking and enlarging. Modes other than Linear give nearest, and edges
  // other than Black clamp to the edge.
  d.minFilter = d.magFilter = sample == SampleMode::Linear ? QRNSamplerFilterLinear : QRNSamplerFilterNearest;
  d.sAddressMode = d.tAddressMode =
      edge == EdgeMode::Black ? QRNSamplerAddressModeClampToZero : QRNSamplerAddressModeClampToEdge;
  d.normalizedCoordinates = false;
  // The label goes into the descriptor before creation, whereas labelled would set it on the
  // finished object.
  if (label && VL_ENABLE_QUARN_LABEL()) d.label = label;
  return device->newSamplerStateWithDescriptor(d);
}

Ref<QRNComputePipelineState> CreateComputePipelineState(const Ref<QRNDevice>& device, const Ref<QRNFunction>& function,
                                                        const QRNBinaryArchives& archives) {
  if (!function) return nullptr;
  const QRNComputePipelineDescriptor d{function, archives, function->label()};
  Ref<BWError> error, ignored;
  // If the lowest bit is set, a trial run looks for the pipeline in the archives alone. A hit is
  // returned at once. A miss is logged and goes on to the ordinary creation below, which gets the
  // same archives but no option to fail on a miss, so a miss alone does not make the function
  // fail.
  if (VL_LOG_BIN_ARCHIVE_MISS() & 1) {
    if (archives.empty()) {
      vl_logger_compile().log(BWLog::Default, "No binary archive avaialble to find PSO for function %{public}@\n",
                              function->name());
    } else if (auto found = device->newComputePipelineStateWithDescriptor(d, QRNOptionFailOnBinaryArchiveMiss, nullptr,
                                                                          &ignored)) {
      return found;
    } else {
      vl_logger_compile().log(BWLog::Default, "Failed to find PSO for function %{public}@ in the binary archive\n",
                              function->name());
    }
  }
  auto made = device->newComputePipelineStateWithDescriptor(d, 0, nullptr, &error);
  if (!made)
    vl_logger_compile().log(BWLog::Error, "Quarn compute pipeline state creation failed: %{public}@\n",
                            error->localizedDescription());
  return made;
}
