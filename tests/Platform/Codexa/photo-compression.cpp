/*
 * Encodes a synthetic ramp in several pixel formats as a photo, decodes the file again and
 * compares both ends. Each case fills a buffer, attaches its colour information, opens a
 * container, adds the image, perhaps an alpha plane and some metadata, and closes the session to
 * get the file. The image source then has to report the same properties and roughly the same
 * pixel. A container must be open before an image is added.
 */
#include <gtest/gtest.h>

#include "Codexa/ImageSource.h"
#include "Codexa/PhotoCompression.h"
#include "Lattix/PixelRow.h"

// Reads through the layout that the image itself describes, so the tests needn't know which format
// the decoder has chosen. The offset is right only for pixels of whole bytes.
static std::vector<float> pixel(const Ref<LXImage>& image, size_t x, size_t y) {
  const auto data = LXDataProviderCopyData(image->dataProvider());
  std::vector<float> rgba(4);
  LXPixelLayout::of(image->details())
      ->read(data->bytes() + y * image->bytesPerRow() + x * image->bitsPerPixel() / 8, 1, rgba.data());
  return rgba;
}

// Fills a plane with equal rows. `value` returns the sample at a position in the row.
static void fill(const Ref<DQPixelBuffer>& buffer, size_t plane, const std::function<uint16_t(size_t)>& value) {
  const auto& layout = PlexaGetPlane(buffer->plexa(), plane);
  auto* base = static_cast<uint8_t*>(PlexaGetBaseAddressOfPlane(buffer->plexa(), plane));
  // Rows are bytesPerRow apart, which may be more than their samples take, so each one is
  // addressed from the base.
  for (size_t y = 0; y < layout.height; y++)
    for (size_t i = 0; i < layout.width * layout.bytesPerElement / 2; i++)
      reinterpret_cast<uint16_t*>(base + y * layout.bytesPerRow)[i] = value(i);
}

TEST(PhotoCompression, WritesEveryKindOfBuffer) {
  // Both sides are odd, so halved chroma planes have to be rounded. The last column has 94 * 600 =
  // 56400, which still fits into 16 bits.
  constexpr size_t kWidth = 95, kHeight = 33;
  const struct {
    uint32_t format;
    size_t samples;
    bool alpha;
  } cases[] = {{'xf20', 1, false}, {'L010', 1, false}, {'LA16', 2, true}, {'l64r', 4, true}, {'l64r', 4, false}};
  for (auto& c : cases) {
    const auto ramp = [&](size_t i) {
      // The last sample of a pixel is its alpha, if it has more than one sample.
      const bool isAlpha = c.samples > 1 && i % c.samples == c.samples - 1;
      return static_cast<uint16_t>(isAlpha ? 0x8000 : i / c.samples * 600);
    };
    const auto buffer = DQPixelBufferCreate(kWidth, kHeight, c.format);
    fill(buffer, 0, ramp);
    // The middle value in the chroma plane means no colour, so red, green and blue all equal the
    // luma.
    if (c.format == 'xf20') fill(buffer, 1, [](size_t) { return 0x8000; });
    const bool gray = c.format == 'L010' || c.format == 'LA16';
    const auto space = LXColorSpaceCreateWithName(gray ? kLXColorSpaceGenericGrayGamma2_2 : kLXColorSpaceITUR_2100_PQ);
    buffer->setAttachment(kDQImageBufferLXColorSpaceKey, space);
    buffer->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_2020);
    buffer->setAttachment(kDQImageBufferContentLightLevelInfoKey, BWData::withBytes("\x03\x2c\0\0", 4));

    const auto session = ZRPhotoCompressionSessionCreate();
    // This must fail without spoiling the session, which is used further on.
    EXPECT_EQ(ZRPhotoCompressionSessionAddImage(session, nullptr, buffer), kZRWrongOrder);
    EXPECT_EQ(ZRPhotoCompressionSessionOpenEmptyContainer(session, nullptr), kZRSuccess);
    EXPECT_EQ(ZRPhotoCompressionSessionAddImage(session, {{kZRPhotoCompressionOption_ImageOrientation, 8}}, buffer),
              kZRSuccess);
    // The last two cases differ only here: without this call, the alpha samples in the buffer must
    // be ignored.
    if (c.alpha) EXPECT_EQ(ZRPhotoCompressionSessionAddAuxiliaryImage(session, kZRPhotoAuxiliaryAlpha, buffer), 0);
    ZRPhotoCompressionSessionAddMetadataFromImageProperties(
        session, {{kLXImagePropertyExifDictionary, BWDictionary::of({{"FNumber", 1.8}})}});
    Ref<BWError> error;
    const auto file = ZRPhotoCompressionSessionCloseContainerAndCopyBackingData(session, &error);
    const auto source = LXImageSourceCreateWithData(file, nullptr, &error);
    const auto image = LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error);
    ASSERT_TRUE(image) << c.format << error->description();
    if (const char* folder = getenv("CODEXA_FILES"))
      file->writeToFile(bwFormat("%s/photo-%u-%d", folder, c.format, c.alpha));

    const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
    EXPECT_EQ((*properties)[kLXImagePropertyOrientation]->intValue(), 8);
    EXPECT_EQ((*properties)[kLXImagePropertyDepth]->intValue(), 10);
    EXPECT_EQ((*properties)[kLXImagePropertyHasAlpha]->boolValue(), c.alpha);
    EXPECT_EQ((*as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary]))["FNumber"]->doubleValue(), 1.8);
    EXPECT_TRUE(LXColorSpaceEqualToColorSpace(image->colorSpace(), space)) << c.format;
    // The orientation is only recorded, not applied: column 80 wouldn't exist in a turned image,
    // which is 33 wide.
    const auto value = pixel(image, 80, 20);
    // Column 80 has 48000, about 0.73. The compression is lossy, hence the tolerance.
    for (int i = 0; i < (gray ? 1 : 3); i++) EXPECT_NEAR(value[i], 80 * 600 / 65535.0, 0.02) << c.format << i;
    EXPECT_NEAR(value[3], c.alpha ? 0.5 : 1, 0.01) << c.format;
  }
}
