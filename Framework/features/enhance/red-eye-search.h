// Lets the engines search an image for red eyes, at the size at which they find them.
#pragma once
#include "redeye/bitmap/face-record.h"
#include "redeye/hull-engine/pupil-search.h"
#include "redeye/pairs/pair-judge.h"

namespace VL::Enhance {

// The repairs that the engines have found for a face, in the coordinates of the image before it is turned upright.
struct SearchedPair : RedEye::EyePair {
  // The hull engine's description of the face; empty if that engine hasn't searched it.
  std::optional<RedEye::HullEngine::HullRepair> face;
};

class RedEyeSearch {
 public:
  // The image's corner must be at the origin.
  RedEyeSearch(Ref<VLContext>, Ref<VLImage> picture, Ref<BWString> cameraModel);

  // The faces' coordinates are those of the image after it is turned upright by the orientation.
  std::vector<SearchedPair> byHulls(const RedEye::FaceArray&, int orientation, const Ref<BWDictionary>& options) const;
  std::vector<SearchedPair> byPoints(const RedEye::FaceArray&) const;

  // Searches again for the pupil of a single eye, in a downscaled copy of the image, because the engine misses very
  // wide pupils.
  SearchedPair widePupil(const RedEye::EyePair& missed) const;

  // Returns the repair of a red pupil at this position, in a face whose eyes are known; nil if there is none.
  Ref<BWObject> pupilOf(const RedEye::EyePair&, size_t side, LXPoint) const;
  // Returns the hull engine's description of a face of which only the centres of both eyes are known.
  std::optional<RedEye::HullEngine::HullRepair> faceOf(const RedEye::EyePair&) const;
  // Returns the repair of everything within an outline, without a search.
  Ref<BWObject> tracedAlong(Points outline, const RedEye::HullEngine::HullRepair& face, size_t side,
                            const RedEye::MeanColor&) const;

 private:
  std::vector<SearchedPair> byPoints(const RedEye::FaceArray&, const Ref<VLImage>& copy) const;
  Ref<BWArray> pointRepairs(RedEye::FaceArray, const Ref<VLImage>& copy) const;
  LXPoint placeOfPointRepair(const Ref<BWObject>&) const;
  Ref<VLImage> copyFor(double iod) const;

  const Ref<VLContext> context_;
  const Ref<VLImage> picture_;
  const Ref<BWString> cameraModel_;
};

}  // namespace VL::Enhance
