// One program, one dispatch: its inputs as textures, everything else in one buffer, the part of its destination that it
// writes.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "Basework/Error.h"
#include "core/clock.h"
#include "core/timer.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-program.h"
#include "gpu/quarn-texture-manager.h"
#include "graph/kernel-node.h"
#include "graph/program-node.h"
#include "kernel/argument-bytes.h"
#include "render/sampler-binding.h"
#include "render/tile-renderer.h"
#include "values/bitmap.h"
#include "values/buffer.h"
#include "values/texture-sampler.h"
#include "values/vector.h"

namespace VL {

namespace {

constexpr int32_t kPrintGPU = 0x100;

bool is_quarn_program(const MainProgram* p) {
  return p && (p->type() == Type::QuarnMainProgram || p->type() == Type::QuarnDAG);
}

// Writes arguments to their places in the buffer.
class ArgumentWriter {
 public:
  explicit ArgumentWriter(std::vector<uint8_t>& buffer) : buffer_(buffer) {}

  template <class T>
  void write(int64_t offset, const T* values, size_t count) {
    if (offset < 0 || static_cast<size_t>(offset) + count * sizeof(T) > buffer_.size()) return;
    std::memcpy(buffer_.data() + offset, values, count * sizeof(T));
  }
  // A matrix by rows, each followed by a 0, and the four numbers behind it, if any.
  void write(int64_t offset, const Affine& m) {
    float rows[16];
    write(offset, rows, make<Vector>(m)->copy_to(rows));
  }
  void write(int64_t offset, const Affine& m, double x, double y, double z, double w) {
    const float more[] = {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z), static_cast<float>(w)};
    write(offset, m);
    write(offset + 48, more, 4);
  }
  void write(int64_t offset, const Vector& v, KernelArgumentType type) {
    uint8_t bytes[64];
    write(offset, bytes, copy_argument(v, type, bytes));
  }

 private:
  std::vector<uint8_t>& buffer_;
};

}  // namespace

Ref<QRNCommandBuffer> QuarnContext::command_buffer(bool own) {
  return clientBuffer_ && !own
             ? clientBuffer_
             : VLQuarnCommandBufferCreate(label_, clientBuffer_ ? clientBuffer_->commandQueue() : queue_);
}

LXRect QuarnContext::plain_destination() const {
  const Ref<QRNTexture>& to = destination_.planes[0];
  if (!to->plexa() || PlexaGetPlaneCount(to->plexa()) > 1) return LXRectNull;
  return {0, 0, static_cast<double>(to->width()), static_cast<double>(to->height())};
}

void QuarnContext::render_root_node(TileTask& task, const parentROI& self, Closure scheduled, Closure completed) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), self.node->index(), "render_node", 0);
  current_ = command_buffer(false);
  if (destination_.provider) destination_.planes[0] = plane_of(destination_.provider());
  const Ref<QRNTexture>& to = destination_.planes[0];
  const LXRect place{0, 0, static_cast<double>(to->width()), static_cast<double>(to->height())};
  std::vector<SurfaceUse> sources;
  std::string reason;
  if (!render_processor_node(*this, task, self, to->plexa(), texture_of(to)))
    reason = render_node(task, self, {destination_.planes, place}, sources);
  rendered_ = reason.empty();
  if (current_ == clientBuffer_)
    scheduled();
  else
    current_->addScheduledHandler([scheduled = std::move(scheduled)](QRNCommandBuffer&) { scheduled(); });
  finish(task, self, nullptr, std::move(reason), std::move(sources), std::move(completed));
}

void QuarnContext::render_intermediate_node(TileTask& task, const parentROI& self, intermediate_t& to,
                                            bool synchronizeInputs, Closure completed) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), self.node->index(), "render_node", 0);
  current_ = command_buffer(synchronizeInputs);
  std::vector<SurfaceUse> sources;
  std::string reason;
  if (!render_processor_node(*this, task, self, to.surface.surface(), to.texture)) {
    const Ref<QRNTexture> planes[2] = {plane_of(to.texture), plane_of(to.texture, 1)};
    reason = render_node(task, self, {planes, LXRectFromIRect(IRectFromLXRect(to.roi))}, sources);
  }
  finish(task, self, to.surface.surface(), std::move(reason), std::move(sources), std::move(completed));
}

// Hands the work over. What the program reads stays until it is done, and is gone when the group is left.
void QuarnContext::finish(TileTask& task, const parentROI& self, Ref<Plexa> result, std::string reason,
                          std::vector<SurfaceUse> sources, Closure completed) {
  struct Work {
    Ref<TileTask> task;
    Ref<ProgramNode> program;
    Ref<Plexa> result;
    std::vector<SurfaceUse> sources;
    Closure completed;
  };
  auto& program = static_cast<ProgramNode&>(*self.node);
  if (!reason.empty()) task.setTaskError(bwFormat("Render failed because %s.", reason));
  task.addROIForNode(program, self.roi());
  const bool isClients = current_ == clientBuffer_;
  if (!isClients) pending_.enter();
  if (isClients && result) SetSurfaceContentPromised(result, true);  // the client may commit it late, or never
  auto work = std::make_shared<Work>(Work{Ref<TileTask>(&task), Ref<ProgramNode>(&program), std::move(result),
                                          std::move(sources), std::move(completed)});
  VLQuarnCommandBufferAddCompletionHandler(
      current_, [work = std::move(work), isClients, pending = pending_](QRNCommandBuffer& buffer) mutable {
        if (buffer.status() == QRNCommandBufferStatusError) work->task->setCommandBufferError(buffer.error());
        if (isClients && work->result && !work->task->commandBufferError())
          SetSurfaceContentPromised(work->result, false);
        const double seconds = VLQuarnCommandBufferGetGPUTime(buffer);
        if (VL_PRINT_TIME() & kPrintGPU)
          x_log("VL_PRINT_TIME [GPU] program (%s) = %.1f ms\n", work->program->make_function_name(), 1000 * seconds);
        if (!isClients) work->task->incrementTimeForNode(*work->program, seconds);
        work->task->completionTime = now();
        work->completed();
        work = nullptr;
        if (!isClients) pending.leave();
      });
  if (!isClients) current_->commit();
}

std::string QuarnContext::render_node(TileTask& task, const parentROI& self, const Output& to,
                                      std::vector<SurfaceUse>& sources) {
  const auto& node = static_cast<const ProgramNode&>(*self.node);
  bound_.clear();
  if (!to.planes[0]) return "there is no destination";
  const ProgramNode::Waited waited = node.mainProgram();
  task.incrementCompileWaitTimeForNode(node, waited.seconds);
  if (!is_quarn_program(waited.program)) return "a kernel can't run on the device";
  auto& program = static_cast<QuarnProgram&>(*waited.program);
  const Ref<QRNComputePipelineState>& pipeline = program.pipeline(node.index());
  task.setCompileTimeForNode(node, program.compileTime + program.creationTime);
  if (!pipeline) return "a program can't be compiled";

  // What is stored upside down lies in the mirrored part of its place.
  const LXRect tile = self.roi();
  const Affine mirror(1, 0, 0, -1, 0, 2 * LXRectGetMidY(to.place));
  const LXRect part = LXRectIntersection(node.descriptor.flipped ? mirror.applyToRect(tile) : tile, to.place);
  if (LXRectIsEmpty(part) || VL_NO_RENDER()) return {};
  const auto count = [](double length, uint64_t each) {
    return static_cast<uint64_t>(std::ceil(length / static_cast<double>(each)));
  };
  const ISize threads{count(part.width, program.groupWidth), count(part.height, program.groupHeight)};
  const float rect[] = {static_cast<float>(part.x - to.place.x), static_cast<float>(part.y - to.place.y),
                        static_cast<float>(part.width), static_cast<float>(part.height)};

  std::vector<uint8_t> buffer((program.argument_buffer_size() + 15) & ~uint64_t{15});
  ArgumentWriter(buffer).write(0, rect, 4);
  std::string reason = bind_arguments(task, node, program, tile, to, threads, buffer, sources);
  if (reason.empty()) encode(program, pipeline, *node.root(), to, threads, buffer);
  bound_.clear();
  return reason;
}

std::string QuarnContext::bind_arguments(TileTask& task, const ProgramNode& node, const QuarnProgram& program,
                                         const LXRect& tile, const Output& to, ISize threads,
                                         std::vector<uint8_t>& buffer, std::vector<SurfaceUse>& sources) {
  const ObjectArray& objects = node.arguments();
  if (static_cast<int32_t>(objects.size()) != program.num_arguments()) return "the arguments don't fit the program";
  // From the destination's pixels to the coordinates in which the program works.
  Affine vertex(1, 0, 0, 1, to.place.x, to.place.y);
  if (node.descriptor.flipped) vertex = vertex * Affine(1, 0, 0, -1, 0, 2 * LXRectGetMidY(to.place));
  if (const auto* v = object_cast<Vector>(objects[0].get())) vertex = vertex * v->affine();

  ArgumentWriter writer(buffer);
  int32_t textures = 0;
  for (int32_t i = 0; i < program.num_arguments(); ++i) {
    const KernelArgumentType type = program.argument_type(i);
    const int32_t offset = program.argument_offset(i);
    const Object* object = objects[static_cast<size_t>(i)].get();
    const auto* vector = object_cast<Vector>(object);
    const auto* sampler = object_cast<TextureSampler>(object);
    const auto* bytes = object_cast<Buffer>(object);
    const double w = static_cast<double>(threads.width), h = static_cast<double>(threads.height);
    const double pw = static_cast<double>(program.groupWidth), ph = static_cast<double>(program.groupHeight);
    if (type == kArgument_vertex_transform) {
      writer.write(offset, vertex);
    } else if (type == kArgument_vertex_transform_packed) {
      writer.write(offset, vertex, pw, ph, w, h);
    } else if (type == kArgument_dest_transform) {
      writer.write(offset, vertex.inverse(), pw, ph, w, h);
    } else if (is_texture(type) && sampler) {
      const roiKeyVec keys = node.roiKeys_of_child(tile, sampler->index);
      if (!bind_sampler(*this, *sampler, keys.empty() ? roiKey{} : keys[0], textures, type, task, sources))
        return bwFormat("no pixels from %s:%d", sampler->node->short_name(), sampler->node->index());
      ++textures;
    } else if ((type == kArgument_sampler_transform || type == kArgument_sampler_transform_and_extent) && sampler) {
      const Affine m = sampler->transform(*this, node.region_of_child(tile, sampler->index));
      const LXRect& r = sampler->rect;
      if (type == kArgument_sampler_transform)
        writer.write(offset, m);
      else
        writer.write(offset, m, r.x, r.y, r.width, r.height);
    } else if (bytes) {
      if (bytes->data) writer.write(offset, static_cast<const uint8_t*>(bytes->data->bytes()), bytes->data->length());
    } else if (is_uniform(type) && vector) {
      writer.write(offset, *vector, type);
    } else {
      return bwFormat("argument %d of a program has the wrong type", i);
    }
  }
  return {};
}

void QuarnContext::encode(const QuarnProgram& program, const Ref<QRNComputePipelineState>& pipeline, const Node& root,
                          const Output& to, ISize threads, const std::vector<uint8_t>& buffer) {
  const Ref<QRNComputeCommandEncoder> encoder = current_->computeCommandEncoder();
  if (VL_ENABLE_QUARN_LABEL()) encoder->setLabel(program.name());
  encoder->setComputePipelineState(pipeline);
  encoder->setTexture(to.planes[0], 0);
  for (size_t i = 0; i < bound_.size(); ++i) {
    encoder->setTexture(bound_[i].texture, i + 1);
    encoder->setSamplerState(bound_[i].sampler, i);
  }
  // Generated programs have the second plane right behind their inputs.
  if (to.planes[1])
    encoder->setTexture(to.planes[1], program.type() == Type::QuarnDAG ? kPlaneTexture : bound_.size() + 1);
  encoder->setBytes(buffer.data(), buffer.size(), 0);

  const auto size = [](const std::array<int32_t, 3>& v) {
    return QRNSize{static_cast<uint64_t>(v[0]), static_cast<uint64_t>(v[1]), static_cast<uint64_t>(v[2])};
  };
  using Groups = GeneralKernelNode::Groups;
  const auto* general = object_cast<GeneralKernelNode>(&root);
  const Groups groups = general ? general->groups : Groups();
  const uint64_t width = pipeline->threadExecutionWidth();
  const QRNSize each = Groups::all(groups.threadsPerGroup)
                           ? size(groups.threadsPerGroup)
                           : QRNSize{width, pipeline->maxTotalThreadsPerThreadgroup() / width, 1};
  if (Groups::all(groups.threadgroupsPerGrid))
    encoder->dispatchThreadgroups(size(groups.threadgroupsPerGrid), each);
  else if (VL_LIMIT_RENDER())
    encoder->dispatchThreads({1, 1, 1}, each);
  else
    encoder->dispatchThreads({threads.width, threads.height, 1}, each);
  encoder->endEncoding();
}

void QuarnContext::after_render() {
  const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "after_render", 8);
  current_ = nullptr;
}

// What was held for the work is free then.
void QuarnContext::waitForCompletion() { pending_.wait(); }

void QuarnContext::readback_bitmap(Bitmap* bitmap, const output_swizzle_info&) {
  const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "readback_bitmap", 0);
  waitForCompletion();
  if (bitmap && rendered_ && destination_.readBack)
    VLQuarnTextureGetBytes(destination_.planes[0], bitmap->pixels, bitmap->rowBytes);
  destination_ = {};
}

}  // namespace VL
