// Converts pixels in a buffer to a texture, with the compute function that is named after the conversion.
#pragma once
#include <optional>

#include "gpu/quarn-utilities.h"

class VLQuarnConverter {
 public:
  // Without a value if there is no such function.
  static std::optional<VLQuarnConverter> withDevice(const Ref<QRNDevice>&, std::string_view kernelName);
  // Fills all of the texture.
  void encodeToCommandBuffer(const Ref<QRNCommandBuffer>&, const Ref<QRNBuffer>& source, uint64_t sourceRowBytes,
                             const Ref<QRNTexture>& destination) const;

 private:
  explicit VLQuarnConverter(Ref<QRNComputePipelineState> p) : pipeline_(std::move(p)) {}
  Ref<QRNComputePipelineState> pipeline_;
};
