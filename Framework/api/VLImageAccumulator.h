#pragma once
#include <memory>

#include "Velorin/VLImage.h"

// An image that is painted step by step: each update is rendered over the last state. Images that image() has returned
// keep the state of that time. Thread-safe: updates are rendered in their order, and reading waits for the earlier
// ones, also when a provider or processor in an update reads.
class VLImageAccumulator : public BWObject {
  BW_CLASS(VLImageAccumulator)
  VLImageAccumulator();  // internal, for calls through an empty Ref

  // Stores 8-bit, half-float or float pixels with four channels; use these for masks too. The extent is rounded down to
  // whole pixels. The options can be those of VLContext, and:
  // - "color_space", the space of the stored colours. Strokes are then mixed in linear light; without this option their
  //   sRGB values are mixed, as painting programs do. A space that can't hold the colours, such as that of a gray
  //   photo, is ignored.
  // - "blend_kernel", a VLBlendKernel that blends updates with the last state instead of replacing it. Leave it
  //   out if you put old pixels back for undo, because they would be blended, too.
  // A colour space with the curve PQ or HLG makes the whole image HDR: a standard display shows its white as 229, and
  // compresses what is brighter. In a linear space white stays white, and brighter values are clipped there.
  // Nil, with a message in the log, for other formats, and if a side is empty or has more than 32,768 pixels.
  static Ref<VLImageAccumulator> imageAccumulatorWithExtent(const LXRect& extent, VLFormat,
                                                            const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImageAccumulator> imageAccumulatorWithExtent(const LXRect& extent, VLFormat, const Ref<LXColorSpace>&);
  static Ref<VLImageAccumulator> imageAccumulatorWithExtent(const LXRect& extent, VLFormat f, std::nullptr_t) {
    return imageAccumulatorWithExtent(extent, f);
  }

  LXRect extent() const;
  VLFormat format() const;
  Ref<LXColorSpace> colorSpace() const;
  Ref<VLImage> image() const;
  // Replaces the pixels that lie wholly inside the rectangle; where the image has none, they become transparent. If the
  // image can't be rendered, nothing changes, and the log says so. Nil clears everything, whatever the rectangle.
  void setImage(const Ref<VLImage>&, const LXRect& dirtyRect = LXRectInfinite);
  void clear();
  void commitUpdates();  // waits until all updates so far are done
  std::string description() const override;

 protected:
  ~VLImageAccumulator() override;

 private:
  struct Store;
  explicit VLImageAccumulator(std::shared_ptr<Store>);
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  const std::shared_ptr<Store> store_;
};
