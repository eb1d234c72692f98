// Renders one tile of a program: binds its inputs as samplers, and computes its region in bands.
#include "Plexa/Plexa.h"
#include "Work/ForEach.h"
#include "core/clock.h"
#include "core/timer.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/source-failure.h"
#include "graph/programs/program-node.h"
#include "graph/programs/texture-sampler.h"
#include "render/backend-pass.h"
#include "render/textures/source-surface.h"
#include "render/textures/texture-manager.h"
#include "software/compiled-kernel.h"
#include "software/software-program.h"
#include "software/sw-context.h"
#include "values/buffer.h"
#include "values/vector.h"

namespace VL {

// The arguments of one render. Their pixels stay in memory as long as this exists.
class SWContext::Inputs {
 public:
  Inputs(SWContext& context, const parentROI& self, const LXRect& place, TileTask* task)
      : context_(context), self_(self), program_(static_cast<ProgramNode&>(*self.node)), place_(place), task_(task) {}
  // Runs before the members are destroyed, so each surface is still held while it is unlocked.
  ~Inputs() {
    for (const SurfaceUse& s : surfaces_) PlexaUnlock(s.surface(), kPlexaLockReadOnly);
  }
  // A copy would unlock the same surfaces a second time.
  Inputs(const Inputs&) = delete;

  // Returns the objects that the program binds. Empty, with `reason` set, if one isn't available.
  ObjectArray prepare(const SoftwareDAG&);
  std::string reason;

 private:
  // Who samples the image: isKernel if the kernel does so itself, with a transform and extent, and
  // isOnDevice if that happens in compiled code. Both decide whether the pixels must be copied to
  // another format.
  struct Reader {
    bool isKernel, isOnDevice;
  };
  Ref<Object> argument(const SoftwareDAG&, int32_t i);
  Ref<Object> pixels(KernelArgumentType, const TextureSampler&, Reader);
  Ref<BitmapSampler> copied(const BitmapSampler&, PixelFormat, bool decodeSRGB);
  Ref<BitmapSampler> over(SurfaceUse, int plane, bool nearest);
  // Keeps the first reason, and returns null so that callers can refuse and return in one
  // statement.
  Ref<Object> refuse(std::string why) {
    if (reason.empty()) reason = std::move(why);
    return nullptr;
  }

  SWContext& context_;
  const parentROI self_;
  ProgramNode& program_;
  const LXRect place_;
  TileTask* const task_;
  std::vector<SurfaceUse> surfaces_;  // locked for the render
  // Owns the memory of the copies made by copied(), whose samplers only point into it.
  std::vector<Ref<Bitmap>> bitmaps_;
};

// The result has one entry for each program argument, in the same order. Success is judged by
// `reason` and not by the entry, since argument() may pass on a null object without refusing it.
ObjectArray SWContext::Inputs::prepare(const SoftwareDAG& dag) {
  ObjectArray prepared;
  for (size_t i = 0; i < program_.arguments().size(); i++) {
    prepared.push_back(argument(dag, static_cast<int32_t>(i)));
    if (!reason.empty()) return {};
  }
  return prepared;
}

Ref<Object> SWContext::Inputs::argument(const SoftwareDAG& dag, int32_t i) {
  const KernelArgumentType type = dag.argument_type(i);
  const Ref<Object>& object = program_.arguments()[static_cast<size_t>(i)];
  const auto* texture = object_cast<TextureSampler>(object.get());
  if (is_texture(type)) {
    // An image directly followed by a transform with extent is sampled by the kernel itself, so
    // the type of the next argument decides.
    const bool forKernel = dag.argument_type(i + 1) == kArgument_sampler_transform_and_extent;
    const bool onDevice = dag.has_compiled_kernels() && (forKernel || type == kArgument_sampler2D);
    return texture ? pixels(type, *texture, {forKernel, onDevice}) : refuse("an image argument is no texture");
  }
  if (type == kArgument_sampler_transform || type == kArgument_sampler_transform_and_extent) {
    if (!texture) return refuse("a transform has no texture");
    const Affine m = texture->transform(context_, program_.region_of_child(self_, texture->index));
    return type == kArgument_sampler_transform ? make<Vector>(m) : make<Vector>(m, texture->rect);
  }
  // Depends only on the place of the tile; the bound object is ignored.
  if (type == kArgument_vertex_transform || type == kArgument_vertex_transform_packed) {
    return make<Vector>(program_.from_pixels_of(place_));
  }
  // Kernels read aligned vectors of four floats from their data.
  if (const auto* b = object_cast<Buffer>(object.get()); b && reinterpret_cast<uintptr_t>(b->data->bytes()) % 16)
    return make<Buffer>(BWData::withBytes(b->data->bytes(), b->data->length()));
  return object;
}

Ref<BitmapSampler> SWContext::Inputs::over(SurfaceUse use, int plane, bool nearest) {
  // The surface is recorded only after its lock succeeded, because the destructor unlocks whatever
  // is in the list. A null result ends as a refusal in pixels().
  if (PlexaLock(use.surface(), kPlexaLockReadOnly) != kPlexaSuccess) return nullptr;
  surfaces_.push_back(std::move(use));
  return make<BitmapSampler>(surfaces_.back().surface(), plane, Sampling{.nearest = nearest});
}

// Copies pixels for kernels that sample images themselves: these need linear colours, and compiled ones also a format
// that the device can read. Where a program reads its input, it decodes the colours itself.
Ref<BitmapSampler> SWContext::Inputs::copied(const BitmapSampler& from, PixelFormat format, bool decodeSRGB) {
  const auto pixels =
      make<Bitmap>(from.width, from.height, format, true, nullptr, format_bytes_per_row(format, from.width));
  if (!pixels->pixels) return nullptr;
  bitmaps_.push_back(pixels);
  // Takes over the sampling of the source, so the kernel interpolates the copy as it would have
  // the original.
  const auto to = make<BitmapSampler>(pixels->pixels, pixels->width, pixels->height, pixels->rowBytes, pixels->format,
                                      nullptr, from.sampling());
  float encoded[4][kRowLength], linear[4][kRowLength], x[kRowLength], y[kRowLength];
  const SWRow::Input input{.planes = {{encoded[0], encoded[1], encoded[2], encoded[3]}}};
  const int32_t width = static_cast<int32_t>(from.width), height = static_cast<int32_t>(from.height);
  for (IPoint p; p.y < height; p.y++)
    for (p.x = 0; p.x < width; p.x += kRowLength) {
      // The last run of a row may be shorter: a width of kRowLength + 3 gives runs of kRowLength
      // and 3.
      const int count = std::min(kRowLength, width - p.x);
      // Points at pixel centres copy pixels unblended. For column 3 the point is 3.5: linear
      // sampling subtracts 0.5 and gets column 3 with the fraction 0, and nearest sampling drops
      // the fraction and gets 3 too.
      for (int i = 0; i < count; i++) x[i] = static_cast<float>(p.x + i) + 0.5f, y[i] = static_cast<float>(p.y) + 0.5f;
      from.PixelSampler::read(x, y, input.planes, count);
      const SWRow row{&input, {{linear[0], linear[1], linear[2], linear[3]}}, x, y, count};
      if (decodeSRGB) builtin::srgb_to_linear().row(row);
      to->write(p, decodeSRGB ? row.output : input.planes, count);
    }
  return to;
}

// Gets a sampler according to the kind of node: an image, a leaf's surface or the intermediate of
// another program. A branch that fails leaves the sampler null or without pixels, and the check at
// the end turns this into a refusal.
Ref<Object> SWContext::Inputs::pixels(KernelArgumentType type, const TextureSampler& texture, Reader reader) {
  Node* node = texture.node.get();
  if (!node) return refuse("a texture has no node");
  const roiKeyVec keys = program_.roiKeys_of_child(self_, texture.index);
  if (keys.empty()) return refuse("an input was not asked for this tile");
  const LXRect region = keys[0].node->roi(keys[0].roi);
  // An empty region is no failure. This returns before the final check, which would refuse a
  // sampler without pixels.
  if (LXRectIsEmpty(region)) return make<BitmapSampler>();
  const bool chroma = type == kArgument_image_chroma;
  // Chroma is read without interpolation only if the texture asks for it; what the program says
  // about the child doesn't count there.
  const bool nearest =
      texture.sampleMode == SampleMode::Nearest || (!chroma && program_.child_can_sample_nearest(texture.index));

  Ref<BitmapSampler> sampler;
  if (auto* image = object_cast<LXNode>(node)) {
    run_client(kLXImageCode, [&] {
      sampler = make<BitmapSampler>(image->lxImageForROI(region), Sampling{.nearest = nearest});
      return true;
    });
    if (!sampler->pixels) fail_if_unreadable(image->image()->imageProvider());
  } else if (auto* leaf = dynamic_cast<LeafNode*>(node)) {
    Tileable::Stats stats;
    // `chroma` serves as the plane index: plane 1 for chroma, otherwise 0.
    if (SurfaceUse use = surface_of_source(context_, *leaf, region, stats))
      sampler = over(std::move(use), chroma, nearest);
    // The fill statistics are added even if no surface was obtained. The task may be null.
    if (task_) {
      task_->incrementFillTimeForNode(*leaf, stats.seconds);
      task_->incrementFillPixelsForNode(*leaf, stats.pixels);
    }
  } else if (node->type() == Type::ProgramNode) {
    if (const Ref<Plexa> surface = context_.intermediate_surface(keys[0]))
      sampler = over(RetainSurfaceFromCache(surface), 0, nearest);
    // The surface may be larger than the region. The region's edge pixels must be repeated, not what lies beyond them.
    const IRect made = IRectFromLXRect(region);
    // A surface of 256 x 256 for a region of 200 x 100 gets a sampler of 200 x 100, which clamps
    // at column 199 and row 99. rowBytes stays that of the surface, so that rows are still found.
    if (sampler && (made.width < sampler->width || made.height < sampler->height))
      sampler = make<BitmapSampler>(sampler->pixels, std::min(made.width, sampler->width),
                                    std::min(made.height, sampler->height), sampler->rowBytes, sampler->format,
                                    sampler->colorSpace, Sampling{.nearest = nearest});
    // Must follow the cropping above, so that the copy has the size of the region.
    if (sampler && reader.isKernel && (static_cast<ProgramNode*>(node)->descriptor.srgb & kSRGBEncode))
      sampler = copied(*sampler, kVLFormatRGBAh, true);
  }
  // Tests the sampler as it is by now, so a decoded copy is copied again only if the device can't
  // read its format either.
  if (reader.isOnDevice && sampler && sampler->pixels && !quarn_format_for_sampling(sampler->format))
    sampler = copied(*sampler, kVLFormatRGBAf, false);
  if (!sampler || !sampler->pixels) return refuse(bwFormat("no pixels from %s:%d", node->short_name(), node->index()));
  return sampler;
}

// Returns an empty string on success, also when there is nothing to draw. Otherwise returns a
// clause that completes "Render failed because ...".
std::string SWContext::render_node(const parentROI& self, const LXRect& place, const BitmapSampler& destination,
                                   TileTask* task) {
  auto& program = static_cast<ProgramNode&>(*self.node);
  const auto* dag = object_cast<SoftwareDAG>(program.mainProgram().program);
  if (!dag) return refusal_of_kernels(program, "on the processor");
  if (!destination.pixels) return "the destination has no pixels";

  // Must outlive the bands below, which read the pixels it keeps locked or owns.
  Inputs inputs(*this, self, place, task);
  const ObjectArray arguments = inputs.prepare(*dag);
  if (!inputs.reason.empty()) return inputs.reason;
  const std::optional<SoftwareDAG::Arguments> slots = dag->bind(arguments);
  if (!slots) return "the arguments don't fit the program";

  // Clips in the coordinates of `place`, then moves its origin to 0. With `place` at x = 100, a
  // destination 64 wide and a part from 90 to 130, columns 100 to 130 remain, which are 0 to 30 of
  // the destination.
  const LXRect inside = LXRectIntersection(program.part_of(place, self.roi()),
                                           {place.x, place.y, double(destination.width), double(destination.height)});
  if (LXRectIsEmpty(inside)) return {};
  const IRect region = IRectFromLXRect(LXRectOffset(inside, -place.x, -place.y));

  constexpr uint64_t kBandRows = 8, kSmall = 64;
  constexpr size_t kMostThreads = 8;
  const size_t threads = region.width <= kSmall && region.height <= kSmall ? 1 : kMostThreads;
  // Rounds up: 20 rows give (20 + 7) / 8 = 3 bands, of 8, 8 and 4 rows. Bands share no row, as
  // threads that write to one bitmap require. The lambda refers to local variables, so the bands
  // must be finished before this function returns.
  work::forEach((region.height + kBandRows - 1) / kBandRows, threads, [&](size_t i) {
    const uint64_t y = i * kBandRows;
    const IRect band{region.x, region.y + static_cast<int32_t>(y), region.width,
                     std::min(kBandRows, region.height - y)};
    dag->execute(*slots, band, destination);
  });
  return {};
}

void SWContext::render_timed(TileTask& task, const parentROI& self, const LXRect& place, const BitmapSampler& to) {
  auto& program = static_cast<ProgramNode&>(*self.node);
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), program.index(), "render_node", 0);
  const double start = now();
  task.addROIForNode(program, self.roi());
  const std::string reason = render_node(self, place, to, &task);
  // A failure is reported through the task only. The time is added in either case.
  if (!reason.empty()) task.setTaskError(bwFormat("Render failed because %s.", reason));
  task.incrementTimeForNode(program, now() - start);
  task.completionTime = now();
}

void SWContext::render_root_node(TileTask& task, const parentROI& self, Closure scheduled, Closure completed) {
  // Without a destination, render_node gets a sampler without pixels and reports that as the
  // reason.
  const BitmapSampler nothing;
  const BitmapSampler& to = destination_ ? *destination_ : nothing;
  render_timed(task, self, {0, 0, static_cast<double>(to.width), static_cast<double>(to.height)}, to);
  // The rendering is over by now, so both callbacks run one after the other, even after a failure.
  scheduled();
  completed();
}

void SWContext::render_intermediate_node(TileTask& task, const parentROI& self, intermediate_t& to, bool,
                                         Closure completed) {
  const Ref<Plexa>& surface = to.surface.surface();
  // Locked without the read-only flag, since the tile is written here.
  if (PlexaLock(surface, 0) == kPlexaSuccess) {
    // render_processor_node goes first; only if it returns false is the node rendered as a
    // program. The temporary sampler lives until the call ends.
    if (!render_processor_node(*this, task, self, surface, {}))
      render_timed(task, self, LXRectFromIRect(IRectFromLXRect(to.roi)), *make<BitmapSampler>(surface, 0));
    PlexaUnlock(surface, 0);
  } else {
    task.setTaskError("Render failed because an intermediate has no pixels.");
  }
  // Called after the unlock, and also on failure, so that whoever waits for the tile goes on.
  completed();
}

}  // namespace VL
