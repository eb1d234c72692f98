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
  std::vector<RepairRecord> repairs;  // where two overlap, the later one holds

  // False for no repair, and when there is no room for another.
  bool keep(std::optional<RepairRecord>);
  // Return a copy of an area, which must lie inside the pixels, with the repairs applied. For planes the area must have
  // even sides.
  Bitmap currentPixels(const BitmapRect& area) const;
  Planes currentPlanes(const BitmapRect& area) const;
  // Copies the repairs into a bitmap that stands for that area.
  void applyRepairs(Bitmap&, const BitmapRect& area) const;
};

}  // namespace VL::RedEye::PointEngine
