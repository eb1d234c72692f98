// Faces are detected anew in every image. Each continues the track whose last bounding box it overlaps most.
#include <algorithm>

#include "Sightline/FaceRequests.h"

BW_CLASS_IMPLEMENT(OQTrackLegacyVisagenObjectRequest, OQVisagenRequest)

namespace {

// Two equal boxes shifted sideways by 80% of their width still pass: 0.2 / (1 + 1 - 0.2) = 0.11.
constexpr double kLeastOverlap = 0.1;
// A track survives five images in a row without its face and is dropped at the sixth.
constexpr int kMostMissed = 5;

// Intersection over union.
double overlapOf(const LXRect& a, const LXRect& b) {
  const LXRect both = LXRectIntersection(a, b);
  const double shared = both.width * both.height;
  return shared / (a.width * a.height + b.width * b.height - shared);
}

struct Pairing {
  double overlap;
  size_t face, track;
};

}  // namespace

Ref<OQTrackLegacyVisagenObjectRequest> OQTrackLegacyVisagenObjectRequest::withDetectedObjectObservation(
    const Ref<OQDetectedObjectObservation>& observation) {
  auto request = make<OQTrackLegacyVisagenObjectRequest>();
  request->region_ = observation->boundingBox();
  return request;
}

Ref<BWArray> OQTrackLegacyVisagenObjectRequest::perform(const sightline::Picture& picture) {
  auto faces = legacyFaces(picture, trackingLevel == kTrackingLevelFast);
  std::erase_if(faces, [&](const auto& face) {
    return !LXRectContainsPoint(region_, {LXRectGetMidX(face->boundingBox()), LXRectGetMidY(face->boundingBox())});
  });

  std::vector<Pairing> pairings;
  for (size_t f = 0; f < faces.size(); f++)
    for (size_t t = 0; t < tracks_.size(); t++)
      if (const double overlap = overlapOf(faces[f]->boundingBox(), tracks_[t].box); overlap >= kLeastOverlap)
        pairings.push_back({overlap, f, t});
  // The best overlaps come first, so the loop below can assign greedily: a pair is skipped if its
  // face or its track already belongs to a better one.
  std::ranges::sort(pairings, std::greater(), &Pairing::overlap);

  // Counting up first also marks the old tracks as unclaimed in this run. A claim resets the count
  // to 0, which keeps other faces off the track.
  for (Track& track : tracks_) track.missed++;
  std::vector<std::optional<size_t>> trackOf(faces.size());
  for (const Pairing& p : pairings)
    if (!trackOf[p.face] && tracks_[p.track].missed) {
      trackOf[p.face] = p.track;
      tracks_[p.track].missed = 0;
    }

  auto results = make<BWArray>();
  for (size_t f = 0; f < faces.size(); f++) {
    // A face without a track starts one with a fresh ID, and its duration of 0 becomes 1 below.
    // Tracks are looked up by index because emplace_back may relocate the vector's elements.
    Track& track = trackOf[f] ? tracks_[*trackOf[f]] : tracks_.emplace_back(Track{.told = {++lastID_, 0}});
    track.box = faces[f]->boundingBox();
    track.told.duration++;
    results->push_back(faces[f]->_withTrack(track.told));
  }
  // Erasing shifts the indices that trackOf holds, so it has to wait until the loop is done.
  std::erase_if(tracks_, [](const Track& track) { return track.missed > kMostMissed; });
  return results;
}
