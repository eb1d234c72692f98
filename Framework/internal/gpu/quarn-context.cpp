/*
 * Sets up a device context, answers which formats and kernels it can take, makes main programs,
 * and keeps the state that a render works with. Setting a destination replaces destination_, and
 * unset_destination() lets go of it, except for a bitmap that is yet to be read back. The bind
 * functions for surfaces and images make a texture and end in bind_intermediate(), which stores it
 * in bound_ with a sampler. Format questions are settled with the device numbers from
 * quarn-formats, where 0 means that there is none.
 */
#include "gpu/quarn-context.h"

#include "Basework/Array.h"
#include "Basework/Dictionary.h"
#include "Basework/Value.h"
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"
#include "core/log.h"
#include "core/timer.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "format/swizzle.h"
#include "gpu/kernel-archive.h"
#include "gpu/kernel-set.h"
#include "gpu/quarn-formats.h"
#include "gpu/quarn-program.h"
#include "gpu/quarn-texture-manager.h"
#include "graph/nodes/sources/texture-node.h"
#include "graph/programs/program-node.h"
#include "kernel-library/quarn-kernel.h"
#include "kernel-library/shader-builder.h"
#include "render/textures/sampler-binding.h"
#include "software/sw-context.h"
#include "surface/surface.h"
#include "values/bitmap.h"

namespace VL {

static ContextOptions withFormat(ContextOptions o) {
  if (!o.workingFormat) o.workingFormat = kVLFormatRGBAh;
  return o;
}

// The members are initialised in the order in which the header declares them, and that order
// matters: device_ comes from queue_, and limits_ needs device_. The texture manager gets a
// context whose constructor is still running, so its own constructor can't count on samplers_,
// which are made in the body.
template <class From>
QuarnContext::QuarnContext(const From& from, Ref<QRNCommandQueue> queue, const char* label)
    : Context(from),
      queue_(std::move(queue)),
      device_(queue_->device()),
      label_(label),
      limits_(VLQuarnDeviceGetLimits(device_)),
      archive_(KernelArchive::ofAllNamed(index())),
      textures_(std::make_unique<QuarnTextureManager>(*this)) {
  // The indices are the results of the comparisons: nearest with black edges is [0][0], linear
  // with clamped edges is [1][1]. bind_intermediate() relies on this layout.
  for (const SampleMode sample : {SampleMode::Nearest, SampleMode::Linear})
    for (const EdgeMode edge : {EdgeMode::Black, EdgeMode::Clamp})
      samplers_[sample == SampleMode::Linear][edge == EdgeMode::Clamp] =
          VLQuarnSamplerCreate(label_, device_, sample, edge);
  // Without a device there is nothing to compile for, so no kernels are loaded ahead either.
  if (!device_) return;
  device_->prepareCompiler();
  KernelSet::prepare();
}
QuarnContext::QuarnContext(Ref<QRNCommandQueue> queue, const char* label, const ContextOptions& o)
    : QuarnContext(withFormat(o), std::move(queue), label) {}
QuarnContext::QuarnContext(const Context& other, const char* label)
    : QuarnContext(other, VLQuarnCommandQueueCreate(label, VLQuarnCopyDefaultDevice({other.allowLowPower})), label) {}
// The cast picks the constructor for a plain Context. Of the QuarnContext part only queue and
// label are taken over; destination, bound inputs, samplers and texture manager start afresh.
QuarnContext::QuarnContext(const QuarnContext& other)
    : QuarnContext(static_cast<const Context&>(other), other.queue_, other.label_) {}

// Has to happen here: the base class is destroyed only after queue_, device_ and archive_ are
// gone, and the cached programs would outlast them.
QuarnContext::~QuarnContext() { clearMainProgramCache(); }

Ref<Context> QuarnContext::QRNShadow(Context& other) {
  return other.shadow([&] { return can_use_quarn() ? make<QuarnContext>(other, kIdentifier) : nullptr; });
}
Ref<Context> QuarnContext::SWShadow() {
  return shadow([&] { return make<SWContext>(static_cast<const Context&>(*this)); });
}

// The first match wins, so a low-power device with unified memory is still "quarn-LP".
const char* QuarnContext::name() const {
  return device_->isLowPower()         ? "quarn-LP"
         : device_->isRemovable()      ? "quarn-EG"
         : device_->hasUnifiedMemory() ? "quarn"
                                       : "quarn-DG";
}
std::string QuarnContext::deviceName() const {
  const std::string name = device_->name();
  return name.empty() ? "Unknown Quarn Device" : name;
}

// Built on the first call and reused until invalidate_switch_dictionary(), so a new working format
// or color space shows up only after that. The context owns the result; a caller that needs it for
// longer must take a reference.
BWDictionary* QuarnContext::switch_dictionary() const {
  if (switchDictionary_) return switchDictionary_.get();
  switchDictionary_ = make<BWDictionary>();
  switchDictionary_->set("kContextInfoSupportsQKB", QKBSupportsQRNDevice(device_.get()));
  switchDictionary_->set("kContextInfoIsQuarn", true);
  switchDictionary_->set("kContextInfoWorkingFormat", workingFormat);
  if (const auto space = workingColorSpace()) switchDictionary_->set("kContextInfoWorkingSpace", space);
  return switchDictionary_.get();
}

TextureManager& QuarnContext::texture_manager() { return *textures_; }

// Prefers the plane's own format and falls back to the older mapping without testing it, so the
// result alone doesn't prove that the device can read it.
PixelFormat QuarnContext::supported_plane_format(PixelFormat f, uint64_t plane) const {
  const PixelFormat own = format_of_plane(f, static_cast<int>(plane));
  return format_is_directly_supported_for_input(own) ? own : format_of_plane_old(f, static_cast<int>(plane));
}

bool QuarnContext::format_is_directly_supported_for_input(PixelFormat f) const {
  if (f == kVLFormatNil) return false;
  if (!format_is_ycc_biplanar(f)) return formatIsReadable(device_, VLQuarnFormatForFormat(f, false));
  // Both planes have to be readable under the same mapping; one plane from each isn't enough.
  const auto both = [&](auto planeOf) {
    return format_is_directly_supported_for_input(planeOf(f, 0)) &&
           format_is_directly_supported_for_input(planeOf(f, 1));
  };
  return both(format_of_plane) || both(format_of_plane_old);
}

// A8 is refused although it has a device number. YCC surfaces are written plane by plane in other
// formats, see set_surface_destination().
bool QuarnContext::format_is_directly_supported_for_output(PixelFormat f, DestinationType) const {
  return f != kVLFormatA8 && !format_is_ycc(f) && formatIsWritable(device_, VLQuarnFormatForFormat(f, false));
}

bool QuarnContext::supports_sRGB_texture_for_format(PixelFormat f, uint8_t usage) const {
  // This usage has device formats of its own instead of the plain and sRGB pair below.
  if (usage == kSRGBReadUnderAlpha)
    return formatIsReadable(device_, VLQuarnFormatForSource({f, TextureDescriptor::kUnderAlpha}));
  const uint32_t plain = VLQuarnFormatForFormat(f, false), srgb = VLQuarnFormatForFormat(f, true);
  // Equal numbers mean that there is no sRGB variant: kVLFormatR16 gives 20 twice, while
  // kVLFormatRGBA8 gives 70 and 71. A format without a device number gives 0 twice and fails here
  // too.
  if (srgb == plain || usage < kSRGBRead || usage > kSRGBReadWrite) return false;
  return usage & kSRGBWrite ? formatIsWritable(device_, srgb) : formatIsReadable(device_, srgb);
}

uint32_t QuarnContext::supported_compute_features() const {
  return kComputeScatter | kComputePackWords | kComputeWriteYCC | kComputeSIMDGroups;
}

void QuarnContext::add_archive(const std::string& name) {
  KernelArchivePair pair = KernelArchive::named(name);
  // With archived kernels switched off, or an empty pair for this name, the context stays as it
  // is. Otherwise the addition is also seen by whoever holds the shared archive().
  if (!VL_USE_ARCHIVED_KERNELS() || !pair) return;
  vl_logger_render().log(BWLog::Info, "Context[%d] uses %{public}@ archive", index(), name);
  archive_->add(std::move(pair));
}

// Collects the ways to link a kernel as bits; 0 means that there is none. A kernel with a
// QuarnKernel adds either stitchable or extern, while a built-in one from the stitchable set adds
// both.
uint8_t QuarnContext::kernel_links(const Kernel& kernel) const {
  const uint8_t source = kernel.source() ? kLinkSource : 0;
  if (const QuarnKernel* own = kernel.quarn_kernel()) {
    // The setting can rule out the function only if there is source to use instead.
    if ((source && !VL_USE_QRN_DAG_FOR_VLKL_SRC()) || !own->mayHaveFunction()) return source;
    return source | (own->stitchable() ? kLinkStitchable : kLinkExtern);
  }
  if (!kernel.is_builtin()) return source;
  // The stitchable and the linkable set have the same functions, so the second one is loaded only where it is needed.
  if (KernelSet::stitchable().contains(kernel.name())) return source | kLinkStitchable | kLinkExtern;
  return KernelSet::linkable().contains(kernel.name()) ? source | kLinkExtern : source;
}

// Generates source if the DAG is switched off or can't be made for this request. Nil if no source
// comes out either.
Ref<MainProgram> QuarnContext::createMainProgram(const ProgramRequest& request, ObjectArray& arguments) {
  if (VL_ENABLE_QUARN_DAG())
    if (Ref<MainProgram> program = create_quarn_dag(request, *this, arguments)) return program;
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), request.program.index(),
                                   "create_main_program_quill", 0);
  GeneratedProgram generated = generate_program(*this, request, arguments);
  if (generated.source.empty()) return nullptr;
  return make<QuarnMainProgram>(*this, request.name, std::move(generated.source), std::move(generated.arguments));
}

// The type tells which way createMainProgram() went. The arguments must be made the same way,
// since bind_arguments() matches them to the program by position.
void QuarnContext::createArguments(const MainProgram& program, const ProgramRequest& request, ObjectArray& arguments) {
  if (program.type() == Type::QuarnDAG)
    create_quarn_args(request, *this, arguments);
  else
    generate_arguments(*this, request, arguments);
}

bool QuarnContext::bind_intermediate(const Texture& texture, SamplerSlot slot) {
  const auto index = static_cast<size_t>(slot.argument);
  // The cast turns a negative argument into a huge index, so one comparison covers both ends: 0 to
  // 29 pass, 30 and above are refused.
  if (!texture || index >= kPlaneTexture - 1) return false;
  // Arguments may be bound in any order; entries that are skipped stay empty.
  if (bound_.size() <= index) bound_.resize(index + 1);
  // Every mode but nearest gets a linear sampler, and every edge but clamp a black one, as there
  // are just these four samplers.
  bound_[index] = {plane_of(texture), samplers_[slot.sample != SampleMode::Nearest][slot.edge == EdgeMode::Clamp]};
  return true;
}

bool QuarnContext::bind_texture(const ClientTexture& texture, SamplerSlot slot) {
  return bind_intermediate(texture.id, slot);
}

bool QuarnContext::bind_surface(Plexa* surface, int32_t plane, const TextureDescriptor& d, bool, SamplerSlot slot) {
  if (!surface) return false;
  const auto n = static_cast<uint64_t>(plane);
  const bool two = PlexaGetPlaneCount(Ref<Plexa>(surface)) == 2;
  // A surface with two planes is read plane by plane in formats without sRGB, so d.srgb counts
  // only for the others.
  const uint32_t format =
      two ? VLQuarnFormatForFormat(supported_plane_format(d.format, n), false) : VLQuarnFormatForSource(d);
  const Ref<QRNTexture> texture =
      VLQuarnTextureCreateFromPlexa(label_, device_, Ref<Plexa>(surface), n, format, QRNTextureUsageShaderRead);
  // A Texture is just an address. The local reference keeps the object alive until bound_ has one
  // of its own.
  return bind_intermediate(texture_of(texture), slot);
}

// For images without a surface: copies their pixels to a texture.
bool QuarnContext::bind_lximage(LXImage* image, const TextureDescriptor& d, SamplerSlot slot) {
  // The pixels are requested in d.format because the texture below is made for the same
  // descriptor.
  const Ref<Bitmap> bitmap = image ? pixels_for_texture(*this, Ref<LXImage>(image), d.format) : nullptr;
  if (!bitmap) return false;
  const Ref<QRNTexture> texture = VLQuarnTextureCreate(label_, device_, VLQuarnFormatForSource(d), bitmap->width,
                                                       bitmap->height, QRNTextureUsageShaderRead);
  if (texture) VLQuarnTextureSetBytes(texture, bitmap->pixels, bitmap->rowBytes);
  return bind_intermediate(texture_of(texture), slot);
}

Context::TextureAccess QuarnContext::texture_access(const ClientTexture& t) const {
  const auto texture = as<QRNTexture>(t.object);
  if (!texture) return TextureAccess::None;
  // Compares registry IDs instead of pointers, so two objects for the same device count as one.
  return texture->device()->registryID() == device_->registryID() ? TextureAccess::Direct : TextureAccess::OtherDevice;
}

// If possible, the device writes to the bitmap's memory directly, wrapped as a surface. Otherwise it renders to a
// texture, which readback_bitmap() copies.
bool QuarnContext::set_bitmap_destination(Bitmap* bitmap, LXSize size, const TextureDescriptor& d, uint64_t xmul) {
  const uint32_t format = VLQuarnFormatForFormat(d.format, d.srgb);
  if (!bitmap || !bitmap->pixels || !format) return false;
  // A pixel takes xmul texels side by side: a width of 100 with an xmul of 4 makes a destination
  // 400 wide. The height stays.
  const uint64_t width = static_cast<uint64_t>(size.width) * xmul, height = static_cast<uint64_t>(size.height);
  const Ref<Plexa> wrapped =
      CreateSurfaceWrapped(width, height, PixelFormatType_from_format(d.format), bitmap->rowBytes, bitmap->pixels);
  Ref<QRNTexture> texture =
      VLQuarnTextureCreateFromPlexa(label_, device_, wrapped, 0, format, QRNTextureUsageShaderWrite);
  // With a wrapped surface, the bitmap's memory must stay valid until the device has written to
  // it.
  const bool readBack = !texture;
  // The result of an earlier render mustn't count for the new destination.
  rendered_ = false;
  if (readBack) texture = VLQuarnTextureCreate(label_, device_, format, width, height, QRNTextureUsageShaderWrite);
  destination_ = {{texture, nullptr}, {d.format, d.srgb ? kSRGBTexture : kSRGBLinear}, nullptr, readBack};
  return static_cast<bool>(texture);
}

bool QuarnContext::set_surface_destination(Plexa* surface, LXSize size, const TextureDescriptor& d) {
  const Ref<Plexa> kept(surface);
  if (!surface || !d.format) return false;
  // Replaced as a whole, so that the second plane of an earlier destination can't remain when this
  // surface has only one.
  destination_ = {{}, {d.format, d.srgb ? kSRGBTexture : kSRGBLinear}, nullptr, false};
  if (PlexaGetPlaneCount(kept) == 2) {
    // The formats of the two planes follow from the surface itself; d.format only goes into the
    // descriptor.
    const PixelFormat format = format_from_Plexa(kept);
    for (uint64_t i = 0; i < 2; ++i)
      destination_.planes[i] = VLQuarnTextureCreateFromPlexa(
          label_, device_, kept, i, VLQuarnFormatForFormat(supported_plane_format(format, i), false),
          QRNTextureUsageShaderWrite);
  } else {
    destination_.planes[0] = VLQuarnTextureCreateFromPaddedPlexa(
        static_cast<uint64_t>(size.width), static_cast<uint64_t>(size.height), label_, device_, kept, 0,
        VLQuarnFormatForFormat(d.format, d.srgb), QRNTextureUsageShaderWrite);
  }
  return static_cast<bool>(destination_.planes[0]);
}

bool QuarnContext::set_texture_destination(const Texture& texture, LXSize) {
  if (!texture) return false;
  destination_ = {{plane_of(texture), plane_of(texture, 1)}, {}, nullptr, false};
  bool srgb = false;
  // The caller gives no descriptor, so it is derived from the texture. A device format that can't
  // be translated back becomes kVLFormatNil.
  destination_.descriptor.format = VLFormatFromVLQuarnTextureFormat(destination_.planes[0]->pixelFormat(), &srgb);
  if (srgb) destination_.descriptor.srgb = kSRGBTexture;
  return true;
}
bool QuarnContext::set_texture_destination(std::function<Texture()> provider, LXSize) {
  if (!provider) return false;
  // The provider is only stored here. Planes and descriptor keep their defaults, so
  // destination_descriptor() can't tell the format yet.
  destination_ = {{}, {}, std::move(provider), false};
  return true;
}

// A texture that is yet to be read back stays.
void QuarnContext::unset_destination() {
  // Notes in the application's command buffer which memory the planes stand for. This must come
  // before destination_ is emptied below.
  if (clientBuffer_ && renderMode == RenderMode::Render) {
    const Ref<BWDictionary>& notes = clientBuffer_->userDictionary();
    // The array is made once for a command buffer and then extended, so the notes of several
    // renders add up.
    if (!(*notes)[kPromised]) notes->set(kPromised, make<BWArray>());
    for (const Ref<QRNTexture>& plane : destination_.planes)
      if (plane)
        as<BWArray>((*notes)[kPromised])->push_back(BWValue::of(VLQuarnTextureGetMemory(plane), "VLPixelMemory"));
  }
  if (!destination_.readBack) destination_ = {};
  clientBuffer_ = nullptr;
}

}  // namespace VL
