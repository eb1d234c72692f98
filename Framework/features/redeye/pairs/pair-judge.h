// The last word on the red eyes of a face, whichever engine has searched them. It looks at what their repairs change:
// those that rather change healthy eyes are dropped, and no face is left with one black and one red pupil.
#pragma once
#include <functional>

#include "redeye/bitmap/spot-color.h"
#include "redeye/pairs/eye-view.h"
#include "redeye/pairs/red-disc.h"

namespace VL::RedEye {

// Places are in pixels of the picture, with rows from its top.
struct EyePair {
  double iod = 0;  // the distance between the two; 0 when it isn't known, and then the repairs stay as they are
  std::array<std::optional<LXPoint>, 2> places;  // of the eyes
  std::array<Ref<BWObject>, 2> repairs;          // only of eyes that have a place
  std::optional<LXPoint> pointedAt;              // by somebody who means a single one
  std::optional<size_t> meant;                   // that one of the two, if its face is known
  bool isFromCopy = false;                       // found in a reduced one, where more small faces look like pupils
};

// How to repair another pupil of the face. All may answer nothing.
struct PupilRepairs {
  std::function<Ref<BWObject>(size_t side, LXPoint)> found;                                   // if there is a red one
  std::function<Ref<BWObject>(size_t side, const Points& outline, const MeanColor&)> traced;  // whatever is there
  std::function<Ref<BWObject>(size_t side, LXPoint)> pointedAt;  // what somebody gets who points there
  bool knowLids = true;                                          // by which outlines are held back
};

class PairJudge {
 public:
  PairJudge(Ref<VLContext>, const Ref<VLImage>& picture, Ref<BWString> cameraModel);

  void settle(EyePair&, const PupilRepairs&) const;

 private:
  struct Face;
  std::optional<Face> faceOf(const EyePair&) const;  // nothing where memory is short
  void settleOnlyEye(EyePair&) const;
  void settleMeantEye(EyePair&, const Face&, const PupilRepairs&) const;
  void settleBothEyes(EyePair&, const Face&, const PupilRepairs&) const;
  bool isMeantEyeRed(const EyePair&, const Face&, const PupilRepairs&) const;
  Ref<BWObject> repairOf(size_t side, const Pairs::RedDisc&, const Pairs::EyeView&, const Ref<BWObject>& given,
                         const PupilRepairs&, double mostLeft) const;
  Ref<BWObject> limitedTo(const Points& pupil, const Ref<BWObject>& repair, const Pairs::EyeView&) const;

  Pairs::EyeViewer viewer_;
};

}  // namespace VL::RedEye
