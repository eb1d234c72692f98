/*
 * Runs stages of weighted offsets as kernels of the kernel bank. Samples are gathered per stage in
 * a sorted map; appliedTo packs them as bytes, adds up how far the stages read, and picks a
 * processor, which unpacks the bytes in kernelOf and enlarges its input region by the same reach.
 * A chain that reaches too far for one kernel is split, and its parts go through appliedTo again.
 * A stage must be begun before the first sample is read, as stage 0 is the image.
 */
#include "filters/blur/stencils.h"

#include <cmath>
#include <cstring>

#include "filters/bank-processor.h"
#include "filters/processor-rows.h"

using Tap = QKBImageStencils::Tap;

namespace {

LXRect reached(const BWDictionary& arguments, const LXRect& r) {
  return LXRectInset(r, -arguments["reachX"]->doubleValue(), -arguments["reachY"]->doubleValue());
}
Ref<QKBUnaryImageKernel> kernelOf(const Ref<QRNDevice>& device, const BWDictionary& arguments) {
  const auto data = as<BWData>(arguments["taps"]);
  // The length must be a multiple of the size of a tap, as it is when appliedTo packs them;
  // otherwise the copy would run past the vector.
  std::vector<Tap> taps(data->length() / sizeof(Tap));
  std::memcpy(taps.data(), data->bytes(), data->length());
  // Where the top row comes first, a step up is a step back in memory. The reach is made of
  // absolute values, so it needs no such change.
  if (topRowFirst())
    for (Tap& tap : taps) tap.dy = -tap.dy;
  const auto join = static_cast<QKBImageStencils::Join>(arguments["join"]->intValue());
  return QKBImageStencils::withDevice(device, join, std::move(taps));
}

class VLStencilProcessor final : public RowProcessor {
  VL_PROCESSOR(VLStencilProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return reached(*arguments, r);
  }

 private:
  Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>& device, const BWDictionary& arguments) const override {
    return kernelOf(device, arguments);
  }
};

// Runs a single stage that reads farther, and so reads rows more than once.
class VLFarStencilProcessor final : public NeighborhoodProcessor {
  VL_PROCESSOR(VLFarStencilProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return reached(*arguments, r);
  }

 private:
  Ref<QKBUnaryImageKernel> kernel(const Call& call) const override { return kernelOf(call.device, *call.arguments); }
};

}  // namespace

void Stencils::readFrom(int from, double dx, double dy, double weight) {
  // Offsets that miss a pixel only by rounding are snapped to it, since they would cost a second tap.
  const auto snapped = [](double v) { return std::fabs(v - std::round(v)) < 1e-5 ? std::round(v) : v; };
  dx = snapped(dx), dy = snapped(dy);
  // Shares the weight among the nearest pixels, bilinearly: a dx of 1.25 puts 0.75 on column 1 and
  // 0.25 on column 2, while a whole dx visits one column. Samples that meet at the same place add
  // up.
  for (double y = std::floor(dy); y < dy + 1; ++y)
    for (double x = std::floor(dx); x < dx + 1; ++x)
      weights_[{stage_, from, static_cast<int>(y), static_cast<int>(x)}] +=
          weight * (1 - std::fabs(x - dx)) * (1 - std::fabs(y - dy));
}

Ref<VLImage> Stencils::appliedTo(const Ref<VLImage>& image, const LXRect& extent) const {
  std::vector<Tap> taps;
  std::vector<int> reachX(stage_ + 1), reachY(stage_ + 1);  // how far each stage reads into the image
  for (const auto& [p, weight] : weights_) {
    taps.push_back(
        {static_cast<uint32_t>(p.stage), static_cast<uint32_t>(p.from), p.dx, p.dy, static_cast<float>(weight)});
    // The map is sorted by stage, so the reach of `from` is final before a later stage adds to it.
    // Stages that read 3 and then 5 pixels reach 8.
    reachX[p.stage] = std::max(reachX[p.stage], reachX[p.from] + std::abs(p.dx));
    reachY[p.stage] = std::max(reachY[p.stage], reachY[p.from] + std::abs(p.dy));
  }
  const int reach = std::max(reachX.back(), reachY.back());
  const bool far = reach > QKBImageStencils::kMostReach;
  // The recursion ends, since the first part has one stage and the second has one fewer than
  // before.
  if (far && stage_ > 1) return inTwoPasses(image, extent);
  constexpr int kFarthest = 4096;  // with a longer reach, each tile of a large image would read nearly all of it
  if (reach > kFarthest) return nullptr;
  const VLImageProcessorKernel& processor =
      far ? static_cast<const VLImageProcessorKernel&>(VLFarStencilProcessor::shared()) : VLStencilProcessor::shared();
  return processor.applyWithExtent(extent, {image},
                                   {{"join", int{join_}},
                                    {"taps", BWData::withBytes(taps.data(), taps.size() * sizeof(Tap))},
                                    {"reachX", reachX.back()},
                                    {"reachY", reachY.back()}});
}

// Applies the first stage, then the others to its result.
Ref<VLImage> Stencils::inTwoPasses(const Ref<VLImage>& image, const LXRect& extent) const {
  Stencils first(join_), others(join_);
  first.stage_ = 1, others.stage_ = stage_ - 1;
  double reachX = 0, reachY = 0;
  for (const auto& [p, weight] : weights_) {
    if (p.stage == 1) {
      first.weights_[p] = weight;
      reachX = std::max<double>(reachX, std::abs(p.dx)), reachY = std::max<double>(reachY, std::abs(p.dy));
    } else if (p.from == 0) {
      // The second pass gets just the result of the first, so a later stage can't read the image.
      return nullptr;
    } else {
      // Moves the numbers down by one, so that what read stage 1 now reads stage 0, the image
      // between the passes.
      others.weights_[{p.stage - 1, p.from - 1, p.dy, p.dx}] = weight;
    }
  }
  // Other joins can carry colour past the border, so the image between the passes grows by the
  // first reach to keep it.
  const bool grows = join_ != QKBImageStencils::Minimum;
  const auto between = first.appliedTo(image, grows ? LXRectInset(image->extent(), -reachX, -reachY) : image->extent());
  return between ? others.appliedTo(between, extent) : nullptr;
}
