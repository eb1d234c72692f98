#pragma once
#include <vector>

#include "Basework/Export.h"
#include "Lattix/Geometry.h"

// Proposes crops by the rule of thirds: the subject, mostly faces, lies on a third or in the middle. The image is the
// rectangle of the given size at the origin, which is also returned if no crop is good.
class BW_EXPORT AutoCropper {
 public:
  // If set, computeClippingWithinSizeAndImportantRect() doesn't cut away the bottom, or the top, of the image.
  bool shouldFavorBottom = false, shouldFavorTop = false;
  // The size to which "MinCropPercentage" refers, if the image has been cropped before.
  LXSize originalImageSize{};

  // Returns the largest crop with the image's aspect ratio that has the subject's centre at the best of the positions
  // below. `restrictRect` only appears in the log.
  LXRect computeClippingWithinSize(LXSize, const LXRect& importantRect, const LXRect& restrictRect = {}) const;
  // The aspect ratio of this crop is free: along each axis it keeps one edge of the image, and has the subject's centre
  // on a third.
  LXRect computeClippingWithinSizeAndImportantRect(LXSize, const LXRect&) const;
  // Returns the crop that keeps most of the image with the largest subject on a third along both axes. Its aspect ratio
  // is that of the image or a usual one of prints. Reads "AspectRatioCutoff", "MinimumCroppedArea" and
  // "ProximityToCenter" from the user's defaults.
  static LXRect computeClippingWithinSizeAndImportantRects(LXSize, const std::vector<LXRect>&);
  // Moves the subjects onto the lower third if they are nearer to it than to the middle.
  static LXRect computeClippingWithinSizeForMultipleRects(LXSize, const std::vector<LXRect>&);

  // Numbers stand for the position of a point in a crop. 4 to 7: on a third along both axes; 8: in the middle; 9 to 12:
  // on a third along one axis and in the middle along the other; 0 to 3, 13 and 14 place it along one axis only.
  static constexpr unsigned kNoCrop = 15;
  // Returns the position that allows the largest crop, or kNoCrop if that crop keeps a smaller share of the image than
  // the user's "MinCropPercentage", 75 unless set. Positions on both axes are preferred to those on one axis if they
  // keep enough.
  unsigned determineBestPositionWithinSize(LXSize, const LXRect& importantRect, const LXRect& restrictRect = {}) const;
  static LXRect rectWithSize(LXSize, LXPoint, unsigned position);  // with the image's aspect ratio

  // Scales a rectangle about a point in it, until it touches an edge of the image.
  static LXRect scaleRectToFitSize(const LXRect&, LXSize, LXPoint anchor);
  static LXRect scaleRect(const LXRect&, double scale);  // about its centre
  static LXRect expandRect(const LXRect& rect, const LXRect& toContain) { return rectContainingRect(rect, toContain); }
  static LXRect rectContainingRect(const LXRect&, const LXRect&);  // rectangles without area count too
  static std::vector<LXRect> clusterRects(std::vector<LXRect>);  // merges those that overlap, in the place of the first
  static int getRatioOfSize(LXSize);  // 1 to 6 for 4:3, 3:2, 16:9, 1:1, 5:3 and 5:4; 7 for all others
};
