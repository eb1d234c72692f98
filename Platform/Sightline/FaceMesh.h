// The mesh of a face, from which landmarks, attributes, pose and segments are computed.
#pragma once
#include <memory>
#include <span>

#include "Basework/Coder.h"
#include "Lattix/Geometry.h"
#include "Sightline/FaceParts.h"
#include "Sightline/VisionModule.h"

namespace sightline {

using Spots = std::span<const uint16_t>;  // indices of mesh points

enum Side { Left, Right };

struct EyeSpots {
  uint16_t lids[8];      // from the left corner over the upper lid to the right corner, and back along the lower one
  uint16_t opening[16];  // all mesh points of that outline, in the same order
  uint16_t iris[1], irisRim[4];
};
inline constexpr EyeSpots kEyes[2] = {
    {{33, 161, 159, 157, 133, 154, 145, 163},
     {33, 246, 161, 160, 159, 158, 157, 173, 133, 155, 154, 153, 145, 144, 163, 7},
     {468},
     {469, 470, 471, 472}},
    {{362, 384, 386, 388, 263, 390, 374, 381},
     {362, 398, 384, 385, 386, 387, 388, 466, 263, 249, 390, 373, 374, 380, 381, 382},
     {473},
     {474, 475, 476, 477}},
};
inline constexpr uint16_t kOuterLips[] = {61, 40, 37, 0, 267, 270, 291, 321, 314, 17, 84, 91};

// Positions are in pixels of the upright image, from its bottom left corner.
class FaceMesh {
 public:
  FaceMesh(const vision::Mesh& mesh, LXSize picture) : mesh_(mesh), picture_(picture) {}
  void encodeWithCoder(BWCoder&) const;
  static std::shared_ptr<const FaceMesh> withCoder(BWCoder&);  // null if there is no mesh, or a damaged one

  LXSize pictureSize() const { return picture_; }
  LXPoint at(size_t spot) const { return {mesh_[spot].x, picture_.height - mesh_[spot].y}; }
  LXPoint centerOf(Spots) const;
  LXRect bounds() const;
  LXPoint normalized(LXPoint p) const { return {p.x / picture_.width, p.y / picture_.height}; }
  LXRect normalized(const LXRect&) const;

  OQPose pose() const;
  // Probabilities, from 0 to 1.
  float smiling() const;
  float eyeClosed(Side) const;

 private:
  vision::Mesh mesh_;
  LXSize picture_;
};

double distance(LXPoint, LXPoint);

}  // namespace sightline
