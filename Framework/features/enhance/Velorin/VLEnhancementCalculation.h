#pragma once
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "Basework/Export.h"
#include "Velorin/VLImageRowReader.h"

// A colour without its brightness: the I and Q of YIQ.
struct VLChroma {
  double i = 0, q = 0;
};

// The fraction of an image's pixels at each of 256 levels.
struct VLEnhancementHistogram {
  std::array<double, 256> values{};

  BW_EXPORT static VLEnhancementHistogram histogramFromData(const double*);
  BW_EXPORT static VLEnhancementHistogram histogramFromFloatData(const float*);
  static VLEnhancementHistogram histogramFromDoubleData(const double* data) { return histogramFromData(data); }
};

// Computes the inputs of the filters that enhance a photo from its statistics, which VLEnhancementCalculator measures.
// A result is empty while a statistic that it needs is missing.
class BW_EXPORT VLEnhancementCalculation {
 public:
  using Histogram = std::optional<VLEnhancementHistogram>;

  void setLuminanceHistogram(const Histogram& h) { lumHist_ = h; }
  void setRGBSumHistogram(const Histogram& h) { rgbSumHist_ = h; }  // histogram of red, green and blue together
  // Counts, for each level, the pairs of neighbouring pixels with a darker and a brighter one.
  void setBorderHistogram(const Histogram& h) { borderHist_ = h; }
  void setSaturationHistogram(const Histogram& h) { satHist_ = h; }
  const Histogram& lumHist() const { return lumHist_; }
  const Histogram& rgbSumHist() const { return rgbSumHist_; }
  const Histogram& borderHist() const { return borderHist_; }
  const Histogram& satHist() const { return satHist_; }

  // The functions below work out the inputs of VLFaceBalance.
  void setFaceColorFromChroma(VLChroma);
  // Takes the average colour of images of faces. Large faces count more, and so do those close to the colour of skin.
  void setupFaceColor(const std::vector<Ref<VLImageRowReader>>& faces, int redIndex, int greenIndex, int blueIndex);
  VLChroma originalFaceColor() const { return faceColor_.value_or(VLChroma{}); }
  std::optional<double> faceBalanceStrength() const;
  std::optional<double> faceBalanceWarmth() const;
  // `percentChange` becomes the distance of the colour from that of skin: 1 is the distance between skin indoors and
  // skin outdoors.
  static double bestWarmth(VLChroma, double* percentChange = nullptr);

  // Returns the amount for VLVibrance.
  std::optional<double> vibrance() const;

  // The functions below work out the points of VLToneCurve.
  void setCurvePercent(double);  // from 0, which only stretches the levels, to 1, which adds contrast too
  int curveCount() const { return rgbSumHist_ ? 5 : 0; }
  LXPoint curvePointAtIndex(size_t) const;

  // The functions below work out the input of VLHighlightShadowAdjust. rawShadow() is limited to the range from `min`
  // to `max`. If `zeroExposure` isn't 0, the upper limit falls to 0 as the exposure value rises to it.
  void setShadows(double min, double max, double zeroExposure);
  void setExposureValue(double value) { exposureValue_ = value; }
  std::optional<double> shadow() const;
  std::optional<double> rawShadow() const;
  static constexpr size_t kShadowsAnalysisCount = 252;
  // Writes the features of which rawShadow() is a linear function, apart from its limits. Returns 0 if a histogram is
  // missing.
  size_t putShadowsAnalysisInto(std::span<double, kShadowsAnalysisCount>) const;

  // For fitting the linear function in rawShadow(). The functions that print write rows of numbers to the standard
  // output.
  static std::vector<double> downSampleHistogram(const VLEnhancementHistogram&, unsigned buckets);
  static void printHistogram(const VLEnhancementHistogram&, unsigned buckets);
  void printAnalysis() const;
  void printHistogramsDownsampledTo(unsigned) const;  // printAnalysis() and a line break; the number is ignored

 private:
  std::optional<VLChroma> faceColor_;
  Histogram lumHist_, rgbSumHist_, satHist_, borderHist_;
  double exposureValue_ = 0, maxShadow_ = 1, minShadow_ = -1, exposureValueAtZeroShadow_ = 0, curvePercent_ = 1;
};
