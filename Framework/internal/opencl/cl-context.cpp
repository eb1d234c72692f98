/*
 * Sets up OpenCL rendering on the CPU, answers which formats, sizes and arguments it can take, and
 * connects pixels to kernels. A source of any kind becomes a device texture through `textures_`,
 * is kept in `bound_`, and ends in bind_intermediate(), which fills two parameters of the kernel
 * in `kernel_`; without a current kernel, binding fails. A destination is wrapped as an image in
 * `destination_`, and a surface also stays locked by `destinationLock_`. Setting a destination
 * first drops the previous one, so a context has one at most.
 */
#include "opencl/cl-context.h"

#include "Lattix/Image.h"
#include "Work/Limits.h"
#include "core/log.h"
#include "device/texture-size.h"
#include "format/swizzle.h"
#include "graph/nodes/sources/texture-node.h"
#include "kernel-library/shader-builder.h"
#include "opencl/cl-formats.h"
#include "opencl/cl-program.h"
#include "render/textures/sampler-binding.h"
#include "software/cpu-facts.h"
#include "values/bitmap.h"

namespace VL {

using wrapcl::cl;

// The guard is a temporary, so the answer holds only for the moment of the call. Each kernel's
// pass keeps a guard of its own.
static bool canUseDriver() { return wrapcl::cpuDevice() && wrapcl::DriverGuard(); }

bool can_use_clsw() {
  const char* obstacle = !VL_ENABLE_CL_CPU() ? "Software-OpenCL disabled via VL_ENABLE_CL_CPU envar."
                         : !canUseDriver()   ? "No Software-OpenCL renderer available."
                                             : nullptr;
  // The flag is touched only if there is an obstacle, so a successful call doesn't use up the one
  // message, and of several threads just one logs it.
  static std::atomic_flag told;
  if (obstacle && !told.test_and_set()) vl_logger_api().log(BWLog::Error, "%{public}s", obstacle);
  return !obstacle;
}

// OpenCL contexts stay on the CPU, and hand no render to a GPU.
static ContextOptions onProcessor(ContextOptions o) {
  if (!o.workingFormat) o.workingFormat = kVLFormatRGBAh;
  o.cpuOnly = true;
  return o;
}

// The known drivers have no queues with priorities, so the setting is only checked for errors.
static void check_queue_priority() {
  static std::atomic_flag checked;
  const char* asked = VL_COMMAND_QUEUE_PRIORITY();
  if (asked && std::string_view(asked) != "high" && std::string_view(asked) != "low" && !checked.test_and_set())
    vl_logger_render().log(BWLog::Error,
                           "Unknown dispatch queue priority flag (%{public}s). Currently only support high and low.\n",
                           asked);
}

CLModernContext::CLModernContext(const ContextOptions& o)
    : Context(onProcessor(o)), device_(*wrapcl::cpuDevice()), textures_(*this, device_, stats_) {
  init();
}
// A copy shares the device but makes its own queue, statistics and textures. Bound sources, the
// destination and the switch dictionary aren't taken over.
CLModernContext::CLModernContext(const CLModernContext& other)
    : Context(other), device_(other.device_), textures_(*this, device_, stats_) {
  init();
}

void CLModernContext::init() {
  check_queue_priority();
  if (!canUseDriver()) return;
  cl_int error = CL_SUCCESS;
  // Profiling must be on, since Pass::ended() reads a kernel's start and end from its event.
  // Without a queue, set_destination() refuses every destination.
  queue_.reset(cl.CreateCommandQueue(device_.context, device_.id, CL_QUEUE_PROFILING_ENABLE, &error));
  if (!queue_)
    vl_logger_render().log(BWLog::Error, "Unable to create OpenCL command queue. OpenCL error = %d\n", error);
  // Values such as 2 or -1 turn the kernel statistics on; with 0 or 1 they stay empty, and the
  // destructor prints nothing.
  if (VL_PRINT_TIME() > 1 || VL_PRINT_TIME() < 0) kernelStats_.emplace();
}

CLModernContext::~CLModernContext() {
  clearMainProgramCache();
  if (!kernelStats_) return;
  x_log_text(kernelStats_->report());
  stats_.print();
}

std::string CLModernContext::deviceName() const { return processor_name(); }

BWDictionary* CLModernContext::switch_dictionary() const {
  // Built at the first request and owned by the context. After invalidate_switch_dictionary() the
  // next call builds a new one.
  if (!switchDictionary_) switchDictionary_ = cpu_switch_dictionary(*this);
  return switchDictionary_.get();
}
void CLModernContext::invalidate_switch_dictionary() { switchDictionary_ = nullptr; }

bool CLModernContext::format_is_directly_supported_for_input(PixelFormat f) const {
  if (!format_is_ycc_biplanar(f))
    return wrapcl::Image::canShow(device_, cl_image_format_for_format(f), CL_MEM_READ_ONLY);
  // A biplanar format counts as supported only if the format of each of its planes is.
  return format_is_directly_supported_for_input(format_of_plane_old(f, 0)) &&
         format_is_directly_supported_for_input(format_of_plane_old(f, 1));
}

bool CLModernContext::format_is_directly_supported_for_output(PixelFormat f, DestinationType) const {
  return wrapcl::Image::canShow(device_, cl_image_format_for_format(f), CL_MEM_WRITE_ONLY);
}

// No OpenCL kernel writes two planes: a loop on the CPU fills the chroma of such destinations.
uint32_t CLModernContext::supported_compute_features() const { return kComputeScatter | kComputePackWords; }

uint64_t CLModernContext::max_texture_size() const {
  return allowed_texture_size(std::min<uint64_t>(device_.imageSide, kPlexaMaximumWidth));
}

uint64_t CLModernContext::max_device_memory() const {
  return std::min<uint64_t>(device_.allocationBytes, work::usableMemory());
}

Ref<MainProgram> CLModernContext::createMainProgram(const ProgramRequest& request, ObjectArray& arguments) {
  return CLMainProgram::create(*this, device_, request, arguments);
}

void CLModernContext::createArguments(const MainProgram&, const ProgramRequest& request, ObjectArray& arguments) {
  generate_arguments(*this, request, arguments);
}

// Halves are passed as floats, vectors of three numbers take the space of four, and every matrix that of 4 × 4.
size_t CLModernContext::kernel_argument_size(KernelArgumentType t) const {
  // The 24 bytes are a cl_mem of 8 and the four 32-bit numbers from cl_reading(). A type that
  // isn't a texture must not exceed kMatrix: bind_arguments() reads this many bytes from an array
  // of 16 floats, and generate_code() does the same.
  constexpr size_t kPixelsAndReading = 24, kMatrix = 64;
  switch (t) {
    case kArgument_sample:
    case kArgument_sampler2D: return kPixelsAndReading;
    case kArgument_sampler:
    case kArgument_image_chroma: return Context::kernel_argument_size(t) + kPixelsAndReading;
    case kArgument_int:
    case kArgument_uint:
    case kArgument_half: return 4;
    case kArgument_int2:
    case kArgument_uint2:
    case kArgument_half2: return 8;
    case kArgument_int3:
    case kArgument_int4:
    case kArgument_uint3:
    case kArgument_uint4:
    case kArgument_float3:
    case kArgument_half3:
    case kArgument_half4: return 16;
    case kArgument_float2x2:
    case kArgument_float3x3:
    case kArgument_half2x2:
    case kArgument_half3x3:
    case kArgument_half4x4:
    case kArgument_sampler_transform: return kMatrix;
    default: return Context::kernel_argument_size(t);
  }
}

bool CLModernContext::bind_intermediate(const Texture& texture, SamplerSlot slot) {
  // The edge mode is checked here because the flags below can express only two: clamped, or else
  // black.
  if (!texture || !kernel_ || !supports_edge_mode(slot.edge)) return false;
  const auto index = static_cast<cl_uint>(slot.argument);
  const CLImage& image = CLImage::of(texture);
  // The image goes to the slot's own index and the way to read it to the next one, which is why
  // bind_arguments() moves on by two parameters after a texture.
  return kernel_->set_argument(index, image.memory()) &&
         kernel_->set_argument(
             index + 1, cl_reading(image.pixels(), slot.sample != SampleMode::Nearest, slot.edge == EdgeMode::Clamp));
}

bool CLModernContext::bind_source(DeviceTextureManager::Source source, SamplerSlot slot) {
  // The source goes into `bound_` before it is bound, so its texture stays alive until start()
  // hands the list to the pass, which keeps it until the kernel has run.
  return source && bind_intermediate(bound_.emplace_back(std::move(source))->texture, slot);
}

bool CLModernContext::bind_surface(Plexa* surface, int32_t plane, const TextureDescriptor& d, bool, SamplerSlot slot) {
  // Each plane is a texture of its own, in the format of that plane and not in that of the whole
  // surface.
  return surface && bind_source(textures_.texture_for_Plexa(Ref<Plexa>(surface), static_cast<size_t>(plane),
                                                            texture_of_plane(d, plane).format),
                                slot);
}

bool CLModernContext::bind_lximage(LXImage* image, const TextureDescriptor& d, SamplerSlot slot) {
  return image && bind_source(textures_.texture_for_LXImage(Ref<LXImage>(image), d.format), slot);
}

bool CLModernContext::bind_texture(const ClientTexture& texture, SamplerSlot slot) {
  return bind_source(textures_.texture_for_GL(texture), slot);
}

Context::TextureAccess CLModernContext::texture_access(const ClientTexture& t) const {
  return t.is_gl() ? TextureAccess::Direct : TextureAccess::None;
}

bool CLModernContext::set_destination(const wrapcl::Pixels& pixels, PixelFormat format, const char* kind) {
  if (!queue_ || !canUseDriver()) return false;
  destinationFormat_ = format;
  if (destination_.emplace(device_, pixels, CL_MEM_WRITE_ONLY).handle()) return true;
  vl_logger_render().log(
      BWLog::Error, "Unable to create OpenCL %{public}s destination mem object for format %{public}s. CL err = %d\n",
      kind, name_for_format(format), destination_->error());
  // This comes after the message, which still needs the error kept in the image.
  unset_destination();
  return false;
}

bool CLModernContext::set_bitmap_destination(Bitmap* bitmap, LXSize size, const TextureDescriptor& d, uint64_t xmul) {
  unset_destination();
  if (!bitmap || !bitmap->pixels) return false;
  // Only the width is multiplied: a bitmap 100 wide with an `xmul` of 4 becomes an image of 400
  // pixels a row, and its height stays the same.
  return set_destination({bitmap->pixels, static_cast<size_t>(size.width) * xmul, static_cast<size_t>(size.height),
                          bitmap->rowBytes, cl_image_format_for_format(d.format)},
                         d.format, "bitmap");
}

bool CLModernContext::set_surface_destination(Plexa* surface, LXSize size, const TextureDescriptor& d) {
  unset_destination();
  const Ref<Plexa> kept(surface);
  if (!surface || PlexaGetPlaneCount(kept) > 1) return false;
  // The lock is taken before the address of the pixels is asked for, and is held until
  // unset_destination(), so that it covers the time in which kernels write.
  destinationLock_.emplace(kept, 0);
  const ISize pixels{static_cast<uint64_t>(size.width), static_cast<uint64_t>(size.height)};
  return set_destination(cl_pixels_of(kept, 0, d.format, pixels), d.format, "Plexa");
}

void CLModernContext::unset_destination() {
  // The image goes before the lock, since it refers to the surface's memory.
  destination_.reset();
  destinationLock_.reset();
  destinationFormat_ = kVLFormatNil;
}

}  // namespace VL
