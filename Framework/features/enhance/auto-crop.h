#pragma once
#include "Basework/Array.h"
#include "Lattix/Geometry.h"

namespace VL::Enhance {

// A crop around the first group of faces, within what is left of a photo after it was straightened by the transform.
// All that is left, when the crop would cut a head, keep less than three quarters of the photo, or nearly all of it.
LXRect getAutocropRect(const Ref<BWArray>& faces, const LXAffineTransform& straightening, const LXRect& extent,
                       const LXRect& straightened);

}  // namespace VL::Enhance
