#include "Quarn/Dispatch.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "Basework/Process/ThreadLocal.h"
#include "Quarn/TextureFunctions.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"
#include "Work/OutOfMemory.h"

namespace quarn {
namespace {

// Memory of one worker thread, which grows when needed and is kept for later groups.
struct Scratch {
  std::shared_ptr<Storage> storage;
  uint64_t size = 0;
  uint8_t* get(uint64_t wanted) {
    if (wanted > size) {
      storage = Storage::make(wanted);
      size = storage ? wanted : 0;
    }
    return storage ? storage->bytes() : nullptr;
  }
};

// Memory for the coroutines of threads that wait at a barrier. The blocks are reused for the next group.
struct Frames {
  static constexpr uint64_t kBlock = 1 << 20;
  std::vector<Scratch> blocks;
  size_t block = 0;
  uint64_t used = 0;
  bool failed = false;  // whether a thread of this group got no memory
  void* get(uint64_t size) {
    size = (size + 63) & ~uint64_t{63};
    if (used && used + size > kBlock) block++, used = 0;
    if (block == blocks.size()) blocks.emplace_back();
    uint8_t* memory = blocks[block].get(std::max(size, kBlock));
    if (!memory) return nullptr;
    return memory + std::exchange(used, used + size);
  }
  void clear() { block = used = 0, failed = false; }
};

struct Worker {
  Scratch group;
  Frames frames;
  std::vector<qrn_position> positions;
  std::vector<void*> waiting;
  std::vector<float> numbers;
};
Worker& worker() { return bwThreadLocal<Worker>(); }

// Stand-ins for textures and buffers that aren't bound.
constexpr qrn_texture kNoTexture{};
alignas(64) uint8_t kNoBuffer[64 << 10];

class Run {
 public:
  explicit Run(const Dispatch& d) : d(d), program(d.program->code->program()) {
    for (auto& t : textures) t = &kNoTexture;
    for (size_t i = 0; i < d.textures.size(); i++)
      if (d.textures[i]) textures[i] = &d.textures[i]->image()->layout;
    std::copy(d.samplers.begin(), d.samplers.end(), samplers);
    for (auto& b : buffers) b = kNoBuffer;
    for (size_t i = 0; i < d.buffers.size(); i++)
      if (auto* a = d.buffers[i].address()) buffers[i] = a;
    shared.textures = textures;
    shared.samplers = samplers;
    shared.buffers = buffers;
    uint64_t groups[3] = {d.groups.width, d.groups.height, d.groups.depth};
    if (auto* from = d.indirect.address())
      for (int i = 0; i < 3; i++) groups[i] = reinterpret_cast<const uint32_t*>(from)[i];
    const uint64_t size[3] = {d.threadsPerGroup.width, d.threadsPerGroup.height, d.threadsPerGroup.depth};
    const uint64_t cut[3] = {d.threads.width, d.threads.height, d.threads.depth};
    for (int i = 0; i < 3; i++) {
      shared.groups_per_grid[i] = static_cast<uint32_t>(groups[i]);
      shared.threads_per_group[i] = static_cast<uint32_t>(size[i]);
      shared.threads_per_grid[i] = static_cast<uint32_t>(cut[i] ? cut[i] : groups[i] * size[i]);
    }
  }

  bool all() {
    const uint32_t* grid = shared.threads_per_grid;
    if (!grid[0] || !grid[1] || !grid[2]) return true;
    const size_t threads = program.ordered ? 1 : work::processorCount();
    if (program.thread) {
      const uint32_t* g = shared.groups_per_grid;
      work::forEach(size_t{1} * g[0] * g[1] * g[2], threads, [&](size_t i) {
        const uint32_t at[3] = {static_cast<uint32_t>(i % g[0]), static_cast<uint32_t>(i / g[0] % g[1]),
                                static_cast<uint32_t>(i / g[0] / g[1])};
        group(at);
      });
      return !failed;
    }
    // If a row of threads reads texels of many rows, the next row of threads reads their neighbours. Such programs run
    // in blocks that are narrow enough for the caches to still hold these texels. Others are fastest along whole rows.
    constexpr uint32_t kBlock = 512;
    const bool inBlocks = d.readsAcrossRows && !program.ordered;
    // Bands of rows: few enough to be cheap, many enough for all cores to finish together. Pairs of rows stay together,
    // for write_mean().
    const size_t rows = size_t{1} * grid[1] * grid[2], least = std::max<size_t>(1, 8192 / grid[0]),
                 height =
                     (std::min<size_t>(std::max(rows / (threads * (inBlocks ? 16 : 32)), least), 64) + 1) & ~size_t{1};
    work::forEach((rows + height - 1) / height, threads, [&](size_t band) {
      for (uint32_t first = 0, end; first < grid[0]; first = end) {
        end = !inBlocks || grid[0] - first < 2 * kBlock ? grid[0] : first + kBlock;
        for (size_t r = band * height; r < std::min(rows, (band + 1) * height); r++)
          row(static_cast<uint32_t>(r % grid[1]), static_cast<uint32_t>(r / grid[1]), first, end);
      }
    });
    return true;
  }

 private:
  // Compiled programs lack the type information that -fsanitize=function expects before each function.
#define QRN_CALLS_PROGRAMS __attribute__((no_sanitize("function")))
  QRN_CALLS_PROGRAMS void row(uint32_t y, uint32_t z, uint32_t first, uint32_t end) const {
    const uint32_t* size = shared.threads_per_group;
    qrn_position p{{first, y, z}, {first, y, z}, {}};
    if (!program.grouped) return program.run(&shared, &p, end - first);
    for (int i = 0; i < 3; i++) p.in_group[i] = p.in_grid[i] % size[i], p.group[i] = p.in_grid[i] / size[i];
    for (uint32_t count; p.in_grid[0] < end; p.in_grid[0] += count, p.in_group[0] = 0, p.group[0]++) {
      count = std::min(size[0] - p.in_group[0], end - p.in_grid[0]);
      program.run(&shared, &p, count);
    }
  }

  // The threads of a group run one after the other, from barrier to barrier.
  QRN_CALLS_PROGRAMS void group(const uint32_t (&at)[3]) {
    Worker& w = worker();
    qrn_dispatch own = shared;
    uint32_t count[3];
    for (int i = 0; i < 3; i++)
      count[i] = std::min(own.threads_per_group[i], own.threads_per_grid[i] - at[i] * own.threads_per_group[i]);

    const auto aligned = [](uint64_t n) { return (n + 63) & ~uint64_t{63}; };
    uint64_t size = aligned(program.threadgroup_size) + QRN_MAX_THREADS * 16;
    for (uint64_t length : d.threadgroupMemory) size += aligned(length);
    uint8_t* memory = w.group.get(size);
    if (!memory) {
      failed = true;
      return;
    }
    std::memset(memory, 0, size - QRN_MAX_THREADS * 16);
    uint8_t* arguments[32] = {};
    own.threadgroup_memory = memory;
    own.threadgroup_arguments = arguments;
    memory += aligned(program.threadgroup_size);
    for (size_t i = 0; i < d.threadgroupMemory.size(); i++)
      arguments[i] = memory, memory += aligned(d.threadgroupMemory[i]);
    own.exchange = memory;
    own.frames = &w.frames;

    w.frames.clear();
    w.waiting.clear();
    w.positions.resize(size_t{1} * count[0] * count[1] * count[2]);
    size_t n = 0;
    for (uint32_t z = 0; z < count[2]; z++)
      for (uint32_t y = 0; y < count[1]; y++)
        for (uint32_t x = 0; x < count[0]; x++) {
          qrn_position& p = w.positions[n++];
          p = {{x, y, z}, {x, y, z}, {at[0], at[1], at[2]}};
          for (int i = 0; i < 3; i++) p.in_grid[i] += at[i] * own.threads_per_group[i];
          if (void* handle = program.thread(&own, &p)) w.waiting.push_back(handle);
        }
    if (w.frames.failed) {
      failed = true;
      return;
    }
    // The frame of a coroutine begins with the function that resumes it, which is null when the coroutine has ended.
    using Resume = void (*)(void*);
    for (bool more = !w.waiting.empty(); more;) {
      more = false;
      for (void* handle : w.waiting)
        if (Resume resume = *static_cast<Resume*>(handle)) resume(handle), more = true;
    }
  }

  const Dispatch& d;
  const qrn_program& program;
  const qrn_texture* textures[32];
  uint32_t samplers[32] = {};
  uint8_t* buffers[32];
  qrn_dispatch shared{};
  std::atomic<bool> failed{false};
};

}  // namespace

uint8_t* BoundBuffer::address() const {
  if (bytes) return bytes->bytes();
  return buffer && offset <= buffer->length() ? static_cast<uint8_t*>(buffer->contents()) + offset : nullptr;
}

bool Dispatch::run() const { return Run(*this).all(); }

}  // namespace quarn

float* quarnWorkerMemory(uint64_t count) {
  std::vector<float>& numbers = quarn::worker().numbers;
  if (numbers.size() < count) numbers.resize(count);
  return numbers.data();
}

// Programs call this, and no exception can pass through them.
extern "C" void* qrn_frame(qrn_dispatch* d, unsigned size) {
  auto& frames = *static_cast<quarn::Frames*>(d->frames);
  void* frame = nullptr;
  work::tryAllocating([&] { frame = frames.get(size); });
  if (!frame) frames.failed = true;
  return frame;
}
