// The boxes of a HEIF file that describe its pictures, read and changed where the library for such files does neither.
// For this layer.
#pragma once
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "Codexa/LightLevel.h"
#include "Codexa/Modules.h"

inline constexpr std::string_view kLXHEIFDepth = "urn:mpeg:hevc:2015:auxid:2";

struct LXHEIFItem {
  int orientation = 0;  // as in camera tags; 0 when no box tells it
  bool gray = false;
  bool beyondMainProfile = false;  // more than 8 bits, no colours, or colours for each pixel
  bool fullRange = true;           // black is 0
  codexa::ColorCode color;
  LXLightLevel light;
  std::span<const uint8_t> profile;  // in the file, where many pictures may share it
  codexa::HEIFCrop crop;             // the last; none of a picture that was turned before
};
// By their numbers. Damage gives what holds for most.
std::map<uint32_t, LXHEIFItem> LXDescribeHEIFItems(std::span<const uint8_t> file);
// One of them; 0 stands for the main picture.
LXHEIFItem LXDescribeHEIFItem(std::span<const uint8_t> file, uint32_t item);

// What a picture is made of, which may be tiles.
struct LXHEIFTiles {
  bool lackFactors = false;  // the decoder would make up colours for some
  double pixels = 0;         // are decoded for it and for what belongs to it, by the headers of their data
  bool areApart = true;      // no tile lies over another
  size_t repeated = 0;       // tiles that stand there a second time
  bool areNested = false;    // some are made of further ones, or these belong to them
  bool arePictures = true;   // libheif ends the process over one that is none
  bool areInside = true;     // libheif reads beyond a layer that begins left of its picture or above it
};
LXHEIFTiles LXDescribeHEIFTiles(std::span<const uint8_t> file, uint32_t item);
// False when libheif would find other links between items than this layer, or other data of theirs: it goes by the
// counts of links, not by the sizes of their boxes, and by the last of several descriptions of the file, and passes
// over places in numbers of a size that no file has.
bool LXHEIFLinksAreClear(std::span<const uint8_t> file);
// False when there are so many items that libheif, which searches all for each, would take minutes, or when they have
// many times more bytes than the file, which then are the same again and again.
bool LXHEIFItemsFitTheFile(std::span<const uint8_t> file);

// Which item is the gain map of the main picture by ISO 21496-1, and its numbers; item 0 when the file has none.
struct LXHEIFGainMap {
  uint32_t item = 0;
  std::vector<uint8_t> numbers;
};
LXHEIFGainMap LXFindHEIFGainMap(std::span<const uint8_t> file);
// Makes every picture appear as it is stored. False when there was nothing to do, and when a turned one is cropped.
bool LXRemoveHEIFOrientations(std::vector<uint8_t>& file);
// What describes or belongs to several pictures, or to a tone-mapped one, is left to one that libheif can read. Version
// 1.15 refuses photos of today's phones without this. False when there was nothing to do.
bool LXGiveHEIFItemsOneMaster(std::vector<uint8_t>& file);

struct LXHEIFMain {
  uint32_t item = 0;
  int orientation = 1;
  size_t width = 0, height = 0;
  codexa::ColorCode color;
};
struct LXHEIFLink {
  uint32_t item, master;
  std::string type;              // a name with a scheme, such as "urn:…"
  std::vector<uint8_t> more;     // what the type tells beyond its name
  std::vector<uint8_t> gainMap;  // the numbers of one
};
// Adds what the library doesn't write, or not soundly: how the main picture is turned, and which pictures are
// auxiliaries of others. False, and the file unchanged, for one that is not as the library writes it.
bool LXCompleteHEIFFile(std::vector<uint8_t>& file, const LXHEIFMain&, std::span<const LXHEIFLink>);
