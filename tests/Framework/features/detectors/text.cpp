// Lines of text, on pages whose words are set one by one, so that their boxes are known.
#include <sstream>

#include "scenes.h"

namespace {

// `expectWords` unpacks the members by position, so their order matters.
struct Word {
  std::string text;
  LXRect box;
};

// The bounding box of the pixels that aren't transparent.
LXRect inkOf(const Ref<VLImage>& image) {
  // The context is created on the first call, shared by later ones and never destroyed, so nothing
  // is torn down when the program exits.
  static const auto& context = *new auto(VLContext::context());
  const LXRect e = image->extent();
  const auto width = static_cast<size_t>(e.width), height = static_cast<size_t>(e.height);
  std::vector<std::array<uint8_t, 4>> pixels(width * height);
  // Rows are packed without padding, which lets the loop below derive column and row from a single
  // index.
  context->render(image, pixels.data(), 4 * width, e, kVLFormatRGBA8, nullptr);
  // The union with a null rectangle is the other rectangle, so an image without ink returns
  // LXRectNull. Alpha up to 100 is ignored to keep faint edge pixels from widening the box. Rows
  // count from the top but y points up: in an image 50 wide and 20 high at the origin, index 120
  // is column 20 of row 2, at y = 17.
  LXRect ink = LXRectNull;
  for (size_t i = 0; i < pixels.size(); i++)
    if (pixels[i][3] > 100) ink = LXRectUnion(ink, {e.x + i % width, e.y + (height - 1 - i / width), 1, 1});
  return ink;
}

struct Page {
  Ref<VLImage> image = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 480, 200});
  std::vector<Word> words;

  // Returns the page itself so that calls can be chained. On a temporary `Page()` the result has
  // to be copied within the same statement, as the tests do; a reference to it would dangle.
  // `words` grows in the order of the calls, so lines must be written from top to bottom for
  // `expectWords`.
  Page& write(const std::string& line, double y, double size = 16) {
    std::istringstream stream(line);
    double x = 20;
    for (std::string word; stream >> word;) {
      const auto font = BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName("DejaVu Sans", size)}});
      // The word is moved to its place before it is measured, so its box is in page coordinates.
      // It is measured alone, as the page behind it is opaque and would count as ink.
      const auto print = VLImage::imageWithAttributedString(make<BWAttributedString>(word, font), kVLFormatRGBA8)
                             ->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y));
      words.push_back({word, inkOf(print)});
      image = print->imageByCompositingOverImage(image);
      // The next word starts from the right edge of the visible ink, plus a gap that grows with
      // the font: 6 pixels at size 16, 12 at size 30.
      x = LXRectGetMaxX(words.back().box) + std::round(0.4 * size);
    }
    return *this;
  }
};

// The lines are 20 pixels apart.
Page paragraph() {
  return Page()
      .write("The quick brown fox jumps over the lazy dog", 150)
      .write("while seven wizards mix 250 strange potions", 130)
      .write("and every judge keeps quiet about them.", 110);
}

std::vector<Ref<VLTextFeature>> linesIn(const Ref<VLImage>& image, const Ref<BWDictionary>& options = nullptr) {
  return allAs<VLTextFeature>(VLDetector::detectorOfType(VLDetectorTypeText)->featuresInImage(image, options));
}

// No lines give an empty string, which the tests use to expect that nothing was read.
std::string textOf(const std::vector<Ref<VLTextFeature>>& lines) {
  std::string text;
  for (const auto& line : lines) text += (text.empty() ? "" : "|") + line->messageString()->str();
  return text;
}

// The shared area divided by the area covered by either. Two squares of 10 pixels that are 2 apart
// share 80 of 120, or 0.67, and pass the limit of 0.6 in `expectWords`. With 3 apart it is 70 of
// 130, or 0.54, and they fail.
double overlap(const LXRect& a, const LXRect& b) {
  const auto area = [](const LXRect& r) { return r.width * r.height; };
  const double both = area(LXRectIntersection(a, b));
  return both / (area(a) + area(b) - both);
}

// Compares the words found with those of the page, pairwise and in reading order. `place` is the
// transform that took the page to the searched image.
void expectWords(const Page& page, const LXAffineTransform& place, const std::vector<Ref<VLTextFeature>>& lines) {
  std::vector<Ref<VLTextFeature>> words;
  for (const auto& line : lines)
    for (const auto& word : allAs<VLTextFeature>(line->subFeatures())) {
      // The margin allows for rounding in the bounds of lines and words.
      EXPECT_TRUE(LXRectContainsRect(LXRectInset(line->bounds(), -0.01, -0.01), word->bounds()));
      words.push_back(word);
    }
  // Must come before the loop, which uses one index for both lists. A failure leaves only this
  // function, and the calling test goes on with its next case.
  ASSERT_EQ(words.size(), page.words.size()) << textOf(lines);
  for (size_t i = 0; i < words.size(); i++) {
    const auto& [text, box] = page.words[i];
    EXPECT_EQ(words[i]->messageString()->str(), text);
    EXPECT_GT(overlap(words[i]->bounds(), LXRectApplyAffineTransform(box, place)), 0.6) << text;
    // Taken back to the page, the corners can be compared with the upright box. This shows whether
    // the top left is that of the text as it is read, which the bounds can't tell for turned or
    // mirrored pages. The limit of 5 is in page pixels, whatever the scale.
    const auto back = LXAffineTransformInvert(place);
    EXPECT_LT(distance(words[i]->topLeft() * back, {box.x, LXRectGetMaxY(box)}), 5) << text;
    EXPECT_LT(distance(words[i]->bottomRight() * back, {LXRectGetMaxX(box), box.y}), 5) << text;
  }
}

}  // namespace

TEST(Text, WordsAreReadAndPlacedInEveryOrientation) {
  const Page page = paragraph();
  for (int orientation = 1; orientation <= 8; orientation++) {
    SCOPED_TRACE(orientation);
    // The library's transform turns a stored image upright, and here the opposite is needed.
    // Orientations 6 and 8 are quarter turns that undo each other, so they are swapped; the other
    // six undo themselves. The shift moves the extent away from the origin, so that positions have
    // to respect it.
    const auto place = page.image->imageTransformForOrientation(orientation == 6   ? 8
                                                                : orientation == 8 ? 6
                                                                                   : orientation) *
                       LXAffineTransformMakeTranslation(100, -50);
    expectWords(page, place,
                linesIn(page.image->imageByApplyingTransform(place), {{VLDetectorImageOrientation, orientation}}));
  }
}

TEST(Text, LargeSlantedAndLightPrintIsRead) {
  const Page page = paragraph();
  // Turning by 0.2 radians is about 11 degrees. The words' boxes go through the same transform in
  // `expectWords`.
  const auto large = LXAffineTransformMakeScale(5, 5),
             slanted = LXAffineTransformMakeRotation(0.2) * LXAffineTransformMakeScale(1.5, 1.5);
  for (const auto& place : {large, slanted}) {
    // A turned page doesn't fill its extent. White is put behind it, so that the empty corners
    // look like paper, and the result is cropped to the extent again.
    const auto placed = page.image->imageByApplyingTransform(place);
    expectWords(
        page, place,
        linesIn(placed->imageByCompositingOverImage(VLImage::whiteImage())->imageByCroppingToRect(placed->extent())));
  }
  const auto light = Page().write("Light on dark", 100, 24);
  EXPECT_EQ(textOf(linesIn(light.image->imageByApplyingFilter("VLColorInvert"))), "Light on dark");
}

// Applications straighten a page by the slope of its lines.
TEST(Text, LinesHaveTheSlopeOfTheirText) {
  const auto page = Page().write("File Edit View Help", 150).write("Invoice 2026-0117", 100, 24).write("Menu", 40, 24);
  // 0.6 degrees are 0.0105 radians, more than the tolerance of 0.009 below, so a detector that
  // calls every nearly level line level would fail.
  for (const double degrees : {-3.0, 0.0, 0.6}) {
    const double slope = degrees / 180 * std::numbers::pi;
    // Clamping repeats the edge pixels outwards and has to precede the turn; otherwise the corners
    // of the cropped image would be empty. The crop then makes the image finite again.
    const auto turned = page.image->imageByClampingToExtent()
                            ->imageByApplyingTransform(LXAffineTransformMakeRotation(slope))
                            ->imageByCroppingToRect({0, 0, 480, 230});
    const auto lines = linesIn(turned);
    EXPECT_EQ(lines.size(), 3u) << textOf(lines);
    for (const auto& line : lines) {
      // The slope is taken along the bottom edge from left to right, so swapped corners would show
      // as a half turn.
      const LXPoint left = line->bottomLeft(), right = line->bottomRight();
      EXPECT_NEAR(std::atan2(right.y - left.y, right.x - left.x), slope, 0.009) << textOf({line}) << degrees;
    }
  }
}

// Hard cases: capitals as high as their line, and bold ones that cover more than half of it. Others have a single
// descender, or large words that stand far apart.
TEST(Text, HeadlinesAreRead) {
  const struct {
    const char *font, *words;
    double size;
  } cases[] = {{"Sans", "SUMMER PARTY 2026", 44},  {"Serif Bold", "SUMMER PARTY 2026", 44},
               {"Sans Bold", "WARNING", 80},       {"Sans", "Printed on nothing", 60},
               {"Sans Mono", "ocean nothing", 60}, {"Sans Bold", "simple type", 60}};
  for (const auto& c : cases) {
    const auto font = BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName(c.font, c.size)}});
    const auto print = VLImage::imageWithAttributedString(make<BWAttributedString>(c.words, font), kVLFormatRGBA8);
    // A negative inset enlarges the rectangle, which leaves a margin as wide as the font size on
    // every side.
    const LXRect page = LXRectInset(print->extent(), -c.size, -c.size);
    EXPECT_EQ(textOf(linesIn(print->imageByCompositingOverImage(VLImage::whiteImage())->imageByCroppingToRect(page))),
              c.words);
  }
}

TEST(Text, LinesThatAreCutOffEndAtTheEdge) {
  const Page page = Page().write("jumps over dogs", 100, 30).write("while it rains again", 50, 30);
  for (const double above : {-3, -1, 1}) {
    // Word 3 is "while", the first of the second line, which has no descender. The extent starts 3
    // pixels or 1 pixel below its ink, or 1 pixel above its lower edge, while the g in "again"
    // reaches further down and is cut.
    const LXRect extent{0, page.words[3].box.y + above, 480, 120};
    const auto lines = linesIn(page.image->imageByCroppingToRect(extent));
    ASSERT_EQ(lines.size(), 2u) << above;
    // `lines[1]` is the lower line. Its bounds must not extend past the crop, although the letters
    // would.
    EXPECT_TRUE(LXRectContainsRect(extent, lines[1]->bounds())) << lines[1]->debugDescription();
    EXPECT_TRUE(LXRectContainsPoint(LXRectInset(extent, -0.01, -0.01), lines[1]->bottomRight()));
  }
}

TEST(Text, OptionsActOnOneSearchOnly) {
  const auto image = Page().write("Big café", 120, 40).write("small print", 40).image;
  // The limit lies between the two lines: 0.12 of the page's height of 200 is 24 pixels, and the
  // fonts have sizes 40 and 16.
  const auto detector = VLDetector::detectorOfType(VLDetectorTypeText, nullptr, {{VLDetectorMinFeatureSize, 0.12}});
  // All cases share one detector, in this order. The last has no options and must give what the
  // detector's own limit allows, which proves that the earlier searches left nothing behind. Extra
  // characters add to the language's set: é is still read when only x is named.
  const std::pair<Ref<BWDictionary>, std::string> cases[] = {
      {{{VLDetectorMinFeatureSize, 0}}, "Big café|small print"},
      {{{VLDetectorDetectDiacritics, false}}, "Big cafe"},
      {{{VLDetectorLanguage, VLDetectorLanguageASCII}, {VLDetectorExtraCharacters, "é"}}, "Big café"},
      {{{VLDetectorLanguage, VLDetectorLanguageSwedish}}, "Big café"},
      {{{VLDetectorExtraCharacters, "x"}}, "Big café"},
      {{{VLDetectorMinFeatureSize, 0.5}}, ""},
      {nullptr, "Big café"},
  };
  for (const auto& [options, text] : cases)
    EXPECT_EQ(textOf(allAs<VLTextFeature>(detector->featuresInImage(image, options))), text) << options->description();

  // Which ASCII characters replace the é is left open, so only the beginning and the character
  // range are checked. `linesIn` makes a new detector without the size limit, so the small line is
  // part of this text too.
  const std::string ascii = textOf(linesIn(image, {{VLDetectorLanguage, VLDetectorLanguageASCII}}));
  EXPECT_TRUE(ascii.starts_with("Big caf") && std::ranges::all_of(ascii, isascii)) << ascii;
  // `at` throws if no line was found, where an index would be undefined behavior. The list of
  // words must be present but empty.
  EXPECT_EQ(linesIn(image, {{VLDetectorReturnSubFeatures, false}}).at(0)->subFeatures()->count(), 0u);
}

TEST(Text, UnreadableTextIsLeftOutIfShortOrOnRequest) {
  const auto image = Page().write("plain words", 140, 24).write("жфщюя ШЩЖФЮ ψξζλ", 80, 24).write("ЖЩ", 20, 24).image;
  // Three lines are written. The long one in foreign letters is still reported as a line, and the
  // short one is not.
  EXPECT_EQ(linesIn(image).size(), 2u);
  EXPECT_EQ(textOf(linesIn(image, {{VLTextDetectorMinimizeFalseDetections, true}})), "plain words");
  EXPECT_EQ(textOf(linesIn(showcase::photo()->imageByCroppingToRect(kHead))), "");
  // The crop holds both eyes. Enlarged five times to 455 pixels, its details are as large as
  // print, and still nothing may be read.
  const auto eyesAndNose = showcase::photo()->imageByCroppingToRect({170, 364, 91, 91});
  EXPECT_EQ(textOf(linesIn(eyesAndNose->imageByApplyingTransform(LXAffineTransformMakeScale(5, 5)))), "");
  const auto marks = Page().write("= = =", 140, 24).write("Room 42", 80, 24).image;
  // A line of mere signs counts as text by default and is dropped only on request, while digits
  // next to a word remain.
  EXPECT_EQ(linesIn(marks).size(), 2u) << textOf(linesIn(marks));
  EXPECT_EQ(textOf(linesIn(marks, {{VLTextDetectorMinimizeFalseDetections, true}})), "Room 42");
}
