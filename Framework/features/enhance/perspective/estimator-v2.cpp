// The second estimator: finds the angles that suit all lines best.
#include "enhance/perspective/debug-pictures.h"
#include "enhance/perspective/estimator.h"
#include "enhance/perspective/gradient-map.h"
#include "enhance/perspective/line-cost.h"

namespace VL::Perspective {
namespace {

// Keeps all lines, outliers included, and leaves it to LineCost to weigh them. Its one result
// beside the estimate is unlimited_, which addDiagnostics reports.
class VLPerspectiveAutoCalcV2 final : public VLPerspectiveAutoCalc {
 public:
  VLPerspectiveAutoCalcV2(const Ref<VLContext>& context, const Ref<VLImage>& image,
                          const VLPerspectiveAutoCalcConfig& config)
      : VLPerspectiveAutoCalc("PerspectiveV2", context, image, config) {}

  // The numbers are those of the last optimization, and stay zero if compute returned before
  // estimating.
  void addDiagnostics(BWDictionary& result) const override {
    result.set("unlimitedPitch", double{unlimited_.x});
    result.set("unlimitedYaw", double{unlimited_.y});
    result.set("unlimitedRoll", double{unlimited_.z});
  }

 private:
  // A family of 9 lines isn't clustered: it reaches the optimization as outliers.
  static constexpr size_t kMostHypotheses = 40, kFewestLinesToCluster = 10;

  // The scale is a power of two that leaves most photos about 1000 pixels on the longer side. The first logarithm is a
  // natural one, so larger photos get larger copies; the second one limits these to 4096 pixels.
  double scaleFor(double longerSide) const override {
    // For 4000 pixels the logarithms are 1.36 and -0.03; the larger rounds up to 2, so the scale
    // is 1/4 and the copy has 1000 pixels. For 300 pixels -1.23 rounds up to -1, and the image is
    // doubled.
    return std::exp2(-std::ceil(std::max(std::log(longerSide / 1024), std::log2(longerSide / 4096))));
  }

  Estimate estimate() override {
    // Only the gradients are made from the enhanced image; img_ stays as it was for the plots.
    const Ref<VLImage> enhanced = withShadowsEnhanced(img_);
    dump(enhanced, "0_Enhanced");
    createGradientMap(enhanced->imageByApplyingFilter("VLLinearToSRGBToneCurve"), 1.4);
    normalizeGradientMap();
    thresholdGradientMap(0.15f, 0.25f);
    // The limits are compared with ratios of sides, so the angles become tangents: the defaults of
    // 15 and 10 degrees give about 0.27 and 0.18. The gradients themselves aren't limited by
    // direction here.
    const Families<Lines> lines =
        extractLineSegments({float(std::tan(config_.lineSearchRangeV)), float(std::tan(config_.lineSearchRangeH))});
    const Families<Cluster> clusters = clusterLineSegments(lines, kMostHypotheses, kFewestLinesToCluster);
    const Estimate found = optimize(clusters);
    // The lines are drawn before the correction, so they are rotated with the photo and can be
    // compared with the board.
    if (config_.generateDebugImage)
      debugImage_ = correctedOverCheckerboard(plotClusters(clusters), found, config_.focalLength);
    return found;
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
    const LineCost::Outcome outcome = LineCost(clusters, toCamera_).runOptimization(config_);
    // Kept here because the estimate has no place for these angles.
    unlimited_ = outcome.unlimited;
    return outcome.estimate;
  }

  // The colours tell the families apart as well: green and yellow are vertical inliers and
  // outliers, cyan and red horizontal ones.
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
