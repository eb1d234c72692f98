// Measures the average colour of the faces in a photo.
#include <cmath>

#include "Velorin/VLDetector.h"
#include "Velorin/VLEnhancementCalculator.h"
#include "enhance/face-place.h"
#include "filters/filter-kit.h"

using namespace VL::Enhance;

namespace {

constexpr size_t kPixel = VLImageRowReader::bytesPerPixel();

// Adds up the chroma of pixels whose encoded colours are raised to a power, which brings them near the fourth root of
// light in which VLFaceBalance works.
class ChromaSum {
 public:
  // A byte has 256 levels, so the powers are worked out once here and then looked up for each
  // pixel. Levels 0 and 255 stay at 0 and 1.
  explicit ChromaSum(double power) {
    for (size_t level = 0; level < raised_.size(); level++) raised_[level] = std::pow(double(level) / 255, power);
  }
  void add(uint8_t red, uint8_t green, uint8_t blue) {
    const double r = raised_[red], g = raised_[green], b = raised_[blue];
    // The factors of i add up to -0.0005 and those of q to 0, so a grey pixel adds next to
    // nothing, however bright it is.
    sum_.i += 0.596 * r - 0.2755 * g - 0.321 * b;
    sum_.q += 0.212 * r - 0.523 * g + 0.311 * b;
  }
  // The count must not be zero: setupFaceColor tests the area first, and VLAutoEnhanceFace passes
  // a constant.
  VLChroma over(double count) const { return {sum_.i / count, sum_.q / count}; }

 private:
  std::array<double, 256> raised_;
  VLChroma sum_;
};

// Takes what bestWarmth writes through the pointer and drops its return value. The unit is the
// distance between the indoor and the outdoor colour of face balance.
double distanceFromSkin(VLChroma color) {
  double distance;
  VLEnhancementCalculation::bestWarmth(color, &distance);
  return distance;
}

// Faces count by their area, and less the further they are from the colour of skin.
class MeanOfFaces {
 public:
  void add(VLChroma color, double area) {
    constexpr double kLeastChroma = 0.01;  // less is noise in black-and-white photos, whose faces would turn pink
    if (std::hypot(color.i, color.q) < kLeastChroma) return;
    // Up to a distance of 1 the area counts in full, and the maximum keeps the divisor away from
    // zero. At a distance of 2 the divisor is 8, so an area of 6400 counts as 800.
    const double weight = area / std::max(std::pow(distanceFromSkin(color), 3), 1.0);
    sum_ = {sum_.i + weight * color.i, sum_.q + weight * color.q};
    weight_ += weight;
  }
  void giveTo(VLEnhancementCalculation& calculation) const {
    // Without any weight the setter isn't called, which avoids 0 / 0 and leaves the face colour as
    // it was.
    if (weight_ > 0) calculation.setFaceColorFromChroma({sum_.i / weight_, sum_.q / weight_});
  }

 private:
  VLChroma sum_;
  double weight_ = 0;
};

}  // namespace

VLAutoEnhanceFace::VLAutoEnhanceFace(const LXRect& bounds, const Ref<VLImage>& image, const Ref<VLContext>& context) {
  if (LXRectIsEmpty(bounds) || LXRectIsInfinite(bounds)) return;
  constexpr float kKept = 0.66f;  // the middle of the bounds, without hair and background
  // Bounds from 200 with a width of 100 lose 17 on either side, so the middle runs from 217 to 283
  // before it is rounded to whole pixels.
  constexpr double kMargin = (1 - kKept) / 2;
  const LXRect middle = LXRectIntegral({bounds.x + bounds.width * kMargin, bounds.y + bounds.height * kMargin,
                                        bounds.width * kKept, bounds.height * kKept});
  size_ = truncated(std::min(middle.width, middle.height));
  centerX_ = truncated(LXRectGetMidX(middle));
  centerY_ = truncated(LXRectGetMidY(middle));

  constexpr int kSide = 16;
  // Moves the corner of the middle to 0, 0, then scales each axis on its own: a middle of 64 x 80
  // is scaled by 0.25 and 0.2. However large the face is, 256 pixels are read.
  const LXAffineTransform toSample = LXAffineTransformTranslate(
      LXAffineTransformMakeScale(kSide / middle.width, kSide / middle.height), -middle.x, -middle.y);
  uint8_t pixels[kSide * kSide][kPixel] = {};
  failed_ = !context->render(image->imageByApplyingTransform(toSample), pixels, kSide * kPixel, {0, 0, kSide, kSide},
                             ::kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  ChromaSum sum(0.55);
  for (const auto& pixel : pixels) sum.add(pixel[0], pixel[1], pixel[2]);
  chroma_ = sum.over(kSide * kSide);
}

// The stored size is the shorter side of the middle, and the square reaches that far from the
// centre in each direction: a size of 66 gives a side of 132.
LXRect VLAutoEnhanceFace::faceRect() const {
  const double size = size_;
  return {centerX_ - size, centerY_ - size, 2 * size, 2 * size};
}

std::string VLAutoEnhanceFace::description() const {
  return bwFormat("size = %d, center = %d, %d, I = %g, Q = %g", size_, centerX_, centerY_, I(), Q());
}

void VLEnhancementCalculation::setupFaceColor(const std::vector<Ref<VLImageRowReader>>& faces, int red, int green,
                                              int blue) {
  // A negative offset becomes a huge size_t, so this one test refuses it as well.
  if (std::max({size_t(red), size_t(green), size_t(blue)}) >= kPixel) return;
  MeanOfFaces mean;
  for (const auto& face : faces) {
    ChromaSum sum(5.0 / 9);
    for (uint32_t y = 0; y < face->height(); y++) {
      const uint8_t* pixel = face->rowAtIndex(y);
      for (uint64_t x = 0; x + 1 < face->width(); x++, pixel += kPixel) sum.add(pixel[red], pixel[green], pixel[blue]);
    }
    if (const auto area = double(face->width() * face->height())) mean.add(sum.over(area), area);
  }
  mean.giveTo(*this);
}

// Returns false at the first face that can't be rendered, and then sets no colour, not even from
// the faces before it. Without usable faces it returns true and leaves the colour alone.
bool VLEnhancementCalculator::analyzeFeatures(const Ref<BWArray>& faces, const Ref<VLContext>& context,
                                              const Ref<VLImage>& baseImage) {
  // Colours this far from skin are dropped altogether. Just below the limit a face still counts,
  // but little: at a distance of 4 with 1/64 of its area.
  constexpr double kNoSkin = 4.3;
  const LXRect extent = baseImage->extent();
  MeanOfFaces mean;
  for (const Ref<BWObject>& given : *faces) {
    if (!as<VLFaceFeature>(given) && !as<BWDictionary>(given)) continue;
    const VLAutoEnhanceFace face(LXRectIntersection(placeOfFace(given, extent).bounds, extent), baseImage, context);
    if (face.failed()) return false;
    const VLChroma color{face.I(), face.Q()};
    // The size is converted before it is multiplied, so that the square of a large face can't
    // overflow an int.
    if (distanceFromSkin(color) < kNoSkin) mean.add(color, double(face.size()) * face.size());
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
