/*
 * Takes a photo from its scaled copy to clustered lines, in steps that a subclass calls from its
 * estimate. compute first replaces img_ by the copy and sets toCamera_; the gradient steps then
 * replace gradMap_ one after another. extractLineSegments renders the last map into memory,
 * detects lines there and splits them into two families, which clusterLineSegments searches
 * separately. As the steps overwrite these members, their order matters and compute can't be
 * repeated on the same object.
 */
#include "enhance/perspective/estimator.h"

#include <algorithm>

#include "enhance/perspective/debug-pictures.h"
#include "enhance/perspective/gradient-map.h"
#include "enhance/perspective/line-detector.h"
#include "filters/filter-kit.h"

namespace VL::Perspective {
namespace {

// Whether a line near an edge of the image is exactly horizontal or vertical.
struct RimLine {
  bool level, upright;
  RimLine(const Line& line, vec2 size) {
    // The breadth is a share of the side, and the exactness a difference in pixels between the
    // line's ends.
    constexpr float kBreadth = 0.15f, kExact = 2;
    const vec2 m = midpoint(line), d = line.b - line.a;
    // In an image 1000 pixels high, a midpoint at 60 or 940 is near an end, and one at 200 is not.
    const auto isNearEnd = [](float place) { return std::min(place, 1 - place) < kBreadth; };
    level = std::fabs(d.y) < kExact && isNearEnd(m.y / size.y);
    upright = std::fabs(d.x) < kExact && isNearEnd(m.x / size.x);
  }
};

// Removes the lines of a frame around a photo, or of the photo's own edge, because they tell nothing about the camera.
// A frame is recognised by one level and one upright line: the other sides may be invisible, such as white ones in a
// bright sky.
void eraseFrame(Lines& lines, vec2 size) {
  if (std::ranges::any_of(lines, [&](const Line& line) { return RimLine(line, size).level; }) &&
      std::ranges::any_of(lines, [&](const Line& line) { return RimLine(line, size).upright; }))
    std::erase_if(lines, [&](const Line& line) {
      const RimLine rim(line, size);
      // Once a frame is recognised, every exact line in the outer band goes, whichever of the two
      // kinds it is. Lines further in stay, even if they are perfectly level.
      return rim.level || rim.upright;
    });
}

}  // namespace

// The estimate comes from a scaled copy, but angles don't depend on scale, so they can be applied
// to the full image.
Ref<VLFilter> correctionFilter(const Ref<VLImage>& image, const Estimate& estimate, double focalLength) {
  return VLFilter::filterWithName("VLPerspectiveRotate", {{kVLInputImageKey, image},
                                                          {"inputFocalLength", focalLength},
                                                          {"inputPitch", estimate.pitch},
                                                          {"inputYaw", estimate.yaw},
                                                          {"inputRoll", estimate.roll}});
}

// The name is kept as a pointer and not copied, so it must outlive the estimator; string literals
// do.
VLPerspectiveAutoCalc::VLPerspectiveAutoCalc(const char* name, const Ref<VLContext>& context, const Ref<VLImage>& image,
                                             const VLPerspectiveAutoCalcConfig& config)
    : config_(config),
      ctx_(context ? context
                   : VLContext::contextWithOptions({{kVLContextName, "VLPerspectiveAutoCalc"},
                                                    {kVLContextCacheIntermediates, false},
                                                    {kVLContextIntermediateMemoryTarget, 32}})),
      img_(image),
      name_(name) {}

Estimate VLPerspectiveAutoCalc::compute() {
  const LXRect extent = img_->extent();
  const Signpost signpost =
      interval("compute", "imageSize: %d x %d", truncated(extent.width), truncated(extent.height));
  // The area is tested first, because the scale is found by dividing by or taking the logarithm of
  // the longer side. On failure the default estimate has zero angles and reports too few lines for
  // both pitch and yaw.
  return hasFiniteArea(img_) && standardizeImage() ? estimate() : Estimate{};
}

// Returns false for a focal length that no camera has.
bool VLPerspectiveAutoCalc::standardizeImage() {
  const LXRect extent = img_->extent();
  const Signpost signpost = interval("StandardizeImage", "imageSize: %f x %f", extent.width, extent.height);
  const double s = scaleFor(std::max(extent.width, extent.height));
  const LXRect scaled{0, 0, s * extent.width, s * extent.height};
  // The camera is computed for the exact scaled size, before the sides are rounded up to whole
  // pixels.
  if (!LXMatrix3Invert(computeCameraIntrinsics(scaled, config_.focalLength), toCamera_)) return false;

  // Clamped to its extent first: otherwise the border of an enlarged image would fade over many pixels, and be taken
  // for four perfect lines.
  const auto whole = [](double side) { return std::max(1.0, std::ceil(side - 1e-6)); };
  // Moves the image's origin to zero and crops the endless clamped image again. Sides are rounded
  // up, so 750.25 becomes 751, while the 1e-6 keeps a rounding error just above 1024 from adding a
  // pixel. A very thin image keeps at least one pixel.
  img_ = img_->imageByClampingToExtent()
             ->imageByApplyingTransform({s, 0, 0, s, -s * extent.x, -s * extent.y}, true)
             ->imageByCroppingToRect({0, 0, whole(scaled.width), whole(scaled.height)});
  dump(img_, "0_standardized");
  return true;
}

void VLPerspectiveAutoCalc::createGradientMap(const Ref<VLImage>& source, double sigma) {
  const Signpost signpost = interval("CreateGradientMap", "gradMapSize: %lu x %lu", size_t(size().x), size_t(size().y));
  // Blurring first keeps noise from producing gradients of its own.
  const Ref<VLImage> preprocessed = blurredWithinExtent(source, sigma);
  dump(preprocessed, "1_Preprocessed");
  setGradientMap(gradientMapOf(preprocessed), "2_GradMap");
}

void VLPerspectiveAutoCalc::thresholdGradientMap(float gone, float whole) {
  const Signpost signpost = interval("ThresholdGradientMap");
  setGradientMap(thresholded(gradMap_, gone, whole), "4_GradMapThresholded");
}

Families<Lines> VLPerspectiveAutoCalc::extractLineSegments(Families<float> slopeLimits) const {
  // The conversion to int loses nothing, since standardizeImage has cropped the image to whole
  // pixels.
  Grid<vec2> gradients{int(size().x), int(size().y)};
  const Signpost signpost =
      interval("ExtractLineSegments", "gradMapSize: %lu x %lu", gradients.width, gradients.height);
  {
    const Signpost rendering = interval("GradientMapRender");
    // The rectangle is that of img_, so the bitmap matches the grid. Each pixel holds two floats,
    // one vec2, and without a colour space the gradients aren't converted like colours.
    ctx_->render(gradMap_, gradients.values.data(), gradients.width * ptrdiff_t{sizeof(vec2)}, img_->extent(),
                 ::kVLFormatRGf, nullptr);
  }

  const Signpost detecting = interval("EDLines");
  // The detector works in the bitmap's rows; after the flip the lines are in the coordinates of
  // img_, as the plots and the clustering need.
  Lines all = flipped(detectLines(gradients), size().y);
  // Done before the lines are split, because a frame is recognised by a level and an upright line
  // together.
  eraseFrame(all, size());
  Families<Lines> lines;
  for (const Line& line : all) {
    const float dx = std::fabs(line.a.x - line.b.x), dy = std::fabs(line.a.y - line.b.y);
    // A line with dx 100 and dy 10 has a slope of 0.1 and passes a horizontal limit of 0.18. Exact
    // diagonals go to the vertical branch. A segment of no length gives 0 / 0 there, which is
    // below no limit, so it is dropped.
    if (dx > dy) {
      if (dy / dx < slopeLimits.h) lines.h.push_back(line);
    } else if (dx / dy < slopeLimits.v) {
      lines.v.push_back(line);
    }
  }
  // Tested here as well as in dump, to avoid building the plots for nothing.
  if (dumps())
    dump(plotLines(plotLines(img_, VLColor::magentaColor(), lines.h), VLColor::cyanColor(), lines.v), "6_LineSegments");
  return lines;
}

Families<Cluster> VLPerspectiveAutoCalc::clusterLineSegments(const Families<Lines>& families, size_t mostHypotheses,
                                                             size_t fewestLines) const {
  const Signpost signpost = interval("clusterLineSegments");
  const auto cluster = [&](const Lines& lines, const char* family) {
    // With the default of 0 this never applies, and even an empty family goes on to
    // largestCluster.
    if (lines.size() < fewestLines) return Cluster{.outliers = lines};
    // The callback serves the debug files alone: it writes a picture of each cluster tried, named
    // after the two lines of its hypothesis and whether they meet in a point or are parallel.
    Cluster largest = largestCluster(lines, hypothesesOf(lines, size(), mostHypotheses),
                                     [&](const Hypothesis& hypothesis, const Cluster& tried) {
                                       if (!dumps()) return;
                                       VLImageToFile(plotCluster(gradMagImage(gradMap_), tried),
                                                     bwFormat("%s_vpCluster_%lu_%lu_%s", family, hypothesis.i,
                                                              hypothesis.j, hypothesis.point ? "isect" : "parallel"));
                                     });
    if (dumps() && !largest.inliers.empty())
      VLImageToFile(plotCluster(img_, largest), bwFormat("%s_vpCluster_final", family));
    return largest;
  };
  return {cluster(families.v, "vLines"), cluster(families.h, "hLines")};
}

// The gradient steps store their maps through here, so each stage is dumped under its own name,
// once as directions and once as magnitudes.
void VLPerspectiveAutoCalc::setGradientMap(const Ref<VLImage>& map, std::string_view step) {
  gradMap_ = map;
  if (!dumps()) return;
  dump(gradDirImage(map), bwFormat("%s_dir", step));
  dump(gradMagImage(map), bwFormat("%s_mag", step));
}

void VLPerspectiveAutoCalc::dump(const Ref<VLImage>& image, std::string_view step) const {
  // The estimator's name comes first, as in "PerspectiveV1_4_GradMapThresholded_mag", so the two
  // estimators' files stay apart.
  if (dumps()) VLImageToFile(image, bwFormat("%s_%s", name_, step));
}

}  // namespace VL::Perspective
