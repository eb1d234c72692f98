// Text as images. Fonts differ between machines, so sizes are compared with one another only.
#include "Glyphon/Text.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <filesystem>
#include <set>
#include <thread>

#include "Basework/Coder.h"
#include "Lattix/Color.h"
#include "Velorin/VLFilterGenerator.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pixels.h"

namespace {

Ref<BWAttributedString> text(const char* words, double size = 20) {
  return make<BWAttributedString>(words,
                                  BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName("Sans", size)}}));
}
Ref<VLImage> image(const char* words, double scale, double margin, VLFormat format = kVLFormatRGBA8) {
  return VLImage::imageWithAttributedString(text(words), format,
                                            {{kVLImageTextScaleFactor, scale}, {kVLImageTextPadding, margin}});
}

TEST(Text, IsDrawnInsideItsMargin) {
  for (const VLFormat format : {kVLFormatRGBA8, kVLFormatLA8, kVLFormatRGBAh}) {
    const auto i = image("Velorin", 1, 5, format);
    ASSERT_TRUE(i) << format;
    const auto width = static_cast<size_t>(i->extent().width), height = static_cast<size_t>(i->extent().height);
    const Pixels p = Pixels(width, height, kVLFormatRGBAf).render(VLContext::context(), i);
    double inside = 0, outside = 0;
    for (size_t y = 0; y < height; ++y)
      for (size_t x = 0; x < width; ++x) {
        const bool margin = x < 4 || y < 4 || x + 4 >= width || y + 4 >= height;
        (margin ? outside : inside) += static_cast<double>(p.at<float>(x, y)[3]);
        EXPECT_EQ(p.at<float>(x, y)[0], 0);
      }
    EXPECT_GT(inside, 50);
    EXPECT_EQ(outside, 0);
  }
}

TEST(Text, HasTheSizeOfItsScaleAndMargin) {
  const double bare = image("Velorin", 1, 0)->extent().width;
  const struct {
    double scale, margin, width;
  } cases[] = {{1, 3, bare + 6}, {1, 0.2, bare + 2}, {1, 500, bare + 400}, {1, -4, bare}};
  for (const auto& c : cases) EXPECT_EQ(image("Velorin", c.scale, c.margin)->extent().width, c.width) << c.margin;
  EXPECT_NEAR(image("Velorin", 2, 0)->extent().width, 2 * bare, 2);
  EXPECT_GT(image("Velorin\nVelorin", 1, 0)->extent().height, 1.5 * image("Velorin", 1, 0)->extent().height);
  EXPECT_EQ(image("Velorin\n", 1, 0)->extent().height, image("Velorin\nVelorin", 1, 0)->extent().height);
  EXPECT_FALSE(image("Velorin", -1, 0));
  EXPECT_FALSE(image("Velorin", 1e6, 0));
  EXPECT_FALSE(VLImage::imageWithAttributedString(nullptr, kVLFormatRGBA8));
}

// A larger margin must not show more of the text. If all letters fit into their lines, the image is as high as the
// lines.
TEST(Text, IsNeverCutOff) {
  const auto drawn = [](const char* words, double lineHeight, double outline, double margin) {
    const auto style = BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName("DejaVu Sans", 40)},
                                         {kGYLineHeightAttributeName, lineHeight},
                                         {kGYOutlineWidthAttributeName, outline}});
    return VLImage::imageWithAttributedString(make<BWAttributedString>(words, style), kVLFormatRGBA8,
                                              {{kVLImageTextPadding, margin}});
  };
  const auto inkOf = [](const Ref<VLImage>& i) {
    const Pixels p =
        Pixels(size_t(i->extent().width), size_t(i->extent().height), kVLFormatRGBAf).render(VLContext::context(), i);
    double ink = 0;
    for (size_t y = 0; y < p.height; ++y)
      for (size_t x = 0; x < p.width; ++x) ink += static_cast<double>(p.at<float>(x, y)[3]);
    return ink;
  };
  const struct {
    const char* words;
    double lineHeight, outline;
    bool grows;
  } cases[] = {{"Velorin", 1, 0, false}, {"Velorin", 1, 1, false},    {" ", 1, 60, false},       {"a_b", 1, 0, false},
               {"\u1ec4", 1, 0, true},   {"\u00c9ggj", 0.6, 0, true}, {"\u00c9ggj", 1, 16, true}};
  for (const auto& [words, lineHeight, outline, grows] : cases) {
    const auto bare = drawn(words, lineHeight, outline, 0);
    EXPECT_NEAR(inkOf(bare), inkOf(drawn(words, lineHeight, outline, 40)), 1) << words;
    EXPECT_EQ(bare->extent().height > drawn("x", lineHeight, 0, 0)->extent().height, grows) << words;
  }
}

// All sizes of a font share one object that draws them, on all threads. Once it has failed for one size, it fails for
// all.
TEST(Text, LettersTooLargeToDrawSpoilNoOthers) {
  const auto isDrawn = [](const char* words) {
    const Pixels p = Pixels(100, 30, kVLFormatRGBAf).render(VLContext::context(), image(words, 1, 0));
    double ink = 0;
    for (size_t y = 0; y < p.height; ++y)
      for (size_t x = 0; x < p.width; ++x) ink += static_cast<double>(p.at<float>(x, y)[3]);
    return ink > 20;
  };
  EXPECT_TRUE(isDrawn("before"));
  const struct {
    double size, scale;
    const char* next;  // a new text each time, because drawn texts are cached
  } cases[] = {{1e5, 1, "one"}, {66000, 0.1, "two"}};
  for (const auto& [size, scale, next] : cases) {
    const auto large =
        VLImage::imageWithAttributedString(text("i", size), kVLFormatRGBA8, {{kVLImageTextScaleFactor, scale}});
    if (large) Pixels(10, 10, kVLFormatRGBA8).render(VLContext::context(), large);
    EXPECT_TRUE(isDrawn(next)) << size;
  }
}

// On whole columns, small letters would be spaced unevenly, and wouldn't match their outlines. Lines of text stand on
// whole rows, like the outlines.
TEST(Text, LettersAreSpacedEquallyAtEachScale) {
  constexpr size_t kWidth = 80, kHeight = 25;
  const auto space = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto rgb = [&](double r, double g, double b) { return LXColorCreate(space, std::array{r, g, b, 1.0}); };
  struct Columns {
    std::vector<double> letters = std::vector<double>(kWidth);
    double middle = 0, middleOfAll = 0;  // from the top
  };
  const auto drawn = [&](size_t scale, double outline) {
    const auto style = BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName("Sans", 13.3)},
                                         {kGYForegroundColorAttributeName, rgb(0, 1, 0)},
                                         {kGYOutlineWidthAttributeName, outline},
                                         {kGYOutlineColorAttributeName, rgb(1, 0, 0)}});
    const auto i =
        VLImage::imageWithAttributedString(make<BWAttributedString>("illuminated", style), kVLFormatRGBA8,
                                           {{kVLImageTextScaleFactor, double(scale)}, {kVLImageTextPadding, 0}});
    const Pixels p = Pixels(kWidth * scale, kHeight * scale, kVLFormatRGBAf).render(VLContext::context(), i, {}, space);
    Columns c;
    double letters = 0, all = 0;
    for (size_t y = 0; y < p.height; ++y)
      for (size_t x = 0; x < p.width; ++x) {
        const double green = double(p.at<float>(x, y)[1]), alpha = double(p.at<float>(x, y)[3]);
        c.letters[x / scale] += green / double(scale * scale);
        letters += green, c.middle += green * (double(y) + 0.5) / double(scale);
        all += alpha, c.middleOfAll += alpha * (double(y) + 0.5) / double(scale);
      }
    c.middle /= letters, c.middleOfAll /= all;
    return c;
  };
  for (const double outline : {0, 3}) {
    const Columns small = drawn(1, outline), large = drawn(4, outline);
    EXPECT_GT(std::ranges::max(small.letters), 5);
    for (size_t x = 0; x < kWidth; ++x) EXPECT_NEAR(small.letters[x], large.letters[x], 0.5) << outline << " " << x;
    EXPECT_NEAR(small.middle - small.middleOfAll, large.middle - large.middleOfAll, 0.05) << outline;
  }
}

// Compares a word in each style by its size and its amount of ink.
TEST(Text, HasTheStylesOfItsParts) {
  const auto white = LXColorCreate(LXColorSpaceCreateWithName(kLXColorSpaceSRGB), std::array{1., 1., 1., 1.});
  struct Drawn {
    double width, height, ink, black;
  };
  const auto drawn = [](const char* words, const Ref<BWDictionary>& style) {
    style->set(kGYFontAttributeName, GYFontCreateWithName("Sans", 40));
    const auto i = VLImage::imageWithAttributedString(make<BWAttributedString>(words, style), kVLFormatRGBA8,
                                                      {{kVLImageTextPadding, 2}});
    Drawn d{i->extent().width, i->extent().height, 0, 0};
    const Pixels p = Pixels(size_t(d.width), size_t(d.height), kVLFormatRGBAf).render(VLContext::context(), i);
    for (size_t y = 0; y < p.height; ++y)
      for (size_t x = 0; x < p.width; ++x) {
        const float* c = p.at<float>(x, y);
        d.ink += static_cast<double>(c[3]);
        d.black += static_cast<double>(c[3] - c[0]);
      }
    return d;
  };
  const auto plain = drawn("HIH", make<BWDictionary>());
  EXPECT_GT(drawn("HIH", {{kGYUnderlineAttributeName, 1}}).ink, plain.ink + plain.width / 2);
  EXPECT_GT(drawn("HIH", {{kGYUnderlineAttributeName, 2}}).ink, plain.ink + 1.5 * plain.width);
  EXPECT_NEAR(drawn("HIH", {{kGYLetterSpacingAttributeName, 10}}).width, plain.width + 30, 11);
  EXPECT_GT(drawn("HIH", {{kGYBackgroundColorAttributeName, white}}).ink, 0.8 * plain.width * plain.height);
  EXPECT_NEAR(drawn("HIH", {{kGYBackgroundColorAttributeName, white}}).black, plain.black, 0.1 * plain.black);
  const auto hollow = drawn("HIH", {{kGYOutlineWidthAttributeName, 1}});
  EXPECT_TRUE(hollow.ink > 0.1 * plain.ink && hollow.ink < 0.8 * plain.ink) << hollow.ink << " of " << plain.ink;
  for (const auto& ground : {Ref<LXColor>(), white}) {
    const auto framed = drawn("HIH", {{kGYOutlineWidthAttributeName, 8},
                                      {kGYOutlineColorAttributeName, white},
                                      {kGYBackgroundColorAttributeName, ground}});
    EXPECT_GT(framed.ink, 1.5 * plain.ink);
    EXPECT_GT(framed.black, 0.95 * plain.black);  // the letters are drawn over the outline
  }
  const double lines = drawn("H\nH", make<BWDictionary>()).height;
  EXPECT_NEAR(drawn("H\nH", {{kGYLineHeightAttributeName, 2}}).height, 2 * lines, 6);
}

// Letters of one word may differ in colour and outline, without changing its spacing.
TEST(Text, AWordOfManyStylesIsSpacedAsOne) {
  const auto space = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto rgb = [&](double r, double g, double b) { return LXColorCreate(space, std::array{r, g, b, 1.0}); };
  const auto run = [&](const char* words, const Ref<LXColor>& color, double outline) {
    return BWAttributedString::Run{words, BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName("Sans", 40)},
                                                            {kGYForegroundColorAttributeName, color},
                                                            {kGYOutlineWidthAttributeName, outline},
                                                            {kGYOutlineColorAttributeName, rgb(0, 0, 1)}})};
  };
  // How much ink of each colour stands in each column.
  const auto columnsOf = [&](std::vector<BWAttributedString::Run> runs) {
    const auto i = VLImage::imageWithAttributedString(make<BWAttributedString>(std::move(runs)), kVLFormatRGBA8,
                                                      {{kVLImageTextPadding, 4}});
    const Pixels p = Pixels(200, 60, kVLFormatRGBAf).render(VLContext::context(), i, {}, space);
    std::vector<std::array<double, 3>> columns(p.width);
    for (size_t y = 0; y < p.height; ++y)
      for (size_t x = 0; x < p.width; ++x)
        for (size_t c = 0; c < 3; ++c) columns[x][c] += double(p.at<float>(x, y)[c]);
    return columns;
  };
  const auto red = rgb(1, 0, 0), green = rgb(0, 1, 0);
  const auto one = columnsOf({run("AVAVA", red, 0)});
  const auto colors = columnsOf({run("A", red, 0), run("V", green, 0), run("AV", red, 0), run("A", green, 0)});
  const auto outlined = columnsOf({run("AVA", red, 0), run("VA", red, 2)});
  double blue = 0;
  for (size_t x = 0; x < one.size(); ++x) {
    EXPECT_NEAR(colors[x][0] + colors[x][1], one[x][0], 0.5) << x;
    if (x < 60) EXPECT_EQ(outlined[x][2], 0) << x;
    blue += outlined[x][2];
  }
  EXPECT_GT(blue, 50);
}

TEST(Text, BackgroundsOfLinesAndWordsHaveNoGaps) {
  const auto black = LXColorCreate(LXColorSpaceCreateWithName(kLXColorSpaceSRGB), std::array{0., 0., 0., 1.});
  for (const double size : {13.0, 13.3, 17.0, 20.0}) {
    const auto style = BWDictionary::of(
        {{kGYFontAttributeName, GYFontCreateWithName("Sans", size)}, {kGYBackgroundColorAttributeName, black}});
    const auto i =
        VLImage::imageWithAttributedString(make<BWAttributedString>("Call \u0418\u0432\u0430\u043d\ntoday at 8", style),
                                           kVLFormatRGBA8, {{kVLImageTextPadding, 0}});
    const LXRect inside = LXRectInset(i->extent(), 2, 2);
    const Pixels p = Pixels(size_t(inside.width / 2), size_t(inside.height), kVLFormatRGBAf)
                         .render(VLContext::context(), i, {inside.x, inside.y});
    for (size_t y = 0; y < p.height; ++y)
      for (size_t x = 0; x < p.width; ++x) ASSERT_EQ(p.at<float>(x, y)[3], 1) << size << ": " << x << ", " << y;
  }
}

// Brand colours must have exact values.
TEST(Text, ColorsKeepTheirExactValues) {
  const int colors[][3] = {{230, 0, 45}, {0, 240, 255}, {0, 170, 0}, {19, 227, 2}, {250, 251, 254}};
  std::set<uint64_t> digests;
  constexpr std::pair<const char*, bool> kSpaces[] = {{kLXColorSpaceSRGB, true},  // which the generator's space holds
                                                      {kLXColorSpaceDisplayP3, true},
                                                      {kLXColorSpaceAdobeRGB1998, false},
                                                      {kLXColorSpaceITUR_2020, false}};
  for (const auto& [name, generated] : kSpaces)
    for (const auto& [r, g, b] : colors) {
      const auto space = LXColorSpaceCreateWithName(name);
      const auto color = LXColorCreate(space, std::array{r / 255., g / 255., b / 255., 1.});
      const auto string = make<BWAttributedString>("HIH", BWDictionary::of({{kGYBackgroundColorAttributeName, color}}));
      const auto expectColor = [&](const Ref<VLImage>& i) {
        const Pixels p = Pixels(1, 1, kVLFormatRGBA8).render(VLContext::context(), i, {4, 4}, space);
        const auto* got = p.at<uint8_t>(0, 0);
        EXPECT_TRUE(got[0] == r && got[1] == g && got[2] == b && got[3] == 255)
            << name << ": " << r << ' ' << g << ' ' << b << " became " << int(got[0]) << ' ' << int(got[1]) << ' '
            << int(got[2]);
      };
      const auto drawn = VLImage::imageWithAttributedString(
          string, kVLFormatRGBA8, {{kVLImageColorSpace, space}, {kVLImageTextScaleFactor, 4}});
      expectColor(drawn);
      digests.insert(drawn->digest());
      if (generated)
        expectColor(
            VLFilter::filterWithName("VLAttributedTextImageGenerator", {{"inputText", string}, {"inputScaleFactor", 4}})
                ->outputImage());
    }
  EXPECT_EQ(digests.size(), 20u);
}

TEST(Text, LinesAreAligned) {
  const auto leftOf = [](const char* alignment, const char* lastLine = "I") {
    const auto style = alignment ? BWDictionary::of({{kGYAlignmentAttributeName, alignment}}) : nullptr;
    const auto text = make<BWAttributedString>(std::string("HHHHHHHHHHHH\n") + lastLine, style);
    const auto i = VLImage::imageWithAttributedString(text, kVLFormatLA8);
    const Pixels p =
        Pixels(size_t(i->extent().width), size_t(i->extent().height), kVLFormatRGBAf).render(VLContext::context(), i);
    for (size_t x = 0; x < p.width; ++x)
      for (size_t y = p.height * 5 / 8; y < p.height; ++y)
        if (p.at<float>(x, y)[3] > 0.3f) return double(x) / double(p.width);
    return -1.;
  };
  EXPECT_LT(leftOf("left"), 0.2);
  EXPECT_NEAR(leftOf("center"), 0.5, 0.1);
  EXPECT_GT(leftOf("right"), 0.8);
  const char* hebrew = "\u05d5";
  EXPECT_LT(leftOf("left", hebrew), 0.2);
  EXPECT_GT(leftOf("right", hebrew), 0.8);
  EXPECT_GT(leftOf(nullptr, hebrew), 0.8) << "is where such a line begins";
}

TEST(Text, ComesBackFromArchivesWithItsStyles) {
  const auto rose = LXColorCreate(LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3), std::array{1., 0.2, 0.5, 0.75});
  const auto styled = make<BWAttributedString>(std::vector<BWAttributedString::Run>{
      {"Ve", {{kGYFontAttributeName, GYFontCreateWithName("Sans", 20.25)}, {kGYForegroundColorAttributeName, rose}}},
      {"lo\n", nullptr},
      {"rin", {{kGYUnderlineAttributeName, 2}, {kGYAlignmentAttributeName, "right"}}}});
  const auto back = [](const auto& object) { return bwUnarchivedObject({&object->isa()}, *bwArchivedData(object)); };
  EXPECT_TRUE(bwEqual(back(styled).get(), styled.get())) << back(styled)->description();
  EXPECT_TRUE(bwEqual(back(rose).get(), rose.get()));

  const auto filter = VLFilter::filterWithName("VLAttributedTextImageGenerator", {{"inputText", styled}});
  const auto textOf = [](const Ref<BWObject>& f) { return as<VLFilter>(f)->valueForKey("inputText"); };
  EXPECT_TRUE(bwEqual(textOf(back(filter)).get(), styled.get()));
  const auto generator = make<VLFilterGenerator>();
  generator->exportKey(kVLOutputImageKey, filter, "");
  const auto stored = as<VLFilterGenerator>(back(generator));
  ASSERT_TRUE(stored);
  EXPECT_TRUE(bwEqual(textOf(stored->exportedKeys().at(0).second.at(0).object).get(), styled.get()));

  Ref<BWError> error;
  EXPECT_FALSE(bwArchivedData(make<BWAttributedString>("a", BWDictionary::of({{"picture", filter}})), &error));
  EXPECT_NE(error->localizedDescription().find("\"picture\""), std::string::npos) << error->localizedDescription();
}

TEST(Text, WarnsAboutWhatItCannotDo) {
  const LogCapture log;
  const auto string = make<BWAttributedString>(
      "a", BWDictionary::of({{"GYShadow", 1}, {kGYUnderlineAttributeName, "yes"}, {kGYLineHeightAttributeName, 1}}));
  EXPECT_TRUE(VLImage::imageWithAttributedString(string, kVLFormatRGBA8));
  EXPECT_TRUE(log.has("no attribute \"GYShadow\"") && !log.has("GYLineHeight")) << log.text();
  EXPECT_TRUE(log.has("\"GYUnderline\" takes a number from 0 to 2")) << log.text();
  EXPECT_FALSE(image(std::string(5000, 'W').c_str(), 1, 0));
  EXPECT_TRUE(log.has("the text is too large")) << log.text();

  const auto lines = [](int count) {
    std::string text;
    while (count-- > 0) text += "\r\n";
    return make<BWAttributedString>(text, nullptr);
  };
  const auto sizes = [](int count) {
    std::vector<BWAttributedString::Run> runs;
    while (count-- > 0)
      runs.push_back(
          {"a", BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName("Sans", 10 + count / 10.0)}})});
    return make<BWAttributedString>(runs);
  };
  for (const auto& most : {lines(5000), sizes(500)}) EXPECT_TRUE(GYFrameCreate(most));
  for (const auto& tooMuch : {lines(5001), sizes(501)}) {
    Ref<BWError> error;
    EXPECT_FALSE(GYFrameCreate(tooMuch, &error));
    EXPECT_EQ(error->localizedDescription(), "The text has more than 5,000 lines, or more than 500 fonts and sizes.");
  }
}

TEST(Text, HasNoImageWithoutFonts) {
  const auto isNone = [] {
    const TestFolder folder;
    setenv("FONTCONFIG_FILE", folder.write("fonts.conf", "<fontconfig/>").c_str(), true);
    const LogCapture log;
    return !image("Velorin", 1, 5) && log.has("There are no fonts");
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // fonts are looked for once in a process
  EXPECT_EXIT(_exit(isNone()), testing::ExitedWithCode(1), "");
}

// Each thread opens fonts of its own. The sanitizers need a descriptor to look at memory.
#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)
TEST(Text, IsDrawnAgainOnceThereAreFileDescriptors) {
  const LogCapture log;
  const auto before = image("Velorin", 1, 5);
  ASSERT_TRUE(before);
  rlimit usual{};
  getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit none{0, usual.rlim_max};
  std::thread([&] {
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_FALSE(image("Velorin", 1, 5));
    setrlimit(RLIMIT_NOFILE, &usual);
    const auto after = image("Velorin", 1, 5);
    ASSERT_TRUE(after);
    EXPECT_TRUE(LXRectEqualToRect(after->extent(), before->extent()));
  }).join();
}
#endif

double widthOf(const char* words, const char* font) {
  return VLFilter::filterWithName("VLTextImageGenerator",
                                  {{"inputText", words}, {"inputFontName", font}, {"inputFontSize", 50}})
      ->outputImage()
      ->extent()
      .width;
}

TEST(Text, FontsAreFoundByTheirPostScriptNames) {
  const auto widthIn = [](const char* font) { return widthOf("minimum", font); };
  EXPECT_EQ(widthIn("DejaVuSerif-Bold"), widthIn("DejaVu Serif Bold"));
  EXPECT_NE(widthIn("DejaVuSerif-Bold"), widthIn("DejaVu Serif"));
  EXPECT_NE(widthIn("DejaVuSerif-Bold"), widthIn("DejaVu Sans Bold"));
  EXPECT_EQ(widthIn("NotInstalled-BoldOblique"), widthIn("NotInstalled Bold Oblique"));
  EXPECT_EQ(widthIn("Times New Roman"), widthIn("Times"));
  EXPECT_EQ(widthIn("Times New Roman Bold"), widthIn("Times-Bold"));
}

// A missing font must be replaced by one with letters. In a symbol font, all characters are almost equally wide.
TEST(Text, IsLegibleWithoutItsFont) {
  for (const char* font : {"Impact", "Cooper Std Bold", "NotInstalled"})
    EXPECT_LT(2 * widthOf("iiii", font), widthOf("mmmm", font)) << font;
}

std::string fontFile(const char* name) {
  for (const auto& entry : std::filesystem::recursive_directory_iterator("/usr/share/fonts"))
    if (entry.path().filename() == name) return entry.path().string();
  return {};
}

// Makes these the only installed fonts. Call this before the process draws any text.
void installOnly(const TestFolder& folder, const std::vector<std::string>& files, const std::string& rules = "") {
  for (const auto& file : files) std::filesystem::copy(file, folder.path);
  const std::string config = "<fontconfig><dir>" + folder.path.string() + "</dir>" + rules + "</fontconfig>";
  setenv("FONTCONFIG_FILE", folder.write("fonts.conf", config).c_str(), true);
}

TEST(Text, FamiliesMayEndWithStylesAndNumbers) {
  const std::string sans = fontFile("DejaVuSans.ttf"), serif = fontFile("DejaVuSerif.ttf");
  if (sans.empty() || serif.empty()) GTEST_SKIP();
  const auto isFound = [&](const std::string& family) {
    const TestFolder folder;
    installOnly(folder, {sans, serif},
                R"(<match target="scan"><test name="family"><string>DejaVu Serif</string></test>)"
                R"(<edit name="family" mode="assign"><string>)" +
                    family + "</string></edit></match>");
    return widthOf("minimum", family.c_str()) > widthOf("minimum", "DejaVu Sans");
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (const char* family : {"Clean Sans 3", "Studio Black"})
    EXPECT_EXIT(_exit(isFound(family)), testing::ExitedWithCode(1), "") << family;
}

TEST(Text, FontsMayBeAddedAtAnyTime) {
  const std::string sans = fontFile("DejaVuSans.ttf"), serif = fontFile("DejaVuSerif.ttf");
  if (sans.empty() || serif.empty()) GTEST_SKIP();
  const auto isFound = [&] {
    const TestFolder folder;
    installOnly(folder, {sans});
    const double before = widthOf("minimum", "DejaVu Serif");
    const auto add = reinterpret_cast<int (*)(void*, const char*)>(
        dlsym(dlopen("libfontconfig.so.1", RTLD_NOW), "FcConfigAppFontAddFile"));
    return add(nullptr, serif.c_str()) && widthOf("minimum", "DejaVu Serif") > before;
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(_exit(isFound()), testing::ExitedWithCode(1), "");
}

TEST(Text, HasADigestOfItsContentAndSize) {
  EXPECT_EQ(image("a", 1, 1)->digest(), image("a", 1, 1)->digest());
  EXPECT_NE(image("a", 1, 1)->digest(), image("b", 1, 1)->digest());
  EXPECT_NE(image("a", 1, 1)->digest(), image("a", 1.001, 1)->digest());
  EXPECT_NE(image("a", 1, 1)->digest(), image("a", 1, 2)->digest());
  EXPECT_NE(image("a", 1, 1)->digest(), VLImage::imageWithAttributedString(text("a", 21), kVLFormatRGBA8)->digest());
}

}  // namespace
