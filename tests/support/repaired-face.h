// Helpers that repair the drawn face as applications do: with `autoRedEyeFilterWithFeatures` and a render.
#pragma once
#include <gtest/gtest.h>

#include "Velorin/VLContext.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "support/drawn-face.h"

namespace VL::RedEye {

inline Photo photoOf(const Ref<VLImage>& image, const Ref<VLContext>& context = VLContext::_singletonContext()) {
  const LXRect r = image->extent();
  Photo photo = blankPhoto(int(r.width), int(r.height));
  context->render(image, photo.bytes.data(), ptrdiff_t(photo.rowBytes()), r, ::kVLFormatRGBA8,
                  LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  return photo;
}

// Returns an application's description of a face for the hull engine.
inline Ref<BWDictionary> faceWithContours(const FaceRecord& face) {
  const auto dictionary = make<BWDictionary>();
  const auto add = [&](const std::string& name, LXPoint p) {
    dictionary->set(name + "X", p.x);
    dictionary->set(name + "Y", p.y);
  };
  for (const auto& [name, eye] : {std::pair{std::string("leftEye"), face.leftEye}, {"rightEye", face.rightEye}}) {
    add(name, eye.center);
    size_t i = 0;
    for (const char* part : {"Left", "lidNW", "lidUpper", "lidNE", "Right", "lidSE", "lidLower", "lidSW"})
      add(name + part, eye.contour[i++]);
  }
  add("mouthCenter", *face.mouthCenter);
  add("noseTip", face.noseTip);
  return dictionary;
}

// Returns a description for the point engine. The transform leads from the photo to the image that is repaired.
inline Ref<BWDictionary> faceWithEyePoints(const DrawnFace& face, const LXAffineTransform& transform = {}) {
  const auto placed = [&](LXPoint p) { return LXPointApplyAffineTransform({p.x, face.photo.height - p.y}, transform); };
  return {{"leftEye", placed(face.record.leftEye.center)}, {"rightEye", placed(face.record.rightEye.center)}};
}

inline Ref<BWArray> repairsIn(const Ref<VLFilter>& filter) {
  return as<BWArray>(filter->valueForKey("inputCorrectionInfo"));
}

inline Ref<VLImage> replayedOn(const Ref<VLImage>& image, const Ref<BWArray>& repairs) {
  return image->imageByApplyingFilter("VLRedEyeCorrections", {{"inputCorrectionInfo", repairs}});
}

constexpr double kReachOfHulls = 0.12, kReachOfPoints = 0.17;

inline void expectRepaired(const RedEyedFace& face, const Ref<VLImage>& image, double reach) {
  ASSERT_TRUE(image);
  const Photo after = photoOf(image);
  ASSERT_EQ(after.bytes.size(), face.photo.bytes.size());
  EXPECT_LE(face.rednessLeftIn(after), 0.15);
  EXPECT_LE(reachOfChanges(face.photo, after, face.record), reach);
}

}  // namespace VL::RedEye
