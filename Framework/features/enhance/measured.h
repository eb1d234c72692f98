// Renders images in order to measure their pixels.
#pragma once
#include "Velorin/VLContext.h"
#include "core/log.h"

namespace VL::Enhance {

// Thrown when a render failed, as for lack of memory: its zeroes would be measured as black pixels.
struct FailedMeasurement {
  std::nullptr_t log(const VLImage& image) const {
    vl_logger_api().log(BWLog::Error, "%{public}s could not be measured, because a render of it failed.",
                        image.description());
    return nullptr;
  }
};

inline void renderToMeasure(const Ref<VLContext>& context, const Ref<VLImage>& image, void* bitmap, size_t rowBytes,
                            const LXRect& bounds, VLFormat format, const Ref<LXColorSpace>& space) {
  if (!context->render(image, bitmap, static_cast<ptrdiff_t>(rowBytes), bounds, format, space))
    throw FailedMeasurement();
}

}  // namespace VL::Enhance
