#include <gtest/gtest.h>

#include "Codexa/HEIF/HEIFBoxes.h"

namespace {

std::string number(uint32_t v, size_t size) {
  std::string bytes;
  while (size-- > 0) bytes += static_cast<char>(v >> 8 * size);
  return bytes;
}
std::string box(const char* type, const std::string& content) {
  return number(static_cast<uint32_t>(content.size() + 8), 4) + type + content;
}
const std::string kVersion0 = number(0, 4), kVersion1 = number(1 << 24, 4);

struct Size {
  uint32_t width, height;
};

// Two by two tiles, items 1 to 4, make up item 9.
std::vector<uint8_t> fileOf(Size whole, Size most, Size last, const std::vector<uint32_t>& tiles) {
  std::string links = number(9, 2) + number(static_cast<uint32_t>(tiles.size()), 2), sizes, owners;
  for (const uint32_t tile : tiles) links += number(tile, 2);
  for (const Size s : {most, last}) sizes += box("ispe", kVersion0 + number(s.width, 4) + number(s.height, 4));
  for (uint32_t item = 1; item <= 4; item++) owners += number(item, 2) + '\1' + (item == 4 ? '\2' : '\1');
  const std::string grid = number(0x0101, 4) + number(whole.width, 2) + number(whole.height, 2);
  const std::string place = number(9, 2) + number(1, 2) + number(0, 2) + number(1, 2) + number(0, 4) + number(8, 4);
  const std::string file =
      box("meta", kVersion0 + box("iref", kVersion0 + box("dimg", links)) + box("idat", grid) +
                      box("iloc", kVersion1 + number(0x4400, 2) + number(1, 2) + place) +
                      box("iprp", box("ipco", sizes) + box("ipma", kVersion0 + number(4, 4) + owners)));
  return {file.begin(), file.end()};
}

}  // namespace

TEST(HEIFBoxes, TellWhetherTilesLieOverOneAnother) {
  const struct {
    Size whole, most, last;
    std::vector<uint32_t> tiles;
    bool areApart;
    size_t repeated;
  } cases[] = {{{128, 100}, {64, 64}, {64, 64}, {1, 2, 3, 4}, true, 0},
               {{128, 100}, {64, 32}, {64, 32}, {1, 2, 3, 4}, false, 0},
               {{128, 100}, {64, 64}, {64, 60}, {1, 2, 3, 4}, false, 0},
               {{128, 64}, {64, 64}, {64, 64}, {1, 2, 3, 4}, false, 0},
               {{128, 100}, {64, 64}, {64, 64}, {1, 1, 4, 1}, true, 2}};
  for (const auto& c : cases) {
    const auto tiles = LXDescribeHEIFTiles(fileOf(c.whole, c.most, c.last, c.tiles), 9);
    EXPECT_EQ(tiles.areApart, c.areApart) << &c - cases;
    EXPECT_EQ(tiles.repeated, c.repeated) << &c - cases;
  }
  EXPECT_TRUE(LXDescribeHEIFTiles(fileOf({128, 100}, {64, 32}, {64, 32}, {1, 2, 3, 4}), 1).areApart);
}

// A megabyte of which each of a thousand descriptions is made.
TEST(HEIFBoxes, ItemsFitTheFile) {
  for (const uint32_t items : {1, 1000}) {
    std::string places;
    for (uint32_t i = 0; i < items; i++)
      places += number(i, 2) + number(0, 2) + number(1, 2) + number(0, 4) + number(1 << 20, 4);
    const std::string file =
        box("meta", kVersion0 + box("iloc", kVersion0 + number(0x4400, 2) + number(items, 2) + places)) +
        box("mdat", std::string(1 << 20, 0));
    EXPECT_EQ(LXHEIFItemsFitTheFile({reinterpret_cast<const uint8_t*>(file.data()), file.size()}), items == 1);
  }
}
