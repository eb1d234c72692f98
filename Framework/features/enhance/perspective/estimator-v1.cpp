// The first estimator: finds the angles that make the outermost two lines of each family parallel.
#include "enhance/perspective/debug-pictures.h"
#include "enhance/perspective/estimator.h"
#include "enhance/perspective/gradient-map.h"
#include "enhance/perspective/guides.h"

namespace VL::Perspective {
namespace {

// Runs its steps once in estimate and keeps the clusters and guides as members, because the plots
// and addDiagnostics read them afterwards.
class VLPerspectiveAutoCalcV1 final : public VLPerspectiveAutoCalc {
 public:
  VLPerspectiveAutoCalcV1(const Ref<VLContext>& context, const Ref<VLImage>& image,
                          const VLPerspectiveAutoCalcConfig& config)
      : VLPerspectiveAutoCalc("PerspectiveV1", context, image, config) {}

  void addDiagnostics(BWDictionary& result) const override {
    result.set("pitchCorrectionAreaCoverage", guides_.v.coverage);
    result.set("yawCorrectionAreaCoverage", guides_.h.coverage);
  }

 private:
  static constexpr size_t kMostHypotheses = 20;

  // Brings the longer side to 1024 pixels, enlarging small photos: 512 gives a scale of 2, and
  // 4096 gives 0.25. The blur therefore covers the same share of each photo.
  double scaleFor(double longerSide) const override { return 1024 / longerSide; }

  Estimate estimate() override {
    createGradientMap(img_, 1.2);
    // Has to precede the thresholds, which are meant for strengths relative to the strongest
    // gradient.
    normalizeGradientMap();
    thresholdGradientMap(0.05f, 0.15f);
    // The search ranges are applied to the gradients here, so extractLineSegments below is called
    // without slope limits.
    setGradientMap(rangeLimited(gradMap_, config_.lineSearchRangeV, config_.lineSearchRangeH), "5_GradMapRangeLimited");
    const Families<Lines> lines = extractLineSegments();
    const auto [v, h] = clusterLineSegments(lines, kMostHypotheses);
    // Outliers are dropped, as the guides are chosen among the inliers alone.
    clusters_ = {v.inliers, h.inliers};
    chooseGuides();
    if (config_.generateDebugImage)
      debugImage_ = plotGuides(plotLines(plotLines(img_, VLColor::redColor(), lines.v), VLColor::redColor(), lines.h));
    // Uses toCamera_, which compute has set before calling estimate.
    return computeTransform(guides_, toCamera_, config_);
  }

  void normalizeGradientMap() {
    const float strongest = maxGradientMagnitude(gradMap_, *ctx_);
    if (dumps()) x_log("maxGradientMagnitude: %f\n", strongest);
    setGradientMap(normalizedBy(gradMap_, strongest), "3_GradMapNormalized");
  }

  void chooseGuides() {
    const Signpost signpost = interval("computeGuides", "vLineClusterSize: %lu hLineClusterSize: %lu",
                                       clusters_.v.size(), clusters_.h.size());
    // Must be assigned before the dump, because plotGuides reads the member.
    guides_ = computeGuides(clusters_, size(), config_);
    if (dumps()) VLImageToFile(plotGuides(gradMagImage(gradMap_)), "guides");
  }

  Ref<VLImage> plotGuides(const Ref<VLImage>& image) const {
    const auto plot = [](const Ref<VLImage>& below, const Lines& cluster, const Guides& guides) {
      // A family without valid guides leaves the picture as it was. Otherwise its lines are green,
      // with the two guides in cyan on top.
      return guides.valid() ? plotCluster(below, {.inliers = cluster, .pair = {guides.first, guides.second}}) : below;
    };
    return plot(plot(image, clusters_.v, guides_.v), clusters_.h, guides_.h);
  }

  Families<Lines> clusters_;
  Families<Guides> guides_;
};

}  // namespace

std::unique_ptr<VLPerspectiveAutoCalc> makeEstimatorV1(const Ref<VLContext>& context, const Ref<VLImage>& image,
                                                       const VLPerspectiveAutoCalcConfig& config) {
  return std::make_unique<VLPerspectiveAutoCalcV1>(context, image, config);
}

}  // namespace VL::Perspective
