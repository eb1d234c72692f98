// The outline of the pupil for which a repair was made, beyond which the repair changes nothing. Engines follow edges
// and shades, which may lead them onto the iris or the lids. Repairs from before there were outlines have none.
#pragma once
#include "Basework/Dictionary.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye {

// The same repair with a convex outline in pixels of a picture of that size, with rows from its top.
Ref<BWObject> repairWithinOutline(const Ref<BWObject>& repair, const Points& outline, LXSize picture);

class PupilOutline {
 public:
  // Dictionaries come from anybody's file: an outline that encloses nothing lets nothing change.
  PupilOutline(const Ref<BWObject>& repair, LXSize picture);

  // What a pixel takes of a change, from 0 to 1.
  double share(LXPoint) const;

 private:
  std::vector<HullEngine::Line> sides_;
  double softness_ = 1;
};

}  // namespace VL::RedEye
