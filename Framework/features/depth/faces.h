// The landmarks of up to four faces. Clients give each landmark as a list of x, y pairs from 0 to 1; filters and
// kernels take it as two vectors, all x and all y, with a face in each lane. -1 stands for a face that isn't there.
#pragma once
#include <array>

#include "Velorin/VLVector.h"

inline constexpr int kMostFaces = 4;

// The x (start 0) or the y (start 1) of the first four pairs, scaled. Missing values and those of -1 give -1.
Ref<VLVector> transformNormalizedQuarnToVL(const Ref<VLVector>& pairs, double scale, int start);

// Kernels need exactly four numbers. Those past the vector's end are 0.
inline Ref<VLVector> fourLanes(const Ref<VLVector>& v) { return VLVector::vectorWithX(v->X(), v->Y(), v->Z(), v->W()); }

// One landmark of all faces. A vector that is nil or short reads 0 past its end.
struct Landmark {
  Ref<VLVector> x, y;

  static Landmark fromPairs(const Ref<VLVector>& pairs, LXSize scale);
  LXPoint of(int face) const { return {x->valueAtIndex(face), y->valueAtIndex(face)}; }
  bool isMarkedAbsent(int face) const { return of(face).x == -1 || of(face).y == -1; }
  bool isGiven(int face) const;  // whether both vectors have a value for the face, and neither is -1
};

// Extends the rectangle, which may be null, by a box of one pixel around each point that is given. `scale` converts the
// points to pixels.
LXRect addPoints(const Landmark&, const LXRect&, LXSize scale);
// The pixels that are read when sampling at these points; null if there are none.
LXRect pixelsAround(const LXRect& points);

struct Faces {
  Landmark leftEye, rightEye, center, chin;

  bool isValid(int face) const;          // whether all four landmarks are given
  Ref<VLVector> validity() const;        // 0 in the lanes in which a landmark is marked absent, else 1
  LXRect eyeRegion(LXSize scale) const;  // the pixels that sampling at the eyes reads; null without eyes

  // The distance from each face's centre to its chin. y is multiplied by height / width. -1 where a vector is too
  // short.
  struct Offsets {
    std::array<float, kMostFaces> dx, dy;
  };
  Offsets chinOffsets(double aspect) const;
};
