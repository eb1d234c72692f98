// The second estimator: the angles that suit all lines best.
#include "enhance/perspective/debug-pictures.h"
#include "enhance/perspective/estimator.h"
#include "enhance/perspective/gradient-map.h"
#include "enhance/perspective/line-cost.h"

namespace VL::Perspective {
namespace {

class VLPerspectiveAutoCalcV2 final : public VLPerspectiveAutoCalc {
 public:
  VLPerspectiveAutoCalcV2(const Ref<VLContext>& context, const Ref<VLImage>& image,
                          const VLPerspectiveAutoCalcConfig& config)
      : VLPerspectiveAutoCalc("PerspectiveV2", context, image, config) {}

  void addDiagnostics(BWDictionary& result) const override {
    result.set("unlimitedPitch", double{unlimited_.x});
    result.set("unlimitedYaw", double{unlimited_.y});
    result.set("unlimitedRoll", double{unlimited_.z});
  }

 private:
  static constexpr size_t kMostHypotheses = 40, kFewestLinesToCluster = 10;
  // Grass in the wind and brushes in a jar lean to one side, too. Where a camera was rolled so far, level lines tell it
  // as well.
  static constexpr double kMostRollByUprights = 10 * kDegree, kUnconfirmed = 0.4;

  // A power of two, which leaves most photos about 1000 pixels. The logarithm is the natural one, so copies grow
  // with their pictures; the second term keeps those of giant ones within 4096. Those that would have too few pixels
  // for a good answer are halved once less.
  double scaleFor(double longerSide) const override {
    const double scale = std::exp2(-std::ceil(std::max(std::log(longerSide / 1024), std::log2(longerSide / 4096))));
    return scale < 1 && scale * longerSide < 724 ? 2 * scale : scale;
  }

  Estimate estimate() override {
    const Ref<VLImage> enhanced = withShadowsEnhanced(img_);
    dump(enhanced, "0_Enhanced");
    createGradientMap(enhanced->imageByApplyingFilter("VLLinearToSRGBToneCurve"), 1.4);
    normalizeGradientMap();
    thresholdGradientMap(0.15f, 0.25f);
    Families<Lines> lines = extractLineSegments({float(std::tan(config_.lineSearchRangeV)), INFINITY});
    const LXMatrix3 upright = uprightView(lines.v);
    std::erase_if(lines.h, [&](const Line& line) {
      const vec2 d = direction(project(upright, line));
      return !(std::fabs(d.y) < std::tan(config_.lineSearchRangeH) * std::fabs(d.x));
    });
    const Families<Cluster> clusters = clusterLineSegments(lines, kMostHypotheses, kFewestLinesToCluster);
    const Estimate found = optimize(clusters);
    if (config_.generateDebugImage)
      debugImage_ = correctedOverCheckerboard(plotClusters(clusters), found, config_.focalLength);
    return found;
  }

  // What the camera would see without the pitch and roll that upright lines tell for sure. Far up on a front that is
  // seen aslant level lines slope steeply; from there they don't.
  LXMatrix3 uprightView(const Lines& v) const {
    const Families<Cluster> uprights = clusterLineSegments({v, {}}, kMostHypotheses, kFewestLinesToCluster);
    const Estimate e = LineCost(uprights, toCamera_).runOptimization(config_).estimate;
    return e.confidence < 0.5 ? toCamera_ : LXMatrix3Multiply(getRotation(float(e.pitch), 0, float(e.roll)), toCamera_);
  }

  void normalizeGradientMap() {
    const Signpost signpost = interval("NormalizeGradientMap");
    setGradientMap(normalized(gradMap_), "3_GradMapNormalized");
  }

  Estimate optimize(const Families<Cluster>& clusters) {
    const auto& [v, h] = clusters;
    const Signpost signpost = interval(
        "runOptimization", "vClusterInliers: %lu vClusterOutliers: %luhClusterInliers: %lu hClusterOutliers: %lu",
        v.inliers.size(), v.outliers.size(), h.inliers.size(), h.outliers.size());
    const LineCost cost(clusters, toCamera_);
    auto [found, unlimited] = cost.runOptimization(config_);
    unlimited_ = unlimited;
    if (std::fabs(found.roll) > kMostRollByUprights && !cost.hasLevelLines()) found.confidence *= kUnconfirmed;
    return found;
  }

  Ref<VLImage> plotClusters(const Families<Cluster>& clusters) const {
    Ref<VLImage> image = plotLines(img_, VLColor::greenColor(), clusters.v.inliers);
    image = plotLines(image, VLColor::yellowColor(), clusters.v.outliers);
    image = plotLines(image, VLColor::cyanColor(), clusters.h.inliers);
    return plotLines(image, VLColor::redColor(), clusters.h.outliers);
  }

  vec3 unlimited_{};
};

}  // namespace

std::unique_ptr<VLPerspectiveAutoCalc> makeEstimatorV2(const Ref<VLContext>& context, const Ref<VLImage>& image,
                                                       const VLPerspectiveAutoCalcConfig& config) {
  return std::make_unique<VLPerspectiveAutoCalcV2>(context, image, config);
}

}  // namespace VL::Perspective
