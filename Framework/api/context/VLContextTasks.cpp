// Renders as tasks: what becomes of an image on its way into a destination, and the turn in which it is rendered.
#include <atomic>
#include <cmath>
#include <optional>

#include "Velorin/VLContext.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/context/turn.h"
#include "api/context/clear-codes.vlkl.h"
#include "api/context/dither.vlkl.h"
#include "color/color-space.h"
#include "color/ycc-matrix.h"
#include "core/log.h"
#include "gpu/quarn-context.h"
#include "image/color-match-image.h"
#include "image/kernel-images.h"
#include "image/pixel-images.h"
#include "render/parts.h"
#include "render/render-destination.h"
#include "render/render-task.h"

static std::nullptr_t fail(const char* method, Ref<BWError>* error, const char* domain, int code,
                           const std::string& text) {
  vl_logger_api().log(BWLog::Error, "%{public}s %{public}s", method, text);
  BWError::set(error, domain, code, {{"VLNonLocalizedDescriptionKey", text}, {kBWLocalizedDescriptionKey, text}});
  return nullptr;
}

static constexpr const char* kRenderDomain = "VLContextRenderDestination";

static std::nullptr_t failForMemory(const char* method, Ref<BWError>* error) {
  return fail(method, error, kRenderDomain, 5, "Render failed because there is not enough memory.");
}

static LXRect whole(const VLRenderDestination& d) {
  return {0, 0, static_cast<double>(d.width()), static_cast<double>(d.height())};
}

static VL::YCCMatrix codesOf(const VLRenderDestination& d) {
  const auto f = static_cast<VL::PixelFormat>(d.format());
  VL::YCCMatrix m{};
  VL::get_rgb_to_ycc_matrix(d._yccMatrix(), VL::format_is_ycc_full_range(f), VL::ycc_depth_of(f), m);
  return m;
}

// Luma and chroma instead of red, green and blue.
static Ref<VLImage> inYCC(const Ref<VLImage>& image, const VL::YCCMatrix& m) {
  const auto row = [](const LXTriple& t) { return VLImage::Vector3{float(t[0]), float(t[1]), float(t[2])}; };
  return image->_imageByApplyingColorMatrixRed(row(m.rows[0]), row(m.rows[1]), row(m.rows[2]), row(m.offset));
}

static Ref<VLVector> blackOf(const VL::YCCMatrix& m) {
  return VLVector::vectorWithX(m.offset[0], m.offset[1], m.offset[2]);
}

// Without a source of noise the image stays as it is.
static Ref<VLImage> dithered(const Ref<VLImage>& image, uint32_t depth) {
  constexpr uint32_t kFine = 10;  // bits whose steps nobody sees
  const auto noise = depth < kFine ? VLFilter::filterWithName("VLRandomGenerator")->outputImage() : nullptr;
  if (!noise) return image;
  return VLColorKernel::kernelWithInternalRepresentation(&VL::_destDither)
      ->applyWithExtent(image->extent(), nullptr,
                        {image->imageByUnpremultiplyingAlpha(), noise, std::exp2(-static_cast<double>(depth))})
      ->imageByPremultiplyingAlpha();
}

// Over what the destination holds in the rectangle. Where the image is clear, kernels like "source in" clear that too.
static Ref<VLImage> blended(const VLRenderDestination& d, const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                            const LXRect& inRect) {
  Ref<VLImage> back = d.imageRepresentation();
  if (!back) return image;
  if (d.isCompressed()) back = back->imageByInsertingIntermediate(false);
  back = back->imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace(space);
  const LXRect changed = d.blendKernel()->isBackIfForeIsClear() ? image->extent() : whole(d);
  return d.blendKernel()->applyWithExtent(LXRectIntersection(changed, LXRectIntegral(inRect)), {image, back});
}

// The image as the destination stores it, in the order of its rows.
static Ref<VLImage> storedIn(const VLRenderDestination& d, Ref<VLImage> image, bool blend, const LXRect& inRect) {
  const auto alpha = image->isOpaque() ? VLRenderDestination::Premultiplied : d.alphaMode();
  const auto format = static_cast<VL::PixelFormat>(d.format());
  const bool matches = !VL_NO_CM() && !VL::format_only_alpha(format);
  const auto space = matches ? d.colorSpace() : nullptr;
  if (const auto base = image->baseColorSpace(); image->_internalRepresentation()->outshines(space.get())) {
    const auto codes = image->imageByColorMatchingWorkingSpaceToColorSpace(base);
    image = VLImage::imageWithInternalRepresentation(
        VL::ColorMatchImage::fromSpaceForOutput(codes->_internalRepresentation(), base, *space));
  }
  blend = blend && d.blendKernel();
  if (blend && !d.blendsInDestinationColorSpace()) image = blended(d, image, nullptr, inRect);
  if (!VL::format_is_float(format))
    image = VLImage::imageWithInternalRepresentation(VL::with_full_alpha_at_most(image->_internalRepresentation()));
  image = image->imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace(space);
  if (blend && d.blendsInDestinationColorSpace()) image = blended(d, image, space, inRect);
  image = image->imageByCroppingToRect(whole(d));
  if (alpha == VLRenderDestination::NoAlpha) image = image->imageBySettingAlphaOneInExtent(image->extent());
  if (d.isClamped()) image = image->_imageByClampingAlpha();
  if (d._yccMatrix()) image = inYCC(image, codesOf(d));
  // Textures are given light.
  const VL::Type kind = d._internalRenderDestination()->type();
  if (kind == VL::Type::RenderToBitmap || kind == VL::Type::RenderToSurface)
    image = VLImage::imageWithInternalRepresentation(
        VL::with_codes_for(space, image->_internalRepresentation(), VL::Curve::Decode, format));
  if (d.isDithered()) image = dithered(image, d.ditherDepth());
  if (alpha == VLRenderDestination::Unpremultiplied) image = image->imageByUnpremultiplyingAlpha();
  if (alpha == VLRenderDestination::Unpremultiplied && d._yccMatrix())
    image = VLColorKernel::kernelWithInternalRepresentation(&VL::_clearCodes)
                ->applyWithExtent(image->extent(), nullptr, {image, blackOf(codesOf(d))});
  return d.isFlipped() ? image->imageByApplyingTransform({1, 0, 0, -1, 0, static_cast<double>(d.height())}) : image;
}

// Whether the device's compiler, though installed, couldn't be opened when a program first needed it.
static std::atomic<bool> lostCompiler = false;

// The device's context, where it does a render of the software renderer's better or is the only one that can; or that
// of the software renderer, where the device has lost its compiler.
static Ref<VL::Context> shadowFor(VL::Context& context, const VL::Image& image) {
  if (auto* gpu = object_cast<VL::QuarnContext>(&context)) return lostCompiler ? gpu->SWShadow() : nullptr;
  if (context.type() == VL::Type::GLContext || lostCompiler) return nullptr;
  if (context.cpuOnly) return nullptr;
  // Blurs and the like need more than they show, and read far more than they need, which is what takes the time.
  constexpr double kMargins = 2, kReads = 64;
  const double side = VL_MAX_CPU_RENDER_SIZE(), most = side * side;
  const LXRect extent = image.extent();
  const bool small = extent.width * extent.height <= most;
  if (small && image.cpu_renderable()) {
    const VL::PixelsMade made = VL::pixels_made(image, extent);
    if (made.most <= kMargins * most && made.reads <= kReads * most) return nullptr;
  }
  return VL::QuarnContext::QRNShadow(context);
}

// The device's context, for a render that reads more of a picture at once than the textures of OpenCL or OpenGL hold.
// The device's are larger, but it has none of a client's.
static Ref<VL::Context> widerContextFor(VL::Context& context, const VL::Image& image, const VLRenderDestination& to) {
  if (context.type() != VL::Type::CLContext && context.type() != VL::Type::GLContext) return nullptr;
  const VL::Type kind = to._internalRenderDestination()->type();
  if (kind != VL::Type::RenderToBitmap && kind != VL::Type::RenderToSurface) return nullptr;
  bool readsTextures = false;
  VL::GraphObject::traverse_unique(
      &image, [&](const VL::Image* at, int32_t) { readsTextures |= at->type() == VL::Type::TextureImage; });
  return readsTextures ? nullptr : VL::QuarnContext::QRNShadow(context);
}

namespace {

// For one render, in its turn.
class WithoutCaching {
 public:
  explicit WithoutCaching(VL::Context& context) : context_(context), before_(context.cacheVolatility()) {
    context_.setCacheVolatility(-1);
  }
  ~WithoutCaching() { context_.setCacheVolatility(before_); }

 private:
  VL::Context& context_;
  const int32_t before_;
};

}  // namespace

Ref<VLRenderTask> VLContext::start(const char* method, Purpose purpose, Ref<VLImage> image,
                                   const Ref<VLRenderDestination>& destination, Ref<BWError>* error,
                                   const LXRect& inRect) try {
  const auto refuse = [&](int code, const char* text) { return fail(method, error, "VLContextStartTask", code, text); };
  if (!context_) return refuse(1, "The VLContext is invalid.");
  if (context_->deviceRemoved) return refuse(4, "The VLContext is invalid due to device ejection.");
  if (VL::HeldTurn::isHeld(context_->index())) return refuse(1, kInsideOwnRender);
  if (!destination) return refuse(2, "The destination is nil.");
  if (!destination->_internalRenderDestination()) return refuse(3, "The destination is invalid.");
  // A frame may be tagged with a space that nothing can be converted into.
  if (destination->colorSpace() && !LXColorSpaceSupportsOutput(destination->colorSpace()))
    return refuse(3, "unsupported colorspace.");
  // A blend can change what lies beside the image, too: a mask that has left the frame hides all of it.
  if (image) image = storedIn(*destination, std::move(image), purpose != Purpose::Clear, inRect);
  if (LXRectIsEmpty(image->extent())) return refuse(4, "The image extent and destination extent do not intersect.");

  Ref<VL::RenderTask> task;
  const auto renderOn = [&](const Ref<VL::Context>& c) {
    c->beginFrame(image->extent());
    using enum VL::Context::RenderMode;
    c->renderMode = purpose == Purpose::Prepare ? PrepareOnly : Render;
    std::optional<WithoutCaching> once;
    if (!destination->_keepsIntermediates()) once.emplace(*c);
    try {
      task = destination->_internalRenderDestination()->render(image->_internalRepresentation(), c);
    } catch (...) {
      windUp(*c);
      throw;
    }
    c->renderMode = Render;
    if (!c->traits().compilesBesideRenders) task->compilePrepared();
    if (!onClientQueue_) task->waitUntilScheduled();
  };
  const auto render = [&] {
    _renderInTurn([&] {
      const VL::Image& recipe = *image->_internalRepresentation();
      const auto renderInsteadOn = [&](const Ref<VL::Context>& shadow) {
        make<VLContext>(shadow)->_renderInTurn([&] { renderOn(shadow); });
      };
      if (const Ref<VL::Context> shadow = shadowFor(*context_, recipe)) return renderInsteadOn(shadow);
      renderOn(context_);
      if (task && task->outgrowsTextures)
        if (const Ref<VL::Context> wider = widerContextFor(*context_, recipe, *destination)) renderInsteadOn(wider);
    });
    if (task) task->compilePrepared();  // while others may render
    return task && task->error().empty();
  };
  const bool known = lostCompiler;
  if (!render() && !known && !QRNCreateSystemDefaultDevice()->canCompile()) {
    lostCompiler = true;
    render();
  }
  if (!task) return refuse(1, kInsideOwnRender);
  if (!task->error().empty()) return fail(method, error, kRenderDomain, 5, task->error());
  return make<VLRenderTask>(task);
} catch (const std::bad_alloc&) {
  return failForMemory(method, error);
}

namespace {

// The way of a rectangle to where its corner shall be. An infinite one has none, so the image's origin comes there.
struct Placement {
  Placement(const LXRect& from, LXPoint to) : from(from), dx(to.x), dy(to.y) {
    if (!LXRectIsInfinite(from)) dx -= from.x, dy -= from.y;
  }
  Ref<VLImage> of(const Ref<VLImage>& image) const {
    return image->imageByCroppingToRect(from)->imageByApplyingTransform(LXAffineTransformMakeTranslation(dx, dy));
  }
  LXRect rect() const { return LXRectOffset(from, dx, dy); }
  const LXRect from;
  double dx, dy;
};

}  // namespace

Ref<VLRenderTask> VLContext::startTaskToRender(const Ref<VLImage>& image, const Ref<VLRenderDestination>& destination,
                                               Ref<BWError>* error) {
  return start("startTaskToRender", Purpose::Render, image, destination, error);
}
Ref<VLRenderTask> VLContext::startTaskToRender(const Ref<VLImage>& image, const LXRect& fromRect,
                                               const Ref<VLRenderDestination>& destination, LXPoint atPoint,
                                               Ref<BWError>* error) try {
  const Placement place(fromRect, atPoint);
  return start("startTaskToRender", Purpose::Render, place.of(image), destination, error, place.rect());
} catch (const std::bad_alloc&) {
  return failForMemory("startTaskToRender", error);
}
Ref<VLRenderTask> VLContext::startTaskToClear(const Ref<VLRenderDestination>& destination, Ref<BWError>* error) {
  return start("startTaskToClear", Purpose::Clear, VLImage::clearImage(), destination, error);
}
bool VLContext::prepareRender(const Ref<VLImage>& image, const LXRect& fromRect,
                              const Ref<VLRenderDestination>& destination, LXPoint atPoint, Ref<BWError>* error) try {
  const Placement place(fromRect, atPoint);
  return static_cast<bool>(start("prepareRender", Purpose::Prepare, place.of(image), destination, error, place.rect()));
} catch (const std::bad_alloc&) {
  failForMemory("prepareRender", error);
  return false;
}
