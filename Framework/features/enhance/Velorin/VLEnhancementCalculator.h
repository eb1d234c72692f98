#pragma once
#include <string>

#include "Velorin/VLEnhancementCalculation.h"

// Measures the statistics that a calculation needs.
class BW_EXPORT VLEnhancementCalculator : public VLEnhancementCalculation {
 public:
  // For the code that makes filters of the results; the calculator itself ignores them.
  bool faceBalanceEnabled = true, vibranceEnabled = true, curvesEnabled = true, shadowsEnabled = true;

  // Measures all four histograms, without transparent pixels. The indexes say where the channels stand within a pixel.
  void setupHistogramsUsing(const VLImageRowReader&, int redIndex, int greenIndex, int blueIndex);
  static Histogram histogramFromRows(const VLImageRowReader&, unsigned componentOffset);  // histogram of one channel

  // A face is a VLFaceFeature or a dictionary with "bounds". Those that are far from the colour of skin don't count.
  // False when a render failed, as for lack of memory.
  bool analyzeFeatures(const Ref<BWArray>& faces, const Ref<VLContext>&, const Ref<VLImage>& baseImage);
  bool setupFaceColorFromImage(const Ref<VLImage>& image, const Ref<VLContext>& context, const Ref<BWArray>& faces) {
    return analyzeFeatures(faces, context, image);
  }
  // Like analyzeFeatures(), but detects the faces first, and returns them.
  Ref<BWArray> setupFaceColorFromImageWithDetectorOptions(const Ref<VLImage>&, const Ref<VLContext>&,
                                                          const Ref<BWDictionary>& options);
};

// The average colour in the middle of a face. All values are 0 if the bounds are empty or infinite.
class BW_EXPORT VLAutoEnhanceFace {
 public:
  VLAutoEnhanceFace(const LXRect& bounds, const Ref<VLImage>&, const Ref<VLContext>&);

  int32_t size() const { return size_; }  // the shorter side of the measured area
  int32_t centerX() const { return centerX_; }
  int32_t centerY() const { return centerY_; }
  double I() const { return chroma_.i; }
  double Q() const { return chroma_.q; }
  bool failed() const { return failed_; }  // the area couldn't be rendered, and the colour means nothing
  LXRect faceRect() const;                 // a square with sides twice as long as size()
  std::string description() const;

 private:
  int32_t size_ = 0, centerX_ = 0, centerY_ = 0;
  VLChroma chroma_;
  bool failed_ = false;
};
