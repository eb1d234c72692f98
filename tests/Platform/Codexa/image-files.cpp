// Images are written and read again, in every file format.
#include <random>

#include "Codexa/DecodedPixels.h"
#include "Codexa/JPEG/JPEGSegments.h"
#include "Codexa/PicturesOnDemand.h"
#include "support/log-capture.h"
#include "written-pictures.h"

using namespace std::string_literals;

struct Case {
  const char* type;
  Layout layout;
  double step;  // tolerance, for values from 0 to 1
};
// Formats without loss must give back the same values. PNG stores integers of at most 16 bits, so
// half and float values are rounded there, while TIFF and OpenEXR can keep them. JPEG and HEIC are
// lossy and get a few steps of 1/255.
const Case kCases[] = {
    {kLXImageTypePNG, kRGBA8, 0},          {kLXImageTypePNG, kRGB8, 0},
    {kLXImageTypePNG, kBGRA8, 2.0 / 255},  // alpha is at least one half, so dividing it out doubles the step
    {kLXImageTypePNG, kGray8, 0},          {kLXImageTypePNG, kRGBA16, 0},
    {kLXImageTypePNG, kRGB16, 0},          {kLXImageTypePNG, kGray16, 0},
    {kLXImageTypePNG, kRGBAHalf, 0.001},   {kLXImageTypePNG, kRGBAFloat, 0.0001},
    {kLXImageTypeJPEG, kRGB8, 8.0 / 255},  {kLXImageTypeJPEG, kGray8, 3.0 / 255},
    {kLXImageTypeTIFF, kRGBA8, 0},         {kLXImageTypeTIFF, kRGB8, 0},
    {kLXImageTypeTIFF, kGray16, 0},        {kLXImageTypeTIFF, kRGBA16, 0},
    {kLXImageTypeTIFF, kRGBAHalf, 0},      {kLXImageTypeHEIC, kRGBA8, 8.0 / 255},
    {kLXImageTypeHEIC, kRGB8, 8.0 / 255},  {kLXImageTypeHEIC, kGray8, 4.0 / 255},
    {kLXImageTypeHEIC, kRGB16, 6.0 / 255}, {kLXImageTypeHEIC, kRGBA16, 6.0 / 255},
    {kLXImageTypeOpenEXR, kRGBAHalf, 0},   {kLXImageTypeOpenEXR, kRGBAFloat, 0},
};

TEST(ImageFiles, KeepPixelsColoursAndMetadata) {
  for (auto& c : kCases) {
    SCOPED_TRACE(std::string(c.type) + " " + c.layout.name);
    const auto image = picture(c.layout, 150, 70);
    const auto source = LXImageSourceCreateWithData(written(c.type, image, cameraProperties()));
    EXPECT_EQ(LXImageSourceGetType(source), c.type);
    const auto back = LXImageSourceCreateImageAtIndex(source, 0);
    // The small addition is for rounding in the comparison, as many cases have the step 0.
    EXPECT_LE(largestDifference(image, back), c.step + 1e-6);
    EXPECT_EQ(LXColorSpaceCopyICCProfileDescription(back->colorSpace()),
              LXColorSpaceCopyICCProfileDescription(image->colorSpace()));

    const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
    EXPECT_EQ((*properties)[kLXImagePropertyPixelWidth]->intValue(), 150);
    EXPECT_EQ((*properties)[kLXImagePropertyOrientation]->intValue(), 6);
    const auto in = [&](const char* dictionary, const char* key) {
      return (*as<BWDictionary>((*properties)[dictionary]))[key];
    };
    EXPECT_EQ(in(kLXImagePropertyTIFFDictionary, "Model")->description(), "Example One");
    EXPECT_NEAR(in(kLXImagePropertyExifDictionary, "ExposureTime")->doubleValue(), 1.0 / 60, 1e-9);
    // The ä shows whether text beyond ASCII survives.
    EXPECT_EQ(in(kLXImagePropertyExifDictionary, "LensModel")->description(), "Objektiv ä");
    // The latitude is degrees, minutes and seconds, so this is the seconds.
    EXPECT_NEAR((*as<BWArray>(in(kLXImagePropertyGPSDictionary, "Latitude")))[2]->doubleValue(), 12.25, 0.01);
    if (std::string_view(c.type) == kLXImageTypeOpenEXR) continue;  // can't store the rest
    EXPECT_EQ(in(kLXImagePropertyExifDictionary, "Flash")->intValue(), 9);
    EXPECT_EQ(in(kLXImagePropertyExifDictionary, "ExposureBiasValue")->doubleValue(), -0.5);
    EXPECT_EQ(in(kLXImagePropertyExifDictionary, "PixelXDimension")->intValue(), 150);
    EXPECT_EQ(in(kLXImagePropertyMakerTavrinDictionary, "33")->doubleValue(), 1.25);
    EXPECT_NEAR(in(kLXImagePropertyMakerTavrinDictionary, "48")->doubleValue(), 0.0075, 1e-9);
    const auto metadata = as<LXImageMetadata>((*properties)[kLXImagePropertyMetadata]);
    EXPECT_EQ(LXImageMetadataCopyTagWithPath(metadata, "h:Channels[0].Gamma")->text(), "2");
  }
}

// The test image resembles a photo: it has detail of every size, and grain.
TEST(ImageFiles, AQualityMeansTheSameInHEIFAndJPEG) {
  const auto smooth = picture(kRGB8, 400, 300);
  std::vector<uint8_t> pixels(LXDataProviderCopyData(smooth->dataProvider())->text().size());
  // The seed is fixed and the standard defines the sequence, so the grain is the same in each run.
  std::minstd_rand random(1);
  for (size_t i = 0; i < pixels.size(); i++) {
    // A pixel has 4 bytes and a row 400 × 4 = 1,600, so these are its column and row. This needs
    // rows without padding.
    const auto x = static_cast<double>(i / 4 % 400), y = static_cast<double>(i / 1600);
    const double leaves = 50 * std::sin(x * y / 2000) + 30 * std::sin(x / 7) * std::cos(y / 11);
    // The waves add at most 80 to either side and the grain at most 6, so values stay between 48
    // and 214 and don't wrap around in a byte.
    pixels[i] = static_cast<uint8_t>(128 + leaves + static_cast<double>(random() % 7));
  }
  const auto photo =
      LXImageCreate(smooth->details(), LXDataProviderCreateWithData(BWData::withBytes(pixels.data(), pixels.size())));
  const auto original = valuesOf(photo);
  double before = INFINITY;
  // Qualities must rise, because each error is compared with the one before.
  for (const double quality : {0.3, 0.5, 0.8, 0.9, 0.95, 1.0}) {
    SCOPED_TRACE(quality);
    // Index 0 is JPEG and 1 is HEIF, as the bool below selects them.
    size_t bytes[2];
    double error[2];
    for (const bool isHEIF : {false, true}) {
      const auto file = written(isHEIF ? kLXImageTypeHEIC : kLXImageTypeJPEG, photo,
                                {{kLXImageDestinationLossyCompressionQuality, quality}});
      const auto back = valuesOf(LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(file), 0));
      double sum = 0;
      for (size_t i = 0; i < back.size(); i++) sum += std::pow(back[i] - original[i], 2);
      bytes[isHEIF] = file->length();
      // The root of the sum, not of the mean. That is enough, since it is only compared between
      // images with the same number of values.
      error[isHEIF] = std::sqrt(sum);
    }
    // Each higher quality must bring HEIF closer to the original.
    EXPECT_LT(error[1], before);
    before = error[1];
    // At the same quality, HEIF may have up to 1.5 times the error of JPEG, but has to make the
    // smaller file. At quality 1 the sizes aren't compared.
    EXPECT_LT(error[1], 1.5 * error[0]);
    if (quality < 1) EXPECT_LT(bytes[1], bytes[0]);
  }
}

TEST(ImageFiles, LogAQualityInPercent) {
  const auto photo = picture(kRGBA8, 20, 10);
  const auto withQuality = [&](double q) {
    return written(kLXImageTypeJPEG, photo, {{kLXImageDestinationLossyCompressionQuality, q}});
  };
  // The capture must begin before the first file is written, as the test also checks that a
  // quality of 1 logs nothing.
  const LogCapture log;
  const auto best = withQuality(1);
  EXPECT_EQ(log.text(), "");
  // A quality of 90 isn't taken for 0.9. It gives the very same bytes as 1, and a line in the log
  // tells so.
  EXPECT_TRUE(withQuality(90)->isEqual(*best));
  EXPECT_TRUE(log.has("90 counts as 1"));
}

TEST(ImageFiles, KeepTheOrientation) {
  for (const char* type : {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC})
    for (int orientation = 1; orientation <= 8; orientation++) {
      const auto image = picture(kRGB8, 128, 64);
      const auto file = written(type, image, {{kLXImagePropertyOrientation, orientation}});
      const auto source = LXImageSourceCreateWithData(file);
      const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
      EXPECT_EQ((*properties)[kLXImagePropertyOrientation]->intValue(), orientation) << type;
      // The orientation is only a tag. Even 5 to 8, which turn the image on its side, leave the
      // stored width at 128, and the pixels come back unturned.
      EXPECT_EQ((*properties)[kLXImagePropertyPixelWidth]->intValue(), 128) << type << orientation;
      EXPECT_LE(largestDifference(image, LXImageSourceCreateImageAtIndex(source, 0)), 0.04) << type << orientation;
    }
}

TEST(ImageFiles, TagsTooLargeForJPEGDontRemoveOthers) {
  const auto properties = as<BWDictionary>(cameraProperties()->copy());
  // A JPEG segment tells its length in two bytes, so it can't hold 70,000 characters. The long
  // description may get lost, but the artist in the same dictionary must not.
  properties->set(kLXImagePropertyTIFFDictionary,
                  BWDictionary::of({{"ImageDescription", std::string(70'000, 'x')}, {"Artist", "Me"}}));
  properties->set(kLXImagePropertyDPIWidth, 300);
  properties->set(
      kLXImagePropertyMetadata,
      LXImageMetadataCreateWithValues("http://h/", "h", {{"Long", std::string(70'000, 'x')}, {"Short", "1"}}));
  const auto source = LXImageSourceCreateWithData(written(kLXImageTypeJPEG, picture(kRGB8, 16, 16), properties));
  const auto read = LXImageSourceCopyPropertiesAtIndex(source, 0);
  EXPECT_EQ((*read)[kLXImagePropertyOrientation]->intValue(), 6);
  // Only the width's resolution was set here, and it must be found for the height too.
  EXPECT_EQ((*read)[kLXImagePropertyDPIHeight]->intValue(), 300);
  EXPECT_EQ((*as<BWDictionary>((*read)[kLXImagePropertyTIFFDictionary]))["Artist"]->description(), "Me");
  EXPECT_EQ(LXImageMetadataCopyTagWithPath(as<LXImageMetadata>((*read)[kLXImagePropertyMetadata]), "h:Short")->text(),
            "1");
}

TEST(ImageFiles, PixelsMadeOnDemandAreAskedForInBands) {
  constexpr size_t kWidth = 64, kHeight = 100;
  // 16 rows of 64 pixels with 4 bytes each. Every block points at these bytes, so a block of more
  // rows would be read past their end.
  std::vector<uint8_t> band(kWidth * 4 * 16, 77);
  double largest = 0;
  bool fails = false;
  LXImageProviderCallbacks callbacks;
  // The callback refers to `largest` and `fails`, so the loop below can change how the same
  // provider behaves.
  callbacks.copyImageBlockSet = [&](LXImageProvider&, const LXRect& rect,
                                    const Ref<BWDictionary>&) -> Ref<LXImageBlockSet> {
    largest = std::max(largest, rect.height);
    // With bands of 16 rows, those up to row 48 succeed and the one that ends at row 64 fails. The
    // error thus comes when part of the image was already delivered.
    if (fails && LXRectGetMaxY(rect) > 50) return nullptr;
    return make<LXImageBlockSet>(rect, std::vector{make<LXImageBlock>(rect, band.data(), kWidth * 4, nullptr)});
  };
  const auto provider = LXImageProviderCreate({kWidth, kHeight}, LXImageComponentType::Integer8,
                                              LXColorSpaceCreateWithName(kLXColorSpaceSRGB), callbacks,
                                              {{kLXImageProviderAlphaIsOne, true}});
  provider->setProperty(kLXImageProviderPreferedBandHeight, 16);
  for (const char* type :
       {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC, kLXImageTypeOpenEXR}) {
    if (type != std::string_view(kLXImageTypeOpenEXR)) {  // OpenEXR converts the whole image first
      fails = false;
      EXPECT_TRUE(written(type, LXImageCreateWithImageProvider(provider)));
      // `largest` isn't reset between the formats, so a single request for more than 16 rows makes
      // all later checks fail too.
      EXPECT_EQ(largest, 16) << type;
    }
    fails = true;
    const auto destination = LXImageDestinationCreate(type);
    LXImageDestinationAddImage(destination, LXImageCreateWithImageProvider(provider), nullptr);
    Ref<BWError> error;
    EXPECT_FALSE(LXImageDestinationFinalize(destination, &error)) << type;
    // The provider's failure has to reach the caller as a lack of pixels, and finalizing must not
    // report a file that is only half there.
    EXPECT_EQ(error->code(), kLXImageErrorNoPixels) << type;
  }
}

TEST(ImageFiles, DamageGivesNoImageAndAnError) {
  Ref<BWError> error;
  // Empty data are damaged, while data with the signature of an unsupported kind, as below, have
  // an unknown type.
  EXPECT_FALSE(LXImageSourceCreateWithData(BWData::withBytes("", 0), nullptr, &error));
  EXPECT_EQ(error->code(), kLXImageErrorDamaged);
  const auto source = LXImageSourceCreateWithData(BWData::withBytes("GIF87a..............", 20), nullptr, &error);
  EXPECT_FALSE(LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error));  // the error stays the same
  EXPECT_EQ(error->code(), kLXImageErrorUnknownType);
  // A fixed seed makes the damage the same in each run, so that a failure can be repeated.
  std::mt19937 random(1);
  for (const char* type :
       {kLXImageTypePNG, kLXImageTypeJPEG, kLXImageTypeTIFF, kLXImageTypeHEIC, kLXImageTypeOpenEXR}) {
    const auto file = written(type, picture(kRGB8, 200, 100), cameraProperties());
    // Cut anywhere. The last part of a TIFF file is metadata, which it can do without.
    const size_t end = type == std::string_view(kLXImageTypeTIFF) ? file->length() / 2 : file->length() - 16;
    // Steps grow by a quarter of the length: 8, 11, 14, 18, 23 and so on. Short files, which end
    // within the headers, are tried densely, and long ones still need few steps.
    for (size_t length = 8; length < end; length += 1 + length / 4) {
      // An error from the round before would hide that this one reported none.
      error = nullptr;
      const auto source = LXImageSourceCreateWithData(file->subdata(0, length), nullptr, &error);
      // Either step may refuse the file: some cuts prevent a source, others are only found when
      // the image is decoded.
      EXPECT_FALSE(source && LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error)) << type << length;
      EXPECT_TRUE(error) << type << length;
    }
    // Changed anywhere: an image or an error, never both or neither.
    for (int i = 0; i < 200; i++) {
      std::string bytes(file->text());
      // A random byte may equal the old one or hit a place that doesn't matter, so the image may
      // still be readable. That's why the check below accepts both outcomes.
      for (int n = 0; n < 4; n++) bytes[random() % bytes.size()] = static_cast<char>(random());
      error = nullptr;
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()), nullptr, &error);
      const auto image = source ? LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error) : nullptr;
      // This is an exclusive or: it fails if there are both an image and an error, and if there is
      // neither.
      EXPECT_NE(static_cast<bool>(image), static_cast<bool>(error)) << type;
    }
  }
}

// Medical scanners write JPEG files that are lossless or have 12 bits.
TEST(ImageFiles, UnsupportedKindsOfJPEGAreNotReportedAsDamaged) {
  const std::string file(written(kLXImageTypeJPEG, picture(kGray8, 8, 8))->text());
  // FF C0 begins the frame header of a baseline JPEG file. The length takes two bytes, and then
  // comes the number of bits.
  const size_t frame = file.find("\xFF\xC0");
  // The first change turns the marker into FF C3, a lossless frame. The second replaces the 8 bits
  // per sample at frame + 4 by 12. Nothing else is changed, so only the kind of the file can be
  // the reason for the error.
  for (const auto& [place, value] : {std::pair{frame + 1, '\xC3'}, {frame + 4, '\x0C'}}) {
    std::string other = file;
    other[place] = value;
    Ref<BWError> error;
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(other.data(), other.size()), nullptr, &error);
    EXPECT_FALSE(source && LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error));
    EXPECT_EQ(error->code(), kLXImageErrorUnsupported) << error->localizedDescription();
  }
}

TEST(ImageFiles, OfUnknownKindsAreNamedInTheLog) {
  const LogCapture log;
  // A text file that Unix systems have. It can be read, so the log must complain about its kind
  // and not about access.
  EXPECT_FALSE(LXImageSourceCreateWithURL(BWURL::fileURLWithPath("/etc/passwd")));
  EXPECT_TRUE(log.has("/etc/passwd: The data are no image file of a known kind."));
}

TEST(ImageFiles, ClaimsOfHugeSizesTakeNoMemory) {
  // Overwrites the bytes that follow `before` with the size, highest byte first. The file keeps
  // its length, so it claims far more pixels than it has data for.
  const auto claim = [](const char* type, std::string_view before, uint64_t size, size_t digits) {
    std::string bytes(written(type, picture(kGray8, 8, 8))->text());
    const size_t at = bytes.find(before) + before.size();
    for (size_t i = 0; i < digits; i++) bytes[at + i] = static_cast<char>(size >> 8 * (digits - 1 - i));
    Ref<BWError> error;
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()), nullptr, &error);
    EXPECT_FALSE(source && LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error)) << type;
    EXPECT_TRUE(error);
  };
  // Width and height follow the name IHDR with four bytes each, here the largest that PNG allows.
  claim(kLXImageTypePNG, "IHDR", 0x7FFFFFFF7FFFFFFF, 8);
  // The marker, the length 11, and 8 bits, then height and width with two bytes each, both 65,535.
  // The length is 11 only for one component, so the picture must be gray. The view needs its own
  // length because of the zero byte.
  claim(kLXImageTypeJPEG, std::string_view("\xFF\xC0\0\x0B\x08", 5), 0xFFFFFFFF, 4);
}

TEST(ImageFiles, ImagesMuchLargerThanTheyClaimAreNotDecoded) {
  std::string file(written(kLXImageTypeHEIC, picture(kGray8, 2400, 2000))->text());
  // The number 64, as four bytes with the highest first.
  constexpr std::string_view kSmall{"\0\0\0\x40", 4};
  // Reads `file` as it is at the time of the call, so the same lambda serves before and after the
  // change.
  const auto decoded = [&] {
    return LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())), 0);
  };
  // The unchanged file must be readable, or the refusal below would prove nothing.
  EXPECT_TRUE(decoded());
  for (size_t at = 0; (at = file.find("ispe", at)) != std::string::npos; at++)
    for (const size_t side : {8, 12}) file.replace(at + side, 4, kSmall);
  EXPECT_FALSE(decoded());
}

TEST(ImageFiles, HEIFImagesWithoutASizeAreRefused) {
  std::string file(written(kLXImageTypeHEIC, picture(kRGB8, 64, 64))->text());
  // Renaming a box keeps its length, so everything else stays in place. The search ends because
  // each name it finds is gone afterwards.
  for (size_t at = 0; (at = file.find("ispe", at)) != std::string::npos;) file.replace(at, 4, "free");
  Ref<BWError> error;
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()), nullptr, &error);
  EXPECT_FALSE(source);
  EXPECT_TRUE(error);
}

// Some JPEG markers have no length. A reader that takes the next bytes for a length finds a gray image here, and
// allocates too little memory.
TEST(ImageFiles, JPEGMarkersWithoutALengthDontHideTheFrame) {
  const auto sourceOf = [](std::string_view file) {
    return LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  };
  const auto original = written(kLXImageTypeJPEG, picture(kRGB8, 64, 48));
  // A frame header of 13 bytes for a gray image of 64 × 48, the same size as the real one, so that
  // only the number of components differs.
  constexpr std::string_view kGray{"\xFF\xC0\0\x0B\x08\0\x30\0\x40\x01\x01\x11\0", 13};
  std::string file(original->text());
  // The marker and the length that follows it. The lower byte of the length is enough: for three
  // components it is 8 + 3 × 3 = 17, so the whole header has 19 bytes.
  const size_t frame = file.find("\xFF\xC0"), length = 2 + size_t{static_cast<uint8_t>(file[frame + 3])};
  // Makes the start of a segment: the marker and a length of two bytes, whose upper one is 0. The
  // length counts itself but not the marker, and must stay below 256.
  const auto head = [](uint8_t marker, size_t length) {
    return "\xFF"s + static_cast<char>(marker) + '\0' + static_cast<char>(length);
  };
  constexpr size_t kHead = 4;
  // A correct reader sees one segment E5 of length 2 + 13 + 4 = 19, which covers the gray frame
  // and the head of E6, and then finds the real frame. A reader that starts at the gray frame
  // instead comes to the head of E6 next, and its length makes it skip the real one.
  const std::string disguise = head(0xE5, 2 + kGray.size() + kHead) + std::string(kGray) + head(0xE6, 2 + length);
  // A restart marker and TEM, neither of which has a length.
  for (const char* bare : {"\xFF\xD0", "\xFF\x01"}) {
    std::string changed = file;
    // If 0, 6 is taken for the length of the bare marker, the reader skips these two bytes and the
    // four of the head of E5, and lands exactly on the gray frame.
    changed.insert(frame, bare + "\0\x06"s + disguise);
    EXPECT_EQ(largestDifference(LXImageSourceCreateImageAtIndex(sourceOf(changed), 0),
                                LXImageSourceCreateImageAtIndex(sourceOf(file), 0)),
              0);
  }
}

TEST(ImageFiles, AnMPFIndexThatRepeatsTheSameBytesIsTruncated) {
  constexpr size_t kEntries = 2000;
  const auto number = [](std::string& to, size_t value, int bytes) {
    while (bytes-- > 0) to += static_cast<char>(value >> 8 * bytes);
  };
  const std::string file(written(kLXImageTypeJPEG, picture(kRGB8, 1000, 1000))->text());
  // The identifier, then a TIFF header: MM for big-endian and the asterisk, which is 42.
  std::string index = "MPF\0MM\0*"s;
  // The directory begins at 8 and has one entry: the tag 0xB002, the type 7 for plain bytes, 16
  // bytes for each picture, and their place. That place is 8 + 2 + 12 + 4 = 26, right behind the 0
  // that says that no other directory follows.
  for (const auto& [value, bytes] : {std::pair(8, 4), {1, 2}, {0xB002, 2}, {7, 2}, {16 * kEntries, 4}, {26, 4}, {0, 4}})
    number(index, value, bytes);
  // This has to be computed before the loop adds the entries to `index`.
  const size_t length = index.size() + 16 * kEntries;
  for (size_t i = 0; i < kEntries; i++)  // the first is the main image, and all others are the same second file
    for (const size_t value : {size_t{0}, file.size(), length - 4 + file.size() - 2, size_t{0}})
      number(index, value, 4);
  std::string whole = "\xFF\xD8\xFF\xE2";
  number(whole, 2 + length, 2);
  // The first file's own start marker is left out, since `whole` already begins with one. The
  // second file is complete.
  whole += index + file.substr(2) + file;
  LXJPEGSegments segments;
  const std::span bytes(reinterpret_cast<const uint8_t*>(whole.data()), whole.size());
  ASSERT_TRUE(LXReadJPEGSegments(bytes, segments));
  const auto others = LXPicturesBehindJPEG(bytes, segments.pictureIndex);
  ASSERT_FALSE(others.empty());
  EXPECT_EQ(others[0].size(), file.size());
  // The index lists the same bytes 1,999 times. The list must end early, or a small file could
  // make its reader handle gigabytes.
  EXPECT_LT(others.size(), kEntries / 2);
}

TEST(ImageFiles, CanBeDecodedWhenTheirPixelsAreAskedFor) {
  for (const auto& c : kCases) {
    SCOPED_TRACE(bwFormat("%s %s", c.type, c.layout.name));
    const auto source = LXImageSourceCreateWithData(written(c.type, picture(c.layout, 48, 32)));
    const uint64_t before = LXImageSourceGetBytesInUse();
    // Neither option allows pixels to be kept, so creating the image must not decode it. If it
    // did, the bytes in use would rise, as they do for `now`.
    const auto later = LXImageSourceCreateImageAtIndex(
        source, 0, {{kLXImageSourceShouldCache, false}, {kLXImageSourceShouldCacheImmediately, false}});
    EXPECT_EQ(LXImageSourceGetBytesInUse(), before);
    const auto now = LXImageSourceCreateImageAtIndex(source, 0);
    EXPECT_GT(LXImageSourceGetBytesInUse(), before);
    // The image that isn't decoded yet must already tell the form that its pixels will have. Only
    // the comparison of the values below makes it decode them.
    EXPECT_EQ(later->bitmapInfo(), now->bitmapInfo());
    EXPECT_TRUE(bwEqual(later->colorSpace().get(), now->colorSpace().get()));
    EXPECT_EQ(largestDifference(later, now), 0);
  }
}

TEST(ImageFiles, ThatFailedAreDecodedAgainOnlyAfterALackOfMemory) {
  for (const LXImageError code : {kLXImageErrorDamaged, kLXImageErrorNoMemory}) {
    int decodings = 0;
    const auto picture = LXPictureOnDemand({8, 8, {}, LXColorSpaceCreateWithName(kLXColorSpaceSRGB)}, [&](auto* error) {
      decodings++;
      return LXImageFail(error, code, "It failed.");
    });
    // The second request shows whether the failure was remembered. The error must be the same both
    // times, whether or not the picture was decoded again.
    for (int i = 0; i < 2; i++) {
      EXPECT_FALSE(LXImageProviderCopyImageBlockSetWithOptions(picture->imageProvider(), {0, 0, 8, 8}, nullptr));
      EXPECT_EQ(LXImageProviderGetError(picture->imageProvider())->code(), code);
    }
    // Memory may be free again later, so another attempt makes sense. Damaged data would only fail
    // again.
    EXPECT_EQ(decodings, code == kLXImageErrorNoMemory ? 2 : 1);
  }
}

TEST(ImageFiles, OfAnotherSizeThanTheyTellAreDecodedOnce) {
  int decodings = 0;
  const LXPictureForm told{8, 8, {}, LXColorSpaceCreateWithName(kLXColorSpaceSRGB)};
  const auto picture = LXPictureOnDemand(told, [&](auto*) {
    decodings++;
    // The picture was announced as 8 × 8 but turns out to be 16 × 16. Blocks of it wouldn't fit
    // what callers were told, so it counts as damaged, and the second request must not decode it
    // again.
    return LXDecodedPixels(16, 16, told.kind).image(told.space);
  });
  for (int i = 0; i < 2; i++)
    EXPECT_FALSE(LXImageProviderCopyImageBlockSetWithOptions(picture->imageProvider(), {0, 0, 8, 8}, nullptr));
  EXPECT_EQ(LXImageProviderGetError(picture->imageProvider())->code(), kLXImageErrorDamaged);
  EXPECT_EQ(decodings, 1);
}

// An image may be decoded again for each band, because the cache only holds two of these three images. While a file is
// written, images that were decoded twice stay cached.
TEST(ImageFiles, AreDecodedAtMostTwiceToWriteAFileInBands) {
  // 110 million pixels for each image, so that the three don't fit the cache together.
  constexpr size_t kWidth = 10000, kHeight = 11000;
  const LXPictureForm form{kWidth, kHeight, {.gray = true}, LXColorSpaceCreateWithName(kLXColorSpaceGenericGray)};
  // The decoders below keep references to these counters, which are declared before the pictures
  // and so outlive them.
  std::array<int, 3> decodings{};
  std::vector<Ref<LXImage>> pictures;
  for (int& count : decodings)
    pictures.push_back(LXPictureOnDemand(form, [&count, form](auto*) {
      count++;
      return LXDecodedPixels(kWidth, kHeight, form.kind).image(form.space);
    }));
  // Reads a row of each picture before the next row of the first. With room for two, a picture may
  // have been dropped each time its turn comes again.
  const auto readBands = [&](double bands) {
    // Each call only counts its own decodings.
    decodings.fill(0);
    for (double y = 0; y < bands; y++)
      for (const auto& picture : pictures)
        EXPECT_TRUE(LXImageProviderCopyImageBlockSetWithOptions(picture->imageProvider(), {0, y, 8, 1}, nullptr));
    return decodings;
  };
  {
    // The block ends the scope before the last check, which depends on that.
    const LXBandByBandScope scope;
    // Five bands could take five decodings of a picture. While the scope lives, two have to be
    // enough.
    EXPECT_LE(std::ranges::max(readBands(5)), 2);
  }
  // If all three pictures had stayed in memory after the scope, nothing would be decoded here and
  // all counts would be 0.
  EXPECT_NE(readBands(2), (std::array{0, 0, 0}));  // most of their memory was freed
}
