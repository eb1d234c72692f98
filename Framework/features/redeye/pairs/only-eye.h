// What somebody has pointed at where no face tells whether that is an eye.
#pragma once
#include "redeye/pairs/eye-view.h"

namespace VL::RedEye::Pairs {

enum class Pupil { None, Red, White };

// Which one a repair changes. Who points at an eye may have missed the pupil, or mean a healthy one. The place is in
// pixels of the picture. In a reduced copy more small faces look like pupils.
Pupil pupilPointedAt(LXPoint place, const Change&, const EyeView&, const EyeViewer&, bool isFromCopy);

}  // namespace VL::RedEye::Pairs
