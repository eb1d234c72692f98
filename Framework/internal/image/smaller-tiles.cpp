#include "image/smaller-tiles.h"

#include <algorithm>

#include "Work/ForEach.h"
#include "Work/Limits.h"
#include "device/surface-cache.h"
#include "surface/planes.h"

namespace VL {
namespace {

// Linear light, premultiplied.
struct Light {
  float colors[3] = {}, alpha = 0;
};

// Converts a premultiplied encoded value of a translucent pixel to premultiplied linear light.
float light_of_part(const float* light, uint8_t value, uint8_t alpha) {
  const float at = 255 * std::min(static_cast<float>(value) / static_cast<float>(alpha), 1.0f);
  const auto i = std::min(static_cast<size_t>(at), size_t{254});
  return (light[i] + (light[i + 1] - light[i]) * (at - static_cast<float>(i))) * static_cast<float>(alpha) / 255;
}

void add_pixel(const float* light, const uint8_t* p, bool isOpaque, Light& sum) {
  if (isOpaque || p[3] == 255) {
    for (size_t i = 0; i < 3; i++) sum.colors[i] += light[p[i]];
    sum.alpha += 1;
  } else if (p[3]) {
    for (size_t i = 0; i < 3; i++) sum.colors[i] += light_of_part(light, p[i], p[3]);
    sum.alpha += static_cast<float>(p[3]) / 255;
  }
}

// The pixels of a tile that are averaged into squares, along one axis. Beyond the image its edge pixels are repeated.
struct Share {
  size_t begin = 0, end = 0;  // the range of the squares' pixels that lies in the tile
  std::vector<uint32_t> places;
  bool is_last = false;  // no later squares need this tile

  Share(int64_t first, size_t count, uint64_t whole, int64_t tile, uint64_t length) {
    const int64_t last = static_cast<int64_t>(whole) - 1, tileEnd = tile + static_cast<int64_t>(length);
    const auto at = [&](size_t i) { return std::clamp<int64_t>(first + static_cast<int64_t>(i), 0, last); };
    while (begin < count && at(begin) < tile) begin++;
    for (end = begin; end < count && at(end) < tileEnd; end++) places.push_back(static_cast<uint32_t>(at(end) - tile));
    is_last = at(count - 1) + 1 >= tileEnd;
  }
  uint64_t operator[](size_t i) const { return places[i - begin]; }
};

void add_row(const float* light, const uint8_t* row, bool isOpaque, const Share& across, size_t side, Light* sums) {
  for (size_t i = across.begin; i < across.end;) {
    Light& square = sums[i / side];
    Light sum = square;
    for (const size_t end = std::min(across.end, (i / side + 1) * side); i < end; i++)
      add_pixel(light, row + 4 * across[i], isOpaque, sum);
    square = sum;
  }
}

}  // namespace

bool SmallerTiles::exist(PixelFormat format, const TileGrid& grid, ISize size, const Ref<LXColorSpace>& space) {
  constexpr uint64_t kSmallest = 16;
  return (format == kVLFormatRGBA8 || format == kVLFormatBGRA8) && grid.hasSeveral() &&
         std::min(size.width, size.height) >> kHalvings >= kSmallest && LXLightCodes::exist(space);
}

SmallerTiles::SmallerTiles(Ref<ProviderNode> whole, PixelFormat format, ISize size, const Ref<LXColorSpace>& space,
                           const Halvings& halvings)
    : whole_(std::move(whole)),
      isReversed_(format == kVLFormatBGRA8),
      size_(size),
      codes_(space, 0xff),
      halvings_(halvings) {}

// Tiles are small, so that a view of a huge map reads little more than it shows, but at most about 300, because
// searching more of them would take longer than reading them. The first one includes the margin, so that the others end
// where the full-size image's tiles usually do.
TileGrid SmallerTiles::grid() const {
  constexpr uint64_t kMost = 300, kWidest = 1024;
  const ISize all = size();
  uint64_t side = 128;
  while (side < kWidest && (all.width / side + 1) * (all.height / side + 1) > kMost) side *= 2;
  const auto lengths = [&](uint64_t whole) {
    std::vector<uint64_t> some{side + Halvings::kMargin};
    for (uint64_t sum = some[0]; sum < whole; sum += side) some.push_back(side);
    return some;
  };
  return Tileable::TileRectGridMakeFromWidthAndHeightArrays(lengths(all.width), lengths(all.height));
}

// The full-size pixels that squares read. Positions beyond the image are clamped to its edge.
IRect SmallerTiles::part(int64_t x, int64_t y, uint64_t width, uint64_t height) const {
  const auto inside = [](int64_t at, uint64_t whole) {
    return std::clamp<int64_t>(at, 0, static_cast<int64_t>(whole) - 1);
  };
  const int64_t left = inside(x, size_.width), right = inside(x + static_cast<int64_t>(width) - 1, size_.width);
  const int64_t top = inside(y, size_.height), bottom = inside(y + static_cast<int64_t>(height) - 1, size_.height);
  return {static_cast<int32_t>(left), static_cast<int32_t>(top), static_cast<uint64_t>(right - left + 1),
          static_cast<uint64_t>(bottom - top + 1)};
}

void SmallerTiles::write(uint8_t* memory, uint64_t rowBytes, const IRect& r) const {
  constexpr uint64_t kMostKept = 256 << 20;  // the size up to which an image's tiles stay in memory
  const bool keeps = size_.width * size_.height * 4 <= kMostKept;
  const bool isOpaque = whole_->alpha_one();
  const uint64_t side = halvings_.side();
  const auto first = [&](int32_t at) { return halvings_.origin() + at * static_cast<int64_t>(side); };
  std::vector<Light> sums(r.width * r.height);

  const auto left = first(r.x), top = first(r.y);
  for (const IRect& tile : whole_->tilesIn(part(left, top, r.width * side, r.height * side))) {
    const Share across(left, r.width * side, size_.width, tile.x, tile.width);
    const Share down(top, r.height * side, size_.height, tile.y, tile.height);
    uint64_t made = 0;
    const SurfaceUse pixels = whole_->tileSurface(tile, 0, made);
    if (!pixels) throw std::bad_alloc();
    SurfaceApplyPlaneReadOnlyBlock(pixels.surface(), [&](uint8_t* from, size_t, uint64_t, uint64_t, uint64_t bytes) {
      for (size_t j = down.begin; j < down.end; j++)
        add_row(codes_.light(), from + down[j] * bytes, isOpaque, across, side, &sums[j / side * r.width]);
    });
    if (!keeps && across.is_last && down.is_last) ForgetSurfaceContent(pixels.surface());
  }

  const auto all = static_cast<float>(side * side);
  work::forEach(r.height, work::processorCount(), [&](size_t y) {
    auto* to = reinterpret_cast<uint16_t*>(memory + y * rowBytes);
    for (size_t x = 0; x < r.width; x++, to += 4) {
      const Light& sum = sums[y * r.width + x];
      const float alpha = sum.alpha / all;
      for (size_t i = 0; i < 3; i++) {
        const float value = sum.alpha > 0 ? codes_.nearest(sum.colors[i] / sum.alpha) : 0;
        to[isReversed_ ? 2 - i : i] = static_cast<uint16_t>(value * alpha + 0.5f);
      }
      to[3] = static_cast<uint16_t>(65535 * alpha + 0.5f);
    }
  });
}

}  // namespace VL
