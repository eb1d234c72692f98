// Has the engines search a picture for red eyes, in the size in which they find them.
#pragma once
#include "redeye/bitmap/face-record.h"
#include "redeye/hull-engine/pupil-search.h"
#include "redeye/pairs/pair-judge.h"

namespace VL::Enhance {

// What the engines have found of a face. The picture is not turned, and neither are these repairs.
struct SearchedPair : RedEye::EyePair {
  std::optional<RedEye::HullEngine::HullRepair> face;  // as the hull engine has seen it, if it has
};

class RedEyeSearch {
 public:
  // The picture's corner is at the origin.
  RedEyeSearch(Ref<VLContext>, Ref<VLImage> picture, Ref<BWString> cameraModel);

  // The faces are in the picture as the orientation turns it.
  std::vector<SearchedPair> byHulls(const RedEye::FaceArray&, int orientation, const Ref<BWDictionary>& options) const;
  std::vector<SearchedPair> byPoints(const RedEye::FaceArray&) const;

  // Searches again for the pupil of a single eye, in a downscaled copy of the image, because the engine misses very
  // wide pupils.
  SearchedPair widePupil(const RedEye::EyePair& missed) const;

  // Returns the repair of a red pupil at this position, in a face whose eyes are known; nil if there is none.
  Ref<BWObject> pupilOf(const RedEye::EyePair&, size_t side, LXPoint) const;
  // A face of which only the middles of both eyes are known, as the hull engine sees it.
  std::optional<RedEye::HullEngine::HullRepair> faceOf(const RedEye::EyePair&) const;
  // Returns the repair of all that lies within an outline, without a search.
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
