// Stored repairs, replayed on an image by the engine that made them.
#pragma once
#include "Velorin/VLImage.h"

namespace VL::RedEye {

enum class RepairForm { Unknown, Point, Hull };
// Tells the form from the dictionary's keys, whatever their values are. An unknown form is logged.
RepairForm formOfRepair(const Any& repair);

// Returns the pixels that a repair changes, transparent elsewhere. Pixels that aren't opaque stay as they are. Nil if
// there is nothing to replay: if the engine refuses the dictionary, the repair lies outside the image, or the image is
// infinite.
Ref<VLImage> repairedPixels(const Ref<VLImage>&, const Ref<BWObject>& repair, const Ref<BWString>& cameraModel);

}  // namespace VL::RedEye
