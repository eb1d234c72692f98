#include "Velorin/context/best-context.h"

#include <atomic>
#include <optional>

#include "Velorin/context/turn.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"
#include "gpu/quarn-context.h"
#include "render/render-destination.h"
#include "render/tiles/parts.h"

namespace {

// Whether the device's compiler, though installed, couldn't be opened when a program first needed it.
std::atomic<bool> lostCompiler = false;

// Returns the context of the device for renders that the software renderer can't do, or does more slowly; or that of
// the software renderer, if the device has lost its compiler. Nil if the given context is the right one.
Ref<VL::Context> shadowFor(VL::Context& context, const VL::Image& image) {
  if (auto* gpu = object_cast<VL::QuarnContext>(&context)) return lostCompiler ? gpu->SWShadow() : nullptr;
  if (context.type() == VL::Type::GLContext || lostCompiler) return nullptr;
  if (context.cpuOnly) return nullptr;
  // How many pixels a render in software may compute and read, as multiples of the largest image that it may have.
  // Blurs read far more pixels than they show, which takes most of the time.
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

// Returns the context of the device for a render that reads more of an image at once than the textures of OpenCL or
// OpenGL hold, or than fits into memory. The device has larger textures, and measures images part by part. But it can't
// read an application's textures: then nil.
Ref<VL::Context> widerContextFor(VL::Context& context, const VL::Image& image, const VLRenderDestination& to) {
  if (context.type() != VL::Type::CLContext && context.type() != VL::Type::GLContext) return nullptr;
  const VL::Type kind = to._internalRenderDestination()->type();
  if (kind != VL::Type::RenderToBitmap && kind != VL::Type::RenderToSurface) return nullptr;
  bool readsTextures = false;
  VL::GraphObject::traverse_unique(
      &image, [&](const VL::Image* at, int32_t) { readsTextures |= at->type() == VL::Type::TextureImage; });
  return readsTextures ? nullptr : VL::QuarnContext::QRNShadow(context);
}

// Compiles prepared programs while others render. If the backend can't do both, others wait for one program at most.
void compilePrepared(VL::RenderTask& task) {
  const auto programs = std::exchange(task.prepared, {});
  if (programs.empty()) return;
  const bool beside = task.context->traits().compilesBesideRenders;
  work::forEach(programs.size(), beside ? work::processorCount() : 1, [&](size_t i) {
    const auto finish = [&] {
      programs[i].program->compile(task.node->index());
      if (programs[i].firstRun) programs[i].firstRun();
    };
    beside ? finish() : inTurn(*task.context, "prepareRender", finish);
  });
}

// Turns off the cache of intermediates for one render.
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

struct Job {
  const VLImage& image;
  const VLRenderDestination& destination;
  const LXRect& shown;
  VL::Context::RenderMode mode;
  bool waits;

  const VL::Image& recipe() const { return *image._internalRepresentation(); }

  Ref<VL::RenderTask> renderOn(const Ref<VL::Context>& context) const {
    context->beginFrame(image.extent());
    context->renderMode = mode;
    std::optional<WithoutCaching> once;
    if (!destination._keepsIntermediates()) once.emplace(*context);
    Ref<VL::RenderTask> task;
    try {
      task = destination._internalRenderDestination()->render(image._internalRepresentation(), shown, context);
    } catch (...) {
      windUp(*context);
      throw;
    }
    context->renderMode = VL::Context::RenderMode::Render;
    if (waits) task->waitUntilScheduled();
    return task;
  }

  Ref<VL::RenderTask> renderInsteadOn(const Ref<VL::Context>& other) const {
    Ref<VL::RenderTask> task;
    make<VLContext>(other)->_renderInTurn([&](const Ref<VL::Context>& context) { task = renderOn(context); });
    return task;
  }

  Ref<VL::RenderTask> renderFor(VLContext& client) const {
    Ref<VL::RenderTask> task;
    client._renderInTurn([&](const Ref<VL::Context>& own) {
      const Ref<VL::Context> shadow = shadowFor(*own, recipe());
      task = shadow ? renderInsteadOn(shadow) : renderOn(own);
      if (shadow || !task->isIndivisible) return;
      if (const Ref<VL::Context> wider = widerContextFor(*own, recipe(), destination)) task = renderInsteadOn(wider);
    });
    if (task) compilePrepared(*task);
    return task;
  }
};

}  // namespace

Ref<VL::RenderTask> renderInBestContext(VLContext& client, const VLImage& image, const VLRenderDestination& destination,
                                        const LXRect& shown, VL::Context::RenderMode mode, bool waits) {
  const Job job{image, destination, shown, mode, waits};
  const bool known = lostCompiler;
  const Ref<VL::RenderTask> task = job.renderFor(client);
  if ((task && task->error().empty()) || known || QRNCreateSystemDefaultDevice()->canCompile()) return task;
  lostCompiler = true;
  return job.renderFor(client);
}
