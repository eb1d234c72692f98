#include "filters/blur/stencils.h"

#include <cmath>
#include <cstring>

#include "filters/bank-processor.h"
#include "filters/processor-rows.h"

using Tap = QKBImageStencils::Tap;

namespace {

class VLStencilProcessor final : public RowProcessor {
  VL_PROCESSOR(VLStencilProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return LXRectInset(r, -(*arguments)["reachX"]->doubleValue(), -(*arguments)["reachY"]->doubleValue());
  }

 private:
  Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>& device, const BWDictionary& arguments) const override {
    const auto data = as<BWData>(arguments["taps"]);
    std::vector<Tap> taps(data->length() / sizeof(Tap));
    std::memcpy(taps.data(), data->bytes(), data->length());
    if (topRowFirst())
      for (Tap& tap : taps) tap.dy = -tap.dy;
    const auto join = static_cast<QKBImageStencils::Join>(arguments["join"]->intValue());
    return QKBImageStencils::withDevice(device, join, std::move(taps));
  }
};

}  // namespace

void Stencils::readFrom(int from, double dx, double dy, double weight) {
  // What misses a pixel only by rounding would cost a second tap.
  const auto snapped = [](double v) { return std::fabs(v - std::round(v)) < 1e-5 ? std::round(v) : v; };
  dx = snapped(dx), dy = snapped(dy);
  for (double y = std::floor(dy); y < dy + 1; ++y)
    for (double x = std::floor(dx); x < dx + 1; ++x)
      weights_[{stage_, from, static_cast<int>(y), static_cast<int>(x)}] +=
          weight * (1 - std::fabs(x - dx)) * (1 - std::fabs(y - dy));
}

Ref<VLImage> Stencils::appliedTo(const Ref<VLImage>& image, const LXRect& extent) const {
  std::vector<Tap> taps;
  std::vector<int> reachX(stage_ + 1), reachY(stage_ + 1);  // into the image
  for (const auto& [p, weight] : weights_) {
    taps.push_back(
        {static_cast<uint32_t>(p.stage), static_cast<uint32_t>(p.from), p.dx, p.dy, static_cast<float>(weight)});
    reachX[p.stage] = std::max(reachX[p.stage], reachX[p.from] + std::abs(p.dx));
    reachY[p.stage] = std::max(reachY[p.stage], reachY[p.from] + std::abs(p.dy));
  }
  if (std::max(reachX.back(), reachY.back()) > QKBImageStencils::kMostReach) return nullptr;
  return VLStencilProcessor::shared().applyWithExtent(
      extent, {image},
      {{"join", int{join_}},
       {"taps", BWData::withBytes(taps.data(), taps.size() * sizeof(Tap))},
       {"reachX", reachX.back()},
       {"reachY", reachY.back()}});
}
