/*
 * Builds paths and pictures for pages, and has the drawing module turn pages into images and
 * documents into PDF data. The path builders work alone, and pictures are drawn by Lattix;
 * measuring, drawing and writing PDF go through module() by way of call(), which turns a missing
 * module into a plain failure. Bitmaps made here share the layout given by bitmapOf(), which is
 * the one that the module's draw function expects.
 */
#include "Glyphon/Page.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Glyphon/DrawAccess.h"
#include "Lattix/BitmapContext.h"

using glyphon::Segment;

// The reason for a failure is dropped here, so callers only learn that there is no module.
static const glyphon::PageModule* module() {
  std::string problem;
  return glyphon::drawing<glyphon::PageModule>(glyphon::kPageModuleSymbol, problem);
}

// Little-endian 32-bit pixels with alpha first lie in memory as B, G, R, A. Rows have no padding,
// as PageModule::draw takes no row length.
static LXImageDescription bitmapOf(size_t width, size_t height) {
  return {.width = width,
          .height = height,
          .bytesPerRow = width * 4,
          .colorSpace = LXColorSpaceCreateWithName(kLXColorSpaceSRGB),
          .bitmapInfo = kLXBitmapByteOrder32Little | kLXImageAlphaPremultipliedFirst};
}

bool GYPagesCanBeDrawn() { return module() != nullptr; }

// Calls `f` with the module's functions. Returns false if the module is missing or `f` fails.
static bool call(auto&& f) { return module() && f(*module()); }

LXSize GYParagraphGetSize(const glyphon::Paragraph& p) {
  LXSize size{};
  // The comma makes the lambda return true whatever the size is. Without the module, the size
  // stays zero.
  call([&](const auto& module) { return size = module.measure(p), true; });
  return size;
}

glyphon::Path GYPathWithPolygon(std::span<const LXPoint> corners) {
  glyphon::Path path;
  // The path is empty only at the first corner, which therefore starts the figure.
  for (const LXPoint corner : corners) path.push_back({path.empty() ? Segment::Move : Segment::Line, corner});
  path.push_back({Segment::Close});
  return path;
}

glyphon::Path GYPathWithRect(const LXRect& r) {
  const double right = r.x + r.width, top = r.y + r.height;
  const LXPoint corners[] = {{r.x, r.y}, {right, r.y}, {right, top}, {r.x, top}};
  return GYPathWithPolygon(corners);
}

glyphon::Path GYPathWithRoundedRect(const LXRect& r, LXSize corner) {
  // Length of a Bézier handle, as a part of the radius, for the cubic curve nearest to a quarter of a circle.
  constexpr double kHandle = 0.5523;
  // Two corners share a side, so each gets at most half of it: a corner 30 wide in a rectangle 40
  // wide becomes 20.
  const double w = std::min(corner.width, r.width / 2), h = std::min(corner.height, r.height / 2);
  const double right = r.x + r.width, top = r.y + r.height;
  glyphon::Path path;
  // Rounds one corner: `around` is the sharp corner, and both handles lie on the way to it. With a
  // radius of 10, they are 5.523 from the ends of the curve.
  const auto turn = [&](LXPoint from, LXPoint around, LXPoint to) {
    const auto handle = [&](LXPoint p) {
      return LXPoint{std::lerp(p.x, around.x, kHandle), std::lerp(p.y, around.y, kHandle)};
    };
    path.push_back({path.empty() ? Segment::Move : Segment::Line, from});
    path.push_back({Segment::Curve, to, handle(from), handle(to)});
  };
  // The turns must follow one another around the rectangle, because the line that opens a turn is
  // also the side that leads to it.
  turn({right - w, r.y}, {right, r.y}, {right, r.y + h});
  turn({right, top - h}, {right, top}, {right - w, top});
  turn({r.x + w, top}, {r.x, top}, {r.x, top - h});
  turn({r.x, r.y + h}, {r.x, r.y}, {r.x + w, r.y});
  path.push_back({Segment::Close});
  return path;
}

std::optional<glyphon::Picture> GYPictureWithImage(const Ref<LXImage>& image, const LXRect& rect, size_t width,
                                                   size_t height) {
  // The pixels start out transparent. Alpha is the last of a pixel's four bytes, so `i | 3` below
  // finds it from any of them: bytes 4 to 7 all lead to 7.
  glyphon::Picture picture{rect, width, height, std::vector<uint8_t>(width * height * 4)};
  const auto context = LXBitmapContextCreate(picture.pixels.data(), bitmapOf(width, height));
  if (!LXContextDrawImage(context, {0, 0, static_cast<double>(width), static_cast<double>(height)}, image))
    return std::nullopt;
  // Premultiplied colours must not exceed their alpha: they would overflow when cairo divides by it for a PDF document.
  for (size_t i = 0; i < picture.pixels.size(); ++i)
    picture.pixels[i] = std::min(picture.pixels[i], picture.pixels[i | 3]);
  return picture;
}

Ref<LXImage> GYPageCreateImage(const glyphon::Page& page, double scale) {
  constexpr double kMostPixels = 64e6;
  const LXRect& box = page.mediaBox;
  // An empty box has to be turned away before its sides are divided by.
  if (!module() || LXRectIsEmpty(box)) return nullptr;
  // For a box of 1000 x 1000 points at a scale of 10, the side allows 32.767 and the area allows
  // 8, so the image gets 8000 x 8000 pixels.
  scale = std::min({scale, glyphon::kLongestBitmapSide / std::max(box.width, box.height),
                    std::sqrt(kMostPixels / (box.width * box.height))});
  // Rounds down, which keeps to the limits above, but leaves a very thin page at least one pixel.
  const auto side = [&](double points) { return static_cast<size_t>(std::fmax(points * scale, 1)); };
  const LXImageDescription bitmap = bitmapOf(side(box.width), side(box.height));
  uint8_t* pixels = nullptr;
  const auto data = BWData::withLength(bitmap.bytesPerRow * bitmap.height, &pixels);
  if (!data) return nullptr;
  // Opaque white, since all four bytes of a pixel are 255. The module draws over it.
  std::memset(pixels, 0xFF, data->length());
  if (!call([&](const auto& module) { return module.draw(page, scale, pixels, bitmap.width, bitmap.height); }))
    return nullptr;
  return LXImageCreate(bitmap, LXDataProviderCreateWithData(data));
}

Ref<BWData> GYDocumentCreatePDFData(const glyphon::Document& document) {
  std::string bytes;
  if (document.pages.empty() || !call([&](const auto& module) { return module.writePDF(document, bytes); }))
    return nullptr;
  // PDF data may contain zero bytes, so the length is passed along.
  return BWData::withBytes(bytes.data(), bytes.size());
}
