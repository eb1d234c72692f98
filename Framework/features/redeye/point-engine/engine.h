// The older of the two red-eye engines. It needs no more of a face than where its eyes are, or one of them, and finds
// pupils of up to 86 pixels. To find repairs:
//
//   const LXRect support = VLRedEyeRepair::supportRectangleWithFaceArray(faces, size);
//   … render `support` into a buffer …
//   VLRedEyeRepair engine(buffer, support, size, rowBytes, cameraModel);
//   engine.autoRepairWithFaceArray(faces);
//   Ref<BWArray> dictionaries = engine.repairArray();
//
// To replay one of them, on the picture at this or another size:
//
//   const LXRect support = VLRedEyeRepair::supportRectangleWithRepair(dictionary, size);
//   … render it, and make an engine …
//   engine.executeRepair(dictionary);
//   engine.repairExternalBuffer();
//
// The picture has its origin at (0, 0). Rectangles count from its bottom left, as those of images do, and faces from
// its top left. An engine belongs to one thread at a time, which may be within a render.
#pragma once
#include <string_view>

#include "Basework/Array.h"
#include "redeye/bitmap/face-record.h"
#include "redeye/point-engine/frame.h"

namespace VL::RedEye {

class VLRedEyeRepair {
 public:
  // Return the rectangle that the buffer must hold, in whole pixels. It may reach a little beyond the image. Null if
  // there is nothing to do: if there are no faces, one has no eye, or the repair doesn't suit this size or is refused
  // by `checkedRepair`.
  static LXRect supportRectangleWithFaceArray(const FaceArray&, LXSize imageSize);
  static LXRect supportRectangleWithRepair(const Any& repair, LXSize imageSize);

  // The buffer holds the sub-rectangle as R, G, B, A bytes in sRGB, top row first, and must outlive the engine.
  VLRedEyeRepair(void* buffer, const LXRect& subRectangle, LXSize fullSize, size_t rowBytes,
                 std::string_view cameraModel);

  // These functions add repairs to the engine, which holds 32 at most. They don't change the buffer.
  void autoRepairWithFaceArray(const FaceArray&);
  void executeRepair(const Any& repair);

  Ref<BWArray> repairArray() const;  // a dictionary in the point form for each repair
  void repairExternalBuffer();       // writes the repairs into the buffer, with an alpha of 255

 private:
  PointEngine::RedEyeFrame frame_;
};

}  // namespace VL::RedEye
