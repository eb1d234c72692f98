// The last word on the red eyes of a face, whichever engine has searched them. It looks at what their repairs change:
// those that rather change healthy eyes are dropped, and no face is left with one black and one red pupil.
#pragma once
#include <functional>

#include "Velorin/VLContext.h"
#include "filters/geometry/warp-geometry.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/pairs/pupils.h"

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
  struct View;
  static Pairs::Eyes eyesIn(const std::array<View, 2>&);
  View viewOf(const Ref<VLImage>&, LXPoint eye, double scale) const;
  Pairs::Change changeBy(const Ref<BWObject>& repair, const View&) const;
  View magnified(const Pairs::Change&, const View&, double radius) const;
  bool holdsPupil(const Pairs::Change&, const View&) const;
  bool isFace(const Pairs::Change&, const View&) const;
  bool isLens(const Pairs::Change&, const View&) const;
  bool isCatchLight(const Pairs::Change&, const View&) const;
  void settleOnlyEye(EyePair&) const;
  void settleMeantEye(EyePair&, const std::array<Pairs::RedDisc, 2>&, LXPoint across, const Pairs::Change&,
                      const std::array<View, 2>&, const PupilRepairs& others) const;
  Ref<BWObject> limitedTo(const Points& pupil, const Ref<BWObject>& repair, const View&) const;
  Ref<BWObject> repairOf(const Pairs::RedDisc&, const View&, const Ref<BWObject>& given, size_t side,
                         const PupilRepairs& others, double mostLeft = 0.12) const;

  Ref<VLContext> context_;
  Ref<VLImage> picture_;
  Ref<BWString> cameraModel_;
};

}  // namespace VL::RedEye
