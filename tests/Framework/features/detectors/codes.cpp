// QR codes, written by another library than the one that reads them; their payloads; the descriptors of all codes.
#include <zint.h>

#include <random>
#include <set>

#include "scenes.h"
#include "support/log-capture.h"

namespace {

// The tests fill these fields by position as well as by name, so their order matters: {"A", 2,
// 'Q', 6} is a message, a version, a level and a mask. The defaults give a code of version 3.
struct Code {
  std::string message;
  int version = 3;
  char level = 'M';
  // An `eci` of 0 declares no encoding, and the reader has to work it out from the bytes.
  int mask = 2, eci = 0;
  bool isText = true;

  // The number of modules along a side, without the quiet zone: 21 for version 1, 29 for version 3
  // and 177 for version 40.
  double side() const { return 17 + 4 * version; }

  // The code at the origin, with one pixel for each module, and its quiet zone.
  Ref<VLImage> image(uint8_t dark = 0, uint8_t light = 255,
                     const LXAffineTransform& place = LXAffineTransformIdentity) const {
    // The deleter releases the symbol on every way out of the method.
    const std::unique_ptr<zint_symbol, void (*)(zint_symbol*)> symbol(ZBarcode_Create(), ZBarcode_Delete);
    symbol->symbology = BARCODE_QRCODE;
    // Zint counts the levels from 1 in the order L, M, Q, H, so 'Q' at position 2 becomes 3.
    symbol->option_1 = 1 + static_cast<int>(std::string_view("LMQH").find(level));
    symbol->option_2 = version;
    // Zint takes the mask plus one in the second byte, as zero there leaves the choice to Zint.
    // Mask 2 becomes 0x300.
    symbol->option_3 = (mask + 1) << 8;
    symbol->eci = eci;
    // In Unicode mode Zint converts the UTF-8 message to an encoding that suits the code. In data
    // mode the bytes are written as they are.
    symbol->input_mode = isText ? UNICODE_MODE : DATA_MODE;
    // Warnings have values below ZINT_ERROR and are let through. The length is passed so that a
    // message may contain zero bytes.
    EXPECT_LT(ZBarcode_Encode(symbol.get(), reinterpret_cast<const uint8_t*>(message.data()), int(message.size())),
              ZINT_ERROR)
        << symbol->errtxt;
    // Each module is drawn with six pixels and then shrunk to one unit by the transform at the
    // end. Version 3 gives a bitmap of (29 + 8) * 6 = 222 pixels a side.
    constexpr int kQuiet = 4, kFine = 6;
    const int n = symbol->width, size = (n + 2 * kQuiet) * kFine;
    std::vector<uint8_t> pixels(size * size, light);
    // Zint packs eight modules into a byte, the lowest bit first: module 10 of a row is bit 2 of
    // byte 1.
    for (int y = 0; y < n * kFine; y++)
      for (int x = 0; x < n * kFine; x++)
        if (symbol->encoded_data[y / kFine][x / kFine / 8] >> (x / kFine % 8) & 1)
          pixels[(y + kQuiet * kFine) * size + x + kQuiet * kFine] = dark;
    // The left transform acts first. It divides by six and moves the quiet zone to negative
    // coordinates, so pixel 24, the first one of the code itself, comes to 0. `place` can then
    // count in modules from the corner of the code.
    return VLImage::imageWithBitmapData(BWData::withBytes(pixels.data(), pixels.size()), size, {1. * size, 1. * size},
                                        kVLFormatL8, Ref<LXColorSpace>())
        ->imageByApplyingTransform(LXAffineTransform{1. / kFine, 0, 0, 1. / kFine, -kQuiet, -kQuiet} * place);
  }

  // Moves the centre of the code to `at`, and gives its modules this size.
  LXAffineTransform placeAt(LXPoint at, double module, double degrees = 0) const {
    // The order matters: the centre goes to the origin first, so that scaling and turning leave it
    // there, and the last step moves it to `at`.
    return LXAffineTransformMakeTranslation(-side() / 2, -side() / 2) * LXAffineTransformMakeScale(module, module) *
           LXAffineTransformMakeRotation(degrees * std::numbers::pi / 180) *
           LXAffineTransformMakeTranslation(at.x, at.y);
  }
  Ref<VLImage> enlarged() const { return image()->imageByApplyingTransform(LXAffineTransformMakeScale(3, 3)); }
};

std::vector<Ref<VLQRCodeFeature>> codesIn(const Ref<VLImage>& image) {
  return allAs<VLQRCodeFeature>(VLDetector::detectorOfType(VLDetectorTypeQRCode)->featuresInImage(image));
}

// A failed assertion leaves only this function, not the test that called it. A caller that goes on
// to use found[0] has to check for that itself.
void expectOnly(const Code& code, const std::vector<Ref<VLQRCodeFeature>>& found) {
  ASSERT_EQ(found.size(), 1u) << code.message;
  const auto descriptor = found[0]->symbolDescriptor();
  EXPECT_EQ(found[0]->messageString()->str(), code.message);
  EXPECT_EQ(descriptor->symbolVersion(), code.version);
  EXPECT_EQ(descriptor->errorCorrectionLevel(), code.level);
  EXPECT_EQ(descriptor->maskPattern(), code.mask);
}

// The message of a payload, which is given as bits.
Ref<BWString> messageOf(std::string bits, int version = 1) {
  // The spaces only make the cases readable. They have to go before the bits are counted.
  std::erase(bits, ' ');
  std::vector<uint8_t> bytes((bits.size() + 7) / 8);
  // The first bit is the highest of its byte. Bits that are missing at the end stay zero: the 28
  // bits of "1234" fill four bytes, with four zeros last.
  for (size_t i = 0; i < bits.size(); i++) bytes[i / 8] |= (bits[i] - '0') << (7 - i % 8);
  const auto payload = BWData::withBytes(bytes.data(), bytes.size());
  // The version matters to the decoder because the length of the count fields depends on it: a
  // byte segment has a count of 8 bits up to version 9 and of 16 above.
  return VLQRCodeFeature::featureWithInternalRepresentation(
             {.descriptor = VLQRCodeDescriptor::descriptorWithPayload(payload, version, 0, 'L')})
      ->messageString();
}

// The error is dropped, since a failure shows as a null result. An invalid descriptor comes back
// that way in InvalidOnesAreRefusedWithAMessage.
template <class T>
Ref<T> throughArchive(const Ref<T>& object) {
  Ref<BWError> ignored;
  return as<T>(bwUnarchivedObject({&T::class_}, *bwArchivedData(object), &ignored));
}

// In bits this is 0100 for byte mode, 00000001 for one character, 01000001 for the letter, and
// four zeros for the end.
const Ref<BWData> kPayload = BWData::withBytes("\x40\x14\x10", 3);  // "A"

}  // namespace

TEST(Codes, MessagesOfEveryModeAreRead) {
  const Code codes[] = {
      {"0123456789012"},
      {"HELLO WORLD $%*+-./:1"},
      {"Order 12345678901234567890 FOR YOU"},
      {.message = "Grüße, 世界 🙂", .isText = false},
      {.message = "Grüße"},  // in Latin-1
      {.message = "Привет", .eci = 7},
      {.message = "Grüße 🙂", .eci = 26},
      {.message = "点茗漢字"},
  };
  // All these codes keep the default version, level and mask, which expectOnly() checks along with
  // the text.
  for (const Code& code : codes) expectOnly(code, codesIn(code.enlarged()));

  // These bytes aren't valid UTF-8, and each is expected to become the character of the same
  // number.
  const auto binary = codesIn(Code{.message = std::string("\0\xff\x80z", 4), .isText = false}.enlarged());
  ASSERT_EQ(binary.size(), 1u);
  // Two of the four characters take two bytes in UTF-8, which makes six. The length is given
  // because the first one is zero.
  EXPECT_EQ(binary[0]->messageString()->str(), std::string("\0\u00ff\u0080z", 6));
  // The mode and the count take 4 and 8 bits, so the data is shifted by half a byte: 4, 04, 00 ff
  // 80 7a and the end 0 are read as 40 40 0f f8 07 a0.
  EXPECT_EQ(binary[0]->symbolDescriptor()->errorCorrectedPayload()->text().substr(0, 6),
            std::string("\x40\x40\x0f\xf8\x07\xa0", 6));
}

TEST(Codes, EveryVersionLevelAndMaskIsRecognized) {
  for (int version = 1; version <= 40; version++)
    for (int level = 0; level < 4; level++) {
      // The mask moves on with the version and the level, so every level meets all eight masks:
      // version 1 at level Q has (1 + 6) % 8 = 7. The message is short enough for version 1 at
      // level H.
      const Code code{"aB12345", version, "LMQH"[level], (version + 3 * level) % 8};
      SCOPED_TRACE(bwFormat("version %d, level %d", version, level));
      expectOnly(code, codesIn(code.enlarged()));
    }
}

TEST(Codes, CornersTurnWithTheSymbolAndCountFromTheExtent) {
  // The extent doesn't start at the origin, which tells corners counted from the extent apart from
  // corners in the coordinates of the image.
  constexpr LXRect kExtent{100, 50, 401, 333};
  constexpr double kModule = 6;
  for (int turn = 0; turn < 12; turn++) {
    SCOPED_TRACE(turn);
    const Code code{.message = "turned", .mask = turn % 8};
    // Turns 2 and 8 are mirrored. Adding the side after the sign change puts the code back onto
    // its own square, so placeAt() still finds its centre.
    const auto mirror = turn % 6 == 2 ? LXAffineTransform{-1, 0, 0, 1, code.side(), 0} : LXAffineTransformIdentity;
    // With its quiet zone the code is 222 pixels wide and reaches 157 from its centre when turned.
    // The nearest edge of the extent is 163 away, so no angle cuts it.
    const auto place = mirror * code.placeAt({290, 220}, kModule, 33 * turn);
    const auto found = codesIn(onGray(code.image()->imageByApplyingTransform(place), kExtent));
    // Stops this test if there isn't exactly one code, as found[0] is used below.
    ASSERT_NO_FATAL_FAILURE(expectOnly(code, found));
    const auto fromExtent = place * LXAffineTransformMakeTranslation(-kExtent.x, -kExtent.y);
    const double n = code.side();
    // The corners are named after the symbol and not after the image: its top left is at (0, n)
    // with y going up, however it is turned or mirrored.
    for (const auto& [corner, own] : {std::pair{found[0]->topLeft(), LXPoint{0, n}},
                                      {found[0]->topRight(), {n, n}},
                                      {found[0]->bottomLeft(), {0, 0}},
                                      {found[0]->bottomRight(), {n, 0}}}) {
      EXPECT_LT(distance(corner, own * fromExtent), kModule);
      // The bounds are grown a little so that a corner right on their edge counts as inside in
      // spite of rounding.
      EXPECT_TRUE(LXRectContainsPoint(LXRectInset(found[0]->bounds(), -0.01, -0.01), corner));
    }
  }
}

TEST(Codes, EveryMaskIsReadInAMirror) {
  for (int mask = 0; mask < 8; mask++)
    for (const char level : {'L', 'M', 'Q', 'H'}) {
      const Code code{.message = "mirrored", .level = level, .mask = mask};
      SCOPED_TRACE(bwFormat("mask %d, level %c", mask, level));
      // Orientation 2 is the one that swaps left and right.
      expectOnly(code, codesIn(code.enlarged()->imageByApplyingOrientation(2)));
    }
}

TEST(Codes, AreReadInPerspectiveInvertedAndOnTransparency) {
  const Code code{.message = "hard to see", .mask = 5};
  const auto plain = code.image()->imageByApplyingTransform(code.placeAt({}, 6));
  // The top edge spans 250 pixels and the bottom edge 290, so the four points are no parallelogram
  // and no affine transform could undo this.
  const auto tilted = plain->imageByApplyingFilter("VLPerspectiveTransform", {{"inputTopLeft", LXPoint{130, 400}},
                                                                              {"inputTopRight", LXPoint{380, 370}},
                                                                              {"inputBottomRight", LXPoint{400, 130}},
                                                                              {"inputBottomLeft", LXPoint{110, 100}}});
  expectOnly(code, codesIn(tilted->imageByCompositingOverImage(showcase::photo())));
  // The modules are brighter here than their ground, which is the reverse of a printed code.
  expectOnly(code, codesIn(code.image(230, 20)->imageByApplyingTransform(code.placeAt({}, 4))));
  // The modules become opaque and the ground transparent, so the contrast lies in the alpha alone.
  // White modules would vanish on a white ground and the inverted ones below on a black ground, so
  // no single background serves both.
  const auto white =
      code.image(255, 0)->imageByApplyingTransform(code.placeAt({}, 4))->imageByApplyingFilter("VLMaskToAlpha");
  expectOnly(code, codesIn(white));
  expectOnly(code, codesIn(white->imageByApplyingFilter("VLColorInvert")));
}

TEST(Codes, EveryOneOfASheetIsFoundOnce) {
  constexpr int kColumns = 7, kRows = 5;
  // The largest code here is version 4, with 33 modules and 8 of quiet zone. That is 246 pixels,
  // so neighbours don't touch at a step of 300.
  constexpr double kStep = 300, kModule = 6;
  const auto turnedBy = [](double degrees) { return LXAffineTransformMakeRotation(degrees * std::numbers::pi / 180); };
  for (const auto& way : {turnedBy(0), turnedBy(3), turnedBy(130), LXAffineTransformMakeScale(-1, 1)}) {
    Ref<VLImage> sheet = VLImage::emptyImage();
    std::set<std::string> messages, found;
    for (int i = 0; i < kColumns * kRows; i++) {
      const Code code{std::to_string(i), 1 + i % 4};
      const auto place = code.placeAt({kStep * (i % kColumns), kStep * (i / kColumns)}, kModule);
      // Both kinds lie side by side, so one search has to find dark and bright codes in the same
      // image.
      const bool isInverted = i % 3 == 0;
      sheet = code.image(isInverted ? 255 : 0, isInverted ? 0 : 255, place)->imageByCompositingOverImage(sheet);
      messages.insert(code.message);
    }
    const auto turned = sheet->imageByApplyingTransform(way);
    const auto codes = codesIn(onGray(turned, turned->extent()));
    for (const auto& code : codes) found.insert(code->messageString()->str());
    EXPECT_EQ(found, messages) << way.a;
    // The set above hides a code that is reported twice, and the count shows it.
    EXPECT_EQ(codes.size(), messages.size()) << way.a;
  }
}

TEST(Codes, OfAnySizeAreReadInALargeImage) {
  std::vector<double> modules{2, 3, 5, 9, 17, 33};
  Ref<VLImage> all = VLImage::emptyImage();
  double x = 100;
  for (const double module : modules) {
    const Code code{bwFormat("%g", module), 1};
    // Half of the space goes before the code and half after it. Turned by 7 degrees, a code of 21
    // modules reaches about 11.7 from its centre, so 15 keeps the neighbours apart at every size.
    x += 15 * module;
    all = code.image()->imageByApplyingTransform(code.placeAt({x, 500}, module, 7))->imageByCompositingOverImage(all);
    x += 15 * module;
  }
  std::vector<double> found;
  for (const auto& code : codesIn(onGray(all, {0, 0, x + 100, 1000})))
    found.push_back(std::stod(code->messageString()->str()));
  // The order in which codes are found isn't part of the test. A missing or repeated one still
  // makes the lists differ.
  std::ranges::sort(found);
  EXPECT_EQ(found, modules);
}

// Long images are searched in parts. Codes between two parts must be found as well, and only once.
TEST(Codes, AreFoundInVeryLongImages) {
  constexpr double kLength = 70000, kWidth = 90;
  // A code is 42 pixels wide here, so the three in the middle have gaps of 8 pixels, just the four
  // modules of quiet zone that they share. Each one's message is its own place.
  const std::vector<double> places{60, 32650, 32700, 32750, 65400, 69900};
  for (const bool isUpright : {false, true}) {
    Ref<VLImage> strip = VLImage::emptyImage();
    for (const double place : places) {
      const Code code{bwFormat("%g", place), 1};
      const LXPoint at = isUpright ? LXPoint{kWidth / 2, place} : LXPoint{place, kWidth / 2};
      strip = code.image()->imageByApplyingTransform(code.placeAt(at, 2))->imageByCompositingOverImage(strip);
    }
    const LXRect all = isUpright ? LXRect{0, 0, kWidth, kLength} : LXRect{0, 0, kLength, kWidth};
    std::vector<double> found;
    // The shift must not change the reported places, because they count from the extent of the
    // image.
    for (const auto& code :
         codesIn(onGray(strip, all)->imageByApplyingTransform(LXAffineTransformMakeTranslation(7, -11)))) {
      const double place = isUpright ? LXRectGetMidY(code->bounds()) : LXRectGetMidX(code->bounds());
      found.push_back(std::stod(code->messageString()->str()));
      // The centre may be off by two pixels, the size of one module.
      EXPECT_NEAR(place, found.back(), 2);
    }
    std::ranges::sort(found);
    EXPECT_EQ(found, places) << isUpright;
  }
}

// Applications draw modules of whole pixels. These may have any offset from the grid at which the search reads the
// image.
TEST(Codes, WithModulesOfWholePixelsAreReadAtEverySize) {
  for (const char* message : {"hello", "https://example.org/a/rather/long/address?with=query&and=more"}) {
    const auto drawn = VLFilter::filterWithName("VLQRCodeGenerator", {{"inputMessage", message}})->outputImage();
    for (const double module : {2, 3, 4, 5, 6, 7, 8, 10, 12, 16, 24, 32}) {
      // Nearest sampling is chosen before the enlargement, so that the modules get hard edges as
      // if an application had drawn them.
      const auto found = codesIn(
          drawn->imageBySamplingNearest()->imageByApplyingTransform(LXAffineTransformMakeScale(module, module)));
      ASSERT_EQ(found.size(), 1u) << message << ", " << module;
      EXPECT_EQ(found[0]->messageString()->str(), message);
    }
  }
}

// The images are full of finder patterns, the squares at the corners of codes. Any three of them could belong together.
TEST(Codes, ASearchEndsInImagesFullOfFinderPatterns) {
  constexpr int kSide = 1200, kStep = 9;
  std::vector<uint8_t> pixels(kSide * kSide, 255);
  for (int y = 0; y < kSide; y++)
    for (int x = 0; x < kSide; x++) {
      // The distance from the centre of a tile, counted in square rings. Ring 3 is the dark frame,
      // ring 2 is white and the rest is the dark core, which gives the widths 1:1:3:1:1 of a
      // finder pattern. About 133 of them fit into a row.
      const int ring = std::max(std::abs(x % kStep - 3), std::abs(y % kStep - 3));
      if (ring == 3 || ring <= 1) pixels[y * kSide + x] = 0;
    }
  const auto marks = VLImage::imageWithBitmapData(BWData::withBytes(pixels.data(), pixels.size()), kSide,
                                                  {kSide, kSide}, kVLFormatL8, Ref<LXColorSpace>());
  EXPECT_TRUE(codesIn(marks).empty());
  EXPECT_TRUE(codesIn(marks->imageByApplyingFilter("VLColorInvert")).empty());
  EXPECT_TRUE(codesIn(showcase::photo()).empty());
}

TEST(Codes, PayloadsAreDecodedByTheirRules) {
  // Null stands for a payload without a message, which differs from an empty one. In the case with
  // FNC1, 488 = 10 * 45 + 38 is "A%" and 1748 = 38 * 45 + 38 is "%%": a doubled percent sign is a
  // real one, and the single one left over separates fields.
  const std::pair<const char*, const char*> cases[] = {
      {"0001 0000000100 0001111011 0100", "1234"},
      {"0011 0000 0001 00000000 0100 00000001 01000001", "A"},    // a part of a longer message
      {"0101 0010 000000100 00111101000 11011010100", "A%\x1d"},  // FNC1, which separates fields: "A%%%"
      {"0100 00000001 11000011 0100 00000001 10101001", "é"},     // one character in two segments
      {"0111 10000011 11101000 0100 00000001 11101001", "é"},     // an unknown encoding
      {"0100 00000011 11000011 11011110 10111011", "ﾃﾞｻ"},        // Shift JIS, which payloads don't declare
      {"0100 00000100 10010011 10001100 10001011 10011110", "東京"},
      {"0100 00000100 01110010 11101001 01100100 11101001", "rédé"},  // these bytes could also be two Japanese letters
      {"0100 00000100 11101001 01100100 11101001 01110010", "édér"},
      {"1101 0001 00000001 0001111000000", "啊"},
      {"0000 1111", ""},
      {"0001 0000000011 1111101000", nullptr},  // three digits can't be 1000
      {"0010 000000001 101101", nullptr},       // a single character can't be 45
      {"0100 00000010 01000001", nullptr},      // ends early
      {"1000 11111111", nullptr},
      {"0110 0000", nullptr},  // no such mode
      {"0111 11100000 00000000 00000000 00000000", nullptr},
  };
  for (const auto& [bits, text] : cases) {
    const auto message = messageOf(bits);
    // A null message also reads as an empty string below, so only this line tells the two apart.
    EXPECT_EQ(bool(message), bool(text)) << bits;
    EXPECT_EQ(message->str(), text ? text : "") << bits;
  }
  EXPECT_FALSE(VLQRCodeFeature::featureWithInternalRepresentation({})->messageString());

  // The fixed seed makes every run try the same payloads, so a failure can be repeated.
  std::minstd_rand random(1);
  for (int i = 0; i < 3000; i++) {
    std::string bits(random() % 200, '0');
    // A bit is set in about one case of three, so short counts and valid modes come up often.
    for (char& bit : bits) bit += random() % 3 == 0;
    // The text isn't known here. The limit catches a decoder that reads on past the end of the
    // payload, and the changing version tries all lengths of the count fields.
    EXPECT_LE(messageOf(bits, 1 + i % 40)->str().size(), bits.size());
  }
}

TEST(Codes, AFeatureSurvivesCopiesAndArchives) {
  // The values go by position: the bounds, then top left, top right, bottom left and bottom right,
  // and the descriptor last. All numbers differ, so swapped fields would show.
  const auto original = VLQRCodeFeature::featureWithInternalRepresentation(
      {{1, 2, 3, 4},
       {5, 6},
       {7, 8},
       {9, 10},
       {11, 12.5},
       VLQRCodeDescriptor::descriptorWithPayload(kPayload, 2, 6, 'Q')});
  for (const auto& code : {as<VLQRCodeFeature>(original->copy()), throughArchive(original)}) {
    expectOnly({"A", 2, 'Q', 6}, {code});
    EXPECT_EQ(code->bounds(), (LXRect{1, 2, 3, 4}));
    EXPECT_EQ((std::vector{code->topLeft(), code->topRight(), code->bottomLeft(), code->bottomRight()}),
              (std::vector<LXPoint>{{5, 6}, {7, 8}, {9, 10}, {11, 12.5}}));
    // This compares addresses: the descriptor must hold bytes of its own and not those of the
    // constant.
    EXPECT_NE(code->symbolDescriptor()->errorCorrectedPayload()->bytes(), kPayload->bytes());
  }
}

TEST(BarcodeDescriptors, KeepTheirFields) {
  // Copies first and archives the copy, so a field that either way loses is missing in the result.
  const auto twice = [](const auto& code) { return throughArchive(as<std::decay_t<decltype(*code)>>(code->copy())); };
  // These are the largest values allowed. Each is checked by itself: 32 layers are accepted
  // although the code is marked as compact.
  const auto aztec = twice(VLAztecCodeDescriptor::descriptorWithPayload(kPayload, true, 32, 2048));
  EXPECT_TRUE(aztec->isCompact() && aztec->layerCount() == 32 && aztec->dataCodewordCount() == 2048);
  const auto stacked = twice(VLPDF417CodeDescriptor::descriptorWithPayload(kPayload, true, 90, 30));
  EXPECT_TRUE(stacked->isCompact() && stacked->rowCount() == 90 && stacked->columnCount() == 30);
  // The fields of a Data Matrix descriptor have no range, and even a negative count is kept.
  const auto matrix = twice(VLDataMatrixCodeDescriptor::descriptorWithPayload(kPayload, -1, 7, 200));
  EXPECT_TRUE(matrix->rowCount() == -1 && matrix->columnCount() == 7 && matrix->eccVersion() == 200);
  EXPECT_TRUE(matrix->errorCorrectedPayload()->isEqual(*kPayload));
}

TEST(BarcodeDescriptors, InvalidOnesAreRefusedWithAMessage) {
  const auto qr = [](int version, int level) {
    return VLQRCodeDescriptor::descriptorWithPayload(kPayload, version, 0, level);
  };
  const auto aztec = [](int layers, int words) {
    return VLAztecCodeDescriptor::descriptorWithPayload(kPayload, false, layers, words);
  };
  const auto stacked = [](int rows, int columns) {
    return VLPDF417CodeDescriptor::descriptorWithPayload(kPayload, false, rows, columns);
  };
  // Each descriptor is created by a function, so that its message falls into the log capture of
  // its own case. In the first case both values are wrong and only the version is reported. 256 +
  // 'Q' would pass as 'Q' if the level were cut to a byte before the check.
  const std::pair<std::function<Ref<BWObject>()>, std::string> cases[] = {
      {[&] { return qr(0, 'P'); },
       "-[VLQRCodeDescriptor isValid] VLQRCodeDescriptor: symbolVersion must be in the range of [1,40]"},
      {[&] { return qr(41, 'Q'); }, "symbolVersion must be in the range of [1,40]"},
      {[&] { return qr(40, 256 + 'Q'); }, "invalid errorCorrectionLevel"},
      {[&] { return aztec(33, 1); }, "layerCount must be in the range of [1,32]"},
      {[&] { return aztec(1, 0); }, "dataCodewordCount must be in the range of [1,2048]"},
      {[&] { return stacked(2, 1); }, "rowCount must be in the range of [3,90]"},
      {[&] { return stacked(3, 31); }, "columnCount must be in the range of [1,30]"},
      {[] { return throughArchive(make<VLAztecCodeDescriptor>()); }, "layerCount must be in the range of [1,32]"},
  };
  for (const auto& [create, message] : cases) {
    const LogCapture log;
    EXPECT_FALSE(create()) << message;
    // The start of the line may vary, but there must be one line only, so a refusal is reported
    // once.
    EXPECT_TRUE(log.text().ends_with(message + "\n") && std::ranges::count(log.text(), '\n') == 1) << log.text();
  }
}

TEST(BarcodeDescriptors, AreSentInUserActivities) {
  const auto code = VLQRCodeDescriptor::descriptorWithPayload(kPayload, 7, 1, 'H');
  const auto sent = make<BWUserActivity>(), received = make<BWUserActivity>();
  setDetectedCode(*sent, code);
  // Within the same activity the very same object comes back.
  EXPECT_EQ(detectedBarcodeDescriptor(*sent).get(), code.get());
  // The second activity gets nothing but the archived bytes, as one in another process would, so
  // the descriptor has to be built again from them.
  received->setPayload(kVLDetectedBarcodePayloadIdentifier, nullptr,
                       [bytes = sent->payloadData(kVLDetectedBarcodePayloadIdentifier)] { return bytes; });
  EXPECT_EQ(as<VLQRCodeDescriptor>(detectedBarcodeDescriptor(*received))->symbolVersion(), 7);
  // Setting null removes the code that was set before.
  setDetectedCode(*sent, nullptr);
  EXPECT_FALSE(detectedBarcodeDescriptor(*sent));
}
