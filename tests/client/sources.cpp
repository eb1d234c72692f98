// Surfaces, video buffers, depth, mattes and text that applications create, and accumulators.
#include <cstring>
#include <latch>
#include <stdexcept>

#include "client.h"
#include "support/log-capture.h"

namespace {

// Each plane is filled with one byte.
Ref<DQPixelBuffer> buffer(uint32_t format, std::initializer_list<uint8_t> planes) {
  const auto b = DQPixelBufferCreate(16, 16, format);
  PlexaLock(b->plexa(), 0);
  size_t plane = 0;
  for (const uint8_t value : planes) {
    const PlexaPlane& layout = PlexaGetPlane(b->plexa(), plane);
    // Fills the padding of the rows too. `plane` only advances here, after the layout was read,
    // and there must not be more values than planes.
    std::memset(PlexaGetBaseAddressOfPlane(b->plexa(), plane++), value, layout.bytesPerRow * layout.height);
  }
  PlexaUnlock(b->plexa(), 0);
  return b;
}

// Returns an encoded file with a gray image of 64 × 64 pixels and the auxiliary data. The data is
// added after the image that it belongs to, and before the file is finished.
Ref<BWData> photo(const char* type, const Ref<BWDictionary>& properties, const std::string& auxiliary,
                  const Ref<BWDictionary>& info) {
  const auto file = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(file, contexts()[0]->createLXImage(VLImage::grayImage(), {0, 0, 64, 64}), properties);
  LXImageDestinationAddAuxiliaryDataInfo(file, auxiliary, info);
  return LXImageDestinationFinalize(file);
}

TEST(VideoBuffers, AreReadAsTheirTagsSay) {
  // Luma is 128, and both chroma values are 180, which is 52 above the neutral 128. Red is luma
  // plus 52 times a factor that depends on the matrix.
  const auto video = buffer('420f', {128, 180});
  const auto red = [&](const Ref<BWDictionary>& options) {
    return pixelAt(VLImage::imageWithDQImageBuffer(video, options), 8, 8)[0];
  };
  // Without a tag, the option decides: 128 + 72.9 is about 201.
  EXPECT_NEAR(red({{kVLImageYCCMatrix, 601}}), 128 + 1.402 * 52, 1.5);
  video->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_709_2);
  // The tag now wins over the option, which still says 601: 128 + 81.9 is about 210. The two
  // results are further apart than the tolerance, so they can't be confused.
  EXPECT_NEAR(red({{kVLImageYCCMatrix, 601}}), 128 + 1.5748 * 52, 1.5);

  const auto plain = buffer('BGRA', {100});
  EXPECT_EQ(pixelAt(VLImage::imageWithPlexa(plain->plexa()), 8, 8), (Pixel{100, 100, 100, 100}));
  plain->setAttachment(kDQImageBufferAlphaChannelIsOpaque, true);
  // Once the buffer is tagged as opaque, its alpha byte of 100 is ignored and the colours stay as
  // they are.
  EXPECT_EQ(pixelAt(VLImage::imageWithDQPixelBuffer(plain), 8, 8), (Pixel{100, 100, 100, 255}));

  // Must exist before the calls that fail, as it's asked for their messages afterwards.
  const LogCapture log;
  const auto odd =
      PlexaCreate({.width = 4, .height = 4, .pixelFormat = 'what', .bytesPerRow = 16, .bytesPerElement = 4});
  EXPECT_FALSE(VLImage::imageWithDQPixelBuffer(DQPixelBufferCreateWithPlexa(odd)));
  EXPECT_TRUE(log.has("failed because its pixel format what is not supported."));
  EXPECT_FALSE(VLImage::imageWithDQImageBuffer(odd));
  EXPECT_TRUE(log.has("failed because the type of buffer is not yet supported."));
}

// Half of the noise around black is darker than black. If downscaling clipped it first, the average would be too
// bright.
TEST(VideoBuffers, KeepTheBrightnessOfNoiseWhenDownscaled) {
  // Black is 16 in this format, so a luma of 9 is darker than black. A chroma of 128 is neutral.
  const auto night = buffer('420v', {9, 128});
  night->setAttachment(kDQImageBufferColorPrimariesKey, kDQImageBufferColorPrimaries_ITU_R_709_2);
  night->setAttachment(kDQImageBufferTransferFunctionKey, kDQImageBufferTransferFunction_ITU_R_709_2);
  auto* luma = static_cast<uint8_t*>(PlexaGetBaseAddress(night->plexa()));
  const size_t rowBytes = PlexaGetPlane(night->plexa(), 0).bytesPerRow;
  PlexaLock(night->plexa(), 0);
  // Odd rows begin one pixel later, which makes a checkerboard. Each block of 4 × 4 pixels that is
  // scaled to one pixel has eight of 9 and eight of 44.
  for (size_t y = 0; y < 16; y++)
    for (size_t x = y % 2; x < 16; x += 2) luma[y * rowBytes + x] = 44;
  PlexaUnlock(night->plexa(), 0);
  const auto small =
      VLImage::imageWithDQPixelBuffer(night)->imageByApplyingTransform(LXAffineTransformMakeScale(0.25, 0.25));
  EXPECT_NEAR(pixelAt(small, 1, 1)[0], 23, 2);
}

// The last row and column have chroma samples of their own. Clamping must repeat the colours of these pixels.
TEST(VideoBuffers, OfOddSizesRepeatTheirOutermostPixels) {
  // A chroma sample covers 2 × 2 pixels, so this size needs 4 × 3 of them, and the ones at the
  // right and at the bottom reach beyond the image.
  const auto video = DQPixelBufferCreate(7, 5, '420f');
  PlexaLock(video->plexa(), 0);
  for (size_t plane = 0; plane < 2; plane++) {
    auto* bytes = static_cast<uint8_t*>(PlexaGetBaseAddressOfPlane(video->plexa(), plane));
    const PlexaPlane& layout = PlexaGetPlane(video->plexa(), plane);
    // Only chroma varies, so a wrong sample shows as a wrong colour. It rises by 8 per byte and by
    // 12 per row: byte 6 of row 2 gets 100 + 48 + 24 = 172.
    for (size_t i = 0; i < layout.bytesPerRow * layout.height; i++)
      bytes[i] = plane ? static_cast<uint8_t>(100 + i % layout.bytesPerRow * 8 + i / layout.bytesPerRow * 12) : 128;
  }
  PlexaUnlock(video->plexa(), 0);
  const auto picture = VLImage::imageWithDQPixelBuffer(video);
  // Clamping afterwards and clamping by an option must give the same result.
  for (const auto& endless :
       {picture->imageByClampingToExtent(), VLImage::imageWithDQPixelBuffer(video, {{kVLImageClampToEdge, true}})}) {
    // Row -3 repeats row 0 and, below, column 9 repeats column 6, the last one.
    EXPECT_LE(distance(pixelAt(endless, 6, -3), pixelAt(picture, 6, 0)), 1);
    EXPECT_LE(distance(pixelAt(endless, 9, 4), pixelAt(picture, 6, 4)), 1);
  }
}

// A complete and valid set, which the tests use as it is or with one value replaced. Matrices are
// listed column by column: the third column of the intrinsic matrix is 2016, 1512, 1, and the last
// three extrinsic numbers are its fourth column.
Ref<BWDictionary> calibrationValues() {
  const float table[] = {0, 1e-3f, 1.0f / 3};
  return {{kRQCameraCalibrationIntrinsicMatrix, BWArray::of(2800.5, 0, 0, 0, 2801.25, 0, 2016, 1512, 1)},
          {kRQCameraCalibrationIntrinsicMatrixReferenceDimensions, BWArray::of(4032, 3024)},
          {kRQCameraCalibrationExtrinsicMatrix, BWArray::of(1, 0, 0, 0, 1, 0, 0, 0, 1, -12.5, 0, 0.25)},
          {kRQCameraCalibrationPixelSize, 0.0014},
          {kRQCameraCalibrationLensDistortionCenter, BWArray::of(2010.5, 1500)},
          {kRQCameraCalibrationLensDistortionLookupTable, BWData::withBytes(table, sizeof table)}};
}

TEST(CameraCalibration, AcceptsOnlyValidValues) {
  const auto c = RQFDepthCameraCalibrationDataInitWithDictionary(calibrationValues());
  // Columns of three numbers are returned as four floats, the last of which is 0.
  EXPECT_EQ(RQCameraCalibrationDataIntrinsicMatrix(c)[2], (std::array<float, 4>{2016, 1512, 1, 0}));
  EXPECT_EQ(RQCameraCalibrationDataExtrinsicMatrix(c)[3], (std::array<float, 4>{-12.5, 0, 0.25, 0}));
  EXPECT_EQ(RQCameraCalibrationDataIntrinsicMatrixReferenceDimensions(c).height, 3024);
  EXPECT_EQ(RQCameraCalibrationDataIntrinsicLensDistortionCenter(c).x, 2010.5);
  EXPECT_EQ(RQCameraCalibrationDataPixelSize(c), 0.0014f);
  // The table has three floats of 4 bytes.
  EXPECT_EQ(RQCameraCalibrationDataLensDistortionLookupTable(c)->length(), 12u);
  // The values have no inverse table, and none is derived from the other table.
  EXPECT_FALSE(RQCameraCalibrationDataInverseLensDistortionLookupTable(c));
  // The dictionary that is made from the object must lead back to an equal object.
  EXPECT_TRUE(c->isEqual(*RQFDepthCameraCalibrationDataInitWithDictionary(RQCameraCalibrationDataDictionary(c))));

  // Null is accepted: the matrix is all zeros, and the dictionary exists nevertheless.
  EXPECT_EQ(RQCameraCalibrationDataIntrinsicMatrix(nullptr), RQMatrix3x3{});
  EXPECT_TRUE(RQCameraCalibrationDataDictionary(nullptr));
  // Each entry breaks one rule: a missing matrix, too few numbers, a size that isn't finite, a
  // text in place of a number, and a table whose 3 bytes aren't whole floats.
  for (const auto& [key, value] : std::initializer_list<BWDictionary::Entry>{
           {kRQCameraCalibrationIntrinsicMatrix, nullptr},
           {kRQCameraCalibrationExtrinsicMatrix, BWArray::of(1, 2)},
           {kRQCameraCalibrationPixelSize, INFINITY},
           {kRQCameraCalibrationLensDistortionCenter, BWArray::of(1, "two")},
           {kRQCameraCalibrationLensDistortionLookupTable, BWData::withBytes("odd", 3)}}) {
    // Starts from valid values each time, so that a refusal can only come from the one that is
    // replaced.
    const auto values = calibrationValues();
    values->set(key, value);
    EXPECT_FALSE(RQFDepthCameraCalibrationDataInitWithDictionary(values)) << key;
  }
}

TEST(CameraCalibration, IsStoredInFilesWithTheDepthMap) {
  const auto calibration = RQFDepthCameraCalibrationDataInitWithDictionary(calibrationValues());
  // Two bytes of 0x38 make the half float 0x3838, which is 0.5 × (1 + 56 / 1024), or about
  // 0.52734.
  const auto depth = make<RQDepthData>(buffer(kRQDepthDataTypeDisparityFloat16, {0x38}), nullptr, calibration);
  std::string kind;
  // This also sets `kind`, under which the map is then added to the file.
  const auto info = RQFDepthDataDictionaryRepresentation(depth, &kind);
  for (const char* type : {kLXImageTypeJPEG, kLXImageTypeHEIC}) {
    const auto image = VLImage::imageWithData(photo(type, nullptr, kind, info), {{kVLImageAuxiliaryDepth, true}});
    // The file was given disparity, but the image has depth, its reciprocal. So about 1 / 0.52734
    // = 1.896 is expected below.
    EXPECT_EQ(RQFDepthDataType(image->depthData()), kRQDepthDataTypeDepthFloat16) << type;
    EXPECT_TRUE(calibration->isEqual(*RQFDepthCameraCalibrationData(image->depthData()))) << type;
    // A map with a single value isn't scaled to its range.
    float metres[4];
    contexts()[0]->render(image, metres, sizeof metres, {4, 4, 1, 1}, kVLFormatRGBAf, nullptr);
    EXPECT_NEAR(metres[0], 1 / 0.52734, 0.005) << type;
  }
}

TEST(GainMaps, OfACameraTakeTheirHeadroomFromItsMakerNotes) {
  const auto version = LXImageMetadataCreateWithValues("http://gain/", "HDRGainMap", {{"HDRGainMapVersion", "65536"}});
  // The map is 255 throughout, so the gain applies in full to the whole picture.
  const auto info = RQPortraitEffectsMatteDictionaryRepresentation(
      make<RQPortraitEffectsMatte>("", buffer('L008', {255}), version), nullptr);
  // These two maker notes are expected to give a headroom of 1.7 stops, a factor of 2^1.7 or about
  // 3.25.
  const Ref<BWDictionary> noted = {
      {kLXImagePropertyOrientation, 6},
      {kLXImagePropertyMakerTavrinDictionary, BWDictionary::of({{"33", 0.5}, {"48", 0.005}})}};
  for (const char* type : {kLXImageTypeJPEG, kLXImageTypeHEIC}) {
    const auto bright = VLImage::imageWithData(photo(type, noted, kLXImageAuxiliaryDataTypeHDRGainMap, info),
                                               {{kVLImageExpandToHDR, true}, {kVLImageApplyOrientationProperty, true}});
    EXPECT_NEAR(bright->contentHeadroom(), std::exp2(1.7), 0.001) << type;
    float color[4];
    contexts()[0]->render(bright, color, sizeof color, {4, 4, 1, 1}, kVLFormatRGBAf, nullptr);
    // The gray is 0.5 in sRGB, which is 0.214 in linear light. Multiplied by the headroom, that's
    // about 0.70.
    EXPECT_NEAR(color[1], 0.214 * std::exp2(1.7), 0.02) << type;
  }
}

TEST(Mattes, BecomeImagesThatKeepThem) {
  const auto matte = make<RQSemanticSegmentationMatte>(kLXImageAuxiliaryDataTypeSemanticSegmentationHairMatte,
                                                       buffer('L008', {255}), nullptr);
  const auto image = VLImage::imageWithSemanticSegmentationMatte(matte);
  EXPECT_EQ(pixelAt(image, 3, 3), (Pixel{255, 255, 255, 255}));
  // The image must lead back to the matte that it was made from, not just show its pixels.
  EXPECT_EQ(RQSemanticSegmentationMatteType(image->semanticSegmentationMatte()), matte->matteType());
  EXPECT_EQ(RQSemanticSegmentationMatteDataType(matte), uint32_t{'L008'});
}

// LXImages whose bytes are in memory, such as rendered or drawn ones.
TEST(LXImages, CanBeFilteredLikeOtherSources) {
  // The part begins inside a row and is narrower than the whole, so its rows may not be taken to
  // follow one another without gaps.
  constexpr LXRect kAll{0, 0, 40, 30}, kPart{8, 4, 24, 16};
  // Noise has no equal neighbours to hide behind, so a shifted row or swapped channels would show.
  const auto drawn = VLFilter::filterWithName("VLRandomGenerator")->outputImage()->imageByCroppingToRect(kAll);
  for (const VLFormat format : {kVLFormatRGBA8, kVLFormatBGRA8, kVLFormatL8, kVLFormatRGBA16, kVLFormatRGBAh}) {
    // A format with a single channel needs a colour space with a single component.
    const auto space = format == kVLFormatL8 ? LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2) : sRGB();
    const auto baked = contexts()[0]->createLXImage(drawn, kAll, format, space);
    // An image with a provider would be read in another way, and the test would miss the case that
    // it's for.
    ASSERT_TRUE(baked && !baked->imageProvider()) << format;
    for (const auto& picture : {baked, LXImageCreateWithImageInRect(baked, kPart)}) {
      const auto image = VLImage::imageWithLXImage(picture);
      const LXRect all = image->extent();
      std::vector<float> pixels(static_cast<size_t>(all.width * all.height) * 4);
      const auto rowBytes = static_cast<ptrdiff_t>(all.width) * 16;
      contexts()[0]->render(image, pixels.data(), rowBytes, all, kVLFormatRGBAf, sRGB());
      // The same pixels as a plain bitmap, which serves as the reference for the filters. Floats
      // in RGBA carry an alpha channel even if the picture is opaque, so the option passes that
      // on.
      const auto same =
          VLImage::imageWithBitmapData(BWData::withBytes(pixels.data(), pixels.size() * sizeof(float)),
                                       static_cast<size_t>(rowBytes), {all.width, all.height}, kVLFormatRGBAf,
                                       {{kVLImageColorSpace, sRGB()}, {kVLImageAlphaOne, image->isOpaque()}});
      for (const char* filter : {"VLGaussianBlur", "VLMedianFilter", "VLMorphologyRectangleMaximum", "VLUnsharpMask",
                                 "VLZoomBlur", "VLLanczosScaleTransform", "VLRowAverage"}) {
        const auto got = pixelsOf(image->imageByApplyingFilter(filter), all);
        const auto wanted = pixelsOf(same->imageByApplyingFilter(filter), all);
        // Compares the largest difference of a pixel, not the average, so that errors at the edges
        // count as well.
        int most = 0;
        for (size_t i = 0; i < got.size(); i++) most = std::max(most, distance(got[i], wanted[i]));
        EXPECT_LE(most, 2) << filter << " " << format << " " << all.width;
      }
    }
  }
}

// Without a filter, the provider's bytes are read in place.
TEST(LXImages, FailARenderWithTheErrorOfTheirProvider) {
  const std::vector<Pixel> white(20 * 10, Pixel{255, 255, 255, 255});
  for (const auto& context : contexts())
    for (const bool lendsBytes : {false, true})
      for (const char* filter : {"", "VLGaussianBlur"}) {
        SCOPED_TRACE(filter + std::to_string(lendsBytes));
        bool fails = true;
        // Both callbacks get the bytes through this function, so `fails` switches either way of
        // reading between an exception and the white pixels.
        const auto bytes = [&] {
          if (fails) throw std::runtime_error("nobody answers");
          return reinterpret_cast<const uint8_t*>(white.data());
        };
        LXDataProviderCallbacks provider;
        // Without this callback, the bytes can only be copied out by the one below.
        if (lendsBytes) provider.getBytePointer = bytes;
        provider.getBytesAtPosition = [&](void* to, size_t position, size_t count) {
          std::memcpy(to, bytes() + position, count);
          return count;
        };
        // 10 rows of 80 bytes are the 800 bytes of the provider.
        auto image = VLImage::imageWithLXImage(LXImageCreate({.width = 20,
                                                              .height = 10,
                                                              .bytesPerRow = 80,
                                                              .colorSpace = sRGB(),
                                                              .bitmapInfo = kLXImageAlphaPremultipliedLast},
                                                             LXDataProviderCreateDirect(800, provider)));
        if (*filter) image = image->imageByApplyingFilter(filter);
        std::vector<Pixel> pixels(20 * 10);
        const auto destination = VLRenderDestination::withBitmapData(pixels.data(), 20, 10, 80, kVLFormatRGBA8);
        Ref<BWError> error;
        // The failure must already show when the task is started, as no task is returned that
        // could be waited for.
        EXPECT_FALSE(context->startTaskToRender(image, destination, &error));
        // The text of the exception has to reach the caller.
        EXPECT_NE(error->localizedDescription().find("nobody answers"), std::string::npos);
        fails = false;
        // The same image must work once its provider does, so the failure may not be remembered.
        EXPECT_TRUE(context->startTaskToRender(image, destination)->waitUntilCompleted());
        // The pixel at (10, 5) is in the middle, where a blur doesn't fade it to nothing. The
        // vector was zero before the render.
        EXPECT_NE(pixels[5 * 20 + 10], Pixel{});
      }
}

TEST(Text, IsDrawnInItsColourInEveryKindOfFormat) {
  // With green, a wrong order of channels is visible where alpha is swapped with a colour or green
  // with a neighbour.
  const double green[] = {0, 1, 0, 1};
  const auto text = make<BWAttributedString>(
      "H", BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName("sans", 80)},
                             {kGYForegroundColorAttributeName, LXColorCreate(sRGB(), green)}}));
  for (const VLFormat format :
       {kVLFormatRGBA8, kVLFormatBGRA8, kVLFormatARGB8, kVLFormatRGBA16, kVLFormatRGBAh, kVLFormatRGBAf}) {
    const auto image = VLImage::imageWithAttributedString(text, format);
    ASSERT_TRUE(image) << format;
    const auto pixels = pixelsOf(image, image->extent());
    // Only pixels that are wholly inside the letter count, as smoothed edges aren't exactly green.
    EXPECT_GT(std::ranges::count(pixels, Pixel{0, 255, 0, 255}), 200) << format;
    // The corner lies outside the letter and must stay transparent.
    EXPECT_EQ(pixels[0], Pixel{}) << format;
  }
}

TEST(ImagesForContexts, DependOnTheKindOfContext) {
  // The three images are alternatives, not layers. The first context gets the first one, and the
  // second context gets the last.
  const auto image =
      VLImage::imageForRenderingWithQuarnContext(VLImage::redImage(), VLImage::greenImage(), VLImage::blueImage());
  EXPECT_EQ(pixelsOf(image, {0, 0, 1, 1}, contexts()[0])[0], (Pixel{255, 0, 0, 255}));
  EXPECT_EQ(pixelsOf(image, {0, 0, 1, 1}, contexts()[1])[0], (Pixel{0, 0, 255, 255}));
}

TEST(Accumulator, KeepsColors) {
  const auto gray = VLImage::imageWithDQPixelBuffer(buffer('L008', {100}));
  for (const auto& space : {Ref<LXColorSpace>(), sRGB(), LXColorSpaceCreateWithName(kLXColorSpaceLinearDisplayP3)})
    for (const VLFormat format : {kVLFormatBGRA8, kVLFormatRGBAh}) {
      const auto store = VLImageAccumulator::imageAccumulatorWithExtent({0, 0, 16, 16}, format, space);
      store->setImage(gray);
      // In linear light, 100 is about 32.5 of 255. Rounded to 8 bits either way, it's read back as
      // 99 or 101, hence the tolerance.
      EXPECT_LE(distance(pixelAt(store->image(), 5, 5), {100, 100, 100, 255}), 1) << space->description() << format;
    }
}

// Each image is still in use during the next stroke, so the accumulator alternates between two buffers.
TEST(Accumulator, KeepsEveryStrokeWhileItsImagesAreShown) {
  // The extent doesn't begin at the origin, so mistaking its coordinates for positions in the
  // buffer would misplace the strokes.
  const LXRect all{-5, 7, 12, 12};
  const auto store = VLImageAccumulator::imageAccumulatorWithExtent(all, kVLFormatBGRA8, sRGB());
  Ref<VLImage> shown;
  for (int i = 0; i < 12; i++) {
    // Each stroke is one pixel that no other stroke covers, for example 5 to the right and 2 up
    // when i is 5.
    const auto stroke = VLImage::redImage()->imageByCroppingToRect({all.x + i, all.y + i / 2, 1, 1});
    // Every third update reads the accumulator's previous image while it changes the accumulator.
    // The others pass only the stroke and its extent, so the earlier strokes must be kept.
    if (i % 3 == 2)
      store->setImage(stroke->imageByCompositingOverImage(shown), stroke->extent());
    else
      store->setImage(stroke, stroke->extent());
    shown = store->image();
    // One pixel is added each time, so a buffer that missed an earlier stroke would have too few.
    EXPECT_EQ(std::ranges::count(pixelsOf(shown, all), Pixel{255, 0, 0, 255}), i + 1);
  }
}

// A smudging brush reads the image that it changes.
TEST(Accumulator, ShowsAnUpdateTheImageBeforeIt) {
  constexpr LXRect kAll{0, 0, 16, 16};
  const auto store = VLImageAccumulator::imageAccumulatorWithExtent(kAll, kVLFormatBGRA8, sRGB());
  Pixel seen{};
  const auto brush = [&](void* memory, size_t rowBytes, size_t, size_t, size_t, size_t height) {
    // The brush runs as part of an update, so this must not wait for that same update.
    store->commitUpdates();
    // The update isn't complete yet, so this is the red image from before.
    seen = pixelAt(store->image(), 5, 5);
    std::memset(memory, 255, rowBytes * height);
  };
  store->setImage(VLImage::redImage());
  store->setImage(VLImage::withImageProvider(brush, 16, 16, kVLFormatRGBA8, sRGB()));
  EXPECT_EQ(pixelAt(store->image(), 5, 5), (Pixel{255, 255, 255, 255}));
  // The brush has run at the latest when the pixel above was read, so this comes after it.
  EXPECT_EQ(seen, (Pixel{255, 0, 0, 255}));
}

TEST(Accumulator, MayReadAnotherThatReadsIt) {
  constexpr LXRect kAll{0, 0, 16, 16};
  const std::array stores{VLImageAccumulator::imageAccumulatorWithExtent(kAll, kVLFormatBGRA8, sRGB()),
                          VLImageAccumulator::imageAccumulatorWithExtent(kAll, kVLFormatBGRA8, sRGB())};
  // Both brushes have begun before either asks for the other's image, so each accumulator is in
  // the middle of an update. A latch can't be used again, so it relies on one call per brush.
  std::latch begun(2);
  for (const size_t i : {0, 1}) {
    const auto brush = [&, i](void* memory, size_t rowBytes, size_t, size_t, size_t, size_t height) {
      begun.arrive_and_wait();
      // Waiting for the other's update here would never end, because that one would wait for this
      // one. Only the image is required, not its new pixels.
      EXPECT_TRUE(stores[1 - i]->image());
      std::memset(memory, 255, rowBytes * height);
    };
    stores[i]->setImage(VLImage::withImageProvider(brush, 16, 16, kVLFormatRGBA8, sRGB()));
  }
  // The accumulators are read one after the other, though the first brush can't finish before the
  // second has begun. So the second update must begin without being asked for its image.
  for (const auto& store : stores) EXPECT_EQ(pixelAt(store->image(), 5, 5), (Pixel{255, 255, 255, 255}));
}

}  // namespace
