/*
 * Turns pixels in the caller's memory into a texture on a surface, as part of the command buffer
 * of the node that is being rendered. convert_on_device() finds the compute function, copies the
 * pixels to a device buffer and has the converter encode one dispatch. Nothing is committed here,
 * so the surface has its pixels only once that command buffer has run.
 */
#include "gpu/quarn-converter.h"

#include <cstring>

#include "core/log.h"
#include "core/settings.h"
#include "core/signpost.h"
#include "gpu/kernel-set.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-formats.h"

std::optional<VLQuarnConverter> VLQuarnConverter::withDevice(const Ref<QRNDevice>& device,
                                                             std::string_view kernelName) {
  const auto function = internalLibraryWithName("default")->newFunctionWithName(std::string(kernelName) + "_texture");
  auto pipeline = function ? device->newComputePipelineStateWithFunction(function) : nullptr;
  if (!pipeline) return std::nullopt;
  return VLQuarnConverter(std::move(pipeline));
}

void VLQuarnConverter::encodeToCommandBuffer(const Ref<QRNCommandBuffer>& commands, const Ref<QRNBuffer>& source,
                                             uint64_t sourceRowBytes, const Ref<QRNTexture>& destination) const {
  constexpr uint64_t kPixelsOfThread = 4;
  const uint32_t layout[] = {static_cast<uint32_t>(destination->width()), static_cast<uint32_t>(sourceRowBytes)};
  const auto encoder = commands->computeCommandEncoder();
  encoder->setComputePipelineState(pipeline_);
  encoder->setBytes(layout, sizeof layout, 0);
  encoder->setBuffer(source, 0, 1);
  encoder->setTexture(destination, 0);
  const uint64_t width = pipeline_->threadExecutionWidth();
  // One thread covers four pixels of a row, rounded up: a width of 1921 needs 481 threads, the
  // last of them for a single pixel. Groups are as wide as the pipeline executes at once and as
  // high as its limit allows, so 32 of 1024 gives 32 by 32.
  encoder->dispatchThreads({(destination->width() + kPixelsOfThread - 1) / kPixelsOfThread, destination->height(), 1},
                           {width, pipeline_->maxTotalThreadsPerThreadgroup() / width, 1});
  encoder->endEncoding();
}

bool VL::QuarnContext::convert_on_device(const void* pixels, uint64_t rowBytes, ISize size, const Ref<Plexa>& to,
                                         ConvertType c) const {
  if (!VL_ENABLE_QUARN_CONVERT() || !current_) return false;
  const auto converter = VLQuarnConverter::withDevice(device_, name_for_conversion(c));
  if (!converter) return false;
  const Ref<QRNTexture> texture = VLQuarnTextureCreateFromPaddedPlexa(
      size.width, size.height, label_, device_, to, 0, VLQuarnFormatForFormat(output_format_for_conversion(c), false),
      QRNTextureUsageShaderWrite);
  // The last row counts only up to its final pixel, since the caller's memory may end there. Three
  // rows of 400 bytes at a distance of 512 make 2 * 512 + 400 = 1424.
  const uint64_t length =
      (size.height - 1) * rowBytes + format_bytes_per_row(input_format_for_conversion(c), size.width);
  const Ref<QRNBuffer> source = texture ? device_->newBufferWithLength(length) : nullptr;
  if (!source) return false;
  vl_logger_performance().log(BWLog::Info, "VL_CONVERSION: (Quarn) %{public}s_texture", name_for_conversion(c));
  // After this copy the caller's pixels are no longer needed, although the device reads them
  // later.
  std::memcpy(source->contents(), pixels, length);
  if (velorin_interval_begin_semaphore)
    VLQuarnCommandBufferMarkInterval(current_, signpostID(index(), 0), "convert_quarn", name_for_conversion(c));
  converter->encodeToCommandBuffer(current_, source, rowBytes, texture);
  return true;
}
