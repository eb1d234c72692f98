// Work for the device. A queue runs its command buffers in the order in which they were committed, one after the other;
// a command buffer runs its commands in the order in which they were encoded. Where command buffers of different queues
// share a surface they run in the order of their commits too, and PlexaLock waits for those that were committed.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "Basework/Any.h"
#include "Basework/Dictionary.h"
#include "Quarn/Resource.h"

class BWError;
class QRNCommandQueue;
class QRNComputePipelineState;
namespace quarn {
struct CommandList;
struct Dispatch;
struct QueueState;
}  // namespace quarn

// Encodes calls of compute functions. Bindings last until they are changed; each dispatch keeps what it uses alive.
class QRNComputeCommandEncoder : public BWObject {
  BW_CLASS(QRNComputeCommandEncoder)
  QRNComputeCommandEncoder();
  explicit QRNComputeCommandEncoder(std::shared_ptr<quarn::CommandList>);
  ~QRNComputeCommandEncoder() override;

  void setComputePipelineState(Ref<QRNComputePipelineState>);
  void setTexture(Ref<QRNTexture>, uint64_t index);  // nil unbinds; functions can test for that
  void setSamplerState(Ref<QRNSamplerState>, uint64_t index);
  void setBuffer(Ref<QRNBuffer>, uint64_t offset, uint64_t index);
  void setBytes(const void* bytes, uint64_t length, uint64_t index);
  void setThreadgroupMemoryLength(uint64_t length, uint64_t index);
  // A hint that the threads of one row read texels of many rows, as in a twirl. It only affects the speed.
  void setReadsAcrossRows(bool);

  void dispatchThreadgroups(QRNSize groups, QRNSize threadsPerGroup);
  // `indirect` contains the number of groups, as three 32-bit integers.
  void dispatchThreadgroups(Ref<QRNBuffer> indirect, uint64_t offset, QRNSize threadsPerGroup);
  void dispatchThreads(QRNSize threads, QRNSize threadsPerGroup);  // the last groups may be incomplete
  void setLabel(std::string_view label) {
    if (!isNil()) label_ = label;
  }
  const std::string& label() const { return label_; }
  void endEncoding();

 private:
  void dispatch(QRNSize groups, QRNSize threadsPerGroup, QRNSize threads, Ref<QRNBuffer> indirect, uint64_t offset);
  std::shared_ptr<quarn::CommandList> list_;
  std::unique_ptr<quarn::Dispatch> state_;
  std::string label_;
};

// Encodes copies and fills.
class QRNBlitCommandEncoder : public BWObject {
  BW_CLASS(QRNBlitCommandEncoder)
  QRNBlitCommandEncoder() = default;
  explicit QRNBlitCommandEncoder(std::shared_ptr<quarn::CommandList> list) : list_(std::move(list)) {}

  void copyFromTexture(Ref<QRNTexture> source, uint64_t sourceSlice, QRNOrigin sourceOrigin, QRNSize,
                       Ref<QRNTexture> destination, uint64_t destinationSlice, QRNOrigin destinationOrigin);
  // Copies all slices that both textures have.
  void copyFromTexture(Ref<QRNTexture> source, Ref<QRNTexture> destination);
  void copyFromBuffer(Ref<QRNBuffer> source, uint64_t sourceOffset, Ref<QRNBuffer> destination,
                      uint64_t destinationOffset, uint64_t length);
  void fillBuffer(Ref<QRNBuffer>, uint64_t offset, uint64_t length, uint8_t value);
  void synchronizeResource(const Ref<QRNTexture>&) {}  // memory is shared, so there is nothing to do
  void endEncoding() { list_ = nullptr; }

 private:
  std::shared_ptr<quarn::CommandList> list_;
};

class QRNCommandBuffer : public BWObject {
  BW_CLASS(QRNCommandBuffer)
  QRNCommandBuffer();
  explicit QRNCommandBuffer(Ref<QRNCommandQueue>);
  ~QRNCommandBuffer() override;

  Ref<QRNDevice> device() const { return isNil() ? nullptr : QRNCreateSystemDefaultDevice(); }
  const Ref<QRNCommandQueue>& commandQueue() const { return queue_; }
  Ref<QRNComputeCommandEncoder> computeCommandEncoder();  // nil once the buffer is committed
  Ref<QRNBlitCommandEncoder> blitCommandEncoder();
  // Runs a function on the CPU between the other commands. It may access the textures and buffers of commands around
  // it, and surfaces that were given to useSurface(). Locking a surface in it doesn't wait for other command buffers.
  void addHostCommand(std::function<void()>);
  // Declares a surface that host commands use. Encoders declare theirs by themselves.
  void useSurface(const Ref<Plexa>&, bool writes);

  // The function is called before each command. Once it returns true, the remaining commands are skipped, and the
  // status is an error.
  void cancelWhen(std::function<bool()>);

  // Handlers run in the order in which they were added. They may wait for later command buffers of the queue.
  using Handler = std::function<void(QRNCommandBuffer&)>;
  void addScheduledHandler(Handler);
  void addCompletedHandler(Handler);
  void commit() { commit(true); }
  // Commits the buffer and runs the queue's work on this thread, so that no other needs to be woken. Returns when the
  // buffer is completed and its handlers have run. Never call this from commands or handlers of the same queue: it
  // would deadlock.
  void commitAndWait();
  void waitUntilScheduled() const;
  void waitUntilCompleted() const;  // returns once the work is done; completed handlers may still run

  QRNCommandBufferStatus status() const;
  Ref<BWError> error() const;   // the reason if the status is an error
  double GPUStartTime() const;  // seconds on a steady clock; 0 until the work has started
  double GPUEndTime() const;
  uint64_t GPUCycles() const;  // cycles of the CPU's time-stamp counter that the work took

  const Ref<BWDictionary>& userDictionary() const { return userDictionary_; }  // whatever callers attach
  const std::string& label() const { return label_; }
  void setLabel(std::string_view label) {
    if (!isNil()) label_ = label;
  }

 private:
  void commit(bool wakesOthers);
  const Ref<QRNCommandQueue> queue_;
  const std::shared_ptr<quarn::CommandList> list_;
  const Ref<BWDictionary> userDictionary_;
  std::string label_;
};

class QRNCommandQueue : public BWObject {
  BW_CLASS(QRNCommandQueue)
  QRNCommandQueue();
  ~QRNCommandQueue() override;
  Ref<QRNDevice> device() const { return isNil() ? nullptr : QRNCreateSystemDefaultDevice(); }
  Ref<QRNCommandBuffer> commandBuffer();
  int GPUPriority() const { return priority_; }  // 0 high, 1 normal, 2 low
  void setGPUPriority(int priority) {
    if (!isNil()) priority_ = priority;
  }
  const std::string& label() const { return label_; }
  void setLabel(std::string_view label) {
    if (!isNil()) label_ = label;
  }

 private:
  friend class QRNCommandBuffer;
  const std::shared_ptr<quarn::QueueState> state_;
  std::atomic<int> priority_{1};
  std::string label_;
};
