// Histograms of whole pictures. The pixels are rendered a band of rows at a time, so that a picture of any size needs
// little memory, and counted in integers, which don't drift.
#pragma once
#include <array>
#include <functional>
#include <mutex>
#include <span>

#include "enhance/measured.h"
#include "filters/processor-pixels.h"

namespace VL::Enhance {

// Premultiplied values of the context's working space.
struct BytePixel {
  uint8_t r, g, b, a;
};
// Unpremultiplies a pixel. Transparent pixels stay as they are, and must not be counted.
inline BytePixel straight(BytePixel p) {
  const auto channel = [&](int v) {
    return p.a == 255 ? uint8_t(v) : uint8_t(std::min((v * 255 + p.a / 2) / p.a, 255));
  };
  return p.a ? BytePixel{channel(p.r), channel(p.g), channel(p.b), p.a} : p;
}
template <size_t Bins>
using Counts = std::array<uint64_t, Bins>;

// Returns the extent in whole pixels, or an empty rectangle if it is empty or infinite.
LXRect countedBounds(const LXRect& extent);

// Calls the function with the pixels of several rows at a time, without padding, from the top down. The bounds lie
// within countedBounds(). Throws a FailedMeasurement.
void forEachBand(const Ref<VLContext>&, const Ref<VLImage>&, const LXRect& bounds,
                 const std::function<void(std::span<const BytePixel>)>&);

// Calls count(counts, pixel) for each pixel. Each core has counts of its own, which are added up at the end.
template <size_t Bins, class F>
Counts<Bins> countPixels(const Ref<VLContext>& context, const Ref<VLImage>& image, const LXRect& bounds,
                         const F& count) {
  constexpr size_t kRun = 1 << 16;
  Counts<Bins> all{};
  std::mutex lock;
  forEachBand(context, image, bounds, [&](std::span<const BytePixel> band) {
    onAllCores((band.size() + kRun - 1) / kRun, [&](size_t run) {
      Counts<Bins> own{};
      for (const BytePixel p : band.subspan(run * kRun, std::min(kRun, band.size() - run * kRun))) count(own, p);
      const std::lock_guard guard(lock);
      for (size_t i = 0; i < Bins; ++i) all[i] += own[i];
    });
  });
  return all;
}

// Returns the lowest level i / 255, with i from 1 on, up to which this share of the counts lies. 0 if there are no
// counts.
double percentile(std::span<const uint64_t> counts, double share);

}  // namespace VL::Enhance
