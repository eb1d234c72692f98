// Marks what the detectors find in a photo, and prints it:
//
//   find-things holiday.jpg marked.png
//
// People are tinted green, faces get their landmarks, and rectangles, QR codes and lines of text their outline.
#include <Velorin/Velorin.h>

#include <cmath>
#include <cstdio>

// Draws lines on a photo. Their width depends on its size.
class Marker {
 public:
  explicit Marker(const Ref<VLImage>& photo)
      : picture_(photo), width_(std::fmax(1, std::fmax(photo->extent().width, photo->extent().height) / 400)) {}
  const Ref<VLImage>& picture() const { return picture_; }

  void line(LXPoint from, LXPoint to, const Ref<VLImage>& color) {
    const double dx = to.x - from.x, dy = to.y - from.y;
    // The rotation has to come first. It turns the bar about the origin, where the bar starts, and
    // the translation then carries that point to from.
    const auto place = LXAffineTransformConcat(LXAffineTransformMakeRotation(std::atan2(dy, dx)),
                                               LXAffineTransformMakeTranslation(from.x, from.y));
    // The bar starts as a horizontal piece of the colour, half a width longer than the line at
    // both ends, so that the lines of an outline overlap at the corners instead of leaving
    // notches.
    picture_ = color->imageByCroppingToRect({-width_ / 2, -width_ / 2, std::hypot(dx, dy) + width_, width_})
                   ->imageByApplyingTransform(place)
                   ->imageByCompositingOverImage(picture_);
  }
  // A line of no length: atan2(0, 0) is 0 and the bar is width_ by width_, which makes a small
  // square centred on the point.
  void dot(LXPoint at, const Ref<VLImage>& color) { line(at, at, color); }
  void outline(const std::vector<LXPoint>& corners, const Ref<VLImage>& color) {
    // The remainder leads from the last corner back to the first and closes the shape: with four
    // corners, i = 3 joins corner 3 to corner 0. The corners must be listed in order around the
    // shape, or the lines cross it.
    for (size_t i = 0; i < corners.size(); i++) line(corners[i], corners[(i + 1) % corners.size()], color);
  }

 private:
  Ref<VLImage> picture_;
  // Fixed at construction, because marks that stick out over the edge enlarge the extent of
  // picture_ and would otherwise make later lines thicker.
  const double width_;
};

static Ref<VLImage> withPeopleTinted(const Ref<VLImage>& photo) {
  // The mask has a size of its own, and is in the red channel.
  const auto mask = photo->imageByApplyingFilter("VLPersonSegmentation");
  // Width and height are scaled separately, since the mask need not have the proportions of the
  // photo.
  const auto overPhoto = LXAffineTransformMakeScale(photo->extent().width / mask->extent().width,
                                                    photo->extent().height / mask->extent().height);
  const auto none = VLVector::vectorWithX(0, 0, 0, 0);
  // The mask's red becomes the opacity and the bias supplies the green. Where the mask is 1 the
  // alpha is 0.1, a light tint; where it is 0 the photo shows unchanged.
  return mask->imageByApplyingTransform(overPhoto)
      ->imageByApplyingFilter("VLColorMatrix", {{"inputRVector", none},
                                                {"inputBVector", none},
                                                {"inputAVector", VLVector::vectorWithX(0.1, 0, 0, 0)},
                                                {"inputBiasVector", VLVector::vectorWithX(0, 1, 0, 0)}})
      ->imageByCompositingOverImage(photo);
}

static void markFace(Marker& marker, const VLFaceFeature& face) {
  const LXRect r = face.bounds();
  marker.outline({{r.x, r.y}, {r.x + r.width, r.y}, {r.x + r.width, r.y + r.height}, {r.x, r.y + r.height}},
                 VLImage::yellowImage());
  const auto points = as<BWArray>((*face.landmarks())[kVLOQLandmarkAllPoints]);
  for (const auto& point : *points) marker.dot(as<VLVector>(point)->LXPointValue(), VLImage::cyanImage());
}

int main(int count, char** words) {
  if (count != 3) {
    std::fprintf(stderr, "find-things <photo> <marked.png>\n");
    return 2;
  }
  const auto photo = VLImage::imageWithContentsOfFile(words[1], {{kVLImageApplyOrientationProperty, true}});
  if (!photo) {
    std::fprintf(stderr, "%s is no image file that can be read.\n", words[1]);
    return 1;
  }

  const auto context = VLContext::context();
  const auto options =
      BWDictionary::of({{VLDetectorSmile, true}, {VLDetectorEyeBlink, true}, {VLDetectorMaxFeatureCount, 4}});
  // The tint goes under the marks, as each line is laid over the picture so far.
  Marker marker(withPeopleTinted(photo));
  for (const char* type : {VLDetectorTypeFace, VLDetectorTypeRectangle, VLDetectorTypeQRCode, VLDetectorTypeText}) {
    // The detectors look at the untouched photo, not at the marker's picture, so that neither the
    // tint nor earlier marks can be taken for features.
    const auto features = VLDetector::detectorOfType(type, context)->featuresInImage(photo, options);
    for (const auto& feature : *features) {
      std::printf("%s", as<VLFeature>(feature)->debugDescription().c_str());
      if (const auto face = as<VLFaceFeature>(feature)) markFace(marker, *face);
      if (const auto code = as<VLQRCodeFeature>(feature)) std::printf("    %s\n", code->messageString()->c_str());
      if (const auto text = as<VLTextFeature>(feature)) std::printf("    %s\n", text->messageString()->c_str());
      // This tests for the general kind of feature with four corners, so a code or a line of text
      // that has just printed its message gets its outline here as well.
      if (const auto q = as<VLQuadrilateralFeature>(feature))
        marker.outline({q->topLeft(), q->topRight(), q->bottomRight(), q->bottomLeft()}, VLImage::magentaImage());
    }
  }

  Ref<BWError> error;
  // Lines at the edge can reach beyond the photo, so the crop brings the file back to the photo's
  // size.
  if (context->writePNGRepresentationOfImage(marker.picture()->imageByCroppingToRect(photo->extent()),
                                             BWURL::fileURLWithPath(words[2]), kVLFormatRGBA8,
                                             LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error))
    return 0;
  std::fprintf(stderr, "%s: %s\n", words[2], error->localizedDescription().c_str());
  return 1;
}
