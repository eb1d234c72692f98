// Converts pixels in a buffer into a texture, with the library's compute function of the conversion's name.
#pragma once
#include <optional>

#include "gpu/quarn-utilities.h"

class VLQuarnConverter {
 public:
  static std::optional<VLQuarnConverter> withDevice(const Ref<QRNDevice>&,
                                                    std::string_view kernelName);  // if it exists
  // Fills all of the texture.
  void encodeToCommandBuffer(const Ref<QRNCommandBuffer>&, const Ref<QRNBuffer>& source, uint64_t sourceRowBytes,
                             const Ref<QRNTexture>& destination) const;

 private:
  explicit VLQuarnConverter(Ref<QRNComputePipelineState> p) : pipeline_(std::move(p)) {}
  Ref<QRNComputePipelineState> pipeline_;
};
