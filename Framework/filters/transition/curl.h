// The geometry of a page that rolls up. page-curl.vlkl describes the coordinates (u, v).
#pragma once
#include "filters/filter-kit.h"

class Curl {
 public:
  // The roll moves in the direction of the angle. It touches the page at time 0 and has passed it at time 1.
  Curl(const LXRect& page, double angle, double time, double radius);

  double radius() const { return radius_; }
  double remaining() const { return remaining_; }  // the part of the roll that is still on the page
  Arguments arguments() const;                     // the kernels' arguments from `cyl` to `radius`

  // Returns the bounds of everything visible of an image with this extent.
  LXRect extentOf(const LXRect& flat) const;
  // Returns the part of the flat image that the lower or the upper layer shows in a rectangle.
  enum class Layer { Lower, Upper };
  LXRect regionOf(Layer, const LXRect& shown) const;

 private:
  LXPoint pointAt(double u, double v) const { return LXPointApplyAffineTransform({u, v}, fromCurl_); }
  // Calls `f` with the v of each point where the edges of the rectangle have this u.
  template <class F>
  void forEachCrossing(const LXRect&, double u, F f) const;

  double radius_, remaining_;
  double turningBack_;  // the u at which the upper layer's positions along a horizontal or vertical line turn back
  LXAffineTransform toCurl_, fromCurl_;
};
