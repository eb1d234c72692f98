// Reads and changes the boxes of a HEIF file that describe its images, where libheif can't. Internal to Codexa.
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
  int orientation = 0;  // as in Exif; 0 if no box has it
  bool gray = false;
  bool beyondMainProfile = false;  // more than 8 bits, gray, or 4:4:4
  bool fullRange = true;           // not video's narrow range
  codexa::ColorCode color;
  LXLightLevel light;
  std::span<const uint8_t> profile;  // the ICC profile; it lies in the file's bytes, because many images may share it
  codexa::HEIFCrop crop;             // the clean aperture; none if the image is rotated before it is cropped
};
// Describes all items, by their IDs. Where boxes are damaged, the default values remain.
std::map<uint32_t, LXHEIFItem> LXDescribeHEIFItems(std::span<const uint8_t> file);
// Describes one item; 0 stands for the primary one.
LXHEIFItem LXDescribeHEIFItem(std::span<const uint8_t> file, uint32_t item);

// What an image is made of: itself, tiles or layers, and their auxiliary images.
struct LXHEIFTiles {
  bool lackFactors = false;  // libde265 would use uninitialized factors for a part: see LXCodedSize
  double pixels = 0;         // number of pixels to decode, by the headers of the coded data
  bool areApart = true;      // the tiles don't overlap
  size_t repeated = 0;       // how many tiles refer to the same item as an earlier one
  bool areNested = false;    // some tiles or layers have tiles, layers or auxiliary images of their own
  bool arePictures = true;   // all parts are images; libheif would end the process for others
  bool areInside = true;     // no layer begins left of its image or above it: libheif would read beyond the layer
};
LXHEIFTiles LXDescribeHEIFTiles(std::span<const uint8_t> file, uint32_t item);
// Whether libheif reads the same references and data as this code, so that the checks here hold for it. libheif goes by
// the number of references and not by the size of their box, by the last of several "meta" boxes, and skips offsets of
// unusual sizes.
bool LXHEIFLinksAreClear(std::span<const uint8_t> file);
// Returns false if there are so many items that libheif, which searches all of them for each, would take minutes. Also
// if they have many times more bytes than the file, because these are shared or compressed.
bool LXHEIFItemsFitTheFile(std::span<const uint8_t> file);

// The gain map of the primary image and its ISO 21496-1 metadata; item 0 if the file has none.
struct LXHEIFGainMap {
  uint32_t item = 0;
  std::vector<uint8_t> numbers;
};
LXHEIFGainMap LXFindHEIFGainMap(std::span<const uint8_t> file);
// Removes the orientation of all images, so that they are decoded as stored. Returns false if there is none, or if an
// image is cropped after it was rotated.
bool LXRemoveHEIFOrientations(std::vector<uint8_t>& file);
// If a metadata item, thumbnail or auxiliary image refers to several images or to a tone-mapped one, makes it
// refer to one image that libheif can read. Without this, libheif 1.15 refuses photos of today's phones. Returns
// false if there was nothing to do.
bool LXGiveHEIFItemsOneMaster(std::vector<uint8_t>& file);

struct LXHEIFMain {
  uint32_t item = 0;
  int orientation = 1;
  size_t width = 0, height = 0;
  codexa::ColorCode color;
};
struct LXHEIFLink {
  uint32_t item, master;
  std::string type;              // the auxiliary type, such as "urn:…"
  std::vector<uint8_t> more;     // the rest of the "auxC" box, after the type
  std::vector<uint8_t> gainMap;  // the ISO 21496-1 metadata if this is a gain map
};
// Adds what libheif doesn't write, or not correctly: the main image's orientation, and which images are auxiliaries of
// others. Returns false, and leaves the file unchanged, if it isn't built as libheif does it.
bool LXCompleteHEIFFile(std::vector<uint8_t>& file, const LXHEIFMain&, std::span<const LXHEIFLink>);
