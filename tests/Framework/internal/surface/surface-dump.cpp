/*
 * Checks the three ways of writing a cropped surface to disk: as an image file, as a texture with
 * a header, and as raw rows. Tests write to the fixture's path, read the bytes back and compare
 * them with values worked out from the surface's layout. The fixture deletes that file afterwards,
 * so a test that writes elsewhere must clean up by itself.
 */
#include "surface/surface-dump.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <numeric>

#include "surface/surface.h"

namespace {

class SurfaceDump : public testing::Test {
 protected:
  ~SurfaceDump() override { std::filesystem::remove(path_); }
  std::string read() const {
    std::ifstream file(path_, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // The process number keeps test processes that run at the same time from sharing a file.
  const std::string path_ = testing::TempDir() + "surface-dump-" + std::to_string(getpid());
};

}  // namespace

TEST_F(SurfaceDump, ImageFilesAreNamedByTheirEnding) {
  const auto surface = CreateSurface(10, 5, 64, 'BGRA', true);
  // Without a known ending the call may fail, but then it must not leave a file behind.
  ASSERT_TRUE(SurfaceCroppedWriteToFile(surface, nullptr, path_, 4, 4) || !std::filesystem::exists(path_));
  const std::string png = path_ + ".png";
  ASSERT_TRUE(SurfaceCroppedWriteToFile(surface, nullptr, png, 10, 5));
  std::string magic(4, 0);
  std::ifstream(png, std::ios::binary).read(magic.data(), 4);
  EXPECT_EQ(magic, "\x89PNG");
  // The fixture removes path_ alone, not this longer name.
  std::filesystem::remove(png);
  EXPECT_FALSE(SurfaceCroppedWriteToFile(surface, nullptr, "/none/file.png", 10, 5));
}

TEST_F(SurfaceDump, TextureHeaderNamesSizeAndFormat) {
  const auto surface = CreateSurface(100, 50, 64, 'BGRA', true);
  ASSERT_TRUE(SurfaceCroppedWriteBqrnToFile(surface, path_.c_str(), 64, 64));
  const std::string file = read();
  // 100 pixels take 400 bytes, aligned to 448. The crop to 64 columns changes the width in the
  // header, while rows are written whole. The height of 64 is cut to the 50 rows that exist.
  ASSERT_EQ(file.size(), 48u + 50 * 448);
  uint32_t header[12];
  std::memcpy(header, file.data(), sizeof header);
  EXPECT_EQ(file.substr(0, 4), "BQRN");
  const uint32_t expected[] = {2, 2, 48, 2, 64, 50, 1, 1, 80, 448, 'BGRA'};
  EXPECT_TRUE(std::equal(std::begin(expected), std::end(expected), header + 1));

  for (const uint32_t code : {'420f', 'LA08'})
    EXPECT_FALSE(SurfaceCroppedWriteBqrnToFile(CreateSurface(4, 4, 0, code, true), path_.c_str(), 4, 4)) << code;
  EXPECT_FALSE(SurfaceCroppedWriteBqrnToFile(surface, path_.c_str(), 0, 4));
  EXPECT_FALSE(SurfaceCroppedWriteBqrnToFile(surface, "/none/file", 4, 4));
}

TEST_F(SurfaceDump, RawRowsOfEveryPlane) {
  const auto surface = CreateSurface(4, 2, 8, '420f', true);
  auto* bytes = static_cast<char*>(PlexaGetBaseAddress(surface));
  std::iota(bytes, bytes + PlexaGetAllocSize(surface), 'a');
  EXPECT_TRUE(SurfaceCroppedWriteRawToFile(surface, path_.c_str(), 3, 1e30));
  // Rows are 8 bytes apart, so luma rows start at 'a' and 'i' and chroma at 'q'. Three columns
  // need two chroma pairs, hence four bytes, and the huge height ends at the last row of each
  // plane.
  EXPECT_EQ(read(), "abcijkqrst");
  EXPECT_FALSE(SurfaceCroppedWriteRawToFile(surface, "/none/file", 3, 3));
  EXPECT_FALSE(SurfaceCroppedWriteRawToFile(nullptr, path_.c_str(), 3, 3));
}
