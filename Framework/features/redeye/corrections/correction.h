// Stored repairs, replayed on an image by the engine that made them.
#pragma once
#include "Velorin/VLImage.h"

namespace VL::RedEye {

enum class RepairForm { Unknown, Point, Hull };
// By the keys of a dictionary, whatever they hold. An unknown form is also logged.
RepairForm formOfRepair(const Any& repair);

// The one at that place of a list, and the next one too if they are a face's two eyes.
Ref<BWArray> repairsOfOneFace(const BWArray& repairs, size_t first, LXSize imageSize);

// The pixels that such repairs change, and clear ones between them; pixels that can be seen through are left alone. Nil
// when there is nothing to replay: for a dictionary that its engine refuses or that misses the image, and for an image
// without end.
Ref<VLImage> repairedPixels(const Ref<VLImage>&, const Ref<BWArray>& repairs, const Ref<BWString>& cameraModel);

}  // namespace VL::RedEye
