// Stored repairs, replayed on an image by the engine that made them.
#pragma once
#include "Velorin/VLImage.h"

namespace VL::RedEye {

enum class RepairForm { Unknown, Point, Hull };
// By the keys of a dictionary, whatever they hold. An unknown form is also logged.
RepairForm formOfRepair(const Any& repair);

// The pixels that a repair changes, and clear ones between them; pixels that can be seen through are left alone. Nil
// when there is nothing to replay: for a dictionary that its engine refuses or that misses the image, and for an image
// without end.
Ref<VLImage> repairedPixels(const Ref<VLImage>&, const Ref<BWObject>& repair, const Ref<BWString>& cameraModel);

}  // namespace VL::RedEye
