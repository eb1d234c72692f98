// Draws a contact sheet of filters, applied to a photo:
//   contact-sheet [all | (<family> | <filter>)...] [<sheet.png> | <sheet.jpg>]
// Without a choice it shows all filters, and without a file name it writes sheet.png.
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "showcase/showcase.h"

namespace {

// Renders the output of each chosen filter into a labelled cell, and writes the cells as one
// picture. The words of the command line select lines of the showcase; outputOf and framed turn
// each into a square of kSide, which is moved up by kLabel to leave room for its name. The cells
// are drawn directly into one shared buffer, which becomes the sheet's image after the last of
// them. So the buffer's layout, the rectangle of a cell and the size of the sheet must agree.
constexpr double kSide = 256, kGap = 6, kLabel = 18;

// Filters whose result has a fixed size, whatever the photo's, and repeats its edges infinitely.
constexpr struct {
  std::string_view filter;
  double width, height;
} kMaps[] = {{"VLSaliencyMapFilter", 64, 64}, {"VLNeuralisModelFilter", 256, 256}, {"VLPersonSegmentation", 512, 384}};

Ref<VLImage> gray(double level) { return VLImage::imageWithColor(VLColor::colorWithRed(level, level, level)); }

Ref<VLImage> moved(const Ref<VLImage>& image, double x, double y) {
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y));
}

// Crops the image to the photo's frame. The few pixels of a reduction are stretched over the frame, and small images
// are enlarged.
Ref<VLImage> framed(Ref<VLImage> image, const LXRect& frame) {
  // Both branches move the image to the origin before they scale it, because scaling also
  // multiplies its distance from there. The smaller side decides about stretching, so a result of
  // 256 by 1 pixels is stretched too. Other small images grow by a whole factor, which keeps their
  // pixels equally large: 64 pixels in a frame of 600 are enlarged 9 times, to 576.
  const LXRect e = image->extent();
  if (!LXRectIsEmpty(e) && std::min(e.width, e.height) <= 2)
    image = moved(image, -e.x, -e.y)
                ->imageByClampingToExtent()
                ->imageBySamplingNearest()
                ->imageByApplyingTransform(LXAffineTransformMakeScale(frame.width / e.width, frame.height / e.height));
  else if (const double side = std::max(e.width, e.height); side > 0 && side < frame.width / 3)
    image = moved(image, -e.x, -e.y)
                ->imageBySamplingNearest()
                ->imageByApplyingTransform(
                    LXAffineTransformMakeScale(std::floor(frame.width / side), std::floor(frame.width / side)));
  // Gray shows through transparent parts, and stands in for a missing image. The two scales differ
  // if the frame isn't square, so each cell's picture is a square.
  return (image ? image->imageByCompositingOverImage(gray(0.5)) : gray(0.5))
      ->imageByCroppingToRect(frame)
      ->imageByApplyingTransform(LXAffineTransformMakeScale(kSide / frame.width, kSide / frame.height));
}

// Returns the output of a filter. Maps are scaled to the size of the photo.
Ref<VLImage> outputOf(const showcase::Line& line, const showcase::Pictures& pictures) {
  const auto image = showcase::filter(line, pictures)->outputImage();
  const auto map = std::ranges::find(kMaps, line.filter, [](const auto& m) { return m.filter; });
  if (map == std::end(kMaps)) return image;
  const LXRect frame = pictures.photo->extent();
  return image->imageByApplyingTransform(
      LXAffineTransformMakeScale(frame.width / map->width, frame.height / map->height));
}

Ref<VLImage> label(const std::string& text) {
  const auto string =
      make<BWAttributedString>(text, BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName("Sans", 12)}}));
  // The crop cuts long names off at the cell's width.
  return VLImage::imageWithAttributedString(string, kVLFormatRGBA8)->imageByCroppingToRect({0, 0, kSide, kLabel});
}

// A sunset, which is easy to distinguish from the photo in blends and transitions.
Ref<VLImage> otherPicture(const LXRect& frame) {
  const auto kernel = VLColorKernel::kernelWithString(R"(
    kernel vec4 sunset(float side) {
      vec2 p = destCoord() / side;
      if (p.y < 0.3) return vec4(vec3(0.02, 0.12, 0.3) * (1.2 + 0.6 * sin(p.y * 150.0 + 2.0 * sin(p.x * 25.0))), 1.0);
      vec3 sky = mix(vec3(1.0, 0.35, 0.08), vec3(0.05, 0.15, 0.6), (p.y - 0.3) / 0.7);
      return vec4(mix(vec3(1.0, 0.9, 0.5), sky, smoothstep(0.14, 0.15, distance(p, vec2(0.7, 0.42)))), 1.0);
    })");
  // The width is the unit of both axes, so the sun stays round in a frame that isn't square.
  return kernel->applyWithExtent(frame, {frame.width});
}

}  // namespace

int main(int count, char** words) {
  std::vector<std::string> choice(words + 1, words + count);
  std::string path = "sheet.png";
  // A dot in the last word marks it as the file's name, so it is removed before the rest is taken
  // as families and filters.
  if (!choice.empty() && choice.back().find('.') != std::string::npos) path = choice.back(), choice.pop_back();
  if (choice == std::vector<std::string>{"all"}) choice.clear();

  std::vector<showcase::Line> lines = choice.empty() ? showcase::lines() : std::vector<showcase::Line>();
  for (const std::string& word : choice) {
    const size_t before = lines.size();
    // A word counts as a filter's name only if no line has it as its family.
    std::ranges::copy_if(showcase::lines(), std::back_inserter(lines), [&](auto& l) { return l.family == word; });
    if (lines.size() > before) continue;
    if (!VLFilter::filterWithName(word))
      return std::fprintf(stderr, "%s is no family and no filter.\n", word.c_str()), 1;
    std::ranges::copy(showcase::linesOf(word), std::back_inserter(lines));
  }

  const auto context = VLContext::context();
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto photo = showcase::photo();
  const showcase::Pictures pictures{photo, otherPicture(photo->extent())};
  // Up to 36 lines get six columns, and more get eight, but never more columns than lines. The
  // rows are rounded up: 40 lines in 8 columns need (40 + 7) / 8 = 5.
  const size_t columns = std::min<size_t>(lines.size(), lines.size() > 36 ? 8 : 6);
  const size_t rows = (lines.size() + columns - 1) / columns;
  const size_t width = size_t(kSide + kGap), height = size_t(kSide + kGap + kLabel), rowBytes = 4 * width * columns;

  // Render each cell alone, so that the filters aren't fused into one program.
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(rowBytes * height * rows, &bytes);
  std::fill_n(bytes, rowBytes * height * rows, 255);
  for (size_t i = 0; i < lines.size(); i++) {
    const auto image = outputOf(lines[i], pictures);
    // In a cell 280 pixels high, the label takes the lowest 18 and the picture the next 256. White
    // fills the gap.
    const auto cell = moved(framed(image, photo->extent()), 0, kLabel)
                          ->imageByCompositingOverImage(label(lines[i].filter + (image ? "" : ": no image")))
                          ->imageByCompositingOverImage(gray(1));
    // The offset leads to the cell's first byte, and the row length steps over its neighbours.
    // With 8 columns, cell 9 is in row 1 and column 1, so it starts after 280 rows of the sheet
    // and 262 pixels. The rectangle starts at -3 to put half of the gap on each side.
    context->render(cell, bytes + i / columns * height * rowBytes + i % columns * width * 4, ptrdiff_t(rowBytes),
                    {-kGap / 2, 0, double(width), double(height)}, kVLFormatRGBA8, sRGB);
  }

  const auto sheet = VLImage::imageWithBitmapData(data, rowBytes, {double(width * columns), double(height * rows)},
                                                  kVLFormatRGBX8, sRGB);
  const auto url = BWURL::fileURLWithPath(path);
  Ref<BWError> error;
  // Names that don't end in ".jpg" get a PNG file.
  if (path.ends_with(".jpg")
          ? context->writeJPEGRepresentationOfImage(sheet, url, sRGB,
                                                    {{kLXImageDestinationLossyCompressionQuality, 0.7}}, &error)
          : context->writePNGRepresentationOfImage(sheet, url, kVLFormatRGBX8, sRGB, nullptr, &error))
    return std::printf("%s\n", path.c_str()), 0;
  return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;
}
