#pragma once
#include "Basework/Array.h"
#include "Lattix/Geometry.h"

namespace VL::Enhance {

// Returns a crop around the first group of faces, within `straightened`: what is left of a photo after the transform
// has levelled it. Returns all of `straightened` if the crop would cut a head, keep less than three quarters of the
// photo, or nearly all of it.
LXRect getAutocropRect(const Ref<BWArray>& faces, const LXAffineTransform& straightening, const LXRect& extent,
                       const LXRect& straightened);

}  // namespace VL::Enhance
