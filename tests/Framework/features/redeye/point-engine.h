// Uses the point engine like its callers: on a buffer of exactly the rectangle that the engine asks for.
#pragma once
#include <gtest/gtest.h>

#include "redeye/point-engine/engine.h"
#include "support/drawn-face.h"

namespace VL::RedEye::PointEngine {

// Calls f(engine), and returns the photo with the repairs. Outside the photo, the buffer is transparent.
template <class F>
Photo withEngine(Photo photo, const LXRect& support, const char* camera, F f) {
  if (LXRectIsNull(support)) return photo;
  const int top = photo.height - int(support.y + support.height);
  const BitmapRect area =
      makeBitmapRect(int(support.x), top, int(support.x + support.width), top + int(support.height));
  Bitmap whole = photo.bitmap();
  const BitmapRect shared = intersectBitmapRects(area, whole.bounds());
  Photo buffer = blankPhoto(area.width(), area.height());
  Bitmap all = buffer.bitmap(), inBuffer = constructSliceBitmap(all, relativeBitmapRect(shared, area));
  EXPECT_TRUE(copySliceOfBitmapToBitmap(whole, inBuffer, shared));
  VLRedEyeRepair engine(buffer.bytes.data(), support, sizeOf(photo), buffer.rowBytes(), camera);
  f(engine);
  engine.repairExternalBuffer();
  copyBitmapToSliceOfBitmap(inBuffer, whole, shared);
  return photo;
}

struct Repaired {
  Photo photo;
  Ref<BWArray> repairs = make<BWArray>();

  Ref<BWDictionary> operator[](size_t i) const { return as<BWDictionary>((*repairs)[i]); }
  size_t count() const { return repairs->count(); }
};

inline Repaired search(const Photo& photo, const FaceArray& faces, const char* camera = "") {
  Repaired found;
  found.photo = withEngine(photo, VLRedEyeRepair::supportRectangleWithFaceArray(faces, sizeOf(photo)), camera,
                           [&](VLRedEyeRepair& engine) {
                             engine.autoRepairWithFaceArray(faces);
                             found.repairs = engine.repairArray();
                           });
  return found;
}

inline Repaired replay(const Photo& photo, const Ref<BWArray>& dictionaries) {
  Repaired made{photo};
  for (const Ref<BWObject>& dictionary : *dictionaries) {
    made.photo = withEngine(made.photo, VLRedEyeRepair::supportRectangleWithRepair(dictionary, sizeOf(photo)), "",
                            [&](VLRedEyeRepair& engine) {
                              engine.executeRepair(dictionary);
                              const Ref<BWArray> repairs = engine.repairArray();
                              for (const Ref<BWObject>& r : *repairs) made.repairs->push_back(r);
                            });
  }
  return made;
}

// Returns a face that only has the centres of its eyes, as from an application that knows no other landmarks.
inline FaceArray eyesOf(const DrawnFace& face) {
  return {{.leftEye = {face.record.leftEye.center}, .rightEye = {face.record.rightEye.center}}};
}

}  // namespace VL::RedEye::PointEngine
