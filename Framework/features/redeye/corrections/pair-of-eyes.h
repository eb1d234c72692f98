// The repairs of a face's two eyes, in whichever form each is: both are replayed, or none. A face with one red eye
// looks worse than with two.
#pragma once
#include "Velorin/VLImage.h"

namespace VL::RedEye {

// False for what no engine would replay. Who has pointed at two eyes by themselves means each of them.
bool areOfOneFace(const Any& repair, const Any& other, LXSize imageSize);

// What two repairs change, or nothing where only one of them changes anything.
Ref<VLImage> bothOrNeither(const Ref<VLImage>& changedPixels, const Ref<VLImage>& others);

}  // namespace VL::RedEye
