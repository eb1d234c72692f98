// Everyday tasks, a function for each. Writes the results to the current folder:
//
//   recipes photo.jpg logo.png mask.png
#include <Velorin/Velorin.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <numbers>
#include <string>
#include <vector>

// The limits go to the reader as options, so the photo arrives small and upright, with its HDR
// range already mapped to SDR. The result is null for a file that can't be read, which
// contactSheet relies on.
static Ref<VLImage> thumbnail(const std::string& path, int side) {
  return VLImage::imageWithContentsOfFile(path, {{kLXImageSourceThumbnailMaxPixelSize, side},
                                                 {kVLImageApplyOrientationProperty, true},
                                                 {kVLImageToneMapHDRtoSDR, true}});
}

// The small image that the file itself carries, if it is large enough. It may still show what was cropped or covered.
static Ref<VLImage> quickThumbnail(const std::string& path, int side) {
  auto source = LXImageSourceCreateWithURL(BWURL::fileURLWithPath(path));
  auto own = LXImageSourceCreateThumbnailAtIndex(source, 0);
  double longer = std::max(own->width(), own->height());
  // Below this line the scale is at most 1, so a small picture is never enlarged. With side 100,
  // an own picture of 160 x 120 is scaled by 0.625 to 100 x 75, and one of 80 x 60 is passed over
  // for thumbnail().
  if (longer < side) return thumbnail(path, side);
  // The orientation is read from the properties of the photo and applied here, because the bare
  // pixels of the small picture come without it. Turning doesn't change the longer side, so the
  // scale holds for both directions.
  auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
  return VLImage::imageWithLXImage(own)
      ->imageByApplyingOrientation((*properties)["Orientation"]->intValue())
      ->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", side / longer}});
}

static Ref<VLImage> contactSheet(const std::vector<std::string>& paths, int columns, int side) {
  // The division rounds up, so a last row that isn't full still gets its place: 3 paths in 2
  // columns give (3 + 1) / 2 = 2 rows. A step is one square and the gap of 10 pixels after it.
  const int rows = (int(paths.size()) + columns - 1) / columns, step = side + 10;
  auto sheet = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 10. + columns * step, 10. + rows * step});
  for (int i = 0; i < int(paths.size()); i++) {
    // Four times the side leaves enough pixels for the crop to a square: up to a proportion of 4
    // to 1, the shorter side still has at least `side` pixels.
    auto photo = thumbnail(paths[i], 4 * side);
    // The index has already moved on, so a file that can't be read leaves a white cell and the
    // others keep their places.
    if (!photo) continue;
    // Rows are counted from the top but y grows upwards, hence the reversed row. With 3 photos, 2
    // columns and side 100, photo 0 lands at (10, 120) and photo 2 at (10, 10).
    int x = 10 + i % columns * step, y = 10 + (rows - 1 - i / columns) * step;
    auto square = VLVector::vectorWithX(side, side);
    sheet = photo->imageByApplyingFilter("VLStretchCrop", {{"inputSize", square}, {"inputCropAmount", 1}})
                ->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y))
                ->imageByCompositingOverImage(sheet);
  }
  // The sheet gets an empty dictionary, so nothing that belongs to a single photo is passed on
  // with the whole.
  return sheet->imageBySettingProperties(make<BWDictionary>());
}

// Breaks lines at spaces, so that none is wider than `limit` pixels.
static std::string inLines(std::string words, const Ref<BWDictionary>& style, double limit) {
  // Measures by laying out the text in its real style, so the answer fits the font and also the
  // outline, if there is one. Each call makes an image, which is the main cost of this function.
  const auto isTooLong = [&](const std::string& line) {
    auto text = VLImage::imageWithAttributedString(make<BWAttributedString>(line, style), kVLFormatRGBA8);
    return text->extent().width > limit;
  };
  // `start` is where the current line begins, `space` the last place where it could be broken. A
  // break replaces one character by another, so the indices stay valid.
  size_t start = 0, space = 0;
  // Runs one past the last character, so that the end of the text counts as a break and the last
  // word is measured too.
  for (size_t i = 0; i <= words.size(); i++) {
    if (i < words.size() && words[i] != ' ' && words[i] != '\n') continue;
    // Breaks at the previous space once the word after it no longer fits. If five letters fit, "aa
    // bb cc" is too long at the end, so the space at 5 becomes a line break and `start` 6. The new
    // line then holds a single word, so it needs no second check. A word that is too wide by
    // itself stays whole, because `space` isn't beyond `start`.
    if (space > start && isTooLong(words.substr(start, i - start))) words[space] = '\n', start = space + 1;
    // A line break that was in the text already starts a new line as well. At the end of the text
    // this reads the terminating zero, which std::string permits.
    if (words[i] == '\n') start = i + 1;
    space = i;
  }
  return words;
}

static Ref<VLImage> captioned(const Ref<VLImage>& photo, const std::string& words) {
  auto frame = photo->extent();
  // Sizes follow the shorter side, so a caption looks alike on upright and wide photos. For 4800 x
  // 3200 the letters are 200 pixels high and the margin is 107.
  double side = std::min(frame.width, frame.height), height = side / 16, margin = std::round(side / 30);
  auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  Ref<BWDictionary> style = {{kGYFontAttributeName, GYFontCreateWithName("Sans Bold", height)},
                             {kGYForegroundColorAttributeName, LXColorCreate(sRGB, std::vector{1.0, 1.0, 1.0, 1.0})},
                             {kGYOutlineColorAttributeName, LXColorCreate(sRGB, std::vector{0.0, 0.0, 0.0, 1.0})},
                             {kGYOutlineWidthAttributeName, height / 8}};
  auto room = LXRectInset(frame, margin, margin);
  auto lines = make<BWAttributedString>(inLines(words, style, room.width), style);
  auto text = VLImage::imageWithAttributedString(lines, kVLFormatRGBA8);
  // Wrapping can't help against a single long word or too many lines, so the text is shrunk until
  // it fits both ways. The 1.0 keeps short captions from being enlarged.
  double scale = std::min({1.0, room.width / text->extent().width, room.height / text->extent().height});
  // Scales and moves in one step: the lower left corner of the text goes to the corner of the room
  // inside the margins. The properties are set last, so that the result has those of the photo.
  return text->imageByApplyingTransform({scale, 0, 0, scale, room.x, room.y})
      ->imageByCompositingOverImage(photo)
      ->imageBySettingProperties(photo->properties());
}

// Makes a card with the words below the photo. Width and height are in millimetres.
static Ref<VLImage> card(const Ref<VLImage>& photo, const std::string& words, double width, double height) {
  // All lengths below are in pixels. At 300 dpi a millimetre is about 11.81 pixels and a point
  // 4.17. The bleed is a border of 3 mm on each side that is cut off after printing, so the photo
  // must reach into it.
  const double dpi = 300, mm = dpi / 25.4, point = dpi / 72, bleed = 3 * mm;
  // Rounded to whole pixels, so that no edge is half covered. A card of 60 x 90 mm becomes 780 x
  // 1134 pixels, of which the lower 378 are for the words.
  const LXRect page{0, 0, std::round(width * mm + 2 * bleed), std::round(height * mm + 2 * bleed)};
  const double below = std::round(page.height / 3);
  auto top = VLVector::vectorWithX(page.width, page.height - below);
  auto picture = photo->imageByApplyingFilter("VLStretchCrop", {{"inputSize", top}, {"inputCropAmount", 1}});

  // Leaves 5 mm free on both sides of the finished card, measured from the cut and not from the
  // edge of the page.
  const double room = (width - 10) * mm;
  Ref<VLImage> text;
  double size = 14 * point;
  // Tries sizes from 14 points downwards, each a tenth smaller. Lines are broken anew each time,
  // because smaller letters fit more words in a line. `size` is already the next one when the
  // condition is checked, so the last try is at about 4.4 points, the twelfth, and its text is
  // used even if it is still too large.
  do {
    Ref<BWDictionary> style = {{kGYFontAttributeName, GYFontCreateWithName("Serif", size)},
                               {kGYAlignmentAttributeName, "center"}};
    auto lines = make<BWAttributedString>(inLines(words, style, room), style);
    text = VLImage::imageWithAttributedString(lines, kVLFormatRGBA8);
    size *= 0.9;
  } while (size > 4 * point && (text->extent().width > room || text->extent().height > below - 3 * bleed));
  double x = std::round((page.width - text->extent().width) / 2);
  // Centres the words between the lower cut, at `bleed`, and the photo, at `below`. The middle is
  // (below + bleed) / 2, from which half the height of the text is taken.
  double y = std::round((below + bleed - text->extent().height) / 2);

  // From front to back: words, photo, white page. The resolution must be stored along with the
  // pixels, or a printer couldn't tell the size: 780 pixels at 300 dpi are 66 mm, the 60 of the
  // card and twice the bleed.
  return text->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y))
      ->imageByCompositingOverImage(picture->imageByApplyingTransform(LXAffineTransformMakeTranslation(0, below)))
      ->imageByCompositingOverImage(VLImage::whiteImage()->imageByCroppingToRect(page))
      ->imageBySettingAlphaOneInExtent(page)
      ->imageBySettingProperties(Ref<BWDictionary>{{kLXImagePropertyDPIWidth, dpi}, {kLXImagePropertyDPIHeight, dpi}});
}

static Ref<VLImage> watermarked(const Ref<VLImage>& photo, const Ref<VLImage>& logo) {
  auto frame = photo->extent(), size = logo->extent();
  // A third of the largest size that would fit. A logo of 400 x 200 on a photo of 4800 x 3200 fits
  // 12 times in width and 16 times in height, so it is drawn at 4 times its size, 1600 x 800.
  double scale = std::min(frame.width / size.width, frame.height / size.height) / 3;
  double margin = std::round(std::min(frame.width, frame.height) / 30);
  // Puts the logo into the lower right corner. Scaling is about the origin, so the logo's own
  // corner moves too and its scaled position is subtracted. Using the frame's edges instead of its
  // size makes this work for a cropped photo, whose extent doesn't start at 0.
  double x = LXRectGetMaxX(frame) - margin - scale * LXRectGetMaxX(size);
  double y = frame.y + margin - scale * size.y;
  return logo->imageByApplyingFilter("VLOpacity", {{"inputOpacity", 0.5}})
      ->imageByApplyingTransform({scale, 0, 0, scale, x, y})
      ->imageByCompositingOverImage(photo)
      ->imageBySettingProperties(photo->properties());
}

static Ref<VLImage> described(const Ref<VLImage>& photo, const std::string& title, const std::string& keyword) {
  auto properties = photo->properties() ? photo->properties() : make<BWDictionary>();
  auto metadata = as<LXImageMetadata>((*properties)[kLXImagePropertyMetadata]);
  // These are Dublin Core names. The subject is a list there, so the keyword is written to its
  // first element.
  auto texts = LXImageMetadataCreateWithValues("http://purl.org/dc/elements/1.1/", "dc",
                                               {{"title", title}, {"subject[0]", keyword}});
  // Adds the tags to the metadata that the photo has, one after the other, so that its other
  // entries are kept. Each call returns new metadata, which the next one extends.
  for (auto& tag : texts->tags()) metadata = LXImageMetadataCreateWithTag(metadata, tag);
  properties->set(kLXImagePropertyMetadata, metadata);
  return photo->imageBySettingProperties(properties);
}

// Returns the photo's own colour space, or sRGB if 8 bits are too few for its range of brightness.
static Ref<LXColorSpace> spaceForJPEG(const Ref<VLImage>& photo) {
  auto space = photo->colorSpace();
  bool bright = LXColorSpaceIsHDR(space) || LXColorSpaceUsesExtendedRange(space);
  // A space that can only describe input, as some profiles do, is replaced as well, since nothing
  // can be written in it.
  return LXColorSpaceSupportsOutput(space) && !bright ? space : LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
}

static void convert(const Ref<VLContext>& context, const std::vector<std::string>& paths) {
  for (const std::string& path : paths) {
    auto photo = VLImage::imageWithContentsOfFile(path);
    auto page = VLImage::whiteImage()->imageByCroppingToRect(photo->extent());
    // The ending is added, not exchanged: a.png becomes a.png.jpg. So a.png and a.tif in one list
    // don't overwrite each other's result.
    auto url = BWURL::fileURLWithPath(path + ".jpg");
    if (!photo ||
        !context->writeJPEGRepresentationOfImage(photo->imageByCompositingOverImage(page), url, spaceForJPEG(photo)))
      std::fprintf(stderr, "%s can't be converted.\n", path.c_str());
  }
}

static Ref<VLImage> grayOutside(const Ref<VLImage>& photo, const std::string& path) {
  // The mask holds amounts, not colours, so it is read without conversion. It must be turned like
  // the photo, or it would lie across it.
  auto mask = VLImage::imageWithContentsOfFile(
      path, {{kVLImageColorSpace, BWNull::null()}, {kVLImageApplyOrientationProperty, true}});
  auto frame = photo->extent(), own = mask->extent();
  // Stretches the mask over the photo, whatever its size: 1000 x 500 over 4000 x 3000 is scaled by
  // 4 and by 6. The proportions may change, so a mask should have those of the photo. The shift is
  // right for a mask that starts at 0, as one from a file does.
  auto fitting =
      mask->imageByApplyingTransform({frame.width / own.width, 0, 0, frame.height / own.height, frame.x, frame.y});
  auto gray = photo->imageByApplyingFilter("VLPhotoEffectTonal");
  return photo->imageByApplyingFilter("VLBlendWithMask", {{"inputBackgroundImage", gray}, {"inputMaskImage", fitting}});
}

static Ref<VLImage> elsewhere(const Ref<VLImage>& photo, const Ref<VLImage>& place) {
  auto people = photo->imageByApplyingFilter("VLPersonSegmentation");
  auto frame = photo->extent(), small = people->extent();
  // The mask of the people has a size of its own, so it is scaled to the photo, as in grayOutside.
  auto mask = people->imageByApplyingTransform(
      {frame.width / small.width, 0, 0, frame.height / small.height, frame.x, frame.y});
  auto size = VLVector::vectorWithX(frame.width, frame.height);
  // The new background is cropped to the photo's size without distortion, then moved to where the
  // photo lies, because the extent of a cropped photo may start elsewhere.
  auto ground = place->imageByApplyingFilter("VLStretchCrop", {{"inputSize", size}, {"inputCropAmount", 1}})
                    ->imageByApplyingTransform(LXAffineTransformMakeTranslation(frame.x, frame.y));
  return photo->imageByApplyingFilter("VLBlendWithRedMask",
                                      {{"inputBackgroundImage", ground}, {"inputMaskImage", mask}});
}

// Blurs the photo without the opaque parts of `hidden`, and fills these with the colours around them.
static Ref<VLImage> surroundings(const Ref<VLImage>& photo, const Ref<VLImage>& hidden, double radius) {
  // Makes the hidden parts transparent. Colours are multiplied by alpha, so these parts add
  // nothing to the blur, neither colour nor alpha.
  auto rest = photo->imageByApplyingFilter("VLSourceOutCompositing", {{"inputBackgroundImage", hidden}});
  // Dividing by the blurred alpha gives the average of the visible pixels alone. If a quarter of
  // the blur falls on visible pixels of 0.8, the sum is 0.2 and alpha 0.25, which gives 0.8 again.
  // This also keeps the borders of the photo from getting dark. The radius must reach into the
  // middle of the hidden part, or there is nothing to divide.
  return rest->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", radius}})
      ->imageByApplyingFilter("VLUnpremultiply")
      ->imageBySettingAlphaOneInExtent(photo->extent());
}

// Blurs the background of `people`, who were cut out of the photo.
static Ref<VLImage> softBehind(const Ref<VLImage>& photo, const Ref<VLImage>& people, double radius) {
  // The people are left out of the blur, so their colours don't spread as a halo around them. They
  // are then laid over it, sharp.
  auto soft = surroundings(photo, people, radius);
  return people->imageByCompositingOverImage(soft)->imageByCroppingToRect(photo->extent());
}

// Fills the spot with the colours around it, and with the texture that the photo has at the distance `aside`.
static Ref<VLImage> withoutSpot(const Ref<VLImage>& photo, const Ref<VLImage>& spot, double radius, LXPoint aside) {
  // Near divided by blurred is the texture without its colour: 1 on an even surface, 1.1 where a
  // pixel of 0.33 lies in surroundings of 0.3. Multiplied by a soft colour of 0.5 this gives 0.55.
  // The limits prevent a division by zero and glaring dots in dark places. The kernel is static,
  // so it is compiled at the first call only.
  static const auto textured = VLColorKernel::kernelWithString(R"(
    kernel vec4 textured(__sample soft, __sample near, __sample blurred) {
      return vec4(soft.rgb * min(near.rgb / max(blurred.rgb, 0.001), 4.0), 1.0);
    })");
  // Moves the photo back by `aside`, so that each pixel sees the one at that distance. The
  // distance must lead out of the spot, or the spot itself would serve as texture. Beyond the
  // border the outermost pixels are repeated.
  auto near = photo->imageByClampingToExtent()->imageByApplyingTransform({1, 0, 0, 1, -aside.x, -aside.y});
  auto blurred = near->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", radius}});
  auto filling = textured->applyWithExtent(photo->extent(), {surroundings(photo, spot, radius), near, blurred});
  // Cuts the filling to the shape of the spot, then lays it on the photo, whose alpha is kept. A
  // spot with a soft edge therefore blends in.
  return filling->imageByApplyingFilter("VLSourceInCompositing", {{"inputBackgroundImage", spot}})
      ->imageByApplyingFilter("VLSourceAtopCompositing", {{"inputBackgroundImage", photo}});
}

static Ref<VLImage> rounded(const Ref<VLImage>& photo, double radius) {
  auto shape = VLFilter::filterWithName("VLRoundedRectangleGenerator",
                                        {{"inputExtent", photo->extent()}, {"inputRadius", radius}});
  // Keeps the photo where the shape is opaque. White goes behind the corners, since a JPEG file
  // can't store transparency.
  auto round = photo->imageByApplyingFilter("VLSourceInCompositing", {{"inputBackgroundImage", shape->outputImage()}});
  return round->imageByCompositingOverImage(VLImage::whiteImage()->imageByCroppingToRect(photo->extent()));
}

// Renders a rectangle of an image into memory of its own.
static Ref<VLImage> copied(const Ref<VLContext>& context, const Ref<VLImage>& image, const LXRect& part) {
  auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  // Four half floats make 8 bytes per pixel. The rectangle needs whole coordinates, because the
  // casts drop fractions.
  size_t width = size_t(part.width), height = size_t(part.height), rowBytes = 8 * width;
  std::vector<uint8_t> pixels(rowBytes * height);
  context->render(image, pixels.data(), ptrdiff_t(rowBytes), part, kVLFormatRGBAh, linear);
  // The same linear space is used for writing and reading, so the values come back as they were,
  // also those outside 0 to 1. A bitmap starts at 0, so it is moved back to where the part was.
  return VLImage::imageWithBitmapData(BWData::withBytes(pixels.data(), pixels.size()), rowBytes,
                                      {part.width, part.height}, kVLFormatRGBAh, linear)
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(part.x, part.y));
}

// Draws a stroke of the brush. Returns the old pixels of its rectangle, for undo.
static Ref<VLImage> paint(const Ref<VLContext>& context, const Ref<VLImageAccumulator>& canvas,
                          const Ref<VLImage>& brush, const std::vector<LXPoint>& points) {
  // Must be fetched before the first dab, as it is the state that undo returns to. Its pixels are
  // rendered only at the end, when the changed rectangle is known.
  auto before = canvas->image();
  // The null rectangle is the neutral start for a union. An empty one at 0, 0 could draw the
  // origin into the result.
  LXRect changed = LXRectNull;
  for (auto point : points) {
    auto dab = brush->imageByApplyingTransform(LXAffineTransformMakeTranslation(point.x, point.y));
    // Each dab goes over the result of the one before. The second argument limits the update to
    // the dab, as nothing else changes.
    canvas->setImage(dab->imageByCompositingOverImage(canvas->image()), dab->extent());
    changed = LXRectUnion(changed, dab->extent());
  }
  // Dabs may hang over the border: those at x = 0, 15 and 30 with a brush from -10 to 10 cover -10
  // to 40, of which 0 to 40 are on the canvas.
  return copied(context, before, LXRectIntersection(changed, canvas->extent()));
}

// Shows `edited` where a stroke of the brush covers the photo.
static Ref<VLImage> brushed(const Ref<VLImage>& photo, const Ref<VLImage>& edited, const Ref<VLImage>& brush,
                            const std::vector<LXPoint>& points) {
  LXRect part = LXRectNull;
  for (auto point : points) part = LXRectUnion(part, LXRectOffset(brush->extent(), point.x, point.y));
  // The size of the accumulator is fixed when it is made, so the whole stroke is measured first.
  // It is widened to whole pixels and cut to the photo, which keeps the mask as small as the
  // stroke.
  part = LXRectIntersection(LXRectIntegral(part), photo->extent());
  auto stroke = VLImageAccumulator::imageAccumulatorWithExtent(part, kVLFormatRGBA8);
  for (auto point : points) {
    auto dab = brush->imageByApplyingTransform(LXAffineTransformMakeTranslation(point.x, point.y));
    stroke->setImage(dab->imageByCompositingOverImage(stroke->image()), dab->extent());
  }
  // Only the alpha of the stroke counts, not the colour of the brush. Beyond the small mask alpha
  // is 0, so the photo stays as it is.
  return edited->imageByApplyingFilter("VLBlendWithAlphaMask",
                                       {{"inputBackgroundImage", photo}, {"inputMaskImage", stroke->image()}});
}

static Ref<VLImage> redInGray(const Ref<VLImage>& photo) {
  // Measures how far red exceeds the stronger of the other two, as a share of red, so that dark
  // reds count like bright ones. For (0.8, 0.1, 0.05) that is 0.875, which keeps about 93 % of the
  // colour. Orange, (0.8, 0.3, 0.05), has 0.625 and turns gray. The 0.001 avoids a division by
  // zero in black.
  static const auto onlyRed = VLColorKernel::kernelWithString(R"(
    kernel vec4 onlyRed(__sample s) {
      float gray = dot(s.rgb, vec3(0.2126, 0.7152, 0.0722));
      float red = smoothstep(0.75, 0.9, (s.r - max(s.g, s.b)) / max(s.r, 0.001));
      return vec4(mix(vec3(gray), s.rgb, red), s.a);
    })");
  return onlyRed->applyWithExtent(photo->extent(), {photo});
}

static Ref<VLImage> withoutScreen(const Ref<VLImage>& photo, const Ref<VLColor>& green) {
  // The excess of green, compared with that of the screen, tells how much screen is in a pixel.
  // With a screen of (0.1, 0.5, 0.1), a pixel of (0.25, 0.45, 0.25) has 0.2 / 0.4, so half is
  // taken away. That leaves 0.2 in each channel at alpha 0.5, which is gray of 0.4. The screen's
  // green must be above its red and blue. No colour may exceed alpha, as colours are multiplied by
  // it.
  static const auto key = VLColorKernel::kernelWithString(R"(
    kernel vec4 key(__sample s, __color screen) {
      float part = (s.g - max(s.r, s.b)) / (screen.g - max(screen.r, screen.b));
      float green = clamp(part, 0.0, 1.0), alpha = max(s.a - green, 0.0);
      return vec4(clamp(s.rgb - green * screen.rgb, 0.0, alpha), alpha);
    })");
  // Limits green that the screen reflects onto the subject. Inside, where near.a is 1, green may
  // reach the larger of red and blue. At the edge, where it is 0, only their average: for (0.4,
  // 0.45, 0.2) that is 0.3 instead of 0.4.
  static const auto edge = VLColorKernel::kernelWithString(R"(
    kernel vec4 edge(__sample s, __sample near) {
      float most = mix(0.5 * (s.r + s.b), max(s.r, s.b), near.a);
      return vec4(s.r, min(s.g, most), s.b, s.a);
    })");
  auto cut = key->applyWithExtent(photo->extent(), {photo, green});
  // The smallest alpha within 3 pixels tells whether an edge is close. Repeating the border pixels
  // keeps the border of the photo from counting as one.
  auto near = cut->imageByClampingToExtent()->imageByApplyingFilter("VLMorphologyMinimum", {{"inputRadius", 3}});
  return edge->applyWithExtent(photo->extent(), {cut, near});
}

static Ref<VLImage> withoutPaper(const Ref<VLImage>& photo, const Ref<VLColor>& paper, double gap) {
  // Gives how much of the paper's light is missing, in the channel where most is. Differences
  // below about 0.057 become 0, so that noise and faint shadows vanish, while 1 stays 1. Every
  // channel of the paper must be above 0.
  static const auto difference = VLColorKernel::kernelWithString(R"(
    kernel vec4 difference(__sample s, __color paper) {
      vec3 part = 1.0 - s.rgb / paper.rgb;
      return vec4(vec3(clamp(1.06 * max(max(part.r, part.g), part.b) - 0.06, 0.0, 1.0)), 1.0);
    })");
  // Takes the paper's share out of half covered pixels: 0.6 on paper of 0.9 with alpha 0.5 leaves
  // 0.15, which is a colour of 0.3. Pixels in filled places stay opaque even if they look like
  // paper.
  static const auto cut = VLColorKernel::kernelWithString(R"(
    kernel vec4 cut(__sample s, __sample seen, __sample filled, __color paper) {
      float alpha = s.a * max(seen.r, smoothstep(0.6, 0.8, filled.r));
      return vec4(clamp(s.rgb - (1.0 - alpha) * paper.rgb, 0.0, alpha), alpha);
    })");
  auto seen = difference->applyWithExtent(photo->extent(), {photo, paper});
  // Growing by `gap` closes holes in the object where no pixel is farther than that from it, such
  // as a white label. Shrinking by 2 more keeps the filled area inside the outline, so the soft
  // edge is decided by `seen` alone.
  auto filled = seen->imageByClampingToExtent()
                    ->imageByApplyingFilter("VLMorphologyMaximum", {{"inputRadius", gap}})
                    ->imageByApplyingFilter("VLMorphologyMinimum", {{"inputRadius", gap + 2}});
  return cut->applyWithExtent(photo->extent(), {photo, seen, filled, paper});
}

// `noise` is the difference between pixels of one colour, from 0 to 1 in the values that files store.
static Ref<VLImage> denoised(const Ref<VLImage>& photo, double noise) {
  // The filter compares values on the curve that files use, because `noise` is given in these.
  // Differences up to about three times the noise are smoothed, 0.06 for a noise of 0.02, and
  // larger ones are kept as edges.
  return photo->imageByApplyingFilter("VLLinearToSRGBToneCurve")
      ->imageByApplyingFilter("VLCheapBilateral", {{"inputSigmaSpace", 2}, {"inputSigmaRange", 3 * noise}})
      ->imageByApplyingFilter("VLSRGBToneCurveToLinear");
}

static Ref<VLImage> equalized(const Ref<VLContext>& context, const Ref<VLImage>& photo) {
  const int count = 256;
  // Counts on the sRGB curve, so that the 256 steps are those of the curves below. Counted in
  // linear values, most dark tones would share a few steps.
  auto tones =
      photo->imageByApplyingFilter("VLLinearToSRGBToneCurve")
          ->imageByApplyingFilter("VLAreaHistogram", {{"inputExtent", photo->extent()}, {"inputCount", count}});
  std::vector<std::array<float, 4>> shares(count);
  // These are shares, not colours, so they are read without a colour space, which would change
  // them. An entry has four floats, 16 bytes.
  context->render(tones, shares.data(), 16 * count, tones->extent(), kVLFormatRGBAf, Ref<LXColorSpace>());
  std::vector<std::array<float, 3>> curves(count);
  for (int c = 0; c < 3; c++) {
    float darkest = 0, sum = 0;
    for (int i = 0; i < count; i++) {
      // Follows the entries until the first that isn't empty, and then keeps its share.
      if (!sum) darkest = shares[i][c];
      sum += shares[i][c];
      // Maps the darkest tone that occurs to 0 and the brightest to 1. Shares of 0.2, 0.3 and 0.5
      // give 0, 0.375 and 1. If nearly all pixels have one tone, the divisor would be close to 0,
      // so that tone is left as it is.
      curves[i][c] = darkest < 0.999 ? (sum - darkest) / (1 - darkest) : i / (count - 1.0);
    }
  }
  auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  return photo->imageByApplyingFilter(
      "VLColorCurves", {{"inputCurvesData", BWData::withBytes(curves.data(), 12 * count)}, {"inputColorSpace", sRGB}});
}

static Ref<VLImage> laidStraight(const Ref<VLContext>& context, const Ref<VLImage>& page) {
  std::vector<double> slopes;
  for (auto& feature : *VLDetector::detectorOfType(VLDetectorTypeText, context)->featuresInImage(page)) {
    auto line = as<VLTextFeature>(feature);
    if (line->messageString()->str().size() < 8) continue;  // too short to tell
    auto left = line->bottomLeft(), right = line->bottomRight();
    // Only the deviation from the nearest right angle counts, from -45 to 45 degrees. A line at 92
    // degrees counts as 2, so text that runs upwards doesn't turn the page.
    slopes.push_back(std::remainder(std::atan2(right.y - left.y, right.x - left.x), std::numbers::pi / 2));
  }
  if (slopes.empty()) return page;
  auto middle = slopes.begin() + slopes.size() / 2;
  // Takes the median, which a few wrong lines don't move: of 1, 2 and 40 degrees it is 2, where
  // the average would be 14.
  std::nth_element(slopes.begin(), middle, slopes.end());
  double x = LXRectGetMidX(page->extent()), y = LXRectGetMidY(page->extent());
  // Turns about the centre: the translation by -x, -y takes effect before the rotation, and the
  // next step moves the page back. The repeated border fills the corners that turning uncovers,
  // and must be cropped, as it is endless.
  return page->imageByClampingToExtent()
      ->imageByApplyingTransform(LXAffineTransformTranslate(LXAffineTransformMakeRotation(-*middle), -x, -y))
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y))
      ->imageByCroppingToRect(page->extent());
}

// Returns the pixel that a measuring filter, such as VLAreaAverage, computes of a rectangle, in linear values.
static std::array<float, 4> measured(const Ref<VLContext>& context, const Ref<VLImage>& photo, const char* filter,
                                     const LXRect& rect) {
  auto pixel = photo->imageByApplyingFilter(filter, {{"inputExtent", rect}});
  std::array<float, 4> color;
  // The extended space keeps values above 1, which compressed() needs to find the brightest one.
  auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  context->render(pixel, color.data(), sizeof color, pixel->extent(), kVLFormatRGBAf, linear);
  return color;
}

static Ref<VLImage> balanced(const Ref<VLContext>& context, const Ref<VLImage>& photo, const LXRect& card) {
  auto [r, g, b, a] = measured(context, photo, "VLAreaAverage", card);
  // The square root stands for the curve of files, roughly: a linear 0.25 becomes 0.5, where sRGB
  // has 0.54.
  auto gray = VLVector::vectorWithValues({std::sqrt(r), std::sqrt(g), std::sqrt(b)});
  return photo->imageByApplyingFilter("VLTemperatureAndTint", {{"inputNeutral", gray}});
}

static Ref<VLImage> compressed(const Ref<VLContext>& context, const Ref<VLImage>& bright) {
  // The filter takes the maximum of each channel, so the largest of the three is the brightest
  // value anywhere. A white of 1 that was raised by 2 EV gives a headroom of 4.
  auto [r, g, b, a] = measured(context, bright, "VLAreaMaximum", bright->extent());
  return bright->imageByApplyingFilter("VLToneMapHeadroom", {{"inputSourceHeadroom", std::max({r, g, b})}});
}

// Makes a video frame over existing memory in the layout NV12, with the matrix of HD videos.
static Ref<DQPixelBuffer> frameOver(void* memory, size_t width, size_t height, size_t bytesPerRow) {
  // The frame uses the caller's memory, which must outlive it and hold the whole layout: a plane
  // of brightness, then one of half the height with pairs of Cb and Cr. Rows may be longer than
  // the picture is wide.
  auto layout = PlexaLayout(width, height, bytesPerRow, '420v').value();
  layout.clientAddress = memory;
  auto frame = DQPixelBufferCreateWithPlexa(PlexaCreate(layout));
  frame->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_709_2);
  return frame;
}

static Ref<VLImage> nextFrame(const Ref<DQPixelBuffer>& frame, const std::function<void()>& capture) {
  // The lock must enclose everything that the CPU writes, so `capture` runs here and is done
  // before the image is made.
  PlexaLock(frame->plexa(), 0);
  capture();
  PlexaUnlock(frame->plexa(), 0);
  return VLImage::imageWithDQPixelBuffer(frame);
}

// Reads frames in ffmpeg's layout nv12 from `video`, and writes the filtered ones to `edited`.
static void editVideo(const Ref<VLContext>& context, FILE* video, FILE* edited, size_t width, size_t height) {
  // One buffer each for the frame read and the frame written, used again for all frames. Rows are
  // `width` bytes long without padding, as in the stream, so a frame can be read and written in
  // one piece.
  std::vector<char> seen(PlexaLayout(width, height, width, '420v').value().allocSize), made(seen.size());
  auto from = frameOver(seen.data(), width, height, width), to = frameOver(made.data(), width, height, width);
  for (bool more = true;;) {
    // Reads a whole frame or ends the loop. A part of a frame at the end of the stream is dropped,
    // and the image made from it is never rendered.
    auto image = nextFrame(from, [&] { more = std::fread(seen.data(), seen.size(), 1, video) == 1; });
    if (!more) break;
    auto result = image->imageByApplyingFilter("VLSepiaTone")->imageByCompositingOverImage(VLImage::clearImage());
    context->render(result, to);
    // Locked again before the CPU reads what was rendered. Writing to the file has to stay between
    // lock and unlock.
    PlexaLock(to->plexa(), kPlexaLockReadOnly);
    std::fwrite(made.data(), made.size(), 1, edited);
    PlexaUnlock(to->plexa(), kPlexaLockReadOnly);
  }
}

static Ref<VLImage> beforeAndAfter(const Ref<VLImage>& photo, const Ref<VLImage>& edited) {
  LXRect left = photo->extent(), right = left;
  // Whole pixels on the left, the rest on the right, so that the seam is sharp: a width of 641 is
  // split into 320 and 321.
  left.width = std::floor(left.width / 2);
  right.x += left.width, right.width -= left.width;
  return edited->imageByCroppingToRect(right)->imageByCompositingOverImage(photo->imageByCroppingToRect(left));
}

// Draws 60 frames while a slider moves. Returns the time for one in milliseconds.
static double preview(const Ref<VLContext>& context, const Ref<VLImage>& small, const Ref<LXColorSpace>& screen) {
  const size_t width = size_t(small->extent().width), height = size_t(small->extent().height);
  std::vector<uint8_t> window(4 * width * height);
  // One filter serves all frames and only its number changes, so that the program compiled for the
  // first draw can be used again.
  const auto filter = VLFilter::filterWithName("VLColorControls", {{kVLInputImageKey, small}});
  const auto draw = [&](double slider) {
    filter->setValue(slider, "inputSaturation");
    context->render(filter->outputImage(), window.data(), 4 * width, small->extent(), kVLFormatBGRA8, screen);
  };
  draw(0);  // compiles the program
  const auto start = std::chrono::steady_clock::now();
  for (int frame = 1; frame <= 60; frame++) draw(frame / 30.0);
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count() / 60;
}

int main(int count, char** words) {
  if (count != 4) return std::fprintf(stderr, "recipes <photo> <logo> <mask>\n"), 2;
  const auto context = VLContext::context();
  const auto photo = VLImage::imageWithContentsOfFile(
      words[1], {{kVLImageApplyOrientationProperty, true}, {kVLImageToneMapHDRtoSDR, true}});
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const bool isGray = LXColorSpaceGetModel(photo->colorSpace()) == kLXColorSpaceModelMonochrome;
  const auto space = isGray ? sRGB : spaceForJPEG(photo);  // the results of a gray photo have colours
  // Ends the whole program at the first file that can't be written.
  const auto write = [&](const char* name, const Ref<VLImage>& image) {
    if (!context->writeJPEGRepresentationOfImage(image, BWURL::fileURLWithPath(name), space))
      std::fprintf(stderr, "%s can't be written.\n", name), std::exit(1);
  };
  write("thumbnail.jpg", thumbnail(words[1], 320));
  write("quick.jpg", quickThumbnail(words[1], 100));
  write("sheet.jpg", contactSheet({words[1], words[2], words[3]}, 2, 100));
  write("caption.jpg", captioned(photo, "A summer by the sea"));
  write("card.jpg",
        card(photo,
             "Many happy returns of the day, and come and see us soon! The garden is in full bloom, and the "
             "boat waits at the jetty.",
             60, 90));
  const auto logo = VLImage::imageWithContentsOfFile(words[2]);
  write("watermark.jpg", watermarked(photo, logo));
  write("described.jpg", described(photo, "Summer", "flowers"));
  write("mask.jpg", grayOutside(photo, words[3]));
  write("elsewhere.jpg", elsewhere(photo, VLImage::whiteImage()->imageByCroppingToRect({0, 0, 64, 48})));
  const LXRect left{0, 0, photo->extent().width / 2, photo->extent().height};
  const LXRect right{left.width, 0, left.width, left.height};
  // The right half doesn't start at x = 0, so this shows that mask and logo follow the extent of
  // the photo.
  write("half.jpg", watermarked(grayOutside(photo->imageByCroppingToRect(right), words[3]), logo));
  write("soft.jpg", softBehind(beforeAndAfter(photo, VLImage::whiteImage()), photo->imageByCroppingToRect(left), 12));
  write("rounded.jpg", rounded(photo, photo->extent().width / 8));
  const auto canvas = VLImageAccumulator::imageAccumulatorWithExtent(photo->extent(), kVLFormatRGBAh);
  canvas->setImage(photo);
  // The brush lies around the origin, so that a point of the stroke is the centre of its dab.
  const auto brush = VLImage::redImage()->imageByCroppingToRect({-10, -10, 20, 20});
  const auto undo = paint(context, canvas, brush, {{0, 100}, {15, 100}, {30, 100}});
  write("painted.jpg", canvas->image());
  // Puts back only the rectangle that the stroke changed.
  canvas->setImage(undo, undo->extent());
  write("undone.jpg", canvas->image());
  const auto lighter = photo->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 1}});
  write("brushed.jpg", brushed(photo, lighter, brush, {{0, 100}, {15, 100}, {30, 100}}));
  write("red.jpg", redInGray(photo));
  const auto green = VLColor::colorWithRed(0.2, 0.7, 0.3);
  const auto hair =
      VLFilter::filterWithName("VLCircleGenerator", {{"inputCenter", LXPoint{192, 256}},
                                                     {"inputRadius", 40},
                                                     {"inputEdgeBlur", 5},
                                                     {"inputColor", VLColor::colorWithRed(0.75, 0.6, 0.35)}});
  const auto screen = hair->outputImage()->imageByCompositingOverImage(
      VLImage::imageWithColor(green)->imageByCroppingToRect(photo->extent()));
  // The backgrounds are 20 pixels higher than the photo, so a strip without any photo can be
  // compared with the places that were cut out.
  LXRect wall = photo->extent();
  wall.height += 20;
  write("keyed.jpg", withoutScreen(beforeAndAfter(photo, screen), green)
                         ->imageByCompositingOverImage(VLImage::whiteImage()->imageByCroppingToRect(wall)));
  const auto paper = VLColor::colorWithRed(0.96, 0.96, 0.96);
  const auto disc = [](double radius, const Ref<VLColor>& color) {
    const auto circle = VLFilter::filterWithName(
        "VLCircleGenerator", {{"inputCenter", LXPoint{128, 256}}, {"inputRadius", radius}, {"inputColor", color}});
    return circle->outputImage();
  };
  // The small disc has the colour of the paper, so it looks like a hole in the ball. Its radius of
  // 12 is below the gap of 16, so withoutPaper fills it.
  const auto ball = disc(12, paper)->imageByCompositingOverImage(disc(80, VLColor::colorWithRed(0.9, 0.4, 0.1)));
  const auto shot =
      ball->imageByCompositingOverImage(VLImage::imageWithColor(paper))->imageByCroppingToRect(photo->extent());
  write("product.jpg",
        withoutPaper(shot, paper, 16)->imageByCompositingOverImage(VLImage::blueImage()->imageByCroppingToRect(wall)));
  const auto dusty = disc(12, VLColor::colorWithRed(0, 0, 0))->imageByCompositingOverImage(shot);
  // The spot, 15, is a little larger than the dust, 12. The texture comes from 25 to 55 pixels
  // beside the centre, which is still on the ball with its radius of 80.
  write("spotless.jpg", withoutSpot(dusty, disc(15, VLColor::colorWithRed(1, 1, 1)), 5, {40, 0}));
  write("denoised.jpg", denoised(photo, 0.02));
  write("equalized.jpg", equalized(context, photo));
  write("straight.jpg", laidStraight(context, photo));
  // From here on the name means this rectangle and hides the function card().
  const LXRect card{0, 0, 20, 20};
  // The gray patch is tinted together with the photo, so that balanced() has something to measure
  // that should be neutral.
  const auto warm =
      VLImage::grayImage()->imageByCroppingToRect(card)->imageByCompositingOverImage(photo)->imageByApplyingFilter(
          "VLWhitePointAdjust", {{"inputColor", VLColor::colorWithRed(1, 0.9, 0.7)}});
  write("balanced.jpg", balanced(context, warm, card));
  write("compressed.jpg", compressed(context, photo->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 2}})));
  std::vector<uint8_t> camera(768 * 480 * 3 / 2);
  write("frame.jpg", nextFrame(frameOver(camera.data(), 640, 480, 768), [&] {
          // Rows of 768 bytes for 640 pixels, as cameras often pad them. In the HD matrix, Y 63
          // with Cb 102 and Cr 240 is pure red: Y gives 54.7 and Cr adds about 201.
          std::fill_n(camera.begin(), 768 * 480, 63);
          for (size_t i = 768 * 480; i < camera.size(); i += 2) camera[i] = 102, camera[i + 1] = 240;
        }));
  FILE *video = std::tmpfile(), *edited = std::tmpfile();
  for (int i = 0; i < 2; i++) {
    // Writes two frames without the padding. That needs no copying row by row, because all bytes
    // of brightness are equal, and so are all pairs of colour.
    std::fwrite(camera.data(), 640 * 480, 1, video);
    std::fwrite(&camera[768 * 480], 640 * 240, 1, video);
  }
  std::rewind(video);
  editVideo(context, video, edited, 640, 480);
  // Skips the first frame, which has 640 * 720 bytes, to show the second. C also demands a change
  // of position between writing and reading the same stream, as with the rewind above.
  std::fseek(edited, 640 * 720, SEEK_SET);
  write("video.jpg", nextFrame(frameOver(camera.data(), 640, 480, 640), [&] {
          if (!std::fread(camera.data(), 640 * 720, 1, edited)) std::exit(1);
        }));
  write("compared.jpg", beforeAndAfter(photo, photo->imageByApplyingFilter("VLSepiaTone")));
  write("cut.jpg", beforeAndAfter(shot, withoutPaper(shot, paper, 16)));
  convert(context, {words[1], words[2]});
  std::printf("%.1f ms for a frame of the preview\n", preview(context, thumbnail(words[1], 1200), sRGB));
}
