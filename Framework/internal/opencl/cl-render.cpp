// Runs a program's kernel: sets its parameters, enqueues it for a part of the output image, and reports
// when it is done.
#include <algorithm>
#include <array>
#include <cstring>

#include "Work/OutOfMemory.h"
#include "core/log.h"
#include "core/timer.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/programs/texture-sampler.h"
#include "kernel/argument-bytes.h"
#include "kernel/argument-floats.h"
#include "opencl/cl-context.h"
#include "opencl/cl-program.h"
#include "render/backend-pass.h"
#include "render/completion.h"
#include "render/textures/sampler-binding.h"

namespace VL {

using wrapcl::cl;

// A kernel on its way, with all that must stay until it has run. The completion goes last.
struct CLModernContext::Pass {
  // Declared first and so destroyed last: the event and the other members are released while the
  // guard is still held. If it is false, start() refuses the pass.
  const wrapcl::DriverGuard guard;
  Completion completion;
  Ref<ProgramNode> node;
  Ref<CLMainProgram> program;
  // Taken over from `bound_`, so that the textures outlive the kernel that reads them.
  std::vector<DeviceTextureManager::Source> inputs;
  wrapcl::Owned<cl_event> run;  // null if it was never enqueued
  ISize size;
  KernelStats* stats = nullptr;

  void ended(cl_int status) const;
};

// Runs on the completion queue once the kernel has ended, and passes its error or its time on to
// the task.
void CLModernContext::Pass::ended(cl_int status) const {
  // OpenCL reports a failed command with a negative status. Its times mean nothing then, so they
  // aren't read.
  if (status < 0) {
    Ref<BWError> error;
    BWError::set(&error, kIdentifier, 1, bwFormat("An OpenCL kernel failed with the status %d.", status));
    return completion.task().setCommandBufferError(error);
  }
  cl_ulong from = 0, to = 0;
  cl.GetEventProfilingInfo(run.get(), CL_PROFILING_COMMAND_START, sizeof from, &from, nullptr);
  cl.GetEventProfilingInfo(run.get(), CL_PROFILING_COMMAND_END, sizeof to, &to, nullptr);
  // The times are unsigned nanoseconds: from 1000000 to 3500000 gives 0.0025 seconds. The
  // comparison prevents a wrap below zero, and gives 0 if the queries left both at zero.
  const double seconds = to > from ? static_cast<double>(to - from) * 1e-9 : 0;
  completion.task().incrementTimeForNode(*node, seconds);
  if (stats) stats->addTime(program->name(), size.width, size.height, seconds);
}

namespace {

// Rows of three numbers are padded to four.
std::array<float, 16> padded(const ArgumentFloats& f) {
  // For a 3 × 3 matrix the lines start at 0, 4 and 8, and the numbers at 3, 7 and 11 stay zero. A
  // 2 × 2 matrix has a step of 2 and fills the first four without gaps.
  std::array<float, 16> numbers{};
  const uint32_t step = f.length == 3 ? 4 : f.length;
  for (uint32_t line = 0; line < f.lines; ++line)
    std::copy_n(f.values + line * f.length, f.length, &numbers[line * step]);
  return numbers;
}

// The value of an argument that is no image; none if the object doesn't fit the type.
std::optional<std::array<float, 16>> value_of(KernelArgumentType type, const Object* object, const Context& context,
                                              const parentROI& self, const LXRect& place) {
  const auto& node = static_cast<const ProgramNode&>(*self.node);
  // A sampler gets here only for a parameter that is no texture; what the kernel wants then is the
  // transform into the child's pixels.
  if (const auto* sampler = object_cast<TextureSampler>(object))
    return padded({sampler->transform(context, node.region_of_child(self, sampler->index)), type});
  const auto* vector = object_cast<Vector>(object);
  if (!vector) return {};
  // The vector's own numbers aren't used for these rows. They depend on the rectangle that the
  // output image holds, which is known only now.
  if (type == kArgument_vertex_transform_row0 || type == kArgument_vertex_transform_row1)
    return padded({node.from_pixels_of(place), type});
  // Types that aren't made of floats have no lines here, and are copied in their own form below.
  if (const ArgumentFloats floats(*vector, type); floats.lines) return padded(floats);
  std::array<float, 16> whole{};
  copy_argument(*vector, type, whole.data());
  return whole;
}

// Whether the program reads sources that may come in tiles. These are assembled on this thread, perhaps in a surface
// that a queued kernel has yet to read.
bool reads_tiles(const ProgramNode& node) {
  return std::ranges::any_of(node.inputs(), [](const ProgramNode::Input& in) {
    return in.node->type() == Type::ProviderNode || in.node->type() == Type::LXNode;
  });
}

// Clears the output, since an application's kernel may leave out pixels.
void clear(CLImage& image, const IRect& part) {
  const wrapcl::Pixels& p = image.pixels();
  const size_t pixel = wrapcl::bytesPerPixel(p.format);
  // Only the part is cleared, and nothing if there is no address. With 4-byte pixels, rows of 64
  // bytes and a part at x = 2, y = 1, the first cleared byte is 1 * 64 + 2 * 4 = 72.
  for (uint64_t y = 0; p.first && y < part.height; ++y)
    std::memset(static_cast<uint8_t*>(p.first) + (static_cast<uint64_t>(part.y) + y) * p.rowBytes +
                    static_cast<uint64_t>(part.x) * pixel,
                0, part.width * pixel);
  // The bytes were changed without the driver, so the image must be told.
  image.pixels_changed();
}

}  // namespace

void CLModernContext::render_root_node(TileTask& task, const parentROI& self, Closure scheduled, Closure completed) {
  Completion completion(task, std::move(completed), std::move(scheduled));
  // One of the functions that set a destination must have succeeded before.
  if (!destination_) return completion.fail("there is no destination");
  const wrapcl::Pixels& to = destination_->pixels();
  render_node(std::move(completion), self, *destination_,
              {0, 0, static_cast<double>(to.width), static_cast<double>(to.height)});
  const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "finish_render", 16);
  waitForCompletion();
}

void CLModernContext::render_intermediate_node(TileTask& task, const parentROI& self, intermediate_t& to, bool,
                                               Closure completed) {
  Completion completion(task, std::move(completed));
  const auto& node = static_cast<const ProgramNode&>(*self.node);
  // A processor has no kernel: it works on the surface or texture directly, on this thread.
  if (ProcessorNode::from(node.root())) {
    {
      // Always wait, even if the processor doesn't ask for it: it can't be ordered with kernels on our queue.
      const SignpostTimer timer(vl_signpost_log_render(), index(), node.index(), "processor_syncinputs", 0);
      waitForCompletion();
    }
    render_processor_node(*this, task, self, to.surface.surface(), to.texture);
    task.addROIForNode(node, self.roi());
  } else {
    // The region is rounded to whole pixels first, so that `place` agrees with the pixel grid of
    // the texture.
    render_node(std::move(completion), self, CLImage::of(to.texture), LXRectFromIRect(IRectFromLXRect(to.roi)));
  }
  if (to.texture.id) CLImage::of(to.texture).pixels_changed();
}

void CLModernContext::render_node(Completion completion, const parentROI& self, CLImage& to, const LXRect& place) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), self.node->index(), "render_node", 0);
  auto& node = static_cast<ProgramNode&>(*self.node);
  // Only what both the tile and the image hold is rendered. If they don't overlap, nothing is
  // enqueued.
  const LXRect tile = self.roi(), inside = node.part_of(place, tile);
  completion.task().addROIForNode(node, tile);
  if (LXRectIsEmpty(inside)) return;
  // From here on, positions are those in the image. If `place` starts at (100, 50), an area at
  // (110, 60) becomes a part at (10, 10).
  const IRect part = IRectFromLXRect(LXRectOffset(inside, -place.x, -place.y));

  // Earlier kernels may still use the memory that this thread is about to touch, so the wait has
  // to come before clear() and before any source is bound in start().
  if (reads_tiles(node) || to.isCopy() || node.writer()) waitForCompletion();
  if (node.writer()) clear(to, part);
  std::unique_ptr<Pass> pass(new Pass{{}, std::move(completion), Ref<ProgramNode>(&node)});
  // start() returns an empty text if all went well, so this call then reports no failure.
  pass->completion.fail(start(*pass, self, to.current(), place, part));
  // Without an event nothing was enqueued, either because of a failure or because VL_NO_RENDER is
  // set. The pass ends here with its completion.
  if (!pass->run) return;
  pass->completion.schedule();
  // The kernel wrote into a copy, so its rows can be stored to the real pixels only after it has
  // finished. With VL_KDEBUG above 1, every kernel is waited for in the same way.
  if (to.isCopy() || VL_KDEBUG() > 1) {
    cl.Finish(queue_.get());
    to.store(static_cast<size_t>(part.y), part.height);
  }
  complete_later(std::move(pass));
}

std::string CLModernContext::start(Pass& pass, const parentROI& self, cl_mem output, const LXRect& place,
                                   const IRect& part) {
  if (!pass.guard) return "the process ends";
  const ProgramNode& node = *pass.node;
  TileTask& task = pass.completion.task();
  pass.program = object_cast<CLMainProgram>(program_of_pass(*this, task, node));
  if (!pass.program) return refusal_of_kernels(node, "through OpenCL");
  // If another thread is already building this program, the call waits for it.
  pass.program->compile(node.index());
  if (!pass.program->compileTime) return "there is no room on the disk to compile a program";
  task.setCompileTimeForNode(node, pass.program->untold_cost());
  if (!pass.program->kernel()) return "a program can't be compiled: " + pass.program->refusal();

  // Set just while the arguments are bound, because the bind functions write to whichever kernel
  // is here.
  kernel_ = pass.program->kernel();
  const std::string reason = bind_arguments(pass, self, output, place, part);
  kernel_ = nullptr;
  // Done even if binding failed, so that the next kernel starts with an empty list.
  pass.inputs = std::exchange(bound_, {});
  return !reason.empty() || VL_NO_RENDER() ? reason : enqueueForRect(pass, part);
}

std::string CLModernContext::bind_arguments(Pass& pass, const parentROI& self, cl_mem output, const LXRect& place,
                                            const IRect& part) {
  const ProgramNode& node = *pass.node;
  const SignpostTimer timer(vl_signpost_log_render(), index(), node.index(), "bind_arguments", 11);
  const ObjectArray& objects = node.arguments();
  // Must be checked before the loop, which indexes the objects by the program's argument count.
  if (static_cast<int32_t>(objects.size()) != pass.program->num_arguments())
    return "the arguments don't fit the program";

  // The kernel writes the pixel at its global ID, and skips those beyond this corner.
  const float rect[] = {0, 0, static_cast<float>(static_cast<uint64_t>(part.x) + part.width),
                        static_cast<float>(static_cast<uint64_t>(part.y) + part.height)};
  // Counts kernel parameters and soon differs from `i`. With one output, the rectangle is
  // parameter 1; if argument 0 is a texture, it takes 2 and 3, and argument 1 goes to 4.
  cl_uint parameter = 0;
  // A kernel with a second output gets the same image for both.
  while (parameter < kernel_->outputs())
    if (!kernel_->set_argument(parameter++, output)) return "a kernel doesn't take its output image";
  if (!kernel_->set_argument(parameter++, rect)) return "a kernel doesn't take its output rectangle";

  for (int32_t i = 0; i < pass.program->num_arguments(); ++i) {
    const KernelArgumentType type = pass.program->argument_type(i);
    const Object* object = objects[static_cast<size_t>(i)].get();
    // A sampler whose parameter is no texture falls through to value_of(), which passes its
    // transform.
    if (const auto* sampler = object_cast<TextureSampler>(object); sampler && is_texture(type)) {
      if (!bind_sampler(*this, self, *sampler, static_cast<int32_t>(parameter), type, pass.completion.task(),
                        pass.completion.sources))
        return bwFormat("no pixels from %s:%d", sampler->node->short_name(), sampler->node->index());
      parameter += 2;
      continue;
    }
    const auto value = value_of(type, object, *this, self, place);
    if (!value || !kernel_->set_argument(parameter, value->data(), kernel_argument_size(type))) {
      vl_logger_render().log(BWLog::Error, "Unable to set the %dth kernel argument of type %{public}s.\n", parameter,
                             KernelArguments::name_for_type(type));
      return bwFormat("argument %d of a program has the wrong type", i);
    }
    ++parameter;
  }
  return {};
}

// Each work-group is a run of pixels in one row.
std::string CLModernContext::enqueueForRect(Pass& pass, const IRect& part) {
  const SignpostTimer timer(vl_signpost_log_render(), index(), pass.node->index(), "enqueueForRect", 13);
  const CLModernKernel& kernel = *pass.program->kernel();
  const size_t limit = VL_LIMIT_RENDER() > 0 ? static_cast<size_t>(VL_LIMIT_RENDER()) : SIZE_MAX;
  // With a limit set, groups are one pixel wide, so that rounding up can't add pixels beyond it.
  const size_t width = std::min<size_t>(part.width, limit), run = limit < SIZE_MAX ? 1 : kernel.group_width();
  // Global IDs start at the part's corner, because the kernel writes the pixel at its own ID.
  const size_t offset[] = {static_cast<size_t>(part.x), static_cast<size_t>(part.y)};
  const size_t local[] = {std::min(run, width), 1};
  // The width must be a multiple of the group's. For 100 pixels and groups of 64 it becomes 128,
  // and the kernel skips the 28 beyond the rectangle's corner; for 10 pixels the group itself
  // shrinks to 10. A width of zero would divide by zero, and render_node() returns before that for
  // empty areas.
  const size_t global[] = {(width + local[0] - 1) / local[0] * local[0], std::min<size_t>(part.height, limit)};
  cl_event event = nullptr;
  if (const cl_int error =
          cl.EnqueueNDRangeKernel(queue_.get(), kernel.handle(), 2, offset, global, local, 0, nullptr, &event))
    return bwFormat("the OpenCL driver doesn't start a kernel (error %d)", error);
  // From now on the pass counts as enqueued, which render_node() recognizes by this event.
  pass.run.reset(event);
  pass.size = {part.width, part.height};
  pass.stats = kernelStats_ ? &*kernelStats_ : nullptr;
  stats_.pixelsRendered += part.width * part.height;
  // Sends the kernel to the device without waiting; otherwise it might sit in the queue until
  // something else needs it.
  cl.Flush(queue_.get());
  return {};
}

void CLModernContext::complete_later(std::unique_ptr<Pass> pass) {
  struct Waiting {
    std::unique_ptr<Pass> pass;
    work::GroupMember withDriver;
  };
  // The driver calls this on a thread of its own, which must not block or call the driver.
  const auto handOver = [](cl_event, cl_int status, void* data) {
    // Takes ownership back from the driver. The group member goes when this function returns,
    // after the pass was put on the completion queue.
    const std::unique_ptr<Waiting> waiting(static_cast<Waiting*>(data));
    work::tryAllocating([&] {
      render_completion_queue()->async([pass = std::shared_ptr(std::move(waiting->pass)), status]() mutable {
        work::tryAllocating([&] { pass->ended(status); });
        // Releases the pass here, on the completion queue, so that its completion and its handles
        // don't go on the driver's thread.
        pass = nullptr;
      });
    });
  };
  // Read before the pass is moved away. The pass still owns the event.
  const cl_event run = pass->run.get();
  // If there is no memory, nothing is moved: the pass stays in this function, which waits for the
  // kernel below and then lets it go.
  auto* waiting = new (std::nothrow) Waiting{std::move(pass), work::GroupMember(withDriver_)};
  if (waiting && cl.SetEventCallback(run, CL_COMPLETE, handOver, waiting) == CL_SUCCESS) return;
  // The driver took no callback, so this thread waits and hands the pass over itself.
  const cl_int status = cl.WaitForEvents(1, &run);
  if (waiting) handOver(run, status, waiting);
}

void CLModernContext::waitForCompletion() {
  // The order matters: once the driver has reported each pass, their blocks are on the completion
  // queue, and the empty block waits behind them. The other way round, a pass could still arrive
  // after the wait.
  withDriver_.wait();
  render_completion_queue()->sync([] {});
}

void CLModernContext::after_render() {
  const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "after_render", 8);
  kernel_ = nullptr;
  bound_.clear();
  // Passes that are still running aren't affected, as they hold their sources themselves.
  textures_.remove_all();
  if (VL_SHOW_RENDER_STATS()) stats_.print();
  if (VL_DEBUG_MEM_OBJECTS()) x_log("-----------\n");
}

}  // namespace VL
