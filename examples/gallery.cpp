// Shows a photo as it is, as a portrait, and through six filters, with their names:
//
//   gallery photo.jpg gallery.jpg
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cstdio>

// Builds a contact sheet of eight square panels, four in a row, from one photo. The photo is first
// cut to a square at the origin, and every panel starts from that square, so the filters' centres
// and radii are in its 400 by 400 pixels. Each panel gets its caption and is cropped to the square
// again before main lays it on a white sheet, where the gaps stay white.
constexpr int kSide = 400, kGap = 6, kColumns = 4, kRows = 2;
constexpr LXRect kSquare{0, 0, kSide, kSide};

static Ref<VLImage> moved(const Ref<VLImage>& image, double x, double y) {
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y));
}

// Returns the centre of the photo, filling the square.
static Ref<VLImage> squared(const Ref<VLImage>& photo) {
  const LXRect all = photo->extent();
  // The shorter side is fitted to the square, so that the longer one overhangs instead of leaving
  // a gap. A photo of 1200 by 800 gets the scale 0.5, becomes 600 by 400, and is moved by (400 -
  // 600) / 2 = -100 to centre it.
  const double scale = kSide / std::min(all.width, all.height);
  const auto scaled =
      photo->imageByClampingToExtent()->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", scale}});
  return moved(scaled, (kSide - scale * all.width) / 2, (kSide - scale * all.height) / 2)
      ->imageByCroppingToRect(kSquare);
}

// The photo has no disparity map, so the mask of its people serves as one.
static Ref<VLImage> asPortrait(const Ref<VLContext>& context, const Ref<VLImage>& photo) {
  const auto mask = photo->imageByApplyingFilter("VLPersonSegmentation", {{"inputQualityLevel", 1}});
  // The mask comes in its own size, and is stretched to cover the square photo exactly.
  const auto people = mask->imageByApplyingTransform(
      LXAffineTransformMakeScale(kSide / mask->extent().width, kSide / mask->extent().height));
  const auto effect = context->depthBlurEffectFilterForImage(photo, people, people, 1);
  effect->setValue(1.4, "inputAperture");
  return effect->outputImage();
}

static Ref<VLImage> captioned(const Ref<VLImage>& picture, const char* caption) {
  const auto text =
      VLFilter::filterWithName(
          "VLTextImageGenerator",
          {{"inputText", caption}, {"inputFontName", "DejaVu Sans"}, {"inputFontSize", 20}, {"inputPadding", 6}})
          ->outputImage();
  // The white label is as large as the text with its padding, and keeps the caption readable on
  // dark pictures.
  const auto label = text->imageByCompositingOverImage(VLImage::whiteImage()->imageByCroppingToRect(text->extent()));
  return label->imageByCompositingOverImage(picture)->imageByCroppingToRect(kSquare);
}

int main(int count, char** words) {
  if (count != 3) return std::fprintf(stderr, "gallery <photo> <out.jpg>\n"), 2;
  const auto file = VLImage::imageWithContentsOfFile(words[1], {{kVLImageApplyOrientationProperty, true}});
  if (!file) return std::fprintf(stderr, "%s is no image file that can be read.\n", words[1]), 1;

  const auto context = VLContext::context();
  const auto photo = squared(file);
  const auto filtered = [&](const char* name, const Ref<BWDictionary>& inputs = nullptr) {
    // Clamping repeats the edge pixels outwards, so that filters which read beyond the border find
    // colour there and not transparency. captioned then cuts the result back to the square.
    return captioned(photo->imageByClampingToExtent()->imageByApplyingFilter(name, inputs), name);
  };
  const Ref<VLImage> panels[kColumns * kRows] = {
      captioned(photo, "The photo"),
      captioned(asPortrait(context, photo), "As a portrait"),
      filtered("VLPhotoEffectNoir"),
      filtered("VLZoomBlur", {{"inputCenter", LXPoint{175, 305}}, {"inputAmount", 8}}),
      filtered("VLCrystallize", {{"inputRadius", 9}}),
      filtered("VLCMYKHalftone", {{"inputWidth", 7}}),
      filtered("VLTwirlDistortion", {{"inputCenter", LXPoint{220, 110}}, {"inputRadius", 150}}),
      filtered("VLKaleidoscope", {{"inputCenter", LXPoint{200, 200}}, {"inputAngle", 3.6}}),
  };

  constexpr int kStep = kSide + kGap;
  // The last column and row need no gap after them, which makes the sheet 4 * 406 - 6 = 1618 by 2
  // * 406 - 6 = 806 pixels.
  auto sheet = VLImage::whiteImage()->imageByCroppingToRect({0, 0, kColumns * kStep - kGap, kRows * kStep - kGap});
  // The y axis points up, so the row number is reversed to put the first panels on top. Panel 1
  // goes to (406, 406), and panel 5 to (406, 0).
  for (int i = 0; i < kColumns * kRows; ++i)
    sheet =
        moved(panels[i], i % kColumns * kStep, (kRows - 1 - i / kColumns) * kStep)->imageByCompositingOverImage(sheet);

  Ref<BWError> error;
  if (!context->writeJPEGRepresentationOfImage(sheet, BWURL::fileURLWithPath(words[2]),
                                               LXColorSpaceCreateWithName(kLXColorSpaceSRGB),
                                               {{kLXImageDestinationLossyCompressionQuality, 0.7}}, &error))
    return std::fprintf(stderr, "%s: %s\n", words[2], error->localizedDescription().c_str()), 1;
}
