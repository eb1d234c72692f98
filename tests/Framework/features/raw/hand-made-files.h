// Files of 64 x 48 pixels that say whatever a test has them say.
#pragma once
#include <optional>

#include "shots.h"

inline const Shot kGray{[](double, double) { return gray(0.2); }};

enum Photometric { Gray = 1, Colors = 2, Mosaic = 32803, Light = 34892 };
constexpr double kFloatingPoint = 3;
inline const Tag kPlaceBeside{Long, {kBeside}}, kVersion{Byte, {1, 4, 0, 0}};
Tag text(const std::string&);

// An uncompressed picture in a file of `Example`, and more tags or others.
Tags pictureTags(double subfile, double photometric, double samples, double bits, size_t at, const Tags& more);

// A tile of so many values together. Of each difference from those before there are five bits for its length, and then
// itself.
std::vector<uint8_t> losslessJPEG(int width, int height, int together, const std::function<int(int x, int y)>& valueAt);
// The same picture in such tiles.
Ref<BWData> inTiles(Tags tags, int samples, int width, int height, const std::function<int(int x, int y)>& valueAt,
                    std::optional<size_t> damaged = {});
