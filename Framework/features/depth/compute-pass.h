// Calls of the compute functions in the .qrn files:
//
//   ComputePass pass(output->quarnCommandBuffer(), error);
//   pass.function("smooth").textures({from, to}).bytes(radius, 0).cover(to);
//   pass.function("sum").textures({to}).buffer(sums, 0).groups({1, 1}, {256, 1});
//   return pass.end();
#pragma once
#include <initializer_list>
#include <string_view>

#include "Basework/Error.h"
#include "Quarn/Quarn.h"

// Returns the pipeline of a function. It is made once for each name and set of constants, and is thread-safe. Nil, with
// an error, if it can't be made.
Ref<QRNComputePipelineState> computePipeline(std::string_view name, const Ref<QRNFunctionConstantValues>& = nullptr,
                                             Ref<BWError>* = nullptr);

// A texture that functions can read and write, or an array of `slices` textures. Nil if memory is short.
Ref<QRNTexture> scratchTexture(uint32_t pixelFormat, uint64_t width, uint64_t height, uint64_t slices = 0);

// Bindings last until they are changed. If a function isn't available, nothing more is dispatched.
class ComputePass {
 public:
  explicit ComputePass(const Ref<QRNCommandBuffer>&, Ref<BWError>* = nullptr);
  ComputePass(const ComputePass&) = delete;
  ~ComputePass() { end(); }

  ComputePass& function(std::string_view name, const Ref<QRNFunctionConstantValues>& = nullptr);
  ComputePass& textures(std::initializer_list<Ref<QRNTexture>>);  // binds textures from index 0 on; nil unbinds
  ComputePass& buffer(const Ref<QRNBuffer>&, uint64_t index, uint64_t offset = 0);
  template <class T>
  ComputePass& bytes(const T& value, uint64_t index) {
    encoder_->setBytes(&value, sizeof value, index);
    return *this;
  }
  // For calls that this class lacks, such as those for samplers and threadgroup memory.
  QRNComputeCommandEncoder& encoder() { return *encoder_; }

  // Runs one thread for each point of the grid, or for each pixel of the texture, and none beyond.
  ComputePass& cover(QRNSize grid);
  ComputePass& cover(const Ref<QRNTexture>& texture) { return cover({texture->width(), texture->height()}); }
  ComputePass& groups(QRNSize count, QRNSize threadsPerGroup);
  ComputePass& groups(const Ref<QRNBuffer>& counts, uint64_t offset, QRNSize threadsPerGroup);

  bool end();  // false if something couldn't be encoded

 private:
  Ref<QRNComputeCommandEncoder> encoder_;
  Ref<BWError>* const error_;
  bool sound_;
};
