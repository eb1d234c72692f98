#include "software/sw-context.h"

#include <algorithm>

#include "Plexa/Plexa.h"
#include "Work/Limits.h"
#include "core/log.h"
#include "core/timer.h"
#include "software/cpu-facts.h"
#include "software/software-program.h"
#include "software/sw-texture-manager.h"

namespace VL {

static ContextOptions withDeepFormat(ContextOptions o) {
  if (o.workingFormat != kVLFormatNil && format_bits_per_component(o.workingFormat) <= 8)
    vl_logger_api().log(BWLog::Info, "Software context does not yet support 8bit working format");
  if (format_bits_per_component(o.workingFormat) <= 8) o.workingFormat = kVLFormatRGBAh;
  return o;
}

SWContext::SWContext(const ContextOptions& o)
    : Context(withDeepFormat(o)), textures_(std::make_unique<SWTextureManager>(*this)) {}
SWContext::SWContext(const Context& other)
    : Context(other), textures_(std::make_unique<SWTextureManager>(*this)), priority_(other.priority()) {}
SWContext::~SWContext() { SWContext::unset_destination(); }

std::string SWContext::deviceName() const { return processor_name(); }

BWDictionary* SWContext::switch_dictionary() const {
  if (!switchDictionary_) switchDictionary_ = cpu_switch_dictionary(*this);
  return switchDictionary_.get();
}

bool SWContext::format_is_directly_supported_for_input(PixelFormat f) const {
  switch (f) {
    case kVLFormatA8:
    case kVLFormatARGB8:
    case kVLFormatABGR8:
    case kVLFormatR10p:
    case kVLFormatRG10p:
    case kVLFormatR12:
    case kVLFormatRG12: return true;
    case kVLFormatA2RGB10: return false;
    default: break;
  }
  if (format_is_ycc_biplanar(f))
    return format_is_directly_supported_for_input(format_of_plane(f, 0)) &&
           format_is_directly_supported_for_input(format_of_plane(f, 1));
  return SWContext::format_is_directly_supported_for_output(f, DestinationType::Bitmap);
}

bool SWContext::format_is_directly_supported_for_output(PixelFormat f, DestinationType) const {
  switch (f) {
    case kVLFormatR8:
    case kVLFormatRG8:
    case kVLFormatRGB8:
    case kVLFormatRGBA8:
    case kVLFormatBGRA8:
    case kVLFormatR10:
    case kVLFormatRG10:
    case kVLFormatA2RGB10:
    case kVLFormatA2BGR10:
    case kVLFormatR16:
    case kVLFormatRG16:
    case kVLFormatRGB16:
    case kVLFormatRGBA16:
    case kVLFormatRh:
    case kVLFormatRGh:
    case kVLFormatRGBh:
    case kVLFormatRGBAh:
    case kVLFormatRf:
    case kVLFormatRGf:
    case kVLFormatRGBf:
    case kVLFormatRGBAf: return true;
    default: return false;
  }
}

uint64_t SWContext::max_device_memory() const { return std::min<uint64_t>(work::usableMemory(), UINT32_MAX); }
uint64_t SWContext::max_texture_size() const { return kPlexaMaximumWidth; }

Ref<MainProgram> SWContext::createMainProgram(const ProgramRequest& request, ObjectArray& arguments) {
  return create_sw_dag(request, *this, arguments);
}
void SWContext::createArguments(const MainProgram&, const ProgramRequest& request, ObjectArray& arguments) {
  create_sw_args(request, *this, arguments);
}

// `size` and `xmul` give the size in texels of the texture's format, of which each may hold several pixels
// or a part of one.
bool SWContext::set_bitmap_destination(Bitmap* bitmap, LXSize size, const TextureDescriptor& texture, uint64_t xmul) {
  if (!bitmap || !bitmap->pixels) return false;
  SWContext::unset_destination();
  destinationBitmap_ = bitmap;
  destination_ =
      make<BitmapSampler>(bitmap->pixels, static_cast<uint64_t>(size.width) * xmul, static_cast<uint64_t>(size.height),
                          bitmap->rowBytes, texture.format, bitmap->colorSpace);
  return true;
}

bool SWContext::set_surface_destination(Plexa* surface, LXSize, const TextureDescriptor&) {
  if (!surface || PlexaLock(surface, 0) != kPlexaSuccess) return false;
  unset_destination();
  destinationSurface_ = surface;
  destination_ = make<BitmapSampler>(destinationSurface_, 0);
  return true;
}

void SWContext::unset_destination() {
  destination_ = nullptr;
  destinationBitmap_ = nullptr;
  if (destinationSurface_) PlexaUnlock(destinationSurface_, 0);
  destinationSurface_ = nullptr;
}

TextureManager& SWContext::texture_manager() { return *textures_; }

Ref<Plexa> SWContext::intermediate_surface(const roiKey& key) {
  const Intermediate made = textures_->get_intermediate_for_node(key);
  return made ? made->surface.surface() : nullptr;
}

void SWContext::after_render() { const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "after_render", 8); }

}  // namespace VL
