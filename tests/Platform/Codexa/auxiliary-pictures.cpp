// Auxiliary images: mattes, depth and gain maps.
#include "Codexa/JPEG/JPEGSegments.h"
#include "Pixway/Half.h"
#include "written-pictures.h"

using namespace std::string_literals;

// Inserts a comment after the segment with this signature, as other programs do. This moves all data after it.
static Ref<BWData> withCommentBehind(std::string_view signature, const BWData& file) {
  std::string bytes(reinterpret_cast<const char*>(file.bytes()), file.length());
  // The signature stands right after the two length bytes, so its position minus 2 is where the
  // length is. The length is big-endian and counts itself, so adding it gives the end of the
  // segment: 16 at position 100 leads to 116. The inserted comment follows the same rule, with a
  // length of 4 for the length field and the text "hi".
  const size_t length = bytes.find(signature) - 2;
  bytes.insert(length + size_t(uint8_t(bytes[length]) << 8 | uint8_t(bytes[length + 1])), "\xFF\xFE\0\4hi"s);
  return BWData::withBytes(bytes.data(), bytes.size());
}

TEST(ImageFiles, KeepAuxiliaryImages) {
  const size_t width = 60, height = 40;
  std::vector<uint16_t> depth(width * height);
  // The matte has 64 bytes per row for 60 pixels, so its rows end with padding.
  std::vector<uint8_t> matte(64 * height), gains(width * 4 * height);
  // The values depend on the column alone. If the matte were read with 60 instead of 64 bytes per
  // row, it would shift by 4 pixels per row, which is 16 levels and above the limit of 4 below.
  for (size_t i = 0; i < depth.size(); i++) depth[i] = PixwayHalfFromFloat(0.5f + static_cast<float>(i % width) / 20);
  for (size_t i = 0; i < matte.size(); i++) matte[i] = static_cast<uint8_t>(i % 64 * 4);
  for (size_t i = 0; i < gains.size(); i++) gains[i] = static_cast<uint8_t>(i / 4 % width * 4);
  const auto info = [&](const auto& pixels, size_t rowBytes, uint32_t format) -> Ref<BWDictionary> {
    return {
        {kLXImageAuxiliaryDataInfoData, BWData::withBytes(pixels.data(), pixels.size() * sizeof pixels[0])},
        {kLXImageAuxiliaryDataInfoDataDescription,
         BWDictionary::of({{"Width", width}, {"Height", height}, {"BytesPerRow", rowBytes}, {"PixelFormat", format}})},
        {kLXImageAuxiliaryDataInfoMetadata, LXImageMetadataCreateWithValues("http://g/", "g", {{"Version", "7"}})}};
  };
  // The MPF index of a JPEG file is behind the colour profile, and in older files before it.
  for (const auto& [type, before] :
       {std::pair{kLXImageTypeJPEG, "ICC_PROFILE"s}, {kLXImageTypeJPEG, "MPF\0"s}, {kLXImageTypeHEIC, ""s}}) {
    const auto destination = LXImageDestinationCreate(type);
    LXImageDestinationAddImage(destination, picture(kRGB8, 120, 80), cameraProperties());
    const auto add = [&](const char* kind, const Ref<BWDictionary>& i) {
      LXImageDestinationAddAuxiliaryDataInfo(destination, kind, i);
    };
    add(kLXImageAuxiliaryDataTypeDepth, info(depth, 2 * width, 'hdep'));
    add(kLXImageAuxiliaryDataTypePortraitEffectsMatte, info(matte, 64, 'L008'));
    add(kLXImageAuxiliaryDataTypeISOGainMap, info(gains, 4 * width, 'RGBA'));
    // 40 rows of 6400 bytes need 256000 bytes, but the matte has 2560.
    add(kLXImageAuxiliaryDataTypeHDRGainMap,
        info(matte, 6400, 'L008'));  // more rows than the data has, so it is left out
    Ref<BWError> error;
    auto file = LXImageDestinationFinalize(destination, &error);
    // MPF offsets count from a place within the MPF segment. A comment ahead of that segment moves
    // both alike, but one behind it leaves the offsets 6 bytes short, and the reader still has to
    // find the images.
    if (!before.empty()) file = withCommentBehind(before, *file);
    const auto source = LXImageSourceCreateWithData(file, nullptr, &error);
    EXPECT_TRUE(LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error)) << type << error->description();
    if (const char* folder = getenv("CODEXA_FILES"); folder && file)
      file->writeToFile(bwFormat("%s/%s-auxiliary", folder, type));

    // The function value gets a row of the result and a column and returns the difference from
    // what was written. The largest difference must not exceed step. Rows are found by the
    // BytesPerRow of the result, since it may be padded otherwise than the input.
    const auto check = [&](const char* kind, auto value, double step) {
      const auto found = LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, 0, kind);
      const auto metadata = as<LXImageMetadata>((*found)[kLXImageAuxiliaryDataInfoMetadata]);
      EXPECT_EQ(LXImageMetadataCopyTagWithPath(metadata, "g:Version")->text(), "7");
      const auto data = as<BWData>((*found)[kLXImageAuxiliaryDataInfoData]);
      const auto description = as<BWDictionary>((*found)[kLXImageAuxiliaryDataInfoDataDescription]);
      EXPECT_EQ((*description)["Width"]->intValue(), width);
      // Missing data counts as infinitely wrong, which fails the check without reading from a null
      // pointer.
      double worst = data ? 0 : INFINITY;
      for (size_t y = 0; data && y < height; y++)
        for (size_t x = 0; x < width; x++)
          worst = std::max<double>(
              worst, std::abs(value(data->bytes() + y * (*description)["BytesPerRow"]->integerValue(), x)));
      EXPECT_LE(worst, step) << type << kind;
      return found;
    };
    // The limit is the step between two columns, 1/20 here and 4 levels for the other two, which
    // leaves room for lossy coding.
    check(
        kLXImageAuxiliaryDataTypeDepth,
        [&](const uint8_t* row, size_t x) {
          return PixwayFloatFromHalf(reinterpret_cast<const uint16_t*>(row)[x]) - PixwayFloatFromHalf(depth[x]);
        },
        0.05);
    check(
        kLXImageAuxiliaryDataTypePortraitEffectsMatte,
        [&](const uint8_t* row, size_t x) { return 1.0 * row[x] - matte[x]; }, 4);
    const auto gain = check(
        kLXImageAuxiliaryDataTypeISOGainMap,
        [&](const uint8_t* row, size_t x) { return 1.0 * row[4 * x] - gains[4 * x]; }, 4);
    EXPECT_TRUE((*gain)[kLXImageAuxiliaryDataInfoPixelBuffer]);
    EXPECT_FALSE(LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, 0, kLXImageAuxiliaryDataTypeHDRGainMap));
  }
}

// Newer programs describe a gain map only by the binary metadata of ISO 21496-1. Its fractions may share a denominator.
TEST(ImageFiles, GainMapsInJPEGMayHaveOnlyBinaryMetadata) {
  constexpr size_t kSide = 64;
  const std::vector<uint8_t> gains(kSide * kSide, 99);
  const auto destination = LXImageDestinationCreate(kLXImageTypeJPEG);
  LXImageDestinationAddImage(destination, picture(kRGB8, kSide, kSide), nullptr);
  const auto description =
      BWDictionary::of({{"Width", kSide}, {"Height", kSide}, {"BytesPerRow", kSide}, {"PixelFormat", 'L008'}});
  LXImageDestinationAddAuxiliaryDataInfo(
      destination, kLXImageAuxiliaryDataTypeISOGainMap,
      {{kLXImageAuxiliaryDataInfoData, BWData::withBytes(gains.data(), gains.size())},
       {kLXImageAuxiliaryDataInfoDataDescription, description}});
  const auto written = LXImageDestinationFinalize(destination);
  for (const bool shared : {false, true}) {
    // The last byte holds flags, in which 0x08 says that the fractions share a denominator.
    std::string numbers = std::string(kLXGainMapNumbersSignature) + "\0\0\0\0\0"s + (shared ? '\x48' : '\x40');
    const auto add = [&](int32_t value) {
      // The numbers are big-endian, so -1 becomes four bytes FF and 4 becomes 00 00 00 04.
      for (const int shift : {24, 16, 8, 0}) numbers += static_cast<char>(value >> shift);
    };
    // Divided by 4, these are 0, 2, -0.25, 2.5, 1, 0.25 and 0.5, in the order of the paths below.
    constexpr int32_t kDenominator = 4, kNumerators[] = {0, 8, -1, 10, 4, 1, 2};
    // A shared denominator stands once before the seven numerators, 32 bytes in all. Otherwise it
    // follows each numerator, which makes 56.
    if (shared) add(kDenominator);
    for (const int32_t numerator : kNumerators) {
      add(numerator);
      if (!shared) add(kDenominator);
    }
    std::string file(reinterpret_cast<const char*>(written->bytes()), written->length());
    const size_t xmp = file.rfind(kLXXMPSignature);  // the gain map's XMP
    ASSERT_NE(xmp, file.npos);
    // The signature is preceded by FF, the marker and two length bytes, so this turns the APP1
    // segment into APP2, where the binary metadata belongs.
    file[xmp - 3] = '\xE2';
    // As many bytes are replaced as are put in, so the file keeps its size, and the segment length
    // and the MPF offsets stay right. The XMP has to be at least as long as the numbers. What
    // remains of it follows them in the segment, and the reader has to ignore it.
    file.replace(xmp, numbers.size(), numbers);
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
    const auto found = LXImageSourceCopyAuxiliaryDataInfoAtIndex(source, 0, kLXImageAuxiliaryDataTypeISOGainMap);
    const auto metadata = as<LXImageMetadata>((*found)[kLXImageAuxiliaryDataInfoMetadata]);
    for (const auto& [path, value] : {std::pair{"BaseHeadroom", "0"},
                                      {"AlternateHeadroom", "2"},
                                      {"ChannelMetadata[0].GainMapMin", "-0.25"},
                                      {"ChannelMetadata[0].GainMapMax", "2.5"},
                                      {"ChannelMetadata[0].Gamma", "1"},
                                      {"ChannelMetadata[0].BaseOffset", "0.25"},
                                      {"ChannelMetadata[0].AlternateOffset", "0.5"}})
      EXPECT_EQ(LXImageMetadataCopyTagWithPath(metadata, "HDRToneMap:"s + path)->text(), value) << path << shared;
  }
}

// Files of other programs don't have Velorin's own metadata, which this test removes.
TEST(ImageFiles, HEIFAuxiliaryImagesNeedOnlyStandardMetadata) {
  constexpr size_t kSide = 64;
  const auto found = [&](const char* type, const auto& pixels, uint32_t format, const Ref<LXImageMetadata>& metadata) {
    const size_t rowBytes = kSide * sizeof pixels[0];
    const auto destination = LXImageDestinationCreate(kLXImageTypeHEIC);
    LXImageDestinationAddImage(destination, picture(kRGB8, 128, 128), nullptr);
    LXImageDestinationAddAuxiliaryDataInfo(
        destination, type,
        {{kLXImageAuxiliaryDataInfoData, BWData::withBytes(pixels.data(), rowBytes * kSide)},
         {kLXImageAuxiliaryDataInfoDataDescription,
          BWDictionary::of({{"Width", kSide}, {"Height", kSide}, {"BytesPerRow", rowBytes}, {"PixelFormat", format}})},
         {kLXImageAuxiliaryDataInfoMetadata, metadata}});
    std::string file(LXImageDestinationFinalize(destination)->text());
    // Overwriting the first letter hides a name from the reader but keeps its length, so that
    // sizes and offsets in the file stay valid. The search goes on from the same place, which no
    // longer matches.
    for (const std::string_view own : {"VLAuxiliary", "HDRToneMap", "urn:velorin"})
      for (size_t at = 0; (at = file.find(own, at)) != file.npos;) file[at] = 'X';
    return LXImageSourceCopyAuxiliaryDataInfoAtIndex(
        LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())), 0, type);
  };
  std::vector<uint16_t> distances(kSide * kSide);
  // The values go from 0.5 to 8.375 in steps of 0.125. The limit of 0.1 below is less than a step,
  // so a shift by one column shows.
  for (size_t i = 0; i < distances.size(); i++)
    distances[i] = PixwayHalfFromFloat(0.5f + static_cast<float>(i % kSide) / 8);
  // No metadata is passed for these two types, so the range of the distances has to come back from
  // what the file itself still tells.
  for (const auto& [type, format] : {std::pair{kLXImageAuxiliaryDataTypeDepth, uint32_t{'hdep'}},
                                     {kLXImageAuxiliaryDataTypeDisparity, uint32_t{'hdis'}}}) {
    const auto data = as<BWData>((*found(type, distances, format, nullptr))[kLXImageAuxiliaryDataInfoData]);
    ASSERT_TRUE(data) << type;
    for (size_t x = 0; x < kSide; x++)
      EXPECT_NEAR(PixwayFloatFromHalf(reinterpret_cast<const uint16_t*>(data->bytes())[x]), 0.5 + x / 8.0, 0.1) << type;
  }
  const std::vector<std::pair<std::string, std::string>> values = {{"Version", "1"},
                                                                   {"BaseHeadroom", "0"},
                                                                   {"AlternateHeadroom", "2.5"},
                                                                   {"BaseColorIsWorkingColor", "True"},
                                                                   {"ChannelMetadata[0].GainMapMin", "-0.25"},
                                                                   {"ChannelMetadata[0].GainMapMax", "2"},
                                                                   {"ChannelMetadata[0].Gamma", "1"},
                                                                   {"ChannelMetadata[0].BaseOffset", "1e-05"},
                                                                   {"ChannelMetadata[0].AlternateOffset", "1e-05"}};
  const auto gains = found(kLXImageAuxiliaryDataTypeISOGainMap, std::vector<uint8_t>(kSide * kSide, 99), 'L008',
                           LXImageMetadataCreateWithValues("http://h/", "HDRToneMap", values));
  const auto told = as<LXImageMetadata>((*gains)[kLXImageAuxiliaryDataInfoMetadata]);
  // Numbers are compared instead of texts, as a value that was kept as a fraction may come back
  // with other digits. 1e-7 is a hundredth of the offsets of 1e-05, so a lost offset still shows.
  for (const auto& [path, text] : values)
    EXPECT_NEAR(bwDoubleFromText(LXImageMetadataCopyTagWithPath(told, "HDRToneMap:" + path)->text()),
                bwDoubleFromText(text), 1e-7)
        << path;
}
