// The hull engine on a photo, called as automatic enhancement and stored corrections call it.
#pragma once
#include <gtest/gtest.h>

#include "redeye/hull-engine/engine.h"
#include "support/drawn-face.h"
#include "support/software-context.h"

namespace VL::RedEye::hulls {

// Runs the hull engine in two stages: repairsOf turns faces into repair dictionaries, and replay
// applies one such dictionary to a photo. Both first ask the engine for the support rectangle,
// stop if it is null, render only that part into a BGRA buffer in Display P3 and let the engine
// work on this buffer in place. repaired chains replays on its own copy of the photo, so each
// repair sees the pixels that the earlier ones left.
inline Ref<LXColorSpace> displayP3() { return LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3); }

inline Photo rendered(const Ref<VLImage>& image, const LXRect& r, VLFormat format = ::kVLFormatRGBA8,
                      const Ref<LXColorSpace>& space = LXColorSpaceCreateWithName(kLXColorSpaceSRGB)) {
  static const auto context = softwareContext();
  Photo photo{int(r.width), int(r.height), std::vector<uint8_t>(size_t(r.width * r.height) * 4)};
  context->render(image, photo.bytes.data(), ptrdiff_t(photo.rowBytes()), r, format, space);
  return photo;
}

inline Ref<BWDictionary> optionsFor(const Photo& photo, const Ref<BWDictionary>& others = nullptr) {
  const Ref<BWDictionary> options{{"imageExtent", BWArray::of(0, 0, photo.width, photo.height)}};
  options->addEntriesFrom(*others);
  return options;
}

inline Ref<BWArray> repairsOf(const Photo& photo, const FaceArray& faces, const Ref<BWDictionary>& others = nullptr) {
  const auto options = optionsFor(photo, others);
  const LXRect r = VLRedEyeRepair3::supportRectangleWithFaceArray(faces, options);
  if (LXRectIsNull(r)) return make<BWArray>();
  Photo buffer = rendered(photo.image(), r, ::kVLFormatBGRA8, displayP3());
  VLRedEyeRepair3 engine(buffer.bytes.data(), r, buffer.rowBytes(), options);
  engine.autoRepairWithFaceArray(faces);
  return engine.repairArray();
}

// Copies only those pixels back into the photo that the engine has changed.
inline HullEngine::Failure replay(Photo& photo, const Any& repair) {
  const LXRect r = VLRedEyeRepair3::supportRectangleWithRepair(repair, sizeOf(photo));
  if (LXRectIsNull(r)) return HullEngine::Failure::BadRepairDictionary;
  const Photo before = rendered(photo.image(), r, ::kVLFormatBGRA8, displayP3());
  Photo after = before;
  VLRedEyeRepair3 engine(after.bytes.data(), r, after.rowBytes(), optionsFor(photo));
  const HullEngine::Failure failure = engine.executeRepair(repair);
  engine.repairExternalBuffer();
  // An untouched buffer may come with any result, which the caller gets to judge. Once a byte
  // differs, the next line demands that the engine reported no failure.
  if (after.bytes == before.bytes) return failure;
  EXPECT_EQ(failure, HullEngine::Failure::None);

  const auto image = VLImage::imageWithBitmapData(BWData::withBytes(after.bytes.data(), after.bytes.size()),
                                                  after.rowBytes(), sizeOf(after), ::kVLFormatBGRA8, displayP3());
  const Photo sRGB = rendered(image, image->extent());
  // The rectangle counts y upward but the rows of a photo run downward. With a photo height of
  // 100, y 20 and height 30, the first row is 100 - 50 = 50. Both offsets can be negative if the
  // rectangle reaches past the photo, so the loops below clip to the part that both share.
  const int left = int(r.x), top = photo.height - int(r.y + r.height);
  for (int y = std::max(-top, 0); y < std::min(after.height, photo.height - top); y++)
    for (int x = std::max(-left, 0); x < std::min(after.width, photo.width - left); x++)
      if (!std::equal(after.pixel(x, y), after.pixel(x, y) + 4, before.pixel(x, y)))
        std::copy_n(sRGB.pixel(x, y), 4, photo.pixel(left + x, top + y));
  return failure;
}

inline Photo repaired(Photo photo, const Ref<BWArray>& repairs) {
  for (const auto& repair : *repairs) EXPECT_EQ(replay(photo, repair), HullEngine::Failure::None);
  return photo;
}

}  // namespace VL::RedEye::hulls
