// Pixels in memory: a client's, an image's, one plane of a surface, or the bitmap's own.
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
  // The client's memory, which stays the client's.
  Bitmap(void* pixels, uint64_t width, uint64_t height, uint64_t rowBytes, PixelFormat, Ref<LXColorSpace>);
  // Memory of its own, zeroed. `pixels` is null when there is not that much.
  Bitmap(uint64_t width, uint64_t height, PixelFormat, bool premultiplied, Ref<LXColorSpace>, uint64_t rowBytes);
  explicit Bitmap(const Ref<LXImage>&);
  // Lock the surface while the pixels are used. The rectangle is clipped to the surface; one in two planes gives
  // nothing.
  Bitmap(const Ref<Plexa>&, const IRect&, PixelFormat);
  Bitmap(const Ref<Plexa>&, int plane);

  bool init(const Ref<LXImage>&);  // false when the image's bytes can't be had
  void initWithPlexa(const Ref<Plexa>&, const IRect&, PixelFormat, int plane);

  Type type() const override { return kType; }
  void print(FILE*, int indent) const override;
  uint64_t length() const;  // bytes from the first pixel to the end of the last
  // A rectangle of the same pixels, which stay this bitmap's.
  Ref<Bitmap> part(uint64_t left, uint64_t top, uint64_t partWidth, uint64_t partHeight) const;
  // Shows the bitmap's own memory, or a copy of another's. Nil for formats that no image has.
  Ref<LXImage> create_LXImage() const;

  bool premultiplied = true;
  Ref<LXColorSpace> colorSpace;
  void* pixels = nullptr;
  uint64_t width = 0, height = 0, rowBytes = 0;
  PixelFormat format = kVLFormatNil;
  // What follows from the format.
  int32_t componentCount = 0, bytesPerPixel = 0, bitsPerComponent = 0;
  bool isFloat = false, isHalfFloat = false;

 protected:
  ~Bitmap() override;

 private:
  void setFormat(PixelFormat);

  // What keeps the pixels alive.
  Ref<BWData> data_;
  Ref<Plexa> surface_;
  std::function<void()> release_;
};

// Zeroed memory for the caller to fill, of whole pages, or of just that length when VL_PLEXA_WRAPPING has bit 2. Nil
// when there is not that much.
Ref<BWData> createBWData(size_t length, uint8_t** bytes);

}  // namespace VL
