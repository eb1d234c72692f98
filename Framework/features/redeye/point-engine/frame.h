// The picture that an engine works on: a caller's pixels, which it only reads, and the repairs that lie over them.
#pragma once
#include <vector>

#include "redeye/bitmap/reduced-copy.h"
#include "redeye/point-engine/planes.h"

namespace VL::RedEye::PointEngine {

struct RedEyeFrame {
  Bitmap pixels;  // R, G, B, A
  Placement placement;
  RedEyeImageInfo info;
  std::vector<RepairRecord> repairs;  // where two repairs overlap, the later one counts

  // Adds a repair. Returns false if there is none, or no room for another.
  bool keep(std::optional<RepairRecord>);
  // Return a copy of an area, which must lie inside the pixels, with the repairs applied. For planes the area must have
  // even sides.
  Bitmap currentPixels(const BitmapRect& area) const;
  Planes currentPlanes(const BitmapRect& area) const;
  // Copies the repairs into a bitmap of an area.
  void applyRepairs(Bitmap&, const BitmapRect& area) const;
};

}  // namespace VL::RedEye::PointEngine
