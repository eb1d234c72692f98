// The steps that both estimators share: they make a small copy of the image, find its gradients and the lines in them,
// and cluster the lines. With "VL_AUTOPERSPECTIVE_DEBUG" each step is written to a file.
#pragma once
#include "Velorin/VLContext.h"
#include "core/signpost.h"
#include "enhance/perspective/estimate.h"
#include "enhance/perspective/vanishing-points.h"

namespace VL::Perspective {

// Returns a VLPerspectiveRotate for the image.
Ref<VLFilter> correctionFilter(const Ref<VLImage>&, const Estimate&, double focalLength);

// Estimates the perspective of one image. `compute` may be called once.
class VLPerspectiveAutoCalc {
 public:
  virtual ~VLPerspectiveAutoCalc() = default;

  // Finds no lines in an empty or infinite image.
  Estimate compute();
  const Ref<VLImage>& debugImage() const { return debugImage_; }
  virtual void addDiagnostics(BWDictionary& result) const = 0;

 protected:
  // Without a context it makes one. The names of its debug files begin with `name`.
  VLPerspectiveAutoCalc(const char* name, const Ref<VLContext>&, const Ref<VLImage>&,
                        const VLPerspectiveAutoCalcConfig&);

  virtual double scaleFor(double longerSide) const = 0;
  virtual Estimate estimate() = 0;  // reads the standardized image

  // The steps of an estimate, in this order; each estimator normalizes the gradients in its own way.
  void createGradientMap(const Ref<VLImage>& source, double sigma);
  void thresholdGradientMap(float gone, float whole);
  // Returns the segments whose slope against their family's axis, vertical or horizontal, is below its limit.
  Families<Lines> extractLineSegments(Families<float> slopeLimits = {INFINITY, INFINITY}) const;
  // If a family has fewer than `fewestLines`, all its lines are outliers.
  Families<Cluster> clusterLineSegments(const Families<Lines>&, size_t mostHypotheses, size_t fewestLines = 0) const;

  void setGradientMap(const Ref<VLImage>&, std::string_view step);
  vec2 size() const { return {float(img_->extent().width), float(img_->extent().height)}; }

  static bool dumps() { return VL_AUTOPERSPECTIVE_DEBUG(); }
  void dump(const Ref<VLImage>&, std::string_view step) const;
  template <class... A>
  Signpost interval(const char* name, std::string_view format = "", const A&... a) const {
    return {vl_signpost_log_perspectiveAC(), reinterpret_cast<uintptr_t>(this), name, format, a...};
  }

  const VLPerspectiveAutoCalcConfig config_;
  const Ref<VLContext> ctx_;
  Ref<VLImage> img_;
  LXMatrix3 toCamera_{};  // from the standardized image's pixels to distances from the optical axis, in focal lengths
  Ref<VLImage> gradMap_, debugImage_;

 private:
  bool standardizeImage();

  const char* name_;
};

using EstimatorMaker = std::unique_ptr<VLPerspectiveAutoCalc>(const Ref<VLContext>&, const Ref<VLImage>&,
                                                              const VLPerspectiveAutoCalcConfig&);
EstimatorMaker makeEstimatorV1, makeEstimatorV2;

}  // namespace VL::Perspective
