// Renders nodes on the device: each program is one dispatch.
#include <algorithm>
#include <cmath>
#include <optional>

#include "Basework/Array.h"
#include "Basework/Error.h"
#include "Basework/Value.h"
#include "Work/OutOfMemory.h"
#include "core/clock.h"
#include "core/timer.h"
#include "gpu/argument-writer.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-program.h"
#include "gpu/quarn-texture-manager.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/programs/program-node.h"
#include "render/backend-pass.h"
#include "surface/surface.h"
#include "values/bitmap.h"

namespace VL {

// How a dispatch is divided: the number of groups along each axis, and the threads in each group.
// thread_grid leaves the flag false; render_node fills it in.
struct ThreadGrid {
  QRNSize groups, each;
  bool readsAcrossRows = false;
};

namespace {

// A bit of the VL_PRINT_TIME setting.
constexpr int32_t kPrintGPU = 0x100;
// Reasons are put into "Render failed because %s.", so they are clauses without a capital or a
// full stop. An empty reason means success.
constexpr const char* kTooEarly =
    "a processor reads a texture that the same command buffer is yet to fill; commit it first";

// Guards the cast to QuarnProgram in render_node; null gives false.
bool is_quarn_program(const MainProgram* p) {
  return p && (p->type() == Type::QuarnMainProgram || p->type() == Type::QuarnDAG);
}

// Enough groups for all threads, unless a general kernel sets the number of groups or their size.
ThreadGrid thread_grid(const Node& root, const QRNComputePipelineState& pipeline, ISize threads) {
  using Groups = GeneralKernelNode::Groups;
  const auto* general = object_cast<GeneralKernelNode>(&root);
  const Groups asked = general ? general->groups : Groups();
  // Zero and negative numbers mean that the kernel leaves the choice to the device.
  const auto askedOr = [](int32_t n, uint64_t usual) { return n > 0 ? static_cast<uint64_t>(n) : usual; };
  const uint64_t width = askedOr(asked.threadsPerGroup[0], pipeline.threadExecutionWidth());
  // With 1024 threads at most and a width of 32, the height is 32. If a kernel asks for a width of
  // 2048, the division gives 0 and the height becomes 1; render_node then refuses the group as too
  // large.
  const uint64_t height =
      askedOr(asked.threadsPerGroup[1], std::max<uint64_t>(pipeline.maxTotalThreadsPerThreadgroup() / width, 1));
  const QRNSize each{width, height, askedOr(asked.threadsPerGroup[2], 1)};
  // A kernel that sets the number of groups gets just that number, whatever the size of the tile.
  if (const auto& n = asked.threadgroupsPerGrid; Groups::all(n))
    return {{askedOr(n[0], 1), askedOr(n[1], 1), askedOr(n[2], 1)}, each};
  // Rounds up so that the edge is covered: 100 threads in groups of 32 need (100 + 31) / 32 = 4
  // groups, which run 128 threads.
  return {{(threads.width + width - 1) / width, (threads.height + height - 1) / height, 1}, each};
}

// Whether a row of the tile is computed from texels of many rows, as in a twirl or a steep rotation.
bool reads_across_rows(ProgramNode& program, const LXRect& tile, uint64_t maxSize) {
  // One row from the middle of the tile stands for the rest.
  const LXRect row{tile.x, std::floor(LXRectGetMidY(tile)), tile.width, 1};
  for (int32_t i = 0; i < program.child_count(); ++i)
    for (const LXRect& read : program.compute_regions_of_child(row, i, maxSize))
      if (read.height > row.width / 2 && !LXRectIsInfinite(read)) return true;
  return false;
}

// Both points carry the buffer's address, by which a begin can be matched with its end. The
// handlers run after this returns, so they capture by value.
void trace_dispatch(QRNCommandBuffer& buffer, ISize threads) {
  constexpr uint32_t kBegins = 0x2b420034, kEnds = 0x2b420038;
  const auto point = [threads](uint32_t code) {
    return
        [=](QRNCommandBuffer& b) { tracePoint(code, reinterpret_cast<uint64_t>(&b), threads.width, threads.height); };
  };
  buffer.addScheduledHandler(point(kBegins));
  buffer.addCompletedHandler(point(kEnds));
}

// The system may have reclaimed a volatile surface's pixels while they were read.
Ref<BWError> volatile_input_error(const QRNTexture& input) {
  // Nil if the texture has no surface or the surface isn't volatile; those inputs need no report.
  const Ref<Plexa> surface = input.plexa();
  if (!surface || !SurfaceIsVolatile(surface)) return nullptr;
  const uint32_t code = PlexaGetPixelFormat(surface);
  // Small codes are printed as numbers, larger ones as four characters: 0x42475241 gives "BGRA".
  const std::string format =
      code < 41 ? std::to_string(code) : std::string{char(code >> 24), char(code >> 16), char(code >> 8), char(code)};
  vl_logger_render().log(BWLog::Error,
                         "Internal error: Input texture: (%s: %lu x %lu) has volatile backing (%{public}s) surface",
                         format, input.width(), input.height(), PlexaCopyValue(surface, kPlexaName)->description());
  Ref<BWError> error;
  BWError::set(&error, kIdentifier, 1, "Input texture has volatile backing surface");
  return error;
}

// What is kept while the device works on one pass.
struct Pass {
  // Must stay the first member: members are destroyed in reverse order, so the group is left after
  // the surfaces and sources below are released. Empty for a pass in the application's buffer.
  std::optional<work::GroupMember> pending;
  bool isClients;  // in a command buffer that the application commits
  Ref<TileTask> task;
  Ref<ProgramNode> program;
  // The surface of an intermediate; null for the root.
  Ref<Plexa> result;
  std::vector<SurfaceUse> sources;
  // Called once. complete() empties it, which tells the destructor that nothing is left to do.
  QuarnContext::Closure completed;

  ~Pass();
  void complete(QRNCommandBuffer&);
  void print_time(const QRNCommandBuffer&, double seconds) const;
};

// The error is recorded first, because the next step depends on it: a surface whose render failed
// keeps its mark as promised.
void Pass::complete(QRNCommandBuffer& buffer) {
  if (buffer.status() == QRNCommandBufferStatusError) task->setCommandBufferError(buffer.error());
  if (isClients && result && !task->commandBufferError()) SetSurfaceContentPromised(result, false);
  const double seconds = VLQuarnCommandBufferGetGPUTime(buffer);
  if (VL_PRINT_TIME() & kPrintGPU) print_time(buffer, seconds);
  // The application's buffer may hold several passes and other work, so its time can't be credited
  // to one node.
  if (!isClients)
    work::tryAllocating([&] {
      task->incrementTimeForNode(*program, seconds);
      if (VL_ENABLE_QUARN_DEBUG()) task->incrementCyclesForNode(*program, buffer.GPUCycles());
    });
  // Set before the callback, which may let a waiting caller go on and read it.
  task->completionTime = now();
  std::exchange(completed, nullptr)();
}

// An application may drop its command buffer without committing it. Then this ends the render with an error, or its
// caller would wait forever.
Pass::~Pass() {
  // Still set only if the completion handler didn't run.
  if (!completed) return;
  work::retryAllocating([&] {
    Ref<BWError> error;
    BWError::fill(&error, kIdentifier, 1, "The command buffer was never committed.");
    task->setCommandBufferError(std::move(error));
  });
  // Comes after the error is stored, so that whoever is told of the end finds it.
  completed();
}

// Passes in the application's buffer share one time, so it is printed once, for the root.
void Pass::print_time(const QRNCommandBuffer& buffer, double seconds) const {
  const bool isRoot = program == task->program;
  if (!isClients)
    x_log("VL_PRINT_TIME [GPU] %s program (%s) = %.1f ms\n", isRoot ? "root" : "intermediate",
          program->make_function_name(), 1000 * seconds);
  else if (isRoot)
    x_log("VL_PRINT_TIME [GPU] command buffer (%p) = %.1f ms\n", &buffer, 1000 * seconds);
}

}  // namespace

// Chooses the command buffer for the pass. With `own`, the pass gets a separate buffer even if the
// application supplied one, but on the queue of the application's buffer. Must come before
// comes_too_early and render_node, which use current_.
void QuarnContext::begin_pass(const parentROI& self, bool own) {
  current_ = clientBuffer_ && !own
                 ? clientBuffer_
                 : VLQuarnCommandBufferCreate(label_, clientBuffer_ ? clientBuffer_->commandQueue() : queue_);
  // The abort test is attached to buffers created here, not to the application's.
  if (current_ != clientBuffer_) current_->cancelWhen(abortTest());
  const ProcessorNode* processor = ProcessorNode::from(static_cast<ProgramNode*>(self.node)->root());
  // Kept buffers aren't committed yet, so waiting for one of them would not end.
  if (processor && !processor->processor().readsSources) hand_over();  // the processor may wait for its inputs
}

// Whether the program would read a texture that the application's command buffer is yet to fill. This happens where an
// image processor waits for its inputs: they are rendered before the application commits.
bool QuarnContext::comes_too_early(ProgramNode& program) const {
  if (!clientBuffer_) return false;
  const ProcessorNode* processor = ProcessorNode::from(program.root());
  const bool waits = processor && processor->processor().synchronizeInputs;
  const auto promised = as<BWArray>((*clientBuffer_->userDictionary())[kPromised]);
  // Inside the application's buffer the reads are encoded after the writes, so they are in order,
  // unless a processor waits on the CPU. A buffer of our own would run before the application
  // commits.
  if (!promised || (current_ == clientBuffer_ && !waits)) return false;
  for (int32_t i = 0; i < program.child_count(); ++i) {
    // Looks through nodes that pass their child on unchanged, to reach the image itself.
    const Node* source = program.child(i);
    while (source && source->type() == Type::NoopNode) source = source->child(0);
    if (!source || !is_image_type(source->type())) continue;
    const PixelMemory read = static_cast<const LeafNode*>(source)->memory();
    for (const Ref<BWObject>& value : *promised)
      if (PixelMemory made; as<BWValue>(value)->getValue(made) && read.overlaps(made)) return true;
  }
  return false;
}

// The whole destination if it is a surface with a single plane, otherwise the null rectangle. The
// first plane must be set already, since it is dereferenced.
LXRect QuarnContext::plain_destination() const {
  const Ref<QRNTexture>& to = destination_.planes[0];
  if (!to->plexa() || PlexaGetPlaneCount(to->plexa()) > 1) return LXRectNull;
  return {0, 0, static_cast<double>(to->width()), static_cast<double>(to->height())};
}

// Picks the buffer, obtains the destination, then lets a processor or a program fill it. A failure
// becomes a reason instead of an early return, so that finish still runs and `completed` is
// called.
void QuarnContext::render_root_node(TileTask& task, const parentROI& self, Closure scheduled, Closure completed) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), self.node->index(), "render_node", 0);
  begin_pass(self, false);
  // A provider is asked only now, when the pass begins; everything below, as well as
  // readback_bitmap, uses the plane it gives.
  if (destination_.provider) destination_.planes[0] = plane_of(destination_.provider());
  const Ref<QRNTexture>& to = destination_.planes[0];
  const LXRect place{0, 0, static_cast<double>(to->width()), static_cast<double>(to->height())};
  std::vector<SurfaceUse> sources;
  std::string reason;
  if (comes_too_early(static_cast<ProgramNode&>(*self.node)))
    reason = kTooEarly;
  else if (!render_processor_node(*this, task, self, to->plexa(), texture_of(to)))
    reason = render_node(task, self, {destination_.planes, place}, sources);
  // Lets readback_bitmap skip the copy after a failure.
  rendered_ = reason.empty();
  // The application commits its buffer itself, so `scheduled` is called at once. Otherwise the
  // handler has to be added before finish, which may commit the buffer.
  if (current_ == clientBuffer_)
    scheduled();
  else
    current_->addScheduledHandler([scheduled = std::move(scheduled)](QRNCommandBuffer&) { scheduled(); });
  finish(task, self, nullptr, std::move(reason), std::move(sources), std::move(completed));
}

// Like the root, but into a texture of our own. If a processor waits for this input,
// synchronizeInputs gives the pass a separate buffer that is committed here and not by the
// application.
void QuarnContext::render_intermediate_node(TileTask& task, const parentROI& self, intermediate_t& to,
                                            bool synchronizeInputs, Closure completed) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), self.node->index(), "render_node", 0);
  begin_pass(self, synchronizeInputs);
  std::vector<SurfaceUse> sources;
  std::string reason;
  if (comes_too_early(static_cast<ProgramNode&>(*self.node))) {
    reason = kTooEarly;
  } else if (!render_processor_node(*this, task, self, to.surface.surface(), to.texture)) {
    const Ref<QRNTexture> planes[2] = {plane_of(to.texture), plane_of(to.texture, 1)};
    // The place is in whole pixels, because it is the origin from which positions in the texture
    // are counted.
    reason = render_node(task, self, {planes, LXRectFromIRect(IRectFromLXRect(to.roi))}, sources);
  }
  finish(task, self, to.surface.surface(), std::move(reason), std::move(sources), std::move(completed));
}

// Commits the pass, unless the application does. Its sources are released when the device is done, but before
// `pending_` ends.
void QuarnContext::finish(TileTask& task, const parentROI& self, Ref<Plexa> result, std::string reason,
                          std::vector<SurfaceUse> sources, Closure completed) {
  auto& program = static_cast<ProgramNode&>(*self.node);
  if (!reason.empty()) task.setTaskError(bwFormat("Render failed because %s.", reason));
  task.addROIForNode(program, self.roi());
  const bool isClients = current_ == clientBuffer_;
  // The application may commit the command buffer late, or never.
  if (isClients && result) SetSurfaceContentPromised(result, true);
  std::shared_ptr<Pass> pass(new Pass{{},
                                      isClients,
                                      Ref<TileTask>(&task),
                                      Ref<ProgramNode>(&program),
                                      std::move(result),
                                      std::move(sources),
                                      std::move(completed)});
  // Joined before the commit, so waitForCompletion can't miss the pass. Passes in the
  // application's buffer stay out, or the wait would depend on when the application commits.
  if (!isClients) pass->pending.emplace(pending_);
  VLQuarnCommandBufferAddCompletionHandler(current_, [pass = std::move(pass)](QRNCommandBuffer& buffer) mutable {
    pass->complete(buffer);
    // Drops the pass as soon as it is complete, even if the buffer keeps its handler for longer.
    pass = nullptr;
  });
  if (!isClients) commit(current_);
}

// If the caller waits for the render, the waiting thread runs the first passes itself. That costs less than waking the
// device's thread and being woken by it. Longer renders are handed over, and encode while the device works.
void QuarnContext::commit(Ref<QRNCommandBuffer> buffer) {
  constexpr size_t kMostKept = 2;
  // With five awaited passes, 1 and 2 are kept; 3 hands them over and is kept, and so is 4; 5
  // hands over 3 and 4 and remains for the waiting thread. Earlier buffers are committed first,
  // which keeps the order.
  if (!isAwaited || kept_.size() == kMostKept) hand_over();
  if (isAwaited) return kept_.push_back(std::move(buffer));
  buffer->commit();
}

void QuarnContext::hand_over() {
  // The list is emptied by the exchange, so a second call has nothing to commit twice.
  for (const Ref<QRNCommandBuffer>& buffer : std::exchange(kept_, {})) buffer->commit();
}

// Encodes one dispatch into current_ and returns a reason, or an empty string. An error found
// before encode leaves the buffer without a dispatch.
std::string QuarnContext::render_node(TileTask& task, const parentROI& self, const Output& to,
                                      std::vector<SurfaceUse>& sources) {
  auto& node = static_cast<ProgramNode&>(*self.node);
  // Early returns below skip the clearing at the end, so leftovers of an earlier pass are dropped
  // here.
  bound_.clear();
  if (!to.planes[0]) return "there is no destination";
  MainProgram* const made = program_of_pass(*this, task, node);
  if (!is_quarn_program(made)) return refusal_of_kernels(node, "on the device");
  auto& program = static_cast<QuarnProgram&>(*made);
  if (!program.compileTime) hand_over();  // compiling takes time, in which the device can work
  // Compiles the program, or waits for a thread that is doing so.
  const Ref<QRNComputePipelineState>& pipeline = program.pipeline(node.index());
  task.setCompileTimeForNode(node, program.untold_cost());
  if (!pipeline) return "a program can't be compiled";

  const LXRect tile = self.roi(), part = node.part_of(to.place, tile);
  // Nothing to draw counts as success.
  if (LXRectIsEmpty(part) || VL_NO_RENDER()) return {};
  const auto count = [](double length, uint64_t each) {
    // A thread computes a block of groupWidth by groupHeight pixels. A part 101 wide with blocks
    // of 2 needs 51 threads.
    return static_cast<uint64_t>(std::ceil(length / static_cast<double>(each)));
  };
  const ISize threads{count(part.width, program.groupWidth), count(part.height, program.groupHeight)};
  // Positions relative to the destination's origin: a part at x = 300 in a place that begins at
  // 256 starts at 44.
  const float rect[] = {static_cast<float>(part.x - to.place.x), static_cast<float>(part.y - to.place.y),
                        static_cast<float>(part.width), static_cast<float>(part.height)};
  ThreadGrid grid = thread_grid(*node.root(), *pipeline, VL_LIMIT_RENDER() ? ISize{1, 1} : threads);
  grid.readsAcrossRows = reads_across_rows(node, tile, max_texture_size());
  // A kernel's numbers are below 2^31, so the first product stays under 2^62 and fits 64 bits. All
  // three could overflow, so the depth is multiplied as a double.
  if (const QRNSize& n = grid.each; static_cast<double>(n.width * n.height) * static_cast<double>(n.depth) >
                                    static_cast<double>(pipeline->maxTotalThreadsPerThreadgroup()))
    return "a kernel asks for more threads in a group than the device has";

  // Rounded up to a multiple of 16, so 20 bytes become 32. The rectangle takes the first 16.
  std::vector<uint8_t> buffer((program.argument_buffer_size() + 15) & ~uint64_t{15});
  ArgumentWriter(buffer).write(0, rect, 4);
  // Has to be recorded before the dispatch, or it would wipe the kernel's output.
  if (node.writer()) clear(to, part);
  std::string reason = bind_arguments(task, self, program, to, threads, buffer, sources);
  if (reason.empty()) {
    const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), node.index(), "compute_quad", 0);
    if (velorin_interval_begin_semaphore)
      VLQuarnCommandBufferMarkInterval(current_, signpostID(index(), node.index()), "gpu_compute",
                                       bwFormat("cb:%p [%u, %u]", current_.get(), threads.width, threads.height));
    encode(task, program, pipeline, to, threads, grid, buffer);
  }
  bound_.clear();
  return reason;
}

// Clears the output, since an application's kernel may leave out pixels.
void QuarnContext::clear(const Output& to, const LXRect& part) {
  // The same shift as for the rectangle argument, from the image's coordinates to those of the
  // plane.
  const IRect pixels = IRectFromLXRect(LXRectOffset(part, -to.place.x, -to.place.y));
  const Ref<QRNTexture> zeroes = VLQuarnTextureCreate(label_, device_, to.planes[0]->pixelFormat(), pixels.width,
                                                      pixels.height, QRNTextureUsageShaderRead);
  VLQuarnCommandBufferCopyTexture(current_, to.planes[0], zeroes, {pixels.x, pixels.y},
                                  {0, 0, pixels.width, pixels.height});
}

// Binds the output as texture 0, so input i is texture i + 1, while its sampler keeps index i. The
// bindings come from bound_, which render_node clears afterwards.
void QuarnContext::encode(TileTask& task, const QuarnProgram& program, const Ref<QRNComputePipelineState>& pipeline,
                          const Output& to, ISize threads, const ThreadGrid& grid, const std::vector<uint8_t>& buffer) {
  const Ref<QRNComputeCommandEncoder> encoder = current_->computeCommandEncoder();
  if (VL_ENABLE_QUARN_LABEL()) encoder->setLabel(program.name());
  encoder->setComputePipelineState(pipeline);
  encoder->setTexture(to.planes[0], 0);
  for (size_t i = 0; i < bound_.size(); ++i) {
    encoder->setTexture(bound_[i].texture, i + 1);
    encoder->setSamplerState(bound_[i].sampler, i);
  }
  // In generated programs, the second plane comes right after the inputs.
  if (to.planes[1])
    encoder->setTexture(to.planes[1], program.type() == Type::QuarnDAG ? kPlaneTexture : bound_.size() + 1);
  encoder->setBytes(buffer.data(), buffer.size(), 0);

  encoder->setReadsAcrossRows(grid.readsAcrossRows);
  encoder->dispatchThreadgroups(grid.groups, grid.each);
  encoder->endEncoding();

  // The label no longer equals kIdentifier after this, so a buffer with several passes is named
  // after the first. Labels that an application chose are left alone.
  if (VL_ENABLE_QUARN_LABEL() && current_->label() == kIdentifier)
    current_->setLabel(current_->label() + "." + program.name());
  if (VL_KDEBUG()) trace_dispatch(*current_, threads);
  // The handler needs its own references, since bound_ is emptied long before the device is done.
  // Whether a surface is volatile is checked after the reading.
  std::vector<Ref<QRNTexture>> inputs;
  for (const BoundTexture& b : bound_) inputs.push_back(b.texture);
  current_->addCompletedHandler([inputs = std::move(inputs), task = Ref<TileTask>(&task)](QRNCommandBuffer&) mutable {
    for (const Ref<QRNTexture>& input : std::exchange(inputs, {}))
      if (Ref<BWError> error = volatile_input_error(*input)) task->setCommandBufferError(std::move(error));
    task = nullptr;
  });
}

// Gives up this reference to the buffer; one that waits to be committed is still held in kept_.
void QuarnContext::after_render() {
  const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "after_render", 8);
  current_ = nullptr;
}

// When this returns, everything that the device's work held is released.
void QuarnContext::waitForCompletion() {
  // Commits the remaining buffers in order on the calling thread. Those handed over earlier are
  // covered by the group below.
  for (const Ref<QRNCommandBuffer>& buffer : std::exchange(kept_, {})) buffer->commitAndWait();
  pending_.wait();
}

// Waits even without a bitmap. Copying needs a render that succeeded and a destination marked for
// reading back.
void QuarnContext::readback_bitmap(Bitmap* bitmap, const output_swizzle_info&) {
  const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "readback_bitmap", 0);
  waitForCompletion();
  if (bitmap && rendered_ && destination_.readBack)
    VLQuarnTextureGetBytes(destination_.planes[0], bitmap->pixels, bitmap->rowBytes);
  // Releases the textures and the provider, so the next render has to be given a destination
  // again.
  destination_ = {};
}

}  // namespace VL
