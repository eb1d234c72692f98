#pragma once
#include <memory>

#include "Velorin/VLImage.h"

// A picture that is made step by step, as by painting: each update is rendered over what is there. Images that were
// taken out keep showing what they showed then. Any thread may update and read; updates are rendered in their order,
// and reading waits for those before it, also when a provider or processor in an update reads.
class VLImageAccumulator : public BWObject {
  BW_CLASS(VLImageAccumulator)
  VLImageAccumulator();  // the stand-in for no accumulator

  // With 8-bit, half-float or float pixels of four channels, for a painted mask too. The extent is rounded down to
  // whole pixels. The options may hold options of VLContext, and:
  // - "color_space", the space of the stored colours. One that can't hold them, such as a gray photo's, is ignored.
  //   Strokes are then mixed in linear light; without this option their sRGB values are mixed, as painting programs do.
  // - "blend_kernel", a VLBlendKernel that blends updates with the stored pixels instead of replacing them. Leave it
  // out
  //   if you put old pixels back for undo, because they would be blended, too.
  // A space for films, with the curve PQ or HLG, makes a film of all that is stored: an ordinary display shows white as
  // 229, and compresses what is brighter. In a linear one white stays white, and what is brighter is cut there.
  // Nil, with a message in the log, for other formats, for an empty extent, and for one of more than 32,768 pixels to a
  // side.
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
  // Replaces the pixels that lie wholly inside the rectangle; where the image has none they become clear. An image that
  // can't be rendered changes nothing, with a message in the log. Nil clears all, whatever the rectangle.
  void setImage(const Ref<VLImage>&, const LXRect& dirtyRect = LXRectInfinite);
  void clear();
  void commitUpdates();  // returns when every update so far is done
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
