// Files of 64 × 48 pixels with any tags, valid or not.
#pragma once
#include <optional>

#include "shots.h"

inline const Shot kGray{[](double, double) { return gray(0.2); }};

enum Photometric { Gray = 1, Colors = 2, Mosaic = 32803, Light = 34892 };
constexpr double kFloatingPoint = 3;
inline const Tag kPlaceBeside{Long, {kBeside}}, kVersion{Byte, {1, 4, 0, 0}};
Tag text(const std::string&);

// The tags of an uncompressed image. `more` adds tags, or replaces some.
Tags pictureTags(double subfile, double photometric, double samples, double bits, size_t at, const Tags& more);

// A tile of lossless JPEG with `together` values for each pixel. It stores the difference from the previous pixel: its
// length in five bits, then the difference itself.
std::vector<uint8_t> losslessJPEG(int width, int height, int together, const std::function<int(int x, int y)>& valueAt);
// A file whose pixels are stored in such tiles.
Ref<BWData> inTiles(Tags tags, int samples, int width, int height, const std::function<int(int x, int y)>& valueAt,
                    std::optional<size_t> damaged = {});
