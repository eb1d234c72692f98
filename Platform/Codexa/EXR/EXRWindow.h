#pragma once
#include <OpenEXR/openexr.h>

#include <cstddef>
#include <cstdint>

// A data window or display window, whose rows go down. The file stores its first and its last pixel.
struct LXEXRWindow {
  int64_t left = 0, top = 0;
  size_t width = 0, height = 0;

  LXEXRWindow() = default;
  explicit LXEXRWindow(const exr_attr_box2i_t& b)
      : left(b.min.x),
        top(b.min.y),
        width(static_cast<size_t>(int64_t{b.max.x} - b.min.x + 1)),
        height(static_cast<size_t>(int64_t{b.max.y} - b.min.y + 1)) {}
  int64_t right() const { return left + static_cast<int64_t>(width); }
  int64_t bottom() const { return top + static_cast<int64_t>(height); }
  bool operator==(const LXEXRWindow&) const = default;
  bool covers(const LXEXRWindow& w) const {
    return left <= w.left && top <= w.top && right() >= w.right() && bottom() >= w.bottom();
  }
};
