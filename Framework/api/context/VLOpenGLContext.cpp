// Contexts that render with OpenGL: making them, and their ways into textures and framebuffers.
#include "Velorin/VLOpenGLContext.h"

#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/context/context-settings.h"
#include "Velorin/context/opengl-context.h"
#include "Velorin/context/turn.h"
#include "core/complaints.h"
#include "core/host.h"
#include "image/image.h"
#include "opengl/gl-context.h"
#include "opengl/gl-destination.h"
#include "render/render.h"

BW_CLASS_IMPLEMENT(VLOpenGLContext, VLContext)

// Creation of contexts.

bool canUseOpenGL() { return VL::host().desktop && VLGLIsUsable(); }

Ref<VL::Context> openGLContext(const Ref<LXLContext>& client, const Ref<LXLPixelFormat>& format,
                               const BWDictionary& options, const char* method) {
  // The options are read only if OpenGL can be used, so an unusable OpenGL and unreadable options
  // both end in the null return below. After this line read holds a value.
  const auto read = canUseOpenGL() ? readContextOptions(options) : std::nullopt;
  if (!read) return nullptr;
  if (client) {
    if (!options[kVLContextOutputColorSpace])  // EGL doesn't tell the colour space of the output
      vl_logger_api().log(BWLog::Info,
                          "Couldn't get the colorspace from the LXLContextObj.  Using colorspace from the main display "
                          "instead.");
    const int32_t profile = VLLXLContextProfileVersion(*client);
    // Tested before the comparison with the legacy profile, which would otherwise catch this case
    // as well and print a meaningless profile number.
    if (profile == wrapgl::kNoProfile)
      return refuse("%s has no context of desktop OpenGL: that of OpenGL ES can't be used.", method);
    if (profile != wrapgl::kLegacyProfile)
      return refuse("OpenGL profile 0x%X of LXLContext %p is not compatible with Velorin", profile,
                    static_cast<const void*>(client.get()));
  }
  // Without a client the profile checks above are skipped and the context is created from the
  // format, the share context and the options alone.
  const auto context =
      VL::GLContext::create({client, format, as<LXLContext>(options[kVLContextOpenGLShareContext])}, *read);
  if (context) applyContextSettings(*context, options, method);
  return context;
}

Ref<VLContext> VLContext::contextWithLXLContext(const Ref<LXLContext>& client, const Ref<LXLPixelFormat>& format,
                                                const Ref<BWDictionary>& options) {
  return contextWithLXLContext(client, format, nullptr, options);
}

Ref<VLContext> VLContext::contextWithLXLContext(const Ref<LXLContext>& client, const Ref<LXLPixelFormat>& format,
                                                const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options) {
  constexpr const char* kMethod = "contextWithLXLContext";
  if (!VL::host().desktop) return refuse("%{public}s not supported in Ossa Tyrrel applications.", kMethod);
  // The options are copied into a new dictionary, so the caller's stays unchanged. A space given
  // as an argument is set last and so replaces one in the options; a null space leaves theirs in
  // force.
  const auto all = make<BWDictionary>();
  all->addEntriesFrom(*options);
  if (space) all->set(kVLContextOutputColorSpace, Ref<BWObject>(space));
  return _withInternalRepresentation(openGLContext(client, format, *all, kMethod), kMethod);
}

Ref<VLOpenGLContext> VLOpenGLContext::contextWithLXLContext(const Ref<LXLContext>& client,
                                                            const Ref<LXLPixelFormat>& format,
                                                            const Ref<BWDictionary>& options) {
  // A missing client is only logged. The call goes on, and openGLContext decides whether a context
  // can be made without one.
  if (!client)
    vl_logger_api().log(BWLog::Error,
                        "contextWithLXLContext has no OpenGL context to draw into: none of EGL is current, and one of "
                        "GLX can't be used.");
  const Ref<VLContext> plain = VLContext::contextWithLXLContext(client, format, options);
  // The base class does the checks and the creation; only the internal context is taken over into
  // the new object, and the plain wrapper is let go.
  return plain ? make<VLOpenGLContext>(plain->_internalContext()) : nullptr;
}

Ref<VLOpenGLContext> VLOpenGLContext::contextWithLXLSContext(const void*, const void*, const Ref<BWDictionary>&) {
  return refuse("%{public}s is no longer supported.", "contextWithLXLSContext");
}

// GPUs without a display.

Ref<BWArray> VLContext::_offlineGPUs() {
  // The list is built on the first call, which the language makes thread-safe for a local static,
  // and stays the same for the life of the process, so an index keeps its meaning. It is allocated
  // with new and never freed, so no destructor runs at exit while other code may still use it.
  static const auto& list = *new Ref<BWArray>([] {
    const auto all = make<BWArray>();
    for (const uint32_t id : VLLXLOfflineGPUs())
      all->push_back(BWDictionary::of({{"rendererID", id}, {"displayMask", 0}}));
    return all;
  }());
  return list;
}

uint32_t VLContext::offlineGPUCount() { return static_cast<uint32_t>(_offlineGPUs()->count()); }

Ref<VLContext> VLContext::contextForOfflineGPUAtIndex(uint32_t index, const Ref<LXColorSpace>& space,
                                                      const Ref<BWDictionary>& options, const Ref<LXLContext>& shared) {
  // Count and lookup use the same cached list, so an index that passes here is valid below. One
  // that is too large gives null without a message.
  if (index >= offlineGPUCount()) return nullptr;
  const auto id = static_cast<uint32_t>((*as<BWDictionary>((*_offlineGPUs())[index]))["rendererID"]->integerValue());
  const Ref<LXLContext> made = VLLXLContextForRendererIDAndDisplayMask(id, shared);
  // The pixel format comes from the context just made, so the two match.
  return made ? contextWithLXLContext(made, LXLGetPixelFormat(made), space, options) : nullptr;
}

Ref<VLContext> VLContext::offlineGPUAtIndex(uint32_t index, const Ref<LXColorSpace>& space,
                                            const Ref<BWDictionary>& options, const Ref<LXLContext>& shared) {
  return contextForOfflineGPUAtIndex(index, space, options, shared);
}

// Renders into textures and framebuffers.

bool VLContext::_isGLBackedContext() const {
  const auto* gl = object_cast<VL::GLContext>(context_.get());
  // True only for an OpenGL context that has a client; one created without a client doesn't count.
  return gl && gl->client();
}

void VLContext::_insertEventMarker(const char* name) {
  if (const auto* gl = object_cast<VL::GLContext>(context_.get()); gl && name) gl->insert_event_marker(name);
}

void VLContext::render(const Ref<VLImage>& image, uint32_t texture, const LXRect& bounds,
                       const Ref<LXColorSpace>& space) {
  render(image, texture, GL_TEXTURE_2D, bounds, space);
}

void VLContext::render(const Ref<VLImage>& image, uint32_t texture, uint32_t target, const LXRect& asked,
                       const Ref<LXColorSpace>& space) {
  constexpr const char* kMethod = "render";
  // Done before the sides are used, since side below converts them to unsigned numbers, and C++
  // doesn't define that conversion for a negative double.
  const LXRect bounds = LXRectStandardize(asked);
  if (!VL::check_gl_target(target, kMethod)) return;
  // Nothing to draw isn't an error, so this returns before canRender is asked. The target was
  // checked earlier, so a wrong one is noticed even for an empty render.
  if (LXRectIsEmpty(LXRectIntersection(bounds, image->extent())) || !canRender(kMethod)) return;
  // The static_cast to GLContext further down relies on this test.
  if (!isOpenGLBased()) {
    refuse("%{public}s requires a GL or CL context!", kMethod);
    return;
  }
  // Converting a double too large for size_t is undefined, so large lengths, infinity and NaN, for
  // which the comparison is false, become SIZE_MAX. withGLTexture then refuses them as too long.
  // Fractions are cut off: 100.7 becomes 100, and 0.5 becomes 0, which is refused as well.
  const auto side = [](double length) { return length < UINT32_MAX ? static_cast<size_t>(length) : SIZE_MAX; };
  const auto destination = VLRenderDestination::withGLTexture(texture, target, side(bounds.width), side(bounds.height));
  if (!destination) return;
  // withGLTexture makes flipped destinations, so this has to be undone here.
  destination->setFlipped(false);
  const auto& gl = static_cast<const VL::GLContext&>(*context_);
  // Clamping is turned off only if both the space and the texture can go beyond the usual range.
  // The destination's own format is Nil, so the device is asked about the texture.
  if (LXColorSpaceUsesExtendedRange(space) && gl.device().holds_floats({texture, target}))
    destination->setClamped(false);
  renderTo(kMethod, image, destination, bounds, {}, space);
}

// The context must be an OpenGL one, as the cast below doesn't check it, and from must have sides
// other than zero, as they are divisors.
void VLContext::drawIntoFramebuffer(const Ref<VLImage>& image, const LXRect& in, const LXRect& from) try {
  _renderInTurn([&](const Ref<VL::Context>&) {
    auto& gl = static_cast<VL::GLContext&>(*context_);
    const LXSize size = gl.set_user_rectangle(in, {from.width, from.height});
    const LXRect pixels{0, 0, size.width, size.height};
    // Scales and shifts so that from fills pixels exactly. With from at (10, 20), 100 by 50, and a
    // size of 200 by 100, both factors are 2 and the shift is (-20, -40), which takes the corner
    // (10, 20) to (0, 0).
    const double x = size.width / from.width, y = size.height / from.height;
    const auto placed = image->imageByApplyingTransform({x, 0, 0, y, -x * from.x, -y * from.y});
    const bool encodes = gl.is_user_destination_srgb();
    // A framebuffer that encodes sRGB does so on writing, so it must get linear values; otherwise
    // they would be encoded twice.
    const auto shown = placed->imageByColorMatchingWorkingSpaceToColorSpace(
        encodes ? LXColorSpaceCreateWithName(kLXColorSpaceLinearSRGB) : context_->outputColorSpace());
    context_->beginFrame(pixels);
    try {
      VL::image_render_to_display(context_, shown->_internalRepresentation(), pixels, VL::kVLFormatRGBA8);
    } catch (...) {
      // The frame was begun above, so it is wound up before the exception goes on. A
      // std::bad_alloc that reaches the end of the function is only logged, because the caller has
      // no error parameter.
      windUp(*context_);
      throw;
    }
  });
} catch (const std::bad_alloc&) {
  refuse("%{public}s Render failed because there is not enough memory.", "drawImage");
}
