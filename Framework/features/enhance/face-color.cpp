// The colour that the faces of a photo have.
#include <cmath>

#include "Velorin/VLDetector.h"
#include "Velorin/VLEnhancementCalculator.h"
#include "enhance/face-place.h"
#include "enhance/skin-light.h"
#include "filters/filter-kit.h"

using namespace VL::Enhance;

namespace {

constexpr size_t kPixel = VLImageRowReader::bytesPerPixel();

// Adds up the chroma of pixels whose encoded colours are raised to a power, which brings them near the fourth root of
// light in which VLFaceBalance works, and their brightness as it is.
class FaceSum {
 public:
  explicit FaceSum(double power) {
    for (size_t level = 0; level < raised_.size(); level++) raised_[level] = std::pow(double(level) / 255, power);
  }
  void add(uint8_t red, uint8_t green, uint8_t blue) {
    const double r = raised_[red], g = raised_[green], b = raised_[blue];
    sum_.i += 0.596 * r - 0.2755 * g - 0.321 * b;
    sum_.q += 0.212 * r - 0.523 * g + 0.311 * b;
    light_ += (0.2 * red + 0.7 * green + 0.1 * blue) / 255;
  }
  VLChroma chromaOver(double count) const { return {sum_.i / count, sum_.q / count}; }
  double lightOver(double count) const { return light_ / count; }

 private:
  std::array<double, 256> raised_;
  VLChroma sum_;
  double light_ = 0;
};

double distanceFromSkin(VLChroma color) {
  double distance;
  VLEnhancementCalculation::bestWarmth(color, &distance);
  return distance;
}

// Faces count by their area, and less the further they are from the colour of skin, and from how it looks in natural
// light.
class MeanOfFaces {
 public:
  void add(VLChroma color, double light, double area) {
    light_ += area * light;
    area_ += area;
    // Scans of black-and-white photos have no more than a level of noise, which would make all of them pink.
    constexpr double kLeastChroma = 0.01;
    if (std::hypot(color.i, color.q) < kLeastChroma) return;
    const double weight = area * shareOfNaturalLight(color) / std::max(std::pow(distanceFromSkin(color), 3), 1.0);
    sum_ = {sum_.i + weight * color.i, sum_.q + weight * color.q};
    weight_ += weight;
  }
  void giveTo(VLEnhancementCalculation& calculation) const {
    if (weight_ > 0) calculation.setFaceColorFromChroma({sum_.i / weight_, sum_.q / weight_});
    if (area_ > 0) calculation.setFaceLight(light_ / area_);
  }

 private:
  VLChroma sum_;
  double weight_ = 0, light_ = 0, area_ = 0;
};

}  // namespace

VLAutoEnhanceFace::VLAutoEnhanceFace(const LXRect& bounds, const Ref<VLImage>& image, const Ref<VLContext>& context) {
  if (LXRectIsEmpty(bounds) || LXRectIsInfinite(bounds)) return;
  constexpr float kKept = 0.66f;  // without hair and background
  constexpr double kMargin = (1 - kKept) / 2;
  const LXRect middle = LXRectIntegral({bounds.x + bounds.width * kMargin, bounds.y + bounds.height * kMargin,
                                        bounds.width * kKept, bounds.height * kKept});
  size_ = truncated(std::min(middle.width, middle.height));
  centerX_ = truncated(LXRectGetMidX(middle));
  centerY_ = truncated(LXRectGetMidY(middle));

  constexpr int kSide = 16;
  const LXAffineTransform toSample = LXAffineTransformTranslate(
      LXAffineTransformMakeScale(kSide / middle.width, kSide / middle.height), -middle.x, -middle.y);
  uint8_t pixels[kSide * kSide][kPixel] = {};
  failed_ = !context->render(image->imageByApplyingTransform(toSample), pixels, kSide * kPixel, {0, 0, kSide, kSide},
                             ::kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  FaceSum sum(0.55);
  for (const auto& pixel : pixels) sum.add(pixel[0], pixel[1], pixel[2]);
  chroma_ = sum.chromaOver(kSide * kSide);
  light_ = sum.lightOver(kSide * kSide);
}

LXRect VLAutoEnhanceFace::faceRect() const {
  const double size = size_;
  return {centerX_ - size, centerY_ - size, 2 * size, 2 * size};
}

std::string VLAutoEnhanceFace::description() const {
  return bwFormat("size = %d, center = %d, %d, I = %g, Q = %g", size_, centerX_, centerY_, I(), Q());
}

void VLEnhancementCalculation::setupFaceColor(const std::vector<Ref<VLImageRowReader>>& faces, int red, int green,
                                              int blue) {
  if (std::max({size_t(red), size_t(green), size_t(blue)}) >= kPixel) return;
  MeanOfFaces mean;
  for (const auto& face : faces) {
    FaceSum sum(5.0 / 9);
    for (uint32_t y = 0; y < face->height(); y++) {
      const uint8_t* pixel = face->rowAtIndex(y);
      for (uint64_t x = 0; x + 1 < face->width(); x++, pixel += kPixel) sum.add(pixel[red], pixel[green], pixel[blue]);
    }
    if (const auto area = double(face->width() * face->height()))
      mean.add(sum.chromaOver(area), sum.lightOver(area), area);
  }
  mean.giveTo(*this);
}

bool VLEnhancementCalculator::analyzeFeatures(const Ref<BWArray>& faces, const Ref<VLContext>& context,
                                              const Ref<VLImage>& baseImage) {
  constexpr double kNoSkin = 4.3;
  const LXRect extent = baseImage->extent();
  MeanOfFaces mean;
  for (const Ref<BWObject>& given : *faces) {
    if (!as<VLFaceFeature>(given) && !as<BWDictionary>(given)) continue;
    const VLAutoEnhanceFace face(LXRectIntersection(placeOfFace(given, extent).bounds, extent), baseImage, context);
    if (face.failed()) return false;
    const VLChroma color{face.I(), face.Q()};
    if (distanceFromSkin(color) < kNoSkin) mean.add(color, face.light(), double(face.size()) * face.size());
  }
  mean.giveTo(*this);
  return true;
}

Ref<BWArray> VLEnhancementCalculator::setupFaceColorFromImageWithDetectorOptions(const Ref<VLImage>& image,
                                                                                 const Ref<VLContext>& context,
                                                                                 const Ref<BWDictionary>& options) {
  const auto faces = VLDetector::detectorOfType(VLDetectorTypeFace, context, options)->featuresInImage(image, options);
  analyzeFeatures(faces, context, image);
  return faces;
}
