/*
 * Stores a pupil's outline with a repair and later tells how much of a change each pixel may take.
 * Corners are kept as shares of the picture, so the outline fits a copy of another size. Reading
 * turns them into lines with their inner sides alike; the smallest value among these lines then
 * decides a pixel's share.
 */
#include "redeye/corrections/pupil-outline.h"

#include "Basework/Array.h"
#include "redeye/corrections/stored-fields.h"

namespace VL::RedEye {
using namespace HullEngine;

Ref<BWObject> repairWithinOutline(const Ref<BWObject>& repair, const Points& outline, LXSize picture) {
  const auto corners = make<BWArray>();
  for (const LXPoint& p : outline) {
    // The half leads from a pixel's index to its centre: index 49.5 in a width of 100 gives 0.5.
    // The constructor takes it off again.
    corners->push_back(float((p.x + 0.5) / picture.width));
    corners->push_back(float(1 - (p.y + 0.5) / picture.height));
  }
  const auto within = make<BWDictionary>();
  within->addEntriesFrom(*as<BWDictionary>(repair));
  within->set(kPupilOutline, corners);
  return within;
}

PupilOutline::PupilOutline(const Ref<BWObject>& repair, LXSize picture) {
  constexpr size_t kMostCorners = 64;
  constexpr double kSoftness = 0.15;  // of the radius
  const Ref<BWObject> stored = (*as<BWDictionary>(repair))[kPupilOutline];
  // Without sides, share gives 1 everywhere, so a repair with no outline isn't limited.
  if (!stored) return;
  const Ref<BWArray> numbers = as<BWArray>(stored);
  Points corners;
  for (size_t i = 0; i + 1 < std::min(numbers->count(), 2 * kMostCorners); i += 2)
    corners.push_back({(*numbers)[i]->doubleValue() * picture.width - 0.5,
                       (1 - (*numbers)[i + 1]->doubleValue()) * picture.height - 0.5});
  corners = withoutRedundantPoints(corners, 0.01);
  const double area = corners.size() < 3 ? 0 : clockwiseArea(corners);
  // Written as a negation so that an area that isn't a number is caught too. The single side then
  // gives a share of 0 everywhere.
  if (!(std::abs(area) > 0)) {
    sides_.push_back({{0, 0}, -HUGE_VAL});
    return;
  }
  if (area < 0) std::ranges::reverse(corners);
  for (size_t i = 0; i < corners.size(); i++) sides_.push_back(lineThrough(corners[i], around(corners, i, 1)));
  // The radius is that of a circle of equal area: 314 square pixels give about 10, hence a
  // softness of 1.5.
  softness_ = std::max(kSoftness * std::sqrt(std::abs(area) / kPi), 1.0);
}

double PupilOutline::share(LXPoint p) const {
  double room = HUGE_VAL;
  for (const Line& side : sides_) room = std::min(room, side(p));
  // The fade lies outside the outline: 1 on it and within, 0.5 at half the softness beyond, 0 from
  // the full softness on.
  return std::clamp(room / softness_ + 1, 0.0, 1.0);
}

}  // namespace VL::RedEye
