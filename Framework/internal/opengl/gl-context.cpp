/*
 * Runs renders on an OpenGL context of its own, made from the application's context or from one to
 * share with. For a render, a set_ method chooses the destination, the bind_ methods collect
 * textures and samplers by unit, and unset_destination() ends it and resets what belonged to it.
 * Work that the caller issued in its own context is finished at most once per render, and only
 * when one of the caller's textures is read or drawn to. Most failures are reported as false or
 * null, for the caller to handle.
 */
#include "opengl/gl-context.h"

#include <cmath>

#include "Lattix/Image.h"
#include "Work/Limits.h"
#include "core/log.h"
#include "core/timer.h"
#include "device/texture-size.h"
#include "format/swizzle.h"
#include "graph/nodes/sources/texture-node.h"
#include "graph/programs/program-node.h"
#include "kernel-library/shader-builder.h"
#include "opengl/gl-formats.h"
#include "render/textures/sampler-binding.h"
#include "values/bitmap.h"

namespace VL {

// Null if either the OpenGL context or the device can't be made. The constructor can't return
// that, so `device_` is checked afterwards. `client_` stays null when only `info.share` is given,
// and such a context has no user destination.
Ref<GLContext> GLContext::create(const ShareContextInfo& info, const ContextOptions& options) {
  const Ref<LXLContext> own = VLLXLContextCreate(info.client ? info.client : info.share, info.pixelFormat);
  const Ref<GLContext> made = own ? make<GLContext>(options, info.client, own) : nullptr;
  return made && made->device_ ? made : nullptr;
}

// The copy takes over the base class and the client, but gets its own OpenGL context, device and
// texture manager. Bound inputs and the destination aren't copied.
Ref<GLContext> GLContext::clone() const {
  const Ref<LXLContext> own = VLLXLContextCreate(device_->context, LXLGetPixelFormat(device_->context));
  const Ref<GLContext> made = own ? make<GLContext>(*this, own) : nullptr;
  return made && made->device_ ? made : nullptr;
}

GLContext::GLContext(const ContextOptions& options, Ref<LXLContext> client, Ref<LXLContext> own)
    : Context(options), client_(std::move(client)) {
  init(std::move(own));
}

GLContext::GLContext(const GLContext& other, Ref<LXLContext> own) : Context(other), client_(other.client_) {
  init(std::move(own));
}

GLContext::~GLContext() = default;

void GLContext::init(Ref<LXLContext> own) {
  // The limits are read through `own`, so this must come before it is moved into the device. The
  // texture manager takes the device and comes last.
  update_limits(*own);
  device_ = GLDevice::create(std::move(own), max_render_load_bytes());
  textures_ = std::make_unique<GLTextureManager>(*this, device_);
}

void GLContext::update_limits(const LXLContext& own) {
  const MacroContext gl(own);
  // Leaves the limits as they were if the context can't be used.
  if (!gl) return;
  const auto limit = [&](GLenum name) { return static_cast<uint64_t>(gl.integer(name)); };
  // Every pass draws into a texture.
  const uint64_t side = std::min(limit(GL_MAX_RECTANGLE_TEXTURE_SIZE), limit(GL_MAX_VIEWPORT_DIMS));
  // A software driver uses the process's memory.
  const uint64_t memory = uint64_t{VLLXLContextGetTextureMemoryMegabytes(own)} << 20;
  limits_ = {.textureSize = allowed_texture_size(side),
             .outputSize = std::min(side, limit(GL_MAX_RENDERBUFFER_SIZE)),
             .textureUnits = limit(GL_MAX_TEXTURE_IMAGE_UNITS),
             .uniformVectors = limit(GL_MAX_FRAGMENT_UNIFORM_COMPONENTS) / 4,
             .memory = memory && VLGLIsAccelerated() ? memory : work::usableMemory()};
  if (const GLubyte* name = gl->GetString(GL_RENDERER)) renderer_ = reinterpret_cast<const char*>(name);
}

void GLContext::insert_event_marker(std::string_view text) const {
  const MacroContext gl(*device_->context);
  if (!gl) return;
  // The length is passed because a string_view needn't end with a null character.
  gl->DebugMessageInsert(GL_DEBUG_SOURCE_APPLICATION, GL_DEBUG_TYPE_MARKER, 0, GL_DEBUG_SEVERITY_NOTIFICATION,
                         static_cast<GLsizei>(text.size()), text.data());
  // Drivers without markers set an error, and so does a text that is too long. The next render would report it as
  // its own.
  gl.hadError();
}

bool GLContext::format_is_directly_supported_for_input(PixelFormat f) const { return gl_reads(f); }
bool GLContext::format_is_directly_supported_for_output(PixelFormat f, DestinationType type) const {
  return gl_writes(f, type);
}

// A texture can be read either decoded or as stored. So sources are sRGB textures only if intermediates are.
bool GLContext::supports_sRGB_texture_for_format(PixelFormat f, uint8_t usage) const {
  constexpr int32_t kSRGBWorkaround = 19818492;
  // The setting must equal the constant exactly. The last condition rejects formats that have no
  // separate sRGB variant in OpenGL, as both lookups then give the same entry.
  return usage <= kSRGBReadWrite && VL_DISABLE_WORKAROUND() == kSRGBWorkaround && VL_INTERMEDIATE_SRGB_TEXTURES() &&
         gl_format_info_for_format({f, 1}) != gl_format_info_for_format({f, 0});
}

uint32_t GLContext::supported_compute_features() const { return kComputeWriteYCC | kFragmentWriteYCC; }

Ref<MainProgram> GLContext::createMainProgram(const ProgramRequest& request, ObjectArray& arguments) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), request.program.index(),
                                   "create_main_program_quill", 0);
  GeneratedProgram generated = generate_program(*this, request, arguments);
  // An empty source means that no program could be generated. Null is returned before anything is
  // compiled.
  if (generated.source.empty()) return nullptr;
  return make<GLMainProgram>(*this, device_, request.name, std::move(generated.source), std::move(generated.arguments));
}

void GLContext::createArguments(const MainProgram&, const ProgramRequest& request, ObjectArray& arguments) {
  generate_arguments(*this, request, arguments);
}

void GLContext::clear_caches() {
  Context::clear_caches();
  textures_->clear();
  device_->purge(0);
}

// A negative unit becomes a huge index in the cast and fails the check against the limit. Binding
// unit 3 first makes four entries, of which 0 to 2 are empty until they are bound; binding a unit
// again replaces its input.
bool GLContext::bind(GLInput input, int32_t unit) {
  const auto index = static_cast<size_t>(unit);
  if (index >= limits_.textureUnits) return false;
  if (bound_.size() <= index) bound_.resize(index + 1);
  bound_[index] = std::move(input);
  return true;
}

// Accepts a null texture, so the methods below can pass on a failed lookup without a check of
// their own. The input keeps the texture object beside its name for as long as it is bound.
bool GLContext::bind(GLTextureRef texture, SamplerSlot slot) {
  return texture && bind({texture->name, device_->sampler(slot.sample, slot.edge), texture}, slot.argument);
}

bool GLContext::bind_lximage(LXImage* image, const TextureDescriptor& d, SamplerSlot slot) {
  return image && bind(textures_->texture_for_LXImage(Ref<LXImage>(image), d, slot.sample), slot);
}

bool GLContext::bind_surface(Plexa* surface, int32_t plane, const TextureDescriptor& d, bool keep, SamplerSlot slot) {
  if (!surface) return false;
  // `d` describes the surface as a whole, so the plane's own descriptor is derived from it first.
  return bind(textures_->attach_Plexa(Ref<Plexa>(surface), texture_of_plane(d, plane), static_cast<size_t>(plane), keep,
                                      slot.sample),
              slot);
}

bool GLContext::bind_intermediate(const Texture& texture, SamplerSlot slot) {
  return texture && bind(textures_->texture_for_intermediate(GLIntermediate::of(texture)), slot);
}

// Programs read only rectangle textures, and not the one that they draw to; others are copied. Which textures are
// attached to the application's framebuffer isn't known.
bool GLContext::bind_texture(const ClientTexture& clients, SamplerSlot slot) {
  finish_callers_work();
  const Texture& texture = clients.id;
  const GLuint sampler = device_->sampler(slot.sample, slot.edge, clients.asStored);
  // Compares with the destination that is set at this moment, so the destination must be set
  // before the textures are bound. Otherwise a texture that is also drawn to would be bound
  // directly.
  const auto* drawnInto = std::get_if<Texture>(&destination_.where);
  if (texture.target != GL_TEXTURE_RECTANGLE || (drawnInto && drawnInto->id == texture.id)) {
    const GLTextureRef copy = textures_->copy_of(texture);
    return copy && bind({copy->name, sampler, copy}, slot.argument);
  }
  const MacroContext gl(*device_->context);
  // Only the name is kept here, without an object to hold it: the application must not delete the
  // texture before the render is over.
  return gl && is_texture_of_target(gl, texture) && bind({static_cast<GLuint>(texture.id), sampler}, slot.argument);
}

Context::TextureAccess GLContext::texture_access(const ClientTexture& t) const {
  return t.is_gl() ? TextureAccess::Direct : TextureAccess::None;
}

// OpenGL doesn't order the commands of different contexts, so those that the caller issued before this render
// are finished first.
void GLContext::finish_callers_work() {
  // The flag is set even if the caller has no current context, as there is nothing to wait for
  // then. unset_destination() clears it for the next render.
  if (std::exchange(callersWorkIsDone_, true)) return;
  if (const Ref<LXLContext> callers = LXLGetCurrentContext())
    if (const MacroContext gl(*callers); gl) gl->Finish();
}

bool GLContext::set_memory_destination(decltype(Destination::where) where, LXSize size, const TextureDescriptor& d) {
  // Checked before anything is assigned, so an unsupported format leaves the previous destination
  // in place.
  if (!gl_format_info_for_format(d)) return false;
  destination_ = {std::move(where), size, {d.format, d.srgb ? kSRGBTexture : kSRGBLinear}};
  return true;
}

bool GLContext::set_bitmap_destination(Bitmap* bitmap, LXSize size, const TextureDescriptor& d, uint64_t) {
  // Only the address and the row length are stored, so the caller must keep the bitmap until the
  // render has finished. A surface, in contrast, is held by a reference.
  return bitmap && bitmap->pixels &&
         set_memory_destination(MemoryRows{static_cast<uint8_t*>(bitmap->pixels), bitmap->rowBytes}, size, d);
}

bool GLContext::set_surface_destination(Plexa* surface, LXSize size, const TextureDescriptor& d) {
  if (surface && set_memory_destination(Ref<Plexa>(surface), size, d)) return true;
  vl_logger_render().log(BWLog::Error, "GLContext::set_surface_destination unsupported format %s!\n",
                         name_for_format(d.format));
  return false;
}

bool GLContext::set_texture_destination(const Texture& texture, LXSize size) {
  finish_callers_work();
  const MacroContext gl(*device_->context);
  // Attaches the texture to learn whether OpenGL can draw into it. On failure the whole render
  // state is reset, unlike in set_memory_destination().
  if (!gl || !is_texture_of_target(gl, texture) || !GLAttachment(gl, texture).is_complete()) {
    unset_destination();
    return false;
  }
  destination_ = {texture, size};
  return true;
}

bool GLContext::set_user_destination() {
  const std::optional<GLDrawable> drawable = client_ ? check_user_destination(*client_) : std::nullopt;
  // Changes only `where`, so a rectangle from set_user_rectangle() survives, whichever of the two
  // is called first.
  if (drawable) destination_.where = *drawable;
  return drawable.has_value();
}

PixelFormat GLContext::user_destination_format() const {
  const auto* drawable = std::get_if<GLDrawable>(&destination_.where);
  return drawable ? drawable->format : kVLFormatNil;
}

bool GLContext::is_user_destination_srgb() const {
  // Asks the client's framebuffer and not `destination_`, so the answer doesn't depend on
  // set_user_destination() having been called.
  return client_ && check_user_destination(*client_).value_or(GLDrawable()).srgb;
}

// As many pixels as the framebuffer has there, but usually no more than the source: the last pass can
// enlarge the image.
LXSize GLContext::set_user_rectangle(const LXRect& rect, const LXSize& source) {
  double across = 1, up = 1;
  if (const MacroContext gl(*client_); gl) {
    const auto m = client_matrix(gl);
    GLint view[4];
    gl->GetIntegerv(GL_VIEWPORT, view);
    // Pixels per unit of the client's coordinates. A step along x moves by m[0] and m[1] in clip
    // space, where the viewport is 2 wide, and hypot() allows for rotation. If 400 units span 800
    // pixels, m[0] is 0.005 and the scale is 0.005 * 800 / 2 = 2.
    across = std::hypot(m[0] * view[2], m[1] * view[3]) / std::abs(2 * m[15]);
    up = std::hypot(m[4] * view[2], m[5] * view[3]) / std::abs(2 * m[15]);
  }
  const auto pixels = [](double units, double scale, double most) {
    // With 100 units at scale 2, a source of 300 gives 200 pixels, one of 150 gives 150, and one
    // of 50 gives 100, since the limit never falls below the units. A matrix whose m[15] is 0
    // makes the scale infinite or NaN, and then the units are used as they are.
    const double shown = std::isfinite(scale) ? std::min(units * scale, std::max(units, most)) : units;
    return std::max(std::round(shown), 1.0);
  };
  destination_.clientRect = rect;
  return destination_.clientPicture = {pixels(rect.width, across, source.width),
                                       pixels(rect.height, up, source.height)};
}

// Must follow each render, also because the next one would otherwise take the caller's newer
// commands for finished.
void GLContext::unset_destination() {
  destination_ = {};
  callersWorkIsDone_ = false;
  textures_->end_render();
  device_->purge(VL_INTERMEDIATE_CACHE_SIZE());
}

}  // namespace VL
