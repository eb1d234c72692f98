/*
 * Turns a gradient map into straight lines in stages: ridge map, anchors, chains of pixels, fitted
 * segments, merged lines. detectLines() runs them in this order, each on the result of the one
 * before. The other functions draw the intermediate results, and run only when debugging is
 * switched on.
 */
#include "enhance/perspective/line-detector.h"

#include "Velorin/VLColor.h"
#include "core/seeded-random.h"
#include "core/settings.h"
#include "enhance/perspective/debug-pictures.h"
#include "enhance/perspective/line-fit.h"

namespace VL::Perspective {
namespace {

template <class T>
Ref<VLImage> imageRepresentation(const Grid<T>& grid, VLFormat format, const char* space) {
  // The rows are packed without padding, so the row length is just the width times the size of a
  // value.
  return VLImage::imageWithBitmapData(BWData::withBytes(grid.values.data(), grid.values.size() * sizeof(T)),
                                      size_t(grid.width) * sizeof(T), {double(grid.width), double(grid.height)}, format,
                                      LXColorSpaceCreateWithName(space));
}

Ref<VLImage> getAnchorsImage(const RidgeMap& map, const std::vector<EDAnchor>& anchors) {
  Grid<uint8_t> marks{map.width, map.height};
  for (const auto [x, y] : anchors) marks(x, y) = 255;
  return imageRepresentation(marks, kVLFormatL8, kLXColorSpaceLinearGray);
}

// Draws each chain in a light colour of its own, on black.
Ref<VLImage> getEdgeDrawingImage(const RidgeMap& map, const std::vector<EDChain>& chains) {
  using Pixel = std::array<uint8_t, 4>;
  Grid<Pixel> drawing{map.width, map.height};
  // A new grid is all zeros, which would be transparent here, so alpha is set first.
  std::ranges::fill(drawing.values, Pixel{0, 0, 0, 255});
  // The fixed seed gives the same colours in each run, so that pictures can be compared.
  SeededRandom random(1);
  for (const EDChain& chain : chains) {
    // One random number supplies all three channels. Each is raised to at least 119, so a byte of
    // 40 becomes 119 and 200 stays.
    const auto light = [bits = random.next()](int shift) { return std::max<uint8_t>(uint8_t(bits >> shift), 119); };
    for (const auto [x, y] : chain) drawing(x, y) = {light(0), light(8), light(16), 255};
  }
  return imageRepresentation(drawing, kVLFormatRGBA8, kLXColorSpaceSRGB);
}

void dumpStages(const RidgeMap& map, const std::vector<EDAnchor>& anchors, const std::vector<EDChain>& chains,
                const Lines& extracted, const Lines& merged) {
  const Ref<VLImage> drawing = getEdgeDrawingImage(map, chains);
  // Detected lines count rows from the top, but images count upwards: at a height of 100, y = 30
  // becomes 70.
  const auto over = [&](const Lines& lines) {
    return plotLines(drawing, VLColor::greenColor(), flipped(lines, float(map.height)));
  };
  VLImageToFile(imageRepresentation(map, kVLFormatLf, kLXColorSpaceLinearGray), "ED_gradMap");
  VLImageToFile(getAnchorsImage(map, anchors), "ED_anchors");
  VLImageToFile(drawing, "ED_edgeDrawing");
  VLImageToFile(over(extracted), "ED_linesExtracted");
  VLImageToFile(over(merged), "ED_linesMerged");
}

}  // namespace

Lines detectLines(const Grid<vec2>& gradient, const EDLinesParams& params) {
  const RidgeMap map = createGradMap(gradient);
  const std::vector<EDAnchor> anchors = sparseAnchors(map, params);
  const std::vector<EDChain> chains = edgeDrawing(map, anchors, params);

  Lines extracted, merged;
  for (const EDChain& chain : chains) {
    // The segments point into this vector, and merging reads across neighbouring ones, so it must
    // outlive both steps. Lines of different chains are not merged.
    const std::vector<vec2> ridge = ridgeAlong(map, chain);
    const std::vector<Segment> segments = extractLines(ridge, params);
    for (const Segment& segment : segments) extracted.push_back(segment.line);
    // Short lines are dropped only after merging, so that short pieces can still add up. With a
    // ratio of 0.05 and a longer side of 1000, a line must exceed 50 pixels.
    for (const Line& line : mergeLines(segments, params))
      if (length(line) > map.longerSide() * params.minMergedLengthRatio) merged.push_back(line);
  }
  if (EDLINES_DEBUG()) dumpStages(map, anchors, chains, extracted, merged);
  return merged;
}

}  // namespace VL::Perspective
