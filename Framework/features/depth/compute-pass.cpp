/*
 * Encodes compute functions into a command buffer and keeps their pipelines for reuse. A
 * ComputePass owns one encoder: function() selects a pipeline from the shared cache, the binding
 * methods set its resources, and cover() or groups() dispatches it. The first failure turns off
 * all later dispatches of the pass, and end() reports it, so a chain of calls needs no checks in
 * between.
 */
#include "depth/compute-pass.h"

#include <map>
#include <mutex>

#include "Basework/Format.h"
#include "Velorin/VLImageProcessorKernel.h"

Ref<QRNComputePipelineState> computePipeline(std::string_view name, const Ref<QRNFunctionConstantValues>& constants,
                                             Ref<BWError>* error) {
  const Ref<QRNLibrary> library = VLImageProcessorKernel::_functions();
  const auto function = constants ? library->newFunctionWithName(name, constants) : library->newFunctionWithName(name);
  if (!function) {
    BWError::set(error, kQRNErrorDomain, 1, bwFormat("The compute function %s is not available.", name));
    return nullptr;
  }

  // Limits the cache of pipelines. Constants come from files, so there could be any number of variants.
  constexpr size_t kMostPipelines = 256;
  // The lock is held while a pipeline is made, so threads that ask for the same one don't make it
  // twice. Neither static is destroyed, so both stay usable during exit.
  static std::mutex& lock = *new std::mutex;
  static auto& pipelines = *new std::map<std::pair<std::string, std::array<uint8_t, 32>>, Ref<QRNComputePipelineState>>;
  const std::scoped_lock guard(lock);
  // The size is checked before the insertion, so the cache can reach 257 entries, and the next
  // call empties it. Pipelines in use survive through their own references.
  if (pipelines.size() > kMostPipelines) pipelines.clear();
  auto& pipeline = pipelines[{std::string(name), function->bitCodeHash()}];
  // A failed attempt leaves a nil entry, so the next call tries again.
  if (!pipeline) pipeline = QRNCreateSystemDefaultDevice()->newComputePipelineStateWithFunction(function, error);
  return pipeline;
}

// With 0 slices this is a plain 2D texture; with 1 it is an array of one, which a function has to
// declare differently. Private storage means that the CPU can't read the pixels directly.
Ref<QRNTexture> scratchTexture(uint32_t pixelFormat, uint64_t width, uint64_t height, uint64_t slices) {
  return QRNCreateSystemDefaultDevice()->newTextureWithDescriptor(
      {.textureType = slices ? QRNTextureType2DArray : QRNTextureType2D,
       .pixelFormat = pixelFormat,
       .width = width,
       .height = height,
       .arrayLength = std::max<uint64_t>(slices, 1),
       .usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite | QRNTextureUsagePixelFormatView,
       .storageMode = QRNStorageModePrivate});
}

// sound_ is read from encoder_, which works because encoder_ is declared first and so initialized
// first.
ComputePass::ComputePass(const Ref<QRNCommandBuffer>& commands, Ref<BWError>* error)
    : encoder_(commands->computeCommandEncoder()), error_(error), sound_(encoder_) {}

// Once sound_ is false it stays so: no further pipeline is looked up, and the error of the first
// failure isn't overwritten.
ComputePass& ComputePass::function(std::string_view name, const Ref<QRNFunctionConstantValues>& constants) {
  const auto pipeline = sound_ ? computePipeline(name, constants, error_) : nullptr;
  sound_ = static_cast<bool>(pipeline);
  if (sound_) encoder_->setComputePipelineState(pipeline);
  return *this;
}

ComputePass& ComputePass::textures(std::initializer_list<Ref<QRNTexture>> textures) {
  uint64_t index = 0;
  // A nil texture still uses up its index, so {a, nil, b} binds b at 2.
  for (const auto& texture : textures) encoder_->setTexture(texture, index++);
  return *this;
}

// The encoder takes the offset before the index, the reverse of the order here.
ComputePass& ComputePass::buffer(const Ref<QRNBuffer>& buffer, uint64_t index, uint64_t offset) {
  encoder_->setBuffer(buffer, offset, index);
  return *this;
}

ComputePass& ComputePass::cover(QRNSize grid) {
  // Groups are 32 wide and at most 8 high; a grid of 5 rows gets groups of 32 by 5.
  // dispatchThreads() trims the groups at the edges, so the grid needn't be a multiple of them.
  if (sound_) encoder_->dispatchThreads(grid, {32, std::min<uint64_t>(grid.height, 8)});
  return *this;
}

ComputePass& ComputePass::groups(QRNSize count, QRNSize threadsPerGroup) {
  if (sound_) encoder_->dispatchThreadgroups(count, threadsPerGroup);
  return *this;
}

ComputePass& ComputePass::groups(const Ref<QRNBuffer>& counts, uint64_t offset, QRNSize threadsPerGroup) {
  if (sound_) encoder_->dispatchThreadgroups(counts, offset, threadsPerGroup);
  return *this;
}

// The exchange makes a second call harmless, as the destructor calls end() again. Nothing may be
// bound or dispatched afterwards, because encoder_ is nil by then.
bool ComputePass::end() {
  if (encoder_) std::exchange(encoder_, nullptr)->endEncoding();
  return sound_;
}
