// Pixels in memory: an application's, an image's, those of one surface plane, or the bitmap's own.
#pragma once
#include <functional>

#include "core/geometry.h"
#include "core/object.h"
#include "format/pixel-format.h"

class BWData;
class LXColorSpace;
class LXImage;
class Plexa;

namespace VL {

class Bitmap : public Object, InstanceCounted<Type::Bitmap> {
 public:
  static constexpr Type kType = Type::Bitmap;

  Bitmap();
  // Uses the application's memory without owning it.
  Bitmap(void* pixels, uint64_t width, uint64_t height, uint64_t rowBytes, PixelFormat, Ref<LXColorSpace>);
  // Allocates zeroed memory. `pixels` is null if that fails.
  Bitmap(uint64_t width, uint64_t height, PixelFormat, bool premultiplied, Ref<LXColorSpace>, uint64_t rowBytes);
  explicit Bitmap(const Ref<LXImage>&);
  // The caller keeps the surface locked while the pixels are used. The rectangle is clipped to the surface. Surfaces
  // with two planes give an empty bitmap.
  Bitmap(const Ref<Plexa>&, const IRect&, PixelFormat);
  Bitmap(const Ref<Plexa>&, int plane);

  bool init(const Ref<LXImage>&);  // false if the image's pixels aren't available
  void initWithPlexa(const Ref<Plexa>&, const IRect&, PixelFormat, int plane);

  Type type() const override { return kType; }
  void print(FILE*, int indent) const override;
  uint64_t length() const;  // bytes from the first pixel to the end of the last
  // A view of a rectangle. The pixels still belong to this bitmap, which must outlive it.
  Ref<Bitmap> part(uint64_t left, uint64_t top, uint64_t partWidth, uint64_t partHeight) const;
  // Shares the bitmap's own memory; any other memory is copied. Nil for formats that images don't support.
  Ref<LXImage> create_LXImage() const;

  bool premultiplied = true;
  Ref<LXColorSpace> colorSpace;
  void* pixels = nullptr;
  uint64_t width = 0, height = 0, rowBytes = 0;
  PixelFormat format = kVLFormatNil;
  // These follow from the format.
  int32_t componentCount = 0, bytesPerPixel = 0, bitsPerComponent = 0;
  bool isFloat = false, isHalfFloat = false;

 protected:
  ~Bitmap() override;

 private:
  void setFormat(PixelFormat);

  // These keep the pixels alive.
  Ref<BWData> data_;
  Ref<Plexa> surface_;
  std::function<void()> release_;
};

// Allocates zeroed memory, rounded up to whole pages unless VL_PLEXA_WRAPPING has bit 2. Nil if that fails.
Ref<BWData> createBWData(size_t length, uint8_t** bytes);

}  // namespace VL
