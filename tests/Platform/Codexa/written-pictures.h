// Helpers that write images of every pixel layout to files, and compare images.
#pragma once
#include <gtest/gtest.h>

#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Lattix/PixelRow.h"

// `bits` counts one component and `pixelBits` a whole pixel with its alpha or padding: RGB8 has 8
// and 32, because its fourth byte is skipped. picture() divides the bits of a row by 8, so a row
// must fill whole bytes.
struct Layout {
  const char* name;
  size_t bits, pixelBits;
  LXBitmapInfo info;
  const char* space;
};

// Returns an image whose colours and alpha are smooth, so that lossy files change them little.
inline Ref<LXImage> picture(const Layout& l, size_t width, size_t height) {
  // Rows follow each other without padding: five pixels of RGBA8 take 5 * 32 / 8 = 20 bytes.
  LXImageDescription d{.width = width,
                       .height = height,
                       .bitsPerComponent = l.bits,
                       .bitsPerPixel = l.pixelBits,
                       .bytesPerRow = width * l.pixelBits / 8,
                       .colorSpace = LXColorSpaceCreateWithName(l.space),
                       .bitmapInfo = l.info};
  uint8_t* bytes;
  const auto data = BWData::withLength(d.bytesPerRow * height, &bytes);
  // The result is dereferenced at once, so a Layout has to be one that LXPixelLayout accepts.
  const auto layout = *LXPixelLayout::of(d);
  // Four floats for each pixel, red, green, blue and alpha, whatever the layout stores. The same
  // row is filled again for each y.
  std::vector<float> row(4 * width);
  for (size_t y = 0; y < height; y++) {
    const float v = static_cast<float>(y) / static_cast<float>(height);
    for (size_t x = 0; x < width; x++) {
      // Both u and v start at 0 and stay below 1. Alpha therefore starts at 0.5 in the top row and
      // is never 0, which lets valuesOf() divide by it. With a height of 4, the last row has v =
      // 0.75 and alpha 0.875.
      const float u = static_cast<float>(x) / static_cast<float>(width), a = layout.hasAlpha() ? 0.5f + 0.5f * v : 1;
      // The third colour stays between 0.25 and 0.75, since u - v lies between -1 and 1.
      const float c[] = {u, v, 0.5f + 0.25f * (u - v)};
      // write() takes colours as the layout stores them, so a premultiplied layout needs them
      // scaled by alpha first.
      for (int i = 0; i < 3; i++) row[4 * x + i] = c[i] * (layout.isPremultiplied() ? a : 1);
      row[4 * x + 3] = a;
    }
    layout.write(row.data(), width, bytes + y * d.bytesPerRow);
  }
  return LXImageCreate(d, LXDataProviderCreateWithData(data));
}

// Returns four floats per pixel with alpha divided out and without the padding of rows, so images
// of different layouts can be compared. Values stay in the image's own colour space.
inline std::vector<float> valuesOf(const Ref<LXImage>& image) {
  const auto data = LXDataProviderCopyData(image->dataProvider());
  const auto layout = *LXPixelLayout::of(image->details());
  std::vector<float> values(4 * image->width() * image->height());
  for (size_t y = 0; y < image->height(); y++)
    layout.read(data->bytes() + y * image->bytesPerRow(), image->width(), &values[4 * image->width() * y]);
  // i | 3 is the index of the alpha in the same pixel, because pixels start at multiples of 4: 5 |
  // 3 = 7. Alpha itself, where i % 4 is 3, must stay as it is, since the colours after it in the
  // loop belong to the next pixel but those before it needed it.
  if (layout.isPremultiplied())
    for (size_t i = 0; i < values.size(); i++)
      if (i % 4 != 3) values[i] /= values[i | 3];
  return values;
}

// Missing images and different sizes give infinity, which exceeds any tolerance, so a caller needs
// no check of its own. Alpha counts like a colour.
inline double largestDifference(const Ref<LXImage>& a, const Ref<LXImage>& b) {
  if (!a || !b || a->width() != b->width() || a->height() != b->height()) return INFINITY;
  const auto x = valuesOf(a), y = valuesOf(b);
  double largest = 0;
  for (size_t i = 0; i < x.size(); i++) largest = std::max(largest, std::abs(double{x[i]} - y[i]));
  return largest;
}

// A failure is recorded with EXPECT_TRUE, so the test goes on and the caller gets the empty
// result. The error is read only then, because gtest evaluates the streamed text just for a failed
// expectation.
inline Ref<BWData> written(const char* type, const Ref<LXImage>& image, const Ref<BWDictionary>& properties = nullptr) {
  const auto destination = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(destination, image, properties);
  Ref<BWError> error;
  const auto file = LXImageDestinationFinalize(destination, &error);
  EXPECT_TRUE(file) << type << error->description();
  if (const char* folder = getenv("CODEXA_FILES"); folder && file)  // to open it with other programs
    file->writeToFile(bwFormat("%s/%s-%u", folder, type, LXImageGetIdentifier(image)));
  return file;
}

// These carry component size, byte order and number kind but no alpha, which a layout adds for
// itself.
inline constexpr LXBitmapInfo k16 = kLXBitmapByteOrder16Little, kHalf = k16 | kLXBitmapFloatComponents,
                              kFloat = kLXBitmapByteOrder32Little | kLXBitmapFloatComponents;
inline constexpr Layout kRGBA8{"RGBA8", 8, 32, kLXImageAlphaLast, kLXColorSpaceDisplayP3};
inline constexpr Layout kRGB8{"RGB8", 8, 32, kLXImageAlphaNoneSkipLast, kLXColorSpaceSRGB};
// Alpha comes first in a 32-bit word that is stored with its lowest byte first, so memory holds
// blue, green, red, alpha.
inline constexpr Layout kBGRA8{"BGRA8", 8, 32, kLXBitmapByteOrder32Little | kLXImageAlphaPremultipliedFirst,
                               kLXColorSpaceSRGB};
inline constexpr Layout kGray8{"L8", 8, 8, 0, kLXColorSpaceGenericGrayGamma2_2};
inline constexpr Layout kRGBA16{"RGBA16", 16, 64, k16 | kLXImageAlphaLast, kLXColorSpaceITUR_2020};
inline constexpr Layout kRGB16{"RGB16", 16, 64, k16 | kLXImageAlphaNoneSkipLast, kLXColorSpaceDisplayP3};
inline constexpr Layout kGray16{"L16", 16, 16, k16, kLXColorSpaceGenericGrayGamma2_2};
inline constexpr Layout kRGBAHalf{"RGBAh", 16, 64, kHalf | kLXImageAlphaPremultipliedLast,
                                  kLXColorSpaceExtendedLinearSRGB};
inline constexpr Layout kRGBAFloat{"RGBAf", 32, 128, kFloat | kLXImageAlphaPremultipliedLast,
                                   kLXColorSpaceExtendedLinearSRGB};

// Built on the first call and shared by later ones. The values mix whole numbers, fractions such
// as 1/60 that binary can't hold exactly, a negative one, arrays, nested dictionaries and a letter
// outside ASCII.
inline const Ref<BWDictionary>& cameraProperties() {
  static const Ref<BWDictionary> properties = {
      {kLXImagePropertyOrientation, 6},
      {kLXImagePropertyTIFFDictionary,
       BWDictionary::of({{kLXImagePropertyTIFFModel, "Example One"}, {kLXImagePropertyTIFFCompression, 5}})},
      {kLXImagePropertyExifDictionary, BWDictionary::of({{kLXImagePropertyExifFlash, 9},
                                                         {"ExposureTime", 1.0 / 60},
                                                         {"ExposureBiasValue", -0.5},
                                                         {"ISOSpeedRatings", BWArray::of(200)},
                                                         {"LensModel", "Objektiv ä"}})},
      {kLXImagePropertyGPSDictionary, BWDictionary::of({{"Latitude", BWArray::of(52.0, 30.0, 12.25)}})},
      {kLXImagePropertyMakerTavrinDictionary, BWDictionary::of({{"33", 1.25}, {"48", 0.0075}})},
      {kLXImagePropertyMetadata,
       LXImageMetadataCreateWithValues("http://h/", "h", {{"Version", "1"}, {"Channels[0].Gamma", "2"}})}};
  return properties;
}
