// Image operations written in C++, which are encoded into command buffers like compiled programs. They run on all
// cores.
#pragma once
#include <cstdint>
#include <vector>

#include "Quarn/Command.h"
#include "Quarn/Lens.h"

enum QKBImageEdgeMode : uint32_t { QKBImageEdgeModeZero = 0, QKBImageEdgeModeClamp = 1 };
struct QKBOffset {
  int64_t x = 0, y = 0, z = 0;
};

inline bool QKBSupportsQRNDevice(const QRNDevice* device) { return device && !device->isNil(); }

namespace quarn {
struct Source;
// Computes row y. Call it for one row after another, from the top down.
using RowMaker = std::function<void(int64_t y, float* row)>;
// Returns a RowMaker for `count` columns of the source, from x on.
using RowMaking = std::function<RowMaker(const Source&, int64_t x, uint32_t count)>;
}  // namespace quarn

// Base class of all kernels: how they read their source.
class QKBKernel : public BWObject {
  BW_CLASS(QKBKernel)
  QKBKernel() = default;
  void setOptions(uint32_t) {}  // options allow less precision, which wouldn't be faster
  void setClipRectSource(const QRNRegion& r) { sourceClip_ = r; }    // the source is only this part of the texture
  void setEdgeMode(QKBImageEdgeMode m) { edgeMode_ = m; }            // how pixels beyond the source are read
  void setSourceIsOpaque(bool opaque) { sourceIsOpaque_ = opaque; }  // alpha is 1, whatever the texture holds
  // The source has one channel, which stands for red, green and blue; alpha is 1.
  void setSourceIsGray(bool gray) { sourceIsGray_ = gray; }
  // The texture's colours, divided by alpha, have the sRGB curve. The kernel gets linear colours.
  void setSourceHasCurve(bool curved) { sourceHasCurve_ = curved; }

 protected:
  static constexpr QRNRegion kAll{{}, {~uint64_t{0}, ~uint64_t{0}, 1}};
  quarn::Source sourceFor(const QRNTexture&) const;
  QKBImageEdgeMode edgeMode() const { return edgeMode_; }

 private:
  QRNRegion sourceClip_ = kAll;
  QKBImageEdgeMode edgeMode_ = QKBImageEdgeModeZero;
  bool sourceIsOpaque_ = false, sourceIsGray_ = false, sourceHasCurve_ = false;
};

// A kernel with one source texture. It fills the clip rectangle of the destination, whose first pixel has the position
// `offset` in the source's texture. Kernels that scale do so about `origin`.
class QKBUnaryImageKernel : public QKBKernel {
  BW_CLASS(QKBUnaryImageKernel)
  QKBUnaryImageKernel() = default;
  void setOffset(QKBOffset o) { offset_ = o; }
  void setClipRect(const QRNRegion& r) { clip_ = r; }
  void setClampsToAlpha(bool clamps) { clampsToAlpha_ = clamps; }  // colours of the result lie between 0 and its alpha
  // Like setSourceHasCurve(), for the destination. Needs the clamp to alpha.
  void setDestinationHasCurve(bool curved) { destinationHasCurve_ = curved; }
  void setDestinationIsGray(bool gray) { destinationIsGray_ = gray; }  // the result is gray: stores one channel
  // The fixed point of scaling, in the source's texture. Wide blurs scale, too, for their smaller copies. If an image
  // is made in parts, `origin` must be the same position in the image for all, or they don't fit together.
  void setOrigin(QKBOffset o) { origin_ = o; }
  // Fuses two kernels: `first` processes the source just ahead of this one, row by row, so that no image is stored
  // between them. Options about the source are then read from `first`. Of its result, only the given rectangle is used.
  void setFirst(const Ref<QKBUnaryImageKernel>& first, QKBOffset place, uint32_t width, uint32_t height) {
    first_ = first, place_ = place, width_ = width, height_ = height;
  }
  bool canComeFirst() const { return static_cast<bool>(making()); }
  void encodeToCommandBuffer(const Ref<QRNCommandBuffer>&, const Ref<QRNTexture>& source,
                             const Ref<QRNTexture>& destination) const;
  struct Job;  // the textures of one call
  // The work owns all that it needs, so the kernel object needn't outlive the call.
  using Work = std::function<void(const Job&)>;

 protected:
  virtual Work work() const { return {}; }
  virtual quarn::RowMaking making() const { return {}; }  // empty if it can't be another kernel's `first`

 private:
  quarn::Source sourceAt(const QRNTexture&, QKBOffset origin) const;

  Ref<QKBUnaryImageKernel> first_;
  QKBOffset place_;
  uint32_t width_ = 0, height_ = 0;
  QKBOffset offset_, origin_;
  QRNRegion clip_ = kAll;
  bool clampsToAlpha_ = false, destinationHasCurve_ = false, destinationIsGray_ = false;
};

#define QKB_KERNEL(Self) \
  BW_CLASS(Self)         \
  Self() = default;      \
                         \
 protected:              \
  Work work() const override;

class QKBImageGaussianBlur : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageGaussianBlur)
 public:
  static constexpr float kMostSigma = 10000;
  static Ref<QKBImageGaussianBlur> withDevice(const Ref<QRNDevice>&, float sigma);
  static int64_t reachForSigma(float sigma);  // pixels further away have no influence

 private:
  quarn::RowMaking making() const override;
  float sigma_ = 0;
};

// Adds to the colours their difference from a Gaussian blur, in the same pass. Only for sigmas below 3.
class QKBImageUnsharpMask : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageUnsharpMask)
 public:
  static Ref<QKBImageUnsharpMask> withDevice(const Ref<QRNDevice>&, float sigma, float intensity);

 private:
  quarn::RowMaking making() const override;
  float sigma_ = 0, intensity_ = 0;
};

// The weighted sum around each pixel, plus a bias. Weights run by rows, from the top left. Sizes are odd, up to 19.
class QKBImageConvolution : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageConvolution)
 public:
  static Ref<QKBImageConvolution> withDevice(const Ref<QRNDevice>&, uint64_t width, uint64_t height,
                                             const float* weights);
  void setBias(float b) { bias_ = b; }

 private:
  quarn::RowMaking making() const override;
  auto weighing() const;
  uint32_t width_ = 0, height_ = 0;
  std::vector<float> weights_;
  float bias_ = 0;
};

class QKBImageMedian : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageMedian)
 public:
  static Ref<QKBImageMedian> withDevice(const Ref<QRNDevice>&, uint64_t diameter);
  static constexpr uint64_t minKernelDiameter() { return 3; }
  static constexpr uint64_t maxKernelDiameter() { return 9; }

 private:
  uint32_t diameter_ = 0;
};

// The mean, the maximum or the minimum of a rectangle around each pixel.
class QKBAreaKernel : public QKBUnaryImageKernel {
  BW_CLASS(QKBAreaKernel)
  QKBAreaKernel() = default;
  static constexpr int kMostSize = 4096;

 protected:
  template <class Kernel>
  static Ref<Kernel> made(const Ref<QRNDevice>&, uint64_t width, uint64_t height);
  uint32_t width_ = 1, height_ = 1;
};
class QKBImageBox : public QKBAreaKernel {
  QKB_KERNEL(QKBImageBox)
 public:
  static Ref<QKBImageBox> withDevice(const Ref<QRNDevice>&, uint64_t width, uint64_t height);
};
class QKBImageAreaMax : public QKBAreaKernel {
  QKB_KERNEL(QKBImageAreaMax)
 public:
  static Ref<QKBImageAreaMax> withDevice(const Ref<QRNDevice>&, uint64_t width, uint64_t height);
};
class QKBImageAreaMin : public QKBAreaKernel {
  QKB_KERNEL(QKBImageAreaMin)
 public:
  static Ref<QKBImageAreaMin> withDevice(const Ref<QRNDevice>&, uint64_t width, uint64_t height);
};

// Several stages in one pass. Each computes the weighted sum, the minimum or the maximum of pixels at fixed offsets,
// from the source or earlier stages. The last stage is the result. Rows in between never leave the caches.
class QKBImageStencils : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageStencils)
 public:
  enum Join { Sum, Minimum, Maximum };
  struct Tap {
    uint32_t stage, from;  // stages count from 1, and 0 is the source
    int32_t dx, dy;
    float weight;
  };
  static constexpr int kMostReach = 512;  // reach of all stages together; a single stage may reach farther
  // The taps must be sorted by stage.
  static Ref<QKBImageStencils> withDevice(const Ref<QRNDevice>&, Join, std::vector<Tap>);

 private:
  Join join_ = Sum;
  std::vector<Tap> taps_;
};

// Lanczos resampling with three lobes, to between half and the full size.
class QKBImageLanczosScale : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageLanczosScale)
 public:
  static constexpr int kReach = 6;  // in pixels of the source
  // Negative weights make alpha overshoot near edges: below 0, or above 1. `staysWithinPicture` corrects that.
  static Ref<QKBImageLanczosScale> withDevice(const Ref<QRNDevice>&, double scaleX, double scaleY,
                                              bool staysWithinPicture = false);

 private:
  double scaleX_ = 1, scaleY_ = 1;
  bool staysWithinPicture_ = false;
};

// Radial blur: the average of bilinear samples on the line from the centre to each pixel, at the given fractions of it.
class QKBImageRadialMean : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageRadialMean)
 public:
  static Ref<QKBImageRadialMean> withDevice(const Ref<QRNDevice>&, double centerX, double centerY,
                                            std::vector<double> parts);  // 0 is the centre, 1 the pixel

 private:
  double centerX_ = 0, centerY_ = 0;
  std::vector<double> parts_;
};

// Lens blur: each pixel becomes the average of a disc around it, whose radius is proportional to the square of the
// pixel's alpha. The first row of the texture must be the top one.
class QKBImageScatterBlur : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageScatterBlur)
 public:
  static constexpr float kMostRadius = 1000;  // so that texels fit into memory
  static Ref<QKBImageScatterBlur> withDevice(const Ref<QRNDevice>&, const QKBLens&, const QKBScattering&);

 private:
  QKBLens lens_{};
  QKBScattering scattering_{};
};
class QKBImageRingBlur : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageRingBlur)
 public:
  static constexpr uint32_t kMostRings = 64;
  static Ref<QKBImageRingBlur> withDevice(const Ref<QRNDevice>&, const QKBLens&, const QKBRings&);
  // The red channel of the guide is 1 where a pixel shows a person, -1 where it shows a lamp, and 0 elsewhere. `origin`
  // is the position of the image's origin in the guide.
  void setGuide(const Ref<QRNTexture>& guide, QKBOffset origin) { guide_ = guide, guideOrigin_ = origin; }

 private:
  QKBLens lens_{};
  QKBRings rings_{};
  Ref<QRNTexture> guide_;
  QKBOffset guideOrigin_;
};

// Canny edge detector for images that are smooth already: white edges on black. Edges begin where the Sobel gradient
// reaches the high threshold. Each pass extends them by one pixel where it reaches the low threshold. `perceptual`
// takes the gradients of colours with the sRGB curve.
class QKBImageCannyEdges : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageCannyEdges)
 public:
  static constexpr uint32_t kMostPasses = 32;
  static constexpr uint32_t reachForPasses(uint32_t passes) { return passes + 2; }
  static Ref<QKBImageCannyEdges> withDevice(const Ref<QRNDevice>&, float low, float high, uint32_t passes,
                                            bool perceptual);

 private:
  float low_ = 0, high_ = 0;
  uint32_t passes_ = 0;
  bool perceptual_ = false;
};

// Sets each component to `maximum` if it is above the threshold, otherwise to 0. The inverse does the opposite.
class QKBImageThresholdBinary : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageThresholdBinary)
 public:
  static Ref<QKBImageThresholdBinary> withDevice(const Ref<QRNDevice>&, float threshold, float maximum);

 protected:
  float threshold_ = 0, above_ = 0, below_ = 0;
};
class QKBImageThresholdBinaryInverse : public QKBImageThresholdBinary {
  BW_CLASS(QKBImageThresholdBinaryInverse)
  QKBImageThresholdBinaryInverse() = default;
  static Ref<QKBImageThresholdBinaryInverse> withDevice(const Ref<QRNDevice>&, float threshold, float maximum);
};

// Each pixel becomes the sum of all pixels above and to the left of it, itself included.
class QKBImageIntegral : public QKBUnaryImageKernel {
  QKB_KERNEL(QKBImageIntegral)
 public:
  static Ref<QKBImageIntegral> withDevice(const Ref<QRNDevice>&);
};

// Statistics of the source, written to the first pixels of the clip rectangle. An image can be processed in several
// parts, one after the other: each then combines its result with what the earlier ones have written there.
class QKBImageStatistics : public QKBUnaryImageKernel {
  BW_CLASS(QKBImageStatistics)
  QKBImageStatistics() = default;
  struct Part {
    // The position of the part's first pixel in the image. Parts come row by row, from the first row on.
    double x = 0, y = 0;
    double width = 0, height = 0;  // size of the whole image; 0 if the source is all of it
  };
  void setPart(const Part& p) { part_ = p; }

 protected:
  Part part_;
};
class QKBImageStatisticsMean : public QKBImageStatistics {
  QKB_KERNEL(QKBImageStatisticsMean)
 public:
  static Ref<QKBImageStatisticsMean> withDevice(const Ref<QRNDevice>&);
};
class QKBImageStatisticsMinAndMax : public QKBImageStatistics {  // writes the minimum, then the maximum
  QKB_KERNEL(QKBImageStatisticsMinAndMax)
 public:
  static Ref<QKBImageStatisticsMinAndMax> withDevice(const Ref<QRNDevice>&);
};
// The means of v * x, v * y, v and again v: v is the first component, and x and y tell how far the pixel's centre lies
// from the first column and row, as parts of the source's width and height.
class QKBImageStatisticsMoments : public QKBImageStatistics {
  QKB_KERNEL(QKBImageStatisticsMoments)
 public:
  static Ref<QKBImageStatisticsMoments> withDevice(const Ref<QRNDevice>&, bool yFromLastRow);

 private:
  bool yFromLastRow_ = false;
};
class QKBImageStatisticsColumnMeans : public QKBImageStatistics {  // writes a pixel for each column
  QKB_KERNEL(QKBImageStatisticsColumnMeans)
 public:
  static Ref<QKBImageStatisticsColumnMeans> withDevice(const Ref<QRNDevice>&);
};
class QKBImageStatisticsRowMeans : public QKBImageStatistics {  // writes a pixel for each row
  QKB_KERNEL(QKBImageStatisticsRowMeans)
 public:
  static Ref<QKBImageStatisticsRowMeans> withDevice(const Ref<QRNDevice>&, bool lastRowFirst);

 private:
  bool lastRowFirst_ = false;
};
#undef QKB_KERNEL

struct QKBImageHistogramInfo {
  uint64_t numberOfHistogramEntries = 256;
  bool histogramForAlpha = false;
  float minPixelValue[4] = {0, 0, 0, 0}, maxPixelValue[4] = {1, 1, 1, 1};
};

// Counts in 32 bits: all entries of red, then those of green, blue and, when asked for, alpha.
class QKBImageHistogram : public QKBKernel {
  BW_CLASS(QKBImageHistogram)
  QKBImageHistogram() = default;
  static Ref<QKBImageHistogram> withDevice(const Ref<QRNDevice>&, const QKBImageHistogramInfo&);
  uint64_t histogramSizeForSourceFormat(uint32_t pixelFormat) const;  // bytes
  void encodeToCommandBuffer(const Ref<QRNCommandBuffer>&, const Ref<QRNTexture>& source,
                             const Ref<QRNBuffer>& histogram, uint64_t histogramOffset) const;

 private:
  QKBImageHistogramInfo info_;
};
