/*
 * Builds small HEIF files in memory, box by box, and checks what the functions that read boxes and
 * coded headers tell of them. The helpers number and box write the big-endian fields and the
 * nested boxes. On top of them, fileOf makes a grid of four tiles and fileOfLinks a file with
 * chosen references between items, while tests that need other tables put their own file together.
 * The sizes and counts inside the boxes have to agree with each other, because a wrong one would
 * make a test fail for another reason than the one it is about.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Codexa/HEIF/CodedSize.h"
#include "Codexa/HEIF/HEIFBoxes.h"

namespace {

// Writes the lowest `size` bytes of v, highest byte first: number(0x0102, 4) gives 0, 0, 1, 2.
// Higher bytes are dropped, so -1 becomes FF FF in two bytes. The size may be at most 4, as a
// shift by 32 bits or more is undefined.
std::string number(uint32_t v, size_t size) {
  std::string bytes;
  while (size-- > 0) bytes += static_cast<char>(v >> 8 * size);
  return bytes;
}
// The size in front counts itself and the type, so an empty box has the size 8. The type must have
// four characters.
std::string box(const char* type, const std::string& content) {
  return number(static_cast<uint32_t>(content.size() + 8), 4) + type + content;
}
// The version is the top byte of these four. The other three are flags, all zero here.
const std::string kVersion0 = number(0, 4), kVersion1 = number(1 << 24, 4);

struct Size {
  uint32_t width, height;
};

// Returns a file whose item 9 is a grid of 2 × 2 tiles, the items 1 to 4. `most` is the size of the first three, and
// `last` that of the fourth. `decoder` is the box with the configuration of their decoder.
std::vector<uint8_t> fileOf(Size whole, Size most, Size last, const std::vector<uint32_t>& tiles,
                            const std::string& decoder = box("free", ""), const std::string& moreLinks = "") {
  // The dimg reference: from item 9, the number of tiles, then the tiles row by row. An item may
  // be listed more than once.
  std::string links = number(9, 2) + number(static_cast<uint32_t>(tiles.size()), 2), sizes, owners;
  for (const uint32_t tile : tiles) links += number(tile, 2);
  // Properties are numbered from 1 in the order they are written. `most` becomes 1, `last` becomes
  // 2 and the decoder's box 3, and the loop for the owners relies on this.
  for (const Size s : {most, last}) sizes += box("ispe", kVersion0 + number(s.width, 4) + number(s.height, 4));
  sizes += decoder;
  // Each entry is an item, the number of its properties, and their numbers. Items 1 to 3 get the
  // properties 1 and 3, and item 4 gets 2 and 3. The grid itself gets none.
  for (uint32_t item = 1; item <= 4; item++) owners += number(item, 2) + '\2' + (item == 4 ? '\2' : '\1') + '\3';
  // Version 0, flags 0 (sizes have 16 bits), then rows and columns, each less one: 2 × 2 is
  // written as 1, 1. With the two sizes this makes 8 bytes, the length that `place` gives.
  const std::string grid = number(0x0101, 4) + number(whole.width, 2) + number(whole.height, 2);
  // Item 9 has construction method 1, so its offset counts from the start of the idat box and not
  // of the file. It has one extent, of 8 bytes at 0.
  const std::string place = number(9, 2) + number(1, 2) + number(0, 2) + number(1, 2) + number(0, 4) + number(8, 4);
  // In the iloc box, 0x4400 says that offsets and lengths take four bytes each, and that there is
  // no base offset or index.
  const std::string file =
      box("meta", kVersion0 + box("iref", kVersion0 + box("dimg", links) + moreLinks) + box("idat", grid) +
                      box("iloc", kVersion1 + number(0x4400, 2) + number(1, 2) + place) +
                      box("iprp", box("ipco", sizes) + box("ipma", kVersion0 + number(4, 4) + owners)));
  return {file.begin(), file.end()};
}

// Digits must come in pairs, as a single one at the end would count as a byte of its own.
std::vector<uint8_t> fromHex(std::string_view text) {
  std::vector<uint8_t> bytes;
  for (size_t i = 0; i < text.size(); i += 2)
    bytes.push_back(static_cast<uint8_t>(std::stoi(std::string(text.substr(i, 2)), nullptr, 16)));
  return bytes;
}

// The headers that x265 and libaom write.
constexpr std::string_view kHEVCOf100x75 = "42010103700000030090000003000003001ea03481477796ea4929ae6e04040c08",
                           kHEVCOf4000x3000 = "4201010370000003009000000300000300b4a001f42002ee596ea4929ae6e040",
                           kAV1Of100x75 = "0a093819b1ca6102020690";

std::string decoderWith(std::string_view hevcUnit) {
  const auto unit = fromHex(hevcUnit);
  // 22 bytes of configuration that are left zero, then one array with one unit. 0x21 is 33, the
  // type of a sequence parameter set, which holds the size.
  return box("hvcC", std::string(22, 0) + '\1' + '\x21' + number(1, 2) + number(unit.size(), 2) +
                         std::string(unit.begin(), unit.end()));
}

}  // namespace

TEST(HEIFBoxes, CodedSizesAreThoseOfTheDecoders) {
  const struct {
    std::string_view unit;
    // The size that the decoder allocates comes first, then the size that is shown. HEVC codes
    // whole blocks, so 100 × 75 pixels become 104 × 80, of which 100 × 76 are shown.
    LXCodedSize size;
  } cases[] = {{kHEVCOf100x75, {104, 80, 100, 76}},
               {"4201010408000003009e3800000300001e90069028e5972dd492535cdc0808181000", {104, 80, 100, 76}},
               {"4201010408000003009d3800000300001eb020810596eaae9ae6e04040c08000", {64, 64, 64, 64}},
               {kHEVCOf4000x3000, {4000, 3000, 4000, 3000}},
               {kAV1Of100x75, {100, 75, 100, 75}},
               {"12000a08381129161020206932fe", {21, 18, 21, 18}}};
  for (const auto& c : cases) {
    const auto bytes = fromHex(c.unit);
    // An HEVC sequence parameter set begins with the byte 0x42, its type 33 shifted left by one
    // bit. None of the AV1 cases begins with it.
    const auto size = c.unit.starts_with("42") ? LXCodedSizeOfHEVCUnit(bytes) : LXCodedSizeOfAV1(bytes);
    EXPECT_EQ(size.width, c.size.width) << c.unit;
    EXPECT_EQ(size.height, c.size.height) << c.unit;
    EXPECT_EQ(size.shownWidth, c.size.shownWidth) << c.unit;
    EXPECT_EQ(size.shownHeight, c.size.shownHeight) << c.unit;
  }
}

// The decoder prints a line for each AV1 unit that it doesn't know.
TEST(HEIFBoxes, ThousandsOfUnitsAreTooMany) {
  std::vector<uint8_t> units = fromHex(kAV1Of100x75);
  EXPECT_EQ(LXCodedSizeOfAV1(units).times, 0);
  // 0x62 is the header of a unit of the reserved type 12 that tells its size, and the size is 0.
  // Each unit thus adds only two bytes to the file.
  for (int i = 0; i < 2000; i++) units.insert(units.end(), {0x62, 0});
  EXPECT_EQ(LXCodedSizeOfAV1(units).times, HUGE_VAL);
}

// 4:4:4 with scaling lists, 4:4:4 without them, and 4:2:0.
TEST(HEIFBoxes, TellWhichImagesNeedScalingListsThatTheDecoderLacks) {
  const std::pair<std::string_view, bool> cases[] = {
      {"4201010408000003009e3800000300001e9002040c2cb7524956b9b80868302000000300200000030021", true},
      {"4201010408000003009e3800000300001e9002040c2cb752494d737010d0604000000300400000030042", false},
      {"4201010408000003009d3800000300001eb010206165ba924ab5cdc04341810000030001000003000108", false}};
  for (const auto& [unit, lacks] : cases) EXPECT_EQ(LXCodedSizeOfHEVCUnit(fromHex(unit)).lacksFactors, lacks) << unit;
}

// A file may claim any size for its tiles, but decoders use the size in the coded data.
TEST(HEIFBoxes, TilesAreAsLargeAsTheyAreCoded) {
  const auto av1 = fromHex(kAV1Of100x75);
  // Both boxes hold the coded header of a 100 × 75 image, behind the fixed fields of their kind.
  // For av1C those are four bytes.
  const std::string decoders[] = {decoderWith(kHEVCOf100x75),
                                  box("av1C", number(0, 4) + std::string(av1.begin(), av1.end()))};
  for (const auto& decoder : decoders) {
    const auto describe = [&](Size whole, Size tile) {
      // Tile 1 stands in two places. Its pixels count for both of them, which is why four tiles
      // are expected below.
      return LXDescribeHEIFTiles(fileOf(whole, tile, tile, {1, 1, 2, 4}, decoder), 9);
    };
    // The HEVC box is the first of the array, so its address is that of the array. This only works
    // while `decoder` is a reference.
    const bool isHEVC = &decoder == decoders;
    EXPECT_EQ(describe({200, 152}, {100, 76}).pixels, 4 * (isHEVC ? 104 * 80 : 100 * 75));
    EXPECT_TRUE(describe({200, 152}, {100, 76}).areApart);
    // Tiles of 64 × 64 would fill 128 × 128 exactly, but the coded ones are 100 pixels wide and
    // would reach into their neighbours.
    EXPECT_FALSE(describe({128, 128}, {64, 64}).areApart);
  }
  const auto farLarger = fileOf({200, 152}, {100, 76}, {100, 76}, {1, 1, 2, 4}, decoderWith(kHEVCOf4000x3000));
  // The tiles claim 100 × 76 and are coded as 4000 × 3000. The answer is infinity instead of the
  // 48 million pixels, so every limit is exceeded.
  EXPECT_EQ(LXDescribeHEIFTiles(farLarger, 9).pixels, HUGE_VAL);
}

// Decoders decode a repeated slice again each time.
TEST(HEIFBoxes, EachSliceOfAnImageCounts) {
  // A slice is its length, 3, then two bytes of unit header and the first byte of the slice. The
  // top bit of that byte marks the first slice of a picture, so the others belong to the same
  // picture.
  const std::string kFirst = number(3, 4) + "\x28\1\x80", kFurther = number(3, 4) + "\x28\1" + '\0';
  for (const uint32_t further : {0, 16, 160}) {
    std::string slices = kFirst;
    for (uint32_t i = 0; i < further; i++) slices += kFurther;
    const std::string place = number(1, 2) + number(1, 2) + number(0, 2) + number(1, 2) + number(0, 4) +
                              number(static_cast<uint32_t>(slices.size()), 4);
    // The file has no ispe box, so the size can only come from the decoder's configuration.
    const std::string file = box(
        "meta", kVersion0 + box("idat", slices) + box("iloc", kVersion1 + number(0x4400, 2) + number(1, 2) + place) +
                    box("iprp", box("ipco", decoderWith(kHEVCOf100x75)) +
                                    box("ipma", kVersion0 + number(1, 4) + number(1, 2) + "\1\1")));
    const auto tiles = LXDescribeHEIFTiles({reinterpret_cast<const uint8_t*>(file.data()), file.size()}, 1);
    // 16 further slices count as much as one more picture: 0 of them give 8,320 pixels, 16 give
    // 16,640, and 160 give 11 × 8,320 = 91,520.
    EXPECT_EQ(tiles.pixels, (1 + further / 16.0) * 104 * 80);
  }
}

TEST(HEIFBoxes, TellWhetherTilesOverlap) {
  const struct {
    // The tiles have to reach the edges of the whole, all have one size, and begin inside it. 2 ×
    // 64 covers 128 and 100, and what sticks out is cut off. 2 × 32 doesn't reach 100. A last tile
    // that is 60 high would still reach it, but differs from the others. In a whole that is 64
    // high, the second row would begin at its lower edge.
    Size whole, most, last;
    std::vector<uint32_t> tiles;
    bool areApart;
    // The number of places less the number of different tiles: 1, 1, 4, 1 has four places and two
    // tiles, so 2.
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
  // The grid in this file fails above, but item 1 is a single tile without references, which can't
  // overlap with anything.
  EXPECT_TRUE(LXDescribeHEIFTiles(fileOf({128, 100}, {64, 32}, {64, 32}, {1, 2, 3, 4}), 1).areApart);
}

namespace {

// Items are written in two bytes here, as version 0 of the iref box demands.
std::string link(const char* type, uint32_t from, const std::vector<uint32_t>& to) {
  std::string content = number(from, 2) + number(static_cast<uint32_t>(to.size()), 2);
  for (const uint32_t item : to) content += number(item, 2);
  return box(type, content);
}

// Returns a file with these references. Items 1 and 2 are images, and 1 is the main one. 3 is tone-mapped, and 4 and 5
// are Exif data.
std::vector<uint8_t> fileOfLinks(const std::string& links) {
  std::string items;
  // Items get the numbers 1 to 5 in the order of these types. An infe box of version 2 has the
  // item, a zero for no protection, the type, and an empty name.
  for (uint32_t i = 0; const char* type : {"hvc1", "iden", "tmap", "Exif", "Exif"})
    items += box("infe", number(2 << 24, 4) + number(++i, 2) + number(0, 2) + type + '\0');
  // The iref box must stay the last one, since a test below compares it with the end of the file.
  const std::string file =
      box("meta", kVersion0 + box("hdlr", std::string(25, 0)) + box("pitm", kVersion0 + number(1, 2)) +
                      box("iinf", kVersion0 + number(5, 2) + items) + box("iref", kVersion0 + links));
  return {file.begin(), file.end()};
}

}  // namespace

TEST(HEIFBoxes, TellWhetherImagesAreDerivedFromImages) {
  // Item 2 refers to each of these in turn: an image, the tone-mapped item, Exif data, and an item
  // that doesn't exist.
  const std::pair<uint32_t, bool> cases[] = {{1, true}, {3, false}, {4, false}, {99, false}};
  for (const auto& [part, arePictures] : cases)
    EXPECT_EQ(LXDescribeHEIFTiles(fileOfLinks(link("dimg", 2, {part})), 2).arePictures, arePictures) << part;
  // Item 1 has no references of its own, so those of item 3 don't matter to it.
  EXPECT_TRUE(LXDescribeHEIFTiles(fileOfLinks(link("dimg", 3, {1, 4})), 1).arePictures);
}

TEST(HEIFBoxes, TellWhetherLayersBeginInsideTheirImage) {
  // Each pair is the left and top of a layer. Only negative places fail, and a list without
  // layers. 30,000 lies far below an image 75 pixels high and is accepted.
  const std::pair<std::vector<int>, bool> cases[] = {
      {{0, 0, 90, 30'000}, true}, {{5, 5, -1, 5}, false}, {{0, -1}, false}, {{}, false}};
  for (const size_t size : {2, 4})
    for (const auto& [places, areInside] : cases) {
      // The flag says whether sizes and places have 32 bits or 16. Then come a fill colour of 8
      // bytes and the size of the canvas, 100 × 75.
      std::string layers = number(size == 4, 2) + std::string(8, 0) + number(100, size) + number(75, size);
      for (const int place : places) layers += number(static_cast<uint32_t>(place), size);
      const std::string item = box("infe", number(2 << 24, 4) + number(1, 2) + number(0, 2) + "iovl" + '\0');
      const std::string place = number(1, 2) + number(1, 2) + number(0, 2) + number(1, 2) + number(0, 4) +
                                number(static_cast<uint32_t>(layers.size()), 4);
      const std::string file =
          box("meta", kVersion0 + box("iinf", kVersion0 + number(1, 2) + item) + box("idat", layers) +
                          box("iloc", kVersion1 + number(0x4400, 2) + number(1, 2) + place));
      const auto tiles = LXDescribeHEIFTiles({reinterpret_cast<const uint8_t*>(file.data()), file.size()}, 1);
      EXPECT_EQ(tiles.areInside, areInside) << size << " " << &places - &cases[0].first;
    }
}

// libheif goes by the number of references in a box. If the box is larger, it may hide further references.
TEST(HEIFBoxes, ReferencesHaveTheLengthOfTheirBox) {
  const std::string made = link("dimg", 2, {99});
  EXPECT_TRUE(LXHEIFLinksAreClear(fileOfLinks(made)));
  // Read as a reference, the first four bytes mean item 0 with no targets. A reader that goes by
  // this count would take `made`, right behind them, for the next reference.
  EXPECT_FALSE(LXHEIFLinksAreClear(fileOfLinks(box("free", number(0, 4) + made))));
  const auto once = fileOfLinks(made);
  auto twice = once;
  // Now there are two meta boxes, and readers could differ in which one they use.
  twice.insert(twice.end(), once.begin(), once.end());
  EXPECT_FALSE(LXHEIFLinksAreClear(twice));
  // The digits are the sizes of offset, length, base offset and index. The standard allows 0, 4
  // and 8 bytes, so a base offset or an offset of 2 bytes is refused.
  for (const auto& [sizes, areClear] :
       {std::pair{0x4400u, true}, {0x4480u, true}, {0x4420u, false}, {0x2400u, false}}) {
    const std::string file = box("meta", kVersion0 + box("iloc", kVersion1 + number(sizes, 2) + number(0, 2)));
    EXPECT_EQ(LXHEIFLinksAreClear({reinterpret_cast<const uint8_t*>(file.data()), file.size()}), areClear) << sizes;
  }
}

// libheif needs auxiliary items that refer to a single image. The main image is preferred, and the file keeps its size.
TEST(HEIFBoxes, ItemsThatReferToSeveralImagesKeepOne) {
  // Item 3 is made from the images 1 and 2. This reference isn't auxiliary and must come through
  // unchanged, but a description of item 3 has to move to the main image 1. If that image already
  // has one, the further description is dropped.
  const std::string toneMapped = link("dimg", 3, {1, 2});
  const std::pair<std::string, std::string> cases[] = {
      {link("cdsc", 4, {3, 1}), link("cdsc", 4, {1})},
      {link("auxl", 2, {1, 3}), link("auxl", 2, {1})},
      {link("cdsc", 4, {3}), link("cdsc", 4, {1})},
      {link("cdsc", 4, {1}) + link("cdsc", 5, {3}), link("cdsc", 4, {1})}};
  for (const auto& [before, after] : cases) {
    auto file = fileOfLinks(toneMapped + before);
    const size_t size = file.size();
    EXPECT_TRUE(LXGiveHEIFItemsOneMaster(file));
    EXPECT_EQ(file.size(), size);
    // Where the references got shorter, they still end the file, so the bytes that they gave up
    // must lie before them.
    EXPECT_TRUE(std::string(file.begin(), file.end()).ends_with(box("iref", kVersion0 + toneMapped + after)));
    // The result tells whether something was changed, and a second pass must find nothing to do.
    EXPECT_FALSE(LXGiveHEIFItemsOneMaster(file));
  }
}

// Auxiliary images of the whole grid may have tiles of their own, which don't count.
TEST(HEIFBoxes, TellWhetherTilesDependOnOtherImages) {
  const auto link = [](const char* type, uint32_t from, uint32_t to) {
    return box(type, number(from, 2) + number(1, 2) + number(to, 2));
  };
  // Item 9 is the grid and 1 to 4 are its tiles. A tile that is derived from another image or has
  // an auxiliary image counts, and so does a tile of an auxiliary image that is itself derived. An
  // image made from the grid doesn't.
  const std::pair<std::string, bool> cases[] = {{"", false},
                                                {link("dimg", 2, 5), true},
                                                {link("auxl", 5, 2), true},
                                                {link("auxl", 5, 9) + link("dimg", 5, 6), false},
                                                {link("auxl", 5, 9) + link("dimg", 5, 6) + link("dimg", 6, 7), true},
                                                {link("dimg", 10, 9), false}};
  for (const auto& [links, areNested] : cases) {
    const auto file = fileOf({128, 100}, {64, 64}, {64, 64}, {1, 2, 3, 4}, box("free", ""), links);
    EXPECT_EQ(LXDescribeHEIFTiles(file, 9).areNested, areNested) << &links - &cases[0].first;
  }
}

TEST(HEIFBoxes, TiledImagesHaveTheProfileOfTheirTiles) {
  // The profile takes the place of the decoder's box, so it belongs to the tiles 1 to 4 only. Item
  // 9 has none, and must get it from them. The type "prof" is not part of the profile.
  const auto file = fileOf({128, 100}, {64, 64}, {64, 64}, {1, 2, 3, 4}, box("colr", "prof1234"));
  for (const uint32_t item : {9, 2}) {
    const auto profile = LXDescribeHEIFItem(file, item).profile;
    EXPECT_EQ(std::string(profile.begin(), profile.end()), "1234") << item;
  }
}

// A thousand items that all refer to the same megabyte are refused, and so are many more of one byte.
TEST(HEIFBoxes, ItemsFitTheFile) {
  // The first case is one item that fills the mdat box. The second claims about 1 GB in a file of
  // 1 MB. The third claims just 15 kB, and is refused for the number of its items.
  for (const auto [items, length] : {std::pair{1u, 1u << 20}, {1000u, 1u << 20}, {15'000u, 1u}}) {
    std::string places;
    for (uint32_t i = 0; i < items; i++)
      places += number(i, 2) + number(0, 2) + number(1, 2) + number(0, 4) + number(length, 4);
    const std::string file =
        box("meta", kVersion0 + box("iloc", kVersion0 + number(0x4400, 2) + number(items, 2) + places)) +
        box("mdat", std::string(1 << 20, 0));
    EXPECT_EQ(LXHEIFItemsFitTheFile({reinterpret_cast<const uint8_t*>(file.data()), file.size()}), items == 1);
  }
  // Extents whose offsets and lengths take no bytes, and an image that is listed thousands of times.
  std::string places, owners;
  for (uint32_t i = 0; i < 20'000; i++) {
    // Ten bytes for each item, with 65,535 extents that take no space: 200 kB would stand for 1.3
    // billion extents.
    places += number(1, 4) + number(0, 4) + number(65'535, 2);
    // Image 1 again and again, each time with one property, the first.
    owners += number(1, 2) + "\1\1";
  }
  for (const std::string& table : {box("iloc", number(2 << 24, 4) + number(0, 2) + number(20'000, 4) + places),
                                   box("iprp", box("ipma", kVersion0 + number(20'000, 4) + owners))}) {
    const std::string file = box("meta", kVersion0 + table);
    EXPECT_FALSE(LXHEIFItemsFitTheFile({reinterpret_cast<const uint8_t*>(file.data()), file.size()}));
  }
  // A large album may have Exif and XMP for each image. Twice as many references are refused.
  for (const uint32_t descriptions : {4000, 8000}) {
    std::string links;
    // Items from 2 on each describe image 1, in a box of 14 bytes.
    for (uint32_t i = 0; i < descriptions; i++) links += box("cdsc", number(i + 2, 2) + number(1, 2) + number(1, 2));
    const std::string file = box("meta", kVersion0 + box("iref", kVersion0 + links));
    EXPECT_EQ(LXHEIFItemsFitTheFile({reinterpret_cast<const uint8_t*>(file.data()), file.size()}),
              descriptions == 4000);
  }
}
