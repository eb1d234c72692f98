/*
 * Straightens a picture by finding, for each corrected pixel and colour channel, the place in the
 * distorted picture that it comes from. The same table is used twice: Distortion evaluates it here
 * to find the zoom and the part of the input that each tile needs, and the kernel gets it as an
 * image to do the sampling. So source() and the kernel have to agree, or tiles would read pixels
 * that they never asked for. fill() must run before the region function copies the distortion,
 * because it sets the zoom that source() works with.
 */
#include <cmath>
#include <cstring>

#include "raw/decoder/lens-correction.vlkl.h"
#include "raw/decoder/stage.h"

namespace {

using Entry = std::array<float, 4>;

// The distortion as the kernel applies it: finds where in the distorted image a corrected pixel comes from.
struct Distortion {
  // The entries lie at equal distances from the centre to the radius. source() mixes two
  // neighbours, so there must be at least two.
  std::vector<Entry> table;
  LXPoint center, tangential;
  // The radius is in pixels. A zoom below 1 draws the sources towards the centre, which enlarges
  // the picture.
  double radius, zoom = 1;

  LXPoint source(LXPoint point, size_t channel) const {
    const double x = (point.x - center.x) / radius * zoom, y = (point.y - center.y) / radius * zoom;
    // Beyond the radius the last entry goes on. With 5 entries, a distance of 0.6 gives a place of
    // 2.4, so entries 2 and 3 are mixed, with a share of 0.4 for the latter.
    const double square = x * x + y * y,
                 place = within(std::sqrt(square), 0, 1) * static_cast<double>(table.size() - 1);
    // At the radius itself, the place is the last index. Stopping one before it keeps the second
    // neighbour inside the table, and the mix is then wholly the last entry.
    const size_t before = std::min(static_cast<size_t>(place), table.size() - 2);
    const double factor =
        std::lerp(table[before][channel], table[before + 1][channel], place - static_cast<double>(before));
    return {center.x + radius * (x * factor + tangential.y * (square + 2 * x * x) + tangential.x * 2 * x * y),
            center.y + radius * (y * factor + tangential.x * (square + 2 * y * y) + tangential.y * 2 * x * y)};
  }

  // Returns the bounding box of source() for a grid of points over the rectangle.
  LXRect sources(const LXRect& r) const {
    // Gives 17 by 17 points, the rectangle's edges included. All three channels are tried, as each
    // has its own factors.
    constexpr int kSteps = 16;
    double left = HUGE_VAL, bottom = HUGE_VAL, right = -HUGE_VAL, top = -HUGE_VAL;
    for (int row = 0; row <= kSteps; row++)
      for (int column = 0; column <= kSteps; column++)
        for (size_t channel = 0; channel < 3; channel++) {
          const auto [x, y] = source({r.x + r.width * column / kSteps, r.y + r.height * row / kSteps}, channel);
          left = std::min(left, x), right = std::max(right, x), bottom = std::min(bottom, y), top = std::max(top, y);
        }
    return {left, bottom, right - left, top - bottom};
  }

  // Enlarges the image just enough for every pixel to have a source.
  void fill(const LXRect& extent) {
    // The extent is widened by a hundredth of a pixel, so that rounding errors alone don't cause a
    // zoom.
    const auto fits = [&] { return LXRectContainsRect(LXRectInset(extent, -0.01, -0.01), sources(extent)); };
    if (fits()) return;
    // Bisection: 14 steps narrow the interval from 0.5 to about 0.00003. A zoom of 0.5 is taken to
    // fit without a test, and remains if no larger one does.
    double fitting = 0.5, tooWide = 1;
    for (int step = 0; step < 14; step++) {
      zoom = (fitting + tooWide) / 2;
      (fits() ? fitting : tooWide) = zoom;
    }
    // The last zoom tried may have been too wide, so the largest one that fitted is put back.
    zoom = fitting;
  }
};

class RAWRadialLensCorrection final : public VLFilter {
  VL_FILTER(RAWRadialLensCorrection, VLFilter, .about = "Undoes a lens's distortion, colour fringes and dark corners.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputLDCExecuteFlags, .def = 1, .about = "0 leaves the picture as it is.");
  VL_INPUT(BWData, inputRadialTable,
           .about = "Floats, from the centre outwards: the factors of distance for red, green and blue, and a gain.");
  VL_INPUT(VLVector, inputDistortionCircle, .about = "Centre and radius of the factors, as shares of the picture.");
  VL_INPUT(VLVector, inputVignetteCircle, .about = "Centre and radius of the gains, as shares of the picture.");
  VL_INPUT(BWNumber, inputVignetteIsLast, .type = Boolean, .def = false,
           .about = "Whether the gains count in the straightened picture.");
  VL_INPUT(VLVector, inputTangential, .about = "The two terms for a lens that is askew.");

  Ref<VLImage> output() override {
    // Bytes after the last whole entry are ignored.
    const size_t entries = inputRadialTable->length() / sizeof(Entry);
    if (!hasEdges(inputImage) || !inputLDCExecuteFlags->boolValue() || entries < 2) return inputImage;
    const LXRect extent = inputImage->extent();
    // Turns shares into pixels. The radius is a share of the width, also in upright pictures, and
    // is kept as its reciprocal: 0.6 of a width of 4000 is stored as 1/2400.
    const auto circle = [&](const Ref<VLVector>& shares) {
      return vec(extent.x + shares->X() * extent.width, extent.y + shares->Y() * extent.height,
                 reciprocal(shares->Z() * extent.width));
    };
    const auto lens = circle(inputDistortionCircle);
    Distortion distortion{std::vector<Entry>(entries), lens->LXPointValue(), inputTangential->LXPointValue(),
                          1 / lens->Z()};
    std::memcpy(distortion.table.data(), inputRadialTable->bytes(), entries * sizeof(Entry));
    distortion.fill(extent);

    const auto table = tableImage("lens", inputRadialTable, entries, 1, kVLFormatRGBAf, false);
    const auto region = [=](int index, LXRect r) -> LXRect {
      if (index == 1) return {0, 0, static_cast<double>(entries + 1), 1};
      // Between the grid's points the sources bulge a little.
      const LXRect box = distortion.sources(LXRectIntersection(r, extent));
      // A box of 1000 pixels gets a margin of 7: 5 for the bulge, and 2 whatever its size.
      const double margin = 2 + std::max(box.width, box.height) / 200;
      // The input is clamped, so further out than two pixels there is nothing but repeated edge. A
      // tile with no overlap asks for the whole picture instead of an empty rectangle.
      const LXRect needed = LXRectIntersection(LXRectInset(box, -margin, -margin), LXRectInset(extent, -2, -2));
      return needed.width > 0 && needed.height > 0 ? needed : extent;
    };
    return kernelImage(VL::_rawCorrectLens, LXRectInfinite, region,
                       {inputImage->imageByClampingToExtent(), table, static_cast<double>(entries - 1), lens,
                        distortion.zoom, vec(distortion.tangential.x, distortion.tangential.y),
                        circle(inputVignetteCircle), inputVignetteIsLast->boolValue() ? 1.0 : 0.0})
        ->imageByCroppingToRect(extent);
  }
};

}  // namespace
