// The newer red-eye engine. It needs the contours of the eyes, finds each pupil's outline and describes it by a convex
// hull. Searching changes no pixel; it gives dictionaries, which are replayed later, on the picture at any size.
//
//   const LXRect r = VLRedEyeRepair3::supportRectangleWithFaceArray(faces, options);
//   … render r of the upright picture into a buffer …
//   VLRedEyeRepair3 engine(buffer, r, rowBytes, options);
//   engine.autoRepairWithFaceArray(faces);
//   const Ref<BWArray> repairs = engine.repairArray();
//
//   const LXRect r = VLRedEyeRepair3::supportRectangleWithRepair(repair, size);
//   … render r of the picture as its file has it …
//   VLRedEyeRepair3 engine(buffer, r, rowBytes, {{"imageExtent", BWArray::of(0, 0, size.width, size.height)}});
//   engine.executeRepair(repair);
//   engine.repairExternalBuffer();
//
// Options: "imageExtent" is required: four numbers, of which only the width and the height count. "orientation", 1 to
// 8, is that of the file; repairs are converted back to it. Others, which tune the search, are listed in settings.h.
//
// Why an eye was not repaired is in the render log, at debug level. An engine belongs to one thread at a time, which
// may be within a render.
#pragma once
#include "Basework/Array.h"
#include "redeye/hull-engine/repair-map.h"

namespace VL::RedEye {

class VLRedEyeRepair3 {
 public:
  // Return the rectangle that the buffer must cover, in whole pixels with y upward. It may reach beyond the image;
  // wrong landmarks can make it far larger than that. Null if no face has an eye to search, or if `checkedRepair`
  // refuses the repair.
  static LXRect supportRectangleWithFaceArray(const FaceArray&, const Ref<BWDictionary>& options);
  static LXRect supportRectangleWithRepair(const Any& repair, LXSize imageSize);

  // The buffer holds the pixels of the sub-rectangle: BGRA bytes in Display P3, top row first. It must outlive the
  // engine.
  VLRedEyeRepair3(void* externalBuffer, const LXRect& subRectangle, size_t rowBytes, const Ref<BWDictionary>& options);

  // Adds a repair for each red or flash-lit pupil of faces whose eyes are 54 pixels apart or more.
  void autoRepairWithFaceArray(const FaceArray&);
  Ref<BWArray> repairArray() const;  // new dictionaries, of all repairs so far
  // The faces that were searched, as repairs that lack their pupil.
  const std::vector<HullEngine::HullRepair>& searchedFaces() const { return searchedFaces_; }

  // Works out the repaired pixels, in place of those of an earlier call.
  HullEngine::Failure executeRepair(const Any& repair);
  // Writes the repaired pixels into the buffer, if there are any. Alpha stays as it is.
  void repairExternalBuffer();

 private:
  Bitmap pixelsOf(const BitmapRect&) const;
  void searchFace(const FaceRecord&, HullEngine::RepairSettings&);
  HullEngine::OrFailure<HullEngine::RepairMap> mapOf(const Any& repair) const;

  LXSize imageSize_;
  int orientation_;
  HullEngine::RepairSettings settings_;
  BitmapRect subRectangle_;
  Bitmap fullBitmap_;
  std::vector<HullEngine::HullRepair> repairs_, searchedFaces_;
  std::optional<HullEngine::RepairMap> repairMap_;
};

}  // namespace VL::RedEye
