// Barcodes that the library draws, read by another library or by its own detector.
#define ZX_USE_UTF8
#include <ZXing/ReadBarcode.h>

#include "scenes.h"
#include "support/log-capture.h"
#include "support/pixels.h"

namespace {

// Only the size of the extent is used here, and its origin is not passed on. That is why read()
// moves its image to the origin before it calls this. A fraction in the size is cut off by the
// casts.
Pixels pixelsOf(const Ref<VLImage>& image) {
  const LXRect extent = image->extent();
  return Pixels(static_cast<size_t>(extent.width), static_cast<size_t>(extent.height), kVLFormatL8)
      .render(VLContext::context(), image);
}

// Reads the code after drawing it on gray at three times its size.
ZXing::Result read(const Ref<VLImage>& code) {
  // The generators draw one pixel for each module, so a module is three pixels wide here. A QR
  // code of 21 modules with its quiet zone is 29 pixels wide, 87 after scaling and 127 with the
  // margin on both sides.
  constexpr double kScale = 3, kMargin = 20;
  const auto large = code->imageByApplyingTransform(LXAffineTransformMakeScale(kScale, kScale));
  // A negative inset lets the rectangle grow by the margin on each side.
  const LXRect around = LXRectInset(large->extent(), -kMargin, -kMargin);
  // For a code that starts at the origin, the corner of the gray ground is at (-20, -20). The
  // shift by the margin brings it to (0, 0).
  const Pixels p = pixelsOf(onGray(large, around)->imageByApplyingTransform({1, 0, 0, 1, kMargin, kMargin}));
  // The view that is passed to ZXing borrows the bytes, so `p` has to live until the call returns.
  // The row stride is given as well, since rows may be longer than the width.
  return ZXing::ReadBarcode({p.bytes.data(), static_cast<int>(p.width), static_cast<int>(p.height),
                             ZXing::ImageFormat::Lum, static_cast<int>(p.rowBytes)});
}

// Gives null unless exactly one code is found, so a code that is reported twice fails the caller's
// assertion just as a missed one does.
Ref<VLQRCodeDescriptor> descriptorIn(const Ref<VLImage>& code) {
  const auto large = code->imageByApplyingTransform(LXAffineTransformMakeScale(3, 3));
  const auto found = allAs<VLQRCodeFeature>(VLDetector::detectorOfType(VLDetectorTypeQRCode)->featuresInImage(large));
  return found.size() == 1 ? found[0]->symbolDescriptor() : nullptr;
}

TEST(CodeGenerators, DrawCodesThatAnotherLibraryReads) {
  // The length keeps the first string from ending at its leading zero byte. The third is split
  // into pieces because a hex escape takes in all hex digits that follow it: "\xb55678" would be
  // one escape.
  const std::string datas[] = {{"\0\x80\xff\n", 4},
                               "\xe9\xe8\xe7\xe0\xf9 \xe9t\xe9",
                               "1234\xb5"
                               "5678\x1d\x7f"
                               "9012x345"};
  // By their bytes, some of the texts could be taken for Japanese or for Latin-1.
  const std::vector<const char*> texts{"Velorin", "0123456789", "Grüße, 世界 🙂", "Â¶ Ö£Wv¥Ý{êG", "の+させ",
                                       "ﾒｫ",      "α  β"};
  // `texts` is a field of its own for each generator because Code 128 can't take the texts outside
  // ASCII.
  const struct {
    const char* filter;
    ZXing::BarcodeFormat format;
    std::vector<const char*> texts;
  } cases[] = {
      {"VLQRCodeGenerator", ZXing::BarcodeFormat::QRCode, texts},
      {"VLAztecCodeGenerator", ZXing::BarcodeFormat::Aztec, texts},
      {"VLPDF417BarcodeGenerator", ZXing::BarcodeFormat::PDF417, texts},
      {"VLCode128BarcodeGenerator", ZXing::BarcodeFormat::Code128, {"Velorin", "0123456789"}},
  };
  for (const auto& c : cases) {
    for (const char* text : c.texts) {
      const auto code = VLFilter::filterWithName(c.filter, {{"inputMessage", text}})->outputImage();
      // This has to be an assertion that ends the test, as read() goes on to use the image.
      ASSERT_TRUE(code) << c.filter << text;
      const ZXing::Result result = read(code);
      EXPECT_EQ(result.format(), c.format) << c.filter << text;
      // ZXing gives the text as UTF-8 since ZX_USE_UTF8 is defined ahead of its header. Only then
      // can it be compared with these literals.
      EXPECT_EQ(result.text(), text) << c.filter;
    }
    // Each string is copied, because the bytes may be changed below and the next generator needs
    // the original ones.
    for (std::string bytes : datas) {
      // Clearing the top bit makes ASCII of any byte: 0x80 becomes 0, 0xff becomes 0x7f and 0xb5
      // becomes '5'. The expected bytes change along with the input.
      if (c.format == ZXing::BarcodeFormat::Code128)  // it only has ASCII
        for (char& byte : bytes) byte &= 0x7F;
      // The message is passed as data, not as a string. The group separator in the third entry is
      // thus accepted for Aztec, while LogWhatDoesNotFit shows that it is refused in a string.
      const auto data = BWData::withBytes(bytes.data(), bytes.size());
      const auto result = read(VLFilter::filterWithName(c.filter, {{"inputMessage", data}})->outputImage());
      // Bytes are compared and not text, as the text would depend on the encoding that the reader
      // assumes.
      EXPECT_EQ(std::string(result.bytes().begin(), result.bytes().end()), bytes) << c.filter;
    }
  }
}

TEST(CodeGenerators, HaveAPixelForEachModuleAndStaySharp) {
  const auto code = QRCodeGenerator();
  code.setMessage("Velorin");
  const auto image = code->outputImage();
  // The smallest QR code has 21 modules, and the quiet zone adds four on each side, which makes
  // 29.
  EXPECT_EQ(image->extent(), (LXRect{0, 0, 21 + 8, 21 + 8}));
  // With a factor that isn't whole, edges of modules fall inside pixels. Smooth sampling would mix
  // black and white there and give grays, which the loop below would catch.
  const Pixels p = pixelsOf(image->imageByApplyingTransform(LXAffineTransformMakeScale(7.3, 7.3)));
  for (size_t y = 0; y < p.height; y++)
    for (size_t x = 0; x < p.width; x++) {
      const uint8_t v = *p.at<uint8_t>(x, y, 1);
      ASSERT_TRUE(v == 0 || v == 255) << int(v) << " at " << x << "," << y;
    }
}

TEST(CodeGenerators, TakeTheirSettings) {
  // A missing image counts as width 0, so that a refused combination of settings can be checked
  // like any other width.
  const auto widthOf = [](const char* filter, const Ref<BWDictionary>& settings) {
    const auto image = VLFilter::filterWithName(filter, settings)->outputImage();
    return image ? image->extent().width : 0;
  };
  const char *qr = "VLQRCodeGenerator", *aztec = "VLAztecCodeGenerator", *stacked = "VLPDF417BarcodeGenerator";
  const std::string text = "The quick brown fox jumps over the lazy dog.";
  // A higher level adds more check words to the same text, which then needs a larger version.
  EXPECT_LT(widthOf(qr, {{"inputMessage", text}, {"inputCorrectionLevel", "L"}}),
            widthOf(qr, {{"inputMessage", text}, {"inputCorrectionLevel", "H"}}));
  EXPECT_LT(widthOf(aztec, {{"inputMessage", text}, {"inputCorrectionLevel", 5}}),
            widthOf(aztec, {{"inputMessage", text}, {"inputCorrectionLevel", 50}}));
  // A compact Aztec code has 11 modules and four more for each layer, so one layer gives 15. A
  // full one starts from 15: one layer gives 19, and eight give 47 and two lines of the reference
  // grid, 49.
  EXPECT_EQ(widthOf(aztec, {{"inputMessage", "a"}, {"inputCompactStyle", true}}), 15);
  EXPECT_EQ(widthOf(aztec, {{"inputMessage", "a"}, {"inputCompactStyle", false}}), 19);
  EXPECT_EQ(widthOf(aztec, {{"inputMessage", "a"}, {"inputLayers", 8}}), 49);
  EXPECT_LT(widthOf(stacked, {{"inputMessage", text}, {"inputCompactStyle", true}}),
            widthOf(stacked, {{"inputMessage", text}}));
  for (const double ratio : {1, 4, 12}) {
    const auto extent =
        VLFilter::filterWithName(stacked, {{"inputMessage", text}, {"inputPreferredAspectRatio", ratio}})
            ->outputImage()
            ->extent();
    // Rows and columns are whole, so a ratio can only be met roughly. The logarithm makes too wide
    // and too narrow count alike: 0.35 is a factor of about 1.42, so for 4 anything from 2.8 to
    // 5.7 passes.
    EXPECT_NEAR(std::log(extent.width / extent.height), std::log(ratio), 0.35) << ratio;
  }
  const double width = widthOf(stacked, {{"inputMessage", text}, {"inputMinWidth", 200}, {"inputMaxWidth", 230}});
  EXPECT_TRUE(width >= 200 && width <= 230) << width;
  const auto tall = VLFilter::filterWithName(stacked, {{"inputMessage", text}, {"inputMinHeight", 150}})->outputImage();
  EXPECT_GE(tall->extent().height, 150);
  EXPECT_EQ(read(tall).text(), text);
  // Nine data columns take 9 * 17 modules and 69 for the start, the stop and the row indicators,
  // 222 in all. That can't fit into 150, so no image is drawn.
  EXPECT_EQ(widthOf(stacked, {{"inputMessage", text}, {"inputDataColumns", 9}, {"inputMaxWidth", 150}}), 0);
  const auto bars = code128BarcodeGeneratorFilter();
  bars.setMessage("a");
  // This width includes the default quiet space. The check below therefore fixes how much the
  // width grows, and not how much quiet space there is in total.
  const double narrow = bars->outputImage()->extent().width;
  bars.setQuietSpace(20);
  bars.setBarcodeHeight(50);
  EXPECT_EQ(bars->outputImage()->extent(), (LXRect{0, 0, narrow + 20, 50}));
}

TEST(CodeGenerators, LogWhatDoesNotFit) {
  // A null reason means that the filter must stay silent: a missing input gives no image but is no
  // error. The long message exceeds the 2953 bytes that the largest QR code holds, and the empty
  // payload is shorter than the 19 bytes of version 1 at level L.
  const struct {
    const char* filter;
    Ref<BWDictionary> settings;
    const char* reason;
  } cases[] = {
      {"VLQRCodeGenerator", {{"inputMessage", std::string(3000, 'x')}}, "too long"},
      {"VLCode128BarcodeGenerator", {{"inputMessage", "Café"}}, "not in ASCII"},
      {"VLAztecCodeGenerator",
       {{"inputMessage",
         "12\x1d"
         "34"}},
       "group separator"},
      {"VLPDF417BarcodeGenerator", {{"inputMessage", "a"}, {"inputMaxWidth", 10}}, "has such a size"},
      {"VLAztecCodeGenerator", {{"inputMessage", std::string(300, 'x')}, {"inputCompactStyle", true}}, "compact code"},
      {"VLQRCodeGenerator", {{"inputMessage", "a"}, {"inputCorrectionLevel", "LM"}}, "must be L, M, Q or H"},
      {"VLBarcodeGenerator",
       {{"inputBarcodeDescriptor", VLAztecCodeDescriptor::descriptorWithPayload(make<BWData>(), true, 1, 1)}},
       "draws no VLAztecCodeDescriptor"},
      {"VLBarcodeGenerator",
       {{"inputBarcodeDescriptor", VLQRCodeDescriptor::descriptorWithPayload(make<BWData>(), 1, 1, 'L')}},
       "The payload is not as long"},
      {"VLQRCodeGenerator", nullptr, nullptr},
      {"VLBarcodeGenerator", nullptr, nullptr},
  };
  for (const auto& c : cases) {
    // Made anew for each case and before the filter runs, so that it holds the messages of this
    // case alone.
    const LogCapture log;
    EXPECT_FALSE(VLFilter::filterWithName(c.filter, c.settings)->outputImage()) << c.filter;
    EXPECT_TRUE(c.reason ? log.has(c.reason) : log.text().empty()) << c.filter << ": " << log.text();
  }
}

// Longer messages need larger versions of the code, and each version has its own layout of blocks.
TEST(CodeGenerators, ADetectedCodeIsRedrawnExactly) {
  // One filter draws all the codes, so each new descriptor also has to replace the result of the
  // one before.
  const auto drawn = barcodeGeneratorFilter();
  std::set<int64_t> versions;
  for (const char* level : {"L", "M", "Q", "H"})
    for (size_t length = 1; length < 2900; length += 10 + length / 8) {
      std::string text(length, 'a');
      // Small letters keep the message in byte mode, as the alphanumeric mode of QR codes has
      // capitals only. For length 11 the text starts with "lmp", from the remainders 11, 12 and
      // 15.
      for (size_t i = 0; i < length; i++) text[i] += static_cast<char>((i * i + length) % 26);
      const auto image =
          VLFilter::filterWithName("VLQRCodeGenerator", {{"inputMessage", text}, {"inputCorrectionLevel", level}})
              ->outputImage();
      if (!image) continue;  // too long for the level
      const auto descriptor = descriptorIn(image);
      ASSERT_TRUE(descriptor) << level << length;
      versions.insert(descriptor->symbolVersion());
      drawn.setBarcodeDescriptor(descriptor);
      const auto again = drawn->outputImage();
      ASSERT_EQ(again->extent(), image->extent());
      // Equal pixels need the same version, level, mask and check words, so this tests the
      // detector's descriptor and the drawing of it together.
      ASSERT_EQ(pixelsOf(again).bytes, pixelsOf(image).bytes) << level << " " << descriptor->symbolVersion();
    }
  // Codes that are too long are skipped above. This makes sure that enough versions were still
  // compared.
  EXPECT_GT(versions.size(), 30u);
}

}  // namespace
