#include <gtest/gtest.h>

#include "Codexa/ImageDestination.h"

static Ref<LXImage> gradient(size_t width, size_t height) {
  uint8_t* bytes;
  const auto data = BWData::withLength(width * height * 4, &bytes);
  for (size_t i = 0; i < width * height * 4; i++) bytes[i] = static_cast<uint8_t>(i * 7);
  return LXImageCreate({.width = width,
                        .height = height,
                        .bytesPerRow = width * 4,
                        .colorSpace = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3),
                        .bitmapInfo = kLXImageAlphaLast},
                       LXDataProviderCreateWithData(data));
}

TEST(ImageFiles, WritePNG) {
  const auto destination = LXImageDestinationCreate(kLXImageTypePNG);
  LXImageDestinationAddImage(destination, gradient(50, 20), nullptr);
  const auto file = LXImageDestinationFinalize(destination);
  ASSERT_TRUE(file);
  EXPECT_TRUE(file->text().starts_with("\x89PNG"));
  if (const char* path = getenv("CODEXA_OUT")) file->writeToFile(path);
}
