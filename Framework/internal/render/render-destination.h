// Where the pixels of one render go, and how that render is started. The public layer hands it an image that already
// lies where it is to land, in the destination's colours.
#pragma once
#include <string>

#include "core/object.h"
#include "device/render-types.h"
#include "format/pixel-format.h"

class LXColorSpace;
class Plexa;

namespace VL {

class Bitmap;
class Context;
class Image;
class RenderTask;

class RenderDestination : public Object {
 public:
  void print(FILE*, int) const override {}

  std::string label;
  Ref<LXColorSpace> colorspace;
  PixelFormat format = kVLFormatNil;
  bool isAwaited = false;  // the caller waits for the pixels

  virtual const void* pointer() const { return nullptr; }  // names the destination in debugging output
  virtual uint64_t width() const { return 0; }
  virtual uint64_t height() const { return 0; }
  // Never returns null: if the image can't be rendered, the task has an error. `shown` is smaller than the image only
  // for formats whose pixels share their chroma, to which the pixels around contribute.
  virtual Ref<RenderTask> render(const Ref<Image>&, const LXRect& shown, const Ref<Context>&) const = 0;

 protected:
  RenderDestination();
  ~RenderDestination() override;
};

class RenderToBitmap final : public RenderDestination, InstanceCounted<Type::RenderToBitmap> {
 public:
  explicit RenderToBitmap(Ref<Bitmap>);
  Type type() const override { return Type::RenderToBitmap; }
  std::string description() const override;
  const void* pointer() const override;
  uint64_t width() const override;
  uint64_t height() const override;
  Ref<RenderTask> render(const Ref<Image>&, const LXRect&, const Ref<Context>&) const override;

 private:
  ~RenderToBitmap() override;
  const Ref<Bitmap> bitmap_;
};

// Formats in two planes that the backend can't write are rendered into one plane and copied.
class RenderToSurface final : public RenderDestination, InstanceCounted<Type::RenderToSurface> {
 public:
  explicit RenderToSurface(Ref<Plexa>);
  Type type() const override { return Type::RenderToSurface; }
  std::string description() const override;
  const void* pointer() const override;
  uint64_t width() const override;
  uint64_t height() const override;
  Ref<RenderTask> render(const Ref<Image>&, const LXRect&, const Ref<Context>&) const override;

 private:
  ~RenderToSurface() override;
  const Ref<Plexa> surface_;
};

// The pixels that an image covers; edges within a thousandth of a pixel of a whole number count as whole.
LXRect renderRectangle(const Image&);
// Zeroes a rectangle of a bitmap. Does nothing when it reaches outside, and for Y'CbCr.
void clearBitmap(const Bitmap&, uint64_t width, uint64_t height, int32_t x, int32_t y);

}  // namespace VL
