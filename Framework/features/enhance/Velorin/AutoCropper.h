#pragma once
#include <vector>

#include "Basework/Export.h"
#include "Lattix/Geometry.h"

// Proposes crops by the rule of thirds: the subject, mostly faces, lies on a third or in the middle. The image is the
// rectangle of the given size at the origin, which is also returned if no crop is good.
class BW_EXPORT AutoCropper {
 public:
  // Of computeClippingWithinSizeAndImportantRect(): the bottom, or the top, is not cut away.
  bool shouldFavorBottom = false, shouldFavorTop = false;
  // The size to which "MinCropPercentage" refers, if the image has been cropped before.
  LXSize originalImageSize{};

  // The largest crop of the picture's shape that has the subject's centre at the best of the positions below. The
  // last rectangle only appears in the log.
  LXRect computeClippingWithinSize(LXSize, const LXRect& importantRect, const LXRect& restrictRect = {}) const;
  // Of any shape: each axis keeps one edge of the picture, and has the subject's centre on a third.
  LXRect computeClippingWithinSizeAndImportantRect(LXSize, const LXRect&) const;
  // Of the picture's shape or a usual one of prints, whichever keeps most with the largest subject on two thirds. Reads
  // "AspectRatioCutoff", "MinimumCroppedArea" and "ProximityToCenter" from the user's defaults.
  static LXRect computeClippingWithinSizeAndImportantRects(LXSize, const std::vector<LXRect>&);
  // Puts subjects that are near the lower third onto it.
  static LXRect computeClippingWithinSizeForMultipleRects(LXSize, const std::vector<LXRect>&);

  // Where a point lies in a crop. 4 to 7: on a third of both axes; 8: in the middle; 9 to 12: on a third of one and the
  // middle of the other; 0 to 3, 13 and 14 place it along one axis only.
  static constexpr unsigned kNoCrop = 15;
  // The position whose crop is largest; none when that is less than the user's "MinCropPercentage", 75 unless set.
  unsigned determineBestPositionWithinSize(LXSize, const LXRect& importantRect, const LXRect& restrictRect = {}) const;
  static LXRect rectWithSize(LXSize, LXPoint, unsigned position);  // of the picture's shape

  // Scales a rectangle about a point in it, until it touches an edge of the image.
  static LXRect scaleRectToFitSize(const LXRect&, LXSize, LXPoint anchor);
  static LXRect scaleRect(const LXRect&, double scale);  // about its centre
  static LXRect expandRect(const LXRect& rect, const LXRect& toContain) { return rectContainingRect(rect, toContain); }
  static LXRect rectContainingRect(const LXRect&, const LXRect&);  // also those without area count
  static std::vector<LXRect> clusterRects(std::vector<LXRect>);  // those that overlap become one, in the first's place
  static int getRatioOfSize(LXSize);  // 1 to 6 for 4:3, 3:2, 16:9, 1:1, 5:3 and 5:4; 7 for all others
};
