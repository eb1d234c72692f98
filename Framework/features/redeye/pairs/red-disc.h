// Where an eye is as red as a pupil in a flash, whatever an engine makes of it.
#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::Pairs {

struct RedDisc {
  LXPoint center;
  double radius = 0;
  MeanColor color;
  double certainty = -HUGE_VAL;     // that it is a red pupil: above 0 for hardly any in healthy eyes
  double evenIfPurple = -HUGE_VAL;  // the same, where something else tells that it is no reflection of that colour
  double glow = 0;                  // how much more red it has than the whole eye, in steps of exposure
  double copper = 0;                // how much more orange it is than the whole eye, if also darker: as irises may be
  bool isPale = false;              // as a reflection may be
  bool mayReflect = false;          // so pale, and no wider than a reflection, which the size of the face tells
  bool isIris = false;              // or a part of one, as a healthy pupil lies in it: surely no red pupil
  Points whole;                     // the pixels of the pupil that it lies in, with what only gleams of it
  Points pupil;                     // as far as that is red
  Points withIris;                  // the same with a brown iris that is as red
  Points brightest;                 // the same without what may be a brown iris or a lid
};

// The reddest one whose middle lies within so many pixels of a place. The picture is R, G, B, A bytes in sRGB, in which
// the eyes are 80 pixels apart.
RedDisc redDiscNear(const Bitmap& eye, LXPoint place, double reach);

// How clearly the pupil of a healthy eye is seen within so many pixels of a place: as a disc that is dark and has no
// colour. Hardly ever above 0.4 in a red eye.
double blacknessNear(const Bitmap& eye, LXPoint place, double reach);

}  // namespace VL::RedEye::Pairs
