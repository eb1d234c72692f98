// Decides on the red-eye repairs of a face, whichever engine has made them. It looks at both eyes at one scale: an eye
// keeps its repair only if it has a red disc of a pupil's size, and both eyes keep theirs or neither, unless the other
// pupil is clearly black.
#pragma once
#include <functional>

#include "redeye/bitmap/spot-color.h"
#include "redeye/pairs/eye-view.h"
#include "redeye/pairs/red-disc.h"

namespace VL::RedEye {

// Places are in pixels of the picture, with rows from its top.
struct EyePair {
  double iod = 0;  // distance between the eyes; 0 if it isn't known: then the repairs stay as they are
  std::array<std::optional<LXPoint>, 2> places;  // the positions of the eyes
  std::array<Ref<BWObject>, 2> repairs;          // only for eyes that have a position
  std::optional<LXPoint> pointedAt;  // the eye's position, if only one eye is to be repaired, as after a tap
  std::optional<size_t> meant;       // the index of that eye, if its face is known
};

// Repairs a red pupil that the engines have missed or covered in part. May return nil.
using PupilRepair = std::function<Ref<BWObject>(size_t side, const Points& outline, const MeanColor&)>;

class PairJudge {
 public:
  PairJudge(Ref<VLContext>, const Ref<VLImage>& picture, Ref<BWString> cameraModel);

  void settle(EyePair&, const PupilRepair&) const;

 private:
  Ref<BWObject> repairOf(size_t side, const Pairs::RedDisc&, const Pairs::EyeView&, const Ref<BWObject>& given,
                         const PupilRepair&) const;

  Pairs::EyeViewer viewer_;
};

}  // namespace VL::RedEye
