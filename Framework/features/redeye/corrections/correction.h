// One stored repair, replayed on an image by the engine that made it.
#pragma once
#include "Velorin/VLImage.h"

namespace VL::RedEye {

enum class RepairForm { Unknown, Point, Hull };
// By the keys of a dictionary, whatever they hold. An unknown form is also logged.
RepairForm formOfRepair(const Any& repair);

// The pixels that the repair changes, and clear ones between them; pixels that aren't opaque are left alone. Nil when
// there is nothing to replay: for a dictionary that its engine refuses or that misses the image, and for an image
// without end.
Ref<VLImage> repairedPixels(const Ref<VLImage>&, const Any& repair, const Ref<BWString>& cameraModel);

}  // namespace VL::RedEye
