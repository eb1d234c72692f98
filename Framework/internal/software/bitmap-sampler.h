// A bitmap that kernels read and write.
#pragma once
#include "software/pixel-sampler.h"
#include "values/bitmap.h"

namespace VL {

class BitmapSampler final : public Bitmap, InstanceCounted<Type::BitmapSampler>, public PixelSampler {
 public:
  static constexpr Type kType = Type::BitmapSampler;

  BitmapSampler() = default;  // without pixels; reads as transparent black
  // The caller keeps the surface locked while the pixels are used.
  BitmapSampler(const Ref<Plexa>&, int plane, Sampling = {});
  explicit BitmapSampler(const Ref<LXImage>&, Sampling = {});
  // Over the application's memory, which must outlive this.
  BitmapSampler(void* pixels, uint64_t width, uint64_t height, uint64_t rowBytes, PixelFormat, Ref<LXColorSpace>,
                Sampling = {});

  Type type() const override { return kType; }

 private:
  void readAs(Sampling);
};

}  // namespace VL
