/*
 * Records work as a list of closures, and runs it later on a queue of the processor. A command
 * buffer and its encoders share one CommandList: encoders gather bindings, and each dispatch or
 * copy appends a closure, which counts only if it comes before the commit. Committing registers
 * the surfaces in use, then queues one job that runs the closures in order, stores times and
 * errors, and moves the status forward. Handlers run on a second queue. Calls that can't be
 * carried out are mostly ignored without a message, while a lack of memory ends the buffer with an
 * error.
 */
#include "Quarn/Command.h"

#include <chrono>
#include <cstring>
#include <mutex>

#include "Basework/Error.h"
#include "Plexa/DeviceWork.h"
#include "Quarn/Dispatch.h"
#include "Quarn/Errors.h"
#include "Quarn/Pipeline.h"
#include "Work/OutOfMemory.h"
#include "Work/Pool.h"
#include "Work/Priority.h"
#include "Work/Queue.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QRNComputeCommandEncoder, BWObject)
BW_CLASS_IMPLEMENT(QRNBlitCommandEncoder, BWObject)
BW_CLASS_IMPLEMENT(QRNCommandBuffer, BWObject)
BW_CLASS_IMPLEMENT(QRNCommandQueue, BWObject)

namespace quarn {

// One queue runs the work, the other the handlers, so that a handler may wait for later work.
struct QueueState {
  std::shared_ptr<work::Queue> work = work::Queue::create("Quarn"), handlers = work::Queue::create("Quarn handlers");
};

struct CommandList {
  // Each command returns null, or says what there was no memory for.
  std::vector<std::function<const char*()>> commands;
  // Never null before the commands have run, so the loop in commit() can call it without a check.
  std::function<bool()> isCancelled = [] { return false; };
  std::vector<std::pair<Ref<Plexa>, bool>> surfaces;  // surfaces that the commands use, and whether they write to them
  // Compared by size in waitFor(): the final states must rank above the earlier ones, and Error no
  // lower than Completed, or those who wait for a failed buffer would sleep forever.
  std::atomic<uint32_t> status{QRNCommandBufferStatusNotEnqueued};
  std::mutex mutex;  // guards what follows
  std::vector<QRNCommandBuffer::Handler> scheduled, completed;
  Ref<BWError> error;
  std::atomic<double> start{0}, end{0};
  std::atomic<uint64_t> cycles{0};

  bool open() const { return status.load() == QRNCommandBufferStatusNotEnqueued; }
  void use(Ref<Plexa> surface, bool writes) {
    if (!surface) return;
    // Locking the surface changes its seed, which tells callers that later commands see other pixels.
    if (writes && PlexaLock(surface, kPlexaLockAvoidSync) == kPlexaSuccess) PlexaUnlock(surface, 0);
    // A surface is listed again for each use, perhaps once as read and once as written; nothing
    // here merges the entries.
    surfaces.emplace_back(std::move(surface), writes);
  }
  void reach(QRNCommandBufferStatus s) {
    status.store(s);
    status.notify_all();
  }
  // Returns at once for a buffer that isn't committed, as there may never be a commit to wake the
  // caller.
  void waitFor(QRNCommandBufferStatus wanted) const {
    uint32_t now = status.load();
    if (now >= wanted || now < QRNCommandBufferStatusCommitted) return;
    work::BlockingScope blocking;
    // wait(now) sleeps only while the status still equals the value just loaded, so a change in
    // between isn't missed. The loop is needed because the status passes through Scheduled on its
    // way to Completed.
    for (; now < wanted; now = status.load()) status.wait(now);
  }
};

}  // namespace quarn

namespace {

// Counts from an arbitrary start and never goes back, so only differences between two results have
// a meaning.
double seconds() { return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count(); }

// Ticks of a counter that differs between architectures, so counts from different kinds of
// machines can't be compared.
uint64_t timeStamp() {
#if defined(__x86_64__)
  return __builtin_ia32_rdtsc();
#elif defined(__aarch64__)
  uint64_t ticks;
  asm volatile("mrs %0, cntvct_el0" : "=r"(ticks));
  return ticks;
#endif
}

// Grows the list just as far as needed: binding index 3 in an empty list makes four entries, the
// first three of them empty. An index of 32 or more is ignored.
template <class T>
void bind(std::vector<T>& list, uint64_t index, T value) {
  if (index >= 32) return;
  if (list.size() <= index) list.resize(index + 1);
  list[index] = std::move(value);
}

}  // namespace

// An encoder without a list ignores bindings and dispatches. It still needs a state, because
// setReadsAcrossRows() writes to it without looking at the list.
QRNComputeCommandEncoder::QRNComputeCommandEncoder() : state_(std::make_unique<Dispatch>()) {}
QRNComputeCommandEncoder::QRNComputeCommandEncoder(std::shared_ptr<CommandList> list)
    : list_(std::move(list)), state_(std::make_unique<Dispatch>()) {}
QRNComputeCommandEncoder::~QRNComputeCommandEncoder() = default;

void QRNComputeCommandEncoder::setComputePipelineState(Ref<QRNComputePipelineState> p) {
  if (list_) state_->program = p->program();
}
void QRNComputeCommandEncoder::setTexture(Ref<QRNTexture> t, uint64_t index) {
  if (list_) bind(state_->textures, index, std::move(t));
}
// Reduces the descriptor to flags: linear filtering with coordinates in pixels becomes QRN_LINEAR
// | QRN_PIXELS. Of the filters and address modes, only magFilter and sAddressMode are consulted.
void QRNComputeCommandEncoder::setSamplerState(Ref<QRNSamplerState> s, uint64_t index) {
  if (!list_) return;
  const QRNSamplerDescriptor& d = s->descriptor();
  bind(state_->samplers, index,
       (d.magFilter == QRNSamplerFilterLinear ? QRN_LINEAR : 0u) | (d.normalizedCoordinates ? 0u : QRN_PIXELS) |
           (d.sAddressMode == QRNSamplerAddressModeClampToZero ? QRN_CLAMP_TO_ZERO : 0u));
}
void QRNComputeCommandEncoder::setBuffer(Ref<QRNBuffer> b, uint64_t offset, uint64_t index) {
  if (list_) bind(state_->buffers, index, BoundBuffer{std::move(b), offset, nullptr});
}
void QRNComputeCommandEncoder::setBytes(const void* bytes, uint64_t length, uint64_t index) {
  if (!list_) return;
  auto copy = Storage::make(length);
  if (!copy) {
    // There is no result to return here, so the failure becomes a command of its own. When it
    // runs, it stops the list before the dispatch that would have lacked these bytes, and the
    // buffer ends with an error.
    list_->commands.emplace_back([] { return "the arguments of a program"; });
    return;
  }
  std::memcpy(copy->bytes(), bytes, length);
  bind(state_->buffers, index, BoundBuffer{nullptr, 0, std::move(copy)});
}
void QRNComputeCommandEncoder::setThreadgroupMemoryLength(uint64_t length, uint64_t index) {
  if (list_) bind(state_->threadgroupMemory, index, length);
}
void QRNComputeCommandEncoder::setReadsAcrossRows(bool does) { state_->readsAcrossRows = does; }

void QRNComputeCommandEncoder::dispatchThreadgroups(QRNSize groups, QRNSize size) {
  dispatch(groups, size, {0, 0, 0}, nullptr, 0);
}
void QRNComputeCommandEncoder::dispatchThreadgroups(Ref<QRNBuffer> indirect, uint64_t offset, QRNSize size) {
  dispatch({}, size, {0, 0, 0}, std::move(indirect), offset);
}
// Rounds the number of groups up: 100 threads in groups of 32 make (100 + 31) / 32 = 4 groups, and
// the exact count is passed along too. A size of 0 gives 0 groups instead of a division by zero,
// and dispatch() then rejects it.
void QRNComputeCommandEncoder::dispatchThreads(QRNSize threads, QRNSize size) {
  const auto groups = [](uint64_t n, uint64_t s) { return s ? (n + s - 1) / s : 0; };
  dispatch({groups(threads.width, size.width), groups(threads.height, size.height), groups(threads.depth, size.depth)},
           size, threads, nullptr, 0);
}
void QRNComputeCommandEncoder::dispatch(QRNSize groups, QRNSize size, QRNSize threads, Ref<QRNBuffer> indirect,
                                        uint64_t offset) {
  if (!list_ || !list_->open() || !state_->program) return;
  if (!size.width || !size.height || !size.depth || size.width * size.height * size.depth > QRN_MAX_THREADS) return;
  // A texture that allows shader writes counts as written, even if this program only reads it.
  for (const Ref<QRNTexture>& t : state_->textures) list_->use(t->plexa(), t->usage() & QRNTextureUsageShaderWrite);
  // The command gets its own copy of the bindings, so the encoder can be changed for the next
  // dispatch without affecting this one.
  auto d = std::make_shared<Dispatch>(*state_);
  d->groups = groups, d->threadsPerGroup = size, d->threads = threads,
  d->indirect = {std::move(indirect), offset, nullptr};
  list_->commands.emplace_back([d]() -> const char* {
    // Stays false if an allocation fails before run() returns, so that case is reported just like
    // a run() that returns false.
    bool ran = false;
    work::tryAllocating([&] { ran = d->run(); });
    return ran ? nullptr : "the threads of a program";
  });
}
// Later calls to this encoder find no list and record nothing. What is already recorded stays, as
// the command buffer holds the list too.
void QRNComputeCommandEncoder::endEncoding() { list_ = nullptr; }

void QRNBlitCommandEncoder::copyFromTexture(Ref<QRNTexture> source, uint64_t sourceSlice, QRNOrigin from, QRNSize size,
                                            Ref<QRNTexture> destination, uint64_t destinationSlice, QRNOrigin to) {
  if (!list_ || !source || !destination) return;
  const auto pixel = QRNPixelFormatGetInfoForDevice(nullptr, source->pixelFormat()).bytesPerPixel;
  if (pixel != QRNPixelFormatGetInfoForDevice(nullptr, destination->pixelFormat()).bytesPerPixel) return;
  if (sourceSlice >= source->arrayLength() || destinationSlice >= destination->arrayLength()) return;
  if (from.x >= source->width() || from.y >= source->height()) return;
  // Clips the region to the source: 50 columns from x = 80 of a texture 100 wide become 20. The
  // subtraction can't wrap around, because the line above has rejected origins outside.
  size = {std::min(size.width, source->width() - from.x), std::min(size.height, source->height() - from.y), 1};
  list_->use(source->plexa(), false);
  list_->use(destination->plexa(), true);
  list_->commands.emplace_back([=]() -> const char* {
    // The address is computed when the command runs. With 4 bytes per pixel and rows of 256 bytes,
    // the origin (3, 2) lies 2 * 256 + 3 * 4 = 524 bytes into the slice.
    const qrn_texture& s = source->image()->layout;
    destination->replaceRegion({to, size}, s.base + sourceSlice * s.slice + from.y * s.row + from.x * pixel, s.row,
                               destinationSlice);
    return nullptr;
  });
}
// Copies slice by slice, as many as both textures have.
void QRNBlitCommandEncoder::copyFromTexture(Ref<QRNTexture> source, Ref<QRNTexture> destination) {
  for (uint64_t i = 0; i < std::min(source->arrayLength(), destination->arrayLength()); i++)
    copyFromTexture(source, i, {}, {source->width(), source->height(), 1}, destination, i, {});
}
void QRNBlitCommandEncoder::copyFromBuffer(Ref<QRNBuffer> source, uint64_t sourceOffset, Ref<QRNBuffer> destination,
                                           uint64_t destinationOffset, uint64_t length) {
  // Compares the length with what remains after the offset, as the sum of offset and length could
  // overflow.
  if (!list_ || sourceOffset > source->length() || length > source->length() - sourceOffset ||
      destinationOffset > destination->length() || length > destination->length() - destinationOffset)
    return;
  list_->commands.emplace_back([=]() -> const char* {
    // Source and destination may be the same buffer with overlapping ranges, which memcpy doesn't
    // allow.
    std::memmove(static_cast<char*>(destination->contents()) + destinationOffset,
                 static_cast<const char*>(source->contents()) + sourceOffset, length);
    return nullptr;
  });
}
void QRNBlitCommandEncoder::fillBuffer(Ref<QRNBuffer> buffer, uint64_t offset, uint64_t length, uint8_t value) {
  if (!list_ || offset > buffer->length() || length > buffer->length() - offset) return;
  list_->commands.emplace_back([=]() -> const char* {
    std::memset(static_cast<char*>(buffer->contents()) + offset, value, length);
    return nullptr;
  });
}

// Has no queue, so nothing can be recorded or committed, but has a list, because the getters read
// it without a check.
QRNCommandBuffer::QRNCommandBuffer() : list_(std::make_shared<CommandList>()) {}
QRNCommandBuffer::QRNCommandBuffer(Ref<QRNCommandQueue> queue)
    : queue_(std::move(queue)), list_(std::make_shared<CommandList>()), userDictionary_(make<BWDictionary>()) {}
QRNCommandBuffer::~QRNCommandBuffer() = default;

Ref<QRNComputeCommandEncoder> QRNCommandBuffer::computeCommandEncoder() {
  return queue_ && list_->open() ? make<QRNComputeCommandEncoder>(list_) : nullptr;
}
Ref<QRNBlitCommandEncoder> QRNCommandBuffer::blitCommandEncoder() {
  return queue_ && list_->open() ? make<QRNBlitCommandEncoder>(list_) : nullptr;
}
void QRNCommandBuffer::addHostCommand(std::function<void()> f) {
  if (queue_ && list_->open())
    list_->commands.emplace_back(
        [f = std::move(f)]() -> const char* { return work::tryAllocating(f) ? nullptr : "work of the host"; });
}
void QRNCommandBuffer::useSurface(const Ref<Plexa>& surface, bool writes) {
  if (queue_ && list_->open()) list_->use(surface, writes);
}

// The test is asked before each command, on the thread that runs them. It can't interrupt a
// command that has begun, and a later call replaces the test.
void QRNCommandBuffer::cancelWhen(std::function<bool()> test) {
  if (queue_ && list_->open()) list_->isCancelled = std::move(test);
}

void QRNCommandBuffer::addScheduledHandler(Handler h) {
  std::lock_guard lock(list_->mutex);
  if (queue_ && list_->open()) list_->scheduled.push_back(std::move(h));
}
void QRNCommandBuffer::addCompletedHandler(Handler h) {
  std::lock_guard lock(list_->mutex);
  if (queue_ && list_->open()) list_->completed.push_back(std::move(h));
}

// Once the status is Committed, others may wait for this buffer. So no later step may fail: allocations are retried.
void QRNCommandBuffer::commit(bool wakesOthers) {
  using work::retryAllocating;
  // Allocated before the status changes: if this throws, the buffer is still uncommitted. The
  // exchange below lets only one commit through.
  const auto own = std::make_shared<PlexaDeviceWork>();
  uint32_t before = QRNCommandBufferStatusNotEnqueued;
  if (!queue_ || !list_->status.compare_exchange_strong(before, QRNCommandBufferStatusCommitted)) return;
  const auto add = [wakesOthers](work::Queue& queue, const auto& f) {
    // An attempt may be repeated, so f is passed on without being moved from, and stays whole for
    // the next one.
    retryAllocating([&] { wakesOthers ? queue.async(f) : queue.later(f); });
  };
  // Takes the handlers out of the list as they run. This also releases what they captured, which
  // may include this very buffer.
  const auto handle = [add](const Ref<QRNCommandBuffer>& buffer, std::vector<Handler> CommandList::* which) {
    add(*buffer->queue_->state_->handlers, [buffer, which] {
      for (auto& h : std::exchange((*buffer->list_).*which, {})) h(*buffer);
    });
  };
  // Queues and surfaces must agree on the order of commits, or two buffers could wait for each other.
  static constinit std::mutex order;
  // Held until the function returns, so it covers the surfaces as well as the final add().
  // Otherwise a buffer could come second on a surface but first in the queue, and wait for one
  // that is stuck behind it.
  const std::lock_guard inOrder(order);
  PlexaDeviceWork::List earlier;
  for (const auto& use : list_->surfaces)
    retryAllocating([&] { PlexaAddDeviceWork(use.first, use.second, own, earlier); });
  // The job holds a reference to the buffer, and through it to the queue, so the caller may drop
  // both right after the commit.
  const auto execute = [buffer = Ref<QRNCommandBuffer>(this), handle, own, earlier = std::move(earlier)] {
    const work::PriorityScope priority(1 - buffer->queue_->GPUPriority());
    CommandList& list = *buffer->list_;
    list.reach(QRNCommandBufferStatusScheduled);
    if (!list.scheduled.empty()) handle(buffer, &CommandList::scheduled);
    const char* missing = nullptr;
    bool cancelled = false;
    own->run(earlier, [&] {
      list.start = seconds();
      const uint64_t first = timeStamp();
      // Stops at the first command that fails or is cancelled, so at most one of the two variables
      // is set. A buffer without commands never asks the test, and completes.
      for (auto& c : list.commands)
        if ((cancelled = list.isCancelled()) || (missing = c())) break;
      list.cycles = timeStamp() - first;
      list.end = seconds();
    });
    list.commands.clear();  // releases the resources that the commands hold
    list.isCancelled = nullptr;
    list.surfaces.clear();
    if (missing || cancelled)
      retryAllocating([&] {
        std::lock_guard lock(list.mutex);
        BWError::set(&list.error, kQRNErrorDomain, cancelled ? kQRNErrorCancelled : 2,
                     cancelled ? "Render aborted" : bwFormat("Command buffer: no memory for %s.", missing));
      });
    // Comes after the times and the error are stored, so whoever wakes from waitUntilCompleted()
    // can read them. It also precedes the handlers, which therefore see the final status, but a
    // waiter may wake before they have run.
    list.reach(missing || cancelled ? QRNCommandBufferStatusError : QRNCommandBufferStatusCompleted);
    if (!list.completed.empty()) handle(buffer, &CommandList::completed);
  };
  add(*queue_->state_->work, execute);
}
void QRNCommandBuffer::commitAndWait() {
  if (!queue_) return;
  commit(false);
  // The order matters: the job on the work queue is what adds the completed handlers to the other
  // queue, so waiting for the handlers first could miss them.
  for (const auto& queue : {queue_->state_->work, queue_->state_->handlers}) queue->sync([] {});
}
void QRNCommandBuffer::waitUntilScheduled() const { list_->waitFor(QRNCommandBufferStatusScheduled); }
void QRNCommandBuffer::waitUntilCompleted() const { list_->waitFor(QRNCommandBufferStatusCompleted); }

QRNCommandBufferStatus QRNCommandBuffer::status() const {
  return static_cast<QRNCommandBufferStatus>(list_->status.load());
}
Ref<BWError> QRNCommandBuffer::error() const {
  std::lock_guard lock(list_->mutex);
  return list_->error;
}
double QRNCommandBuffer::GPUStartTime() const { return list_->start; }
double QRNCommandBuffer::GPUEndTime() const { return list_->end; }
uint64_t QRNCommandBuffer::GPUCycles() const { return list_->cycles; }

QRNCommandQueue::QRNCommandQueue() : state_(std::make_shared<QueueState>()) {}
QRNCommandQueue::~QRNCommandQueue() = default;
// The buffer holds a reference to its queue, which thus lives at least as long as its buffers.
Ref<QRNCommandBuffer> QRNCommandQueue::commandBuffer() {
  return isNil() ? nullptr : make<QRNCommandBuffer>(Ref<QRNCommandQueue>(this));
}
Ref<QRNCommandQueue> QRNDevice::newCommandQueue() { return isNil() ? nullptr : make<QRNCommandQueue>(); }
