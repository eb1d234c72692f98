#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "Codexa/Budget.h"
#include "Codexa/HEIF/CodedSize.h"
#include "Codexa/HEIF/HEIFBoxViews.h"
#include "Codexa/HEIF/HEIFBoxes.h"
#include "Codexa/PNG/Deflate.h"

using namespace heif::views;

namespace {

struct Part {
  uint32_t width = 0, height = 0;  // by its "ispe" property
  std::vector<const Box*> decoders;
  std::string_view type;  // the first one in the file, as for libheif
  std::vector<Bytes> pieces;
  LXCodedSize coded;

  bool hasLayers() const { return type == "iovl"; }
  bool hasPieces() const { return hasLayers() || type == "grid" || !decoders.empty(); }
};

// An image with all its parts: its tiles, layers and auxiliary images, and the parts of these.
class Parts {
 public:
  Parts(Bytes file, Bytes meta, uint32_t item) : properties_(propertiesOf(meta)), budget_(file.size()) {
    readLinks(meta);
    reach(item);
    forEachType(meta, [&](uint32_t found, std::string_view type, auto) {
      pictures_.try_emplace(found, true).first->second &= isPicture(type);
      if (const auto part = parts_.find(found); part != parts_.end() && part->second.type.empty())
        part->second.type = type;
    });
    forEachItem(meta, [&](uint32_t found, size_t count, auto property) {
      const auto part = parts_.find(found);
      for (size_t i = 0; part != parts_.end() && i < count; i++)
        if (const uint32_t index = property(i); index > 0 && index <= properties_.size())
          read(properties_[index - 1], part->second);
    });
    const Bytes inside = find(meta, "idat");
    forEachPiece(meta, [&](uint32_t found, uint32_t, bool isInside, uint64_t from, uint64_t length) {
      const Bytes in = isInside ? inside : file;
      const auto part = parts_.find(found);
      if (part != parts_.end() && part->second.hasPieces() && from <= in.size() && length <= in.size() - from)
        part->second.pieces.push_back(in.subspan(from, length));
    });
    for (auto& [number, part] : parts_) measure(part);
  }

  Part operator[](uint32_t item) const {
    const auto found = parts_.find(item);
    return found == parts_.end() ? Part() : found->second;
  }

  bool lackFactors() const {
    return std::ranges::any_of(parts_, [](auto& part) { return part.second.coded.lacksFactors; });
  }

  // Whether a tile or layer has tiles, layers or auxiliary images of its own.
  bool areNested() const {
    return std::ranges::any_of(madeOf_,
                               [&](auto& link) { return parts_.contains(link.first) && hasLinks(link.second); });
  }

  bool areMadeOfPictures() const {
    return std::ranges::all_of(madeOf_, [&](auto& link) {
      const auto picture = pictures_.find(link.second);
      return !parts_.contains(link.first) || (picture != pictures_.end() && picture->second);
    });
  }

  bool areInside() const {
    return std::ranges::all_of(parts_, [](auto& part) {
      return !part.second.hasLayers() || (part.second.pieces.size() == 1 && layersBeginInside(part.second.pieces[0]));
    });
  }

  // The pixels to decode for an item, with all its parts. Infinite for an item that contains itself.
  double pixelsOf(uint32_t item, int depth = 0) {
    constexpr int kDeepest = 32;
    constexpr uint32_t kSmallest = 64;  // smaller images cost as much as one of this size
    const auto [place, isNew] = pixels_.try_emplace(item, HUGE_VAL);
    if (!isNew || depth > kDeepest) return place->second;
    const Part& part = parts_.at(item);
    // Memory is reserved by the size in "ispe". The coded size is only larger because it counts whole blocks, or for
    // the thumbnails of some phones a whole tile.
    constexpr uint32_t kTile = 512;
    if (part.width && (part.coded.width > part.width + kTile || part.coded.height > part.height + kTile))
      return place->second;
    double sum = part.decoders.empty() ? 0
                                       : std::max(part.coded.times, 1.0) * std::max(part.coded.width, kSmallest) *
                                             std::max(part.coded.height, kSmallest);
    sum += canvasOf(part);
    for (auto link = firstOf(item); link != links_.end() && link->first == item; ++link)
      sum += pixelsOf(link->second, depth + 1);
    return pixels_[item] = sum;
  }

 private:
  using Links = std::vector<std::pair<uint32_t, uint32_t>>;

  Links::const_iterator firstOf(uint32_t item) const {
    return std::ranges::lower_bound(links_, std::pair(item, uint32_t{0}));
  }

  bool hasLinks(uint32_t item) const {
    const auto first = firstOf(item);
    return first != links_.end() && first->first == item;
  }

  void readLinks(Bytes meta) {
    forEachReference(meta, [&](std::string_view type, uint32_t from, size_t count, auto target) {
      const bool made = type == "dimg";
      if (!made && type != "auxl") return;
      for (size_t i = 0; i < count; i++) {
        const uint32_t to = target(i);
        links_.push_back(made ? std::pair(from, to) : std::pair(to, from));
        if (made) madeOf_.emplace_back(from, to);
      }
    });
    std::ranges::sort(links_);
  }

  void reach(uint32_t item) {
    std::vector<uint32_t> next = {item};
    while (!next.empty()) {
      const uint32_t found = next.back();
      next.pop_back();
      if (parts_.try_emplace(found).second)
        for (auto link = firstOf(found); link != links_.end() && link->first == found; ++link)
          next.push_back(link->second);
    }
  }

  // Whether no layer of an "iovl" item has a negative offset. The offsets follow the background colour and the size.
  static bool layersBeginInside(Bytes overlay) {
    const size_t size = BWBigNumber(overlay, 1, 1) & 1 ? 4 : 2, first = 10 + 2 * size;
    for (size_t at = first; at < overlay.size(); at += size)
      if (overlay[at] >> 7) return false;
    return overlay.size() > first;
  }

  // The pixels that libheif allocates for a grid or an overlay. Infinite if these are more than its "ispe" tells.
  static double canvasOf(const Part& part) {
    if (!part.hasLayers() && part.type != "grid") return 0;
    if (part.pieces.size() != 1) return HUGE_VAL;
    const Bytes data = part.pieces[0];
    const size_t size = BWBigNumber(data, 1, 1) & 1 ? 4 : 2, at = part.hasLayers() ? 10 : 4;
    const double canvas = double{1} * BWBigNumber(data, at, size) * BWBigNumber(data, at + size, size);
    return canvas > double{1} * part.width * part.height ? HUGE_VAL : canvas;
  }

  static void read(const Box& property, Part& part) {
    if (property.type == "ispe") {
      // If an item has several sizes, the smallest counts.
      const uint32_t width = BWBigNumber(property.content, 4, 4), height = BWBigNumber(property.content, 8, 4);
      if (!part.width || double{1} * width * height < double{1} * part.width * part.height)
        part.width = width, part.height = height;
    } else if (property.type == "hvcC" || property.type == "av1C") {
      part.decoders.push_back(&property);
    }
  }

  // Reads the size in an item's data. If items share data so often that this takes too long,
  // the size counts as infinite.
  void measure(Part& part) {
    std::vector<uint8_t> joined;
    if (part.pieces.size() > 1)
      for (const Bytes piece : part.pieces) joined.insert(joined.end(), piece.begin(), piece.end());
    const Bytes data = part.pieces.size() == 1 ? part.pieces[0] : Bytes(joined);
    for (const Box* decoder : part.decoders) {
      const Bytes content = decoder->content;
      if (!budget_.spend(data.size() + content.size())) return void(part.coded.times = HUGE_VAL);
      if (decoder->type == "av1C") {
        part.coded.add(LXCodedSizeOfAV1(content.subspan(std::min<size_t>(content.size(), 4))));
        part.coded.add(LXCodedSizeOfAV1(data));
        continue;
      }
      part.coded.add(LXCodedSizeOfHEVC(data));
      size_t at = 23;
      for (uint32_t arrays = BWBigNumber(content, 22, 1); arrays > 0; arrays--) {
        uint32_t units = BWBigNumber(content, at + 1, 2);
        for (at += 3; units > 0 && at < content.size(); units--) {
          const size_t length = BWBigNumber(content, at, 2);
          at += 2;
          if (at + length <= content.size()) part.coded.add(LXCodedSizeOfHEVCUnit(content.subspan(at, length)));
          at += length;
        }
      }
    }
  }

  std::vector<Box> properties_;
  codexa::Budget budget_;
  Links links_, madeOf_;               // from images to their parts; madeOf_ only has tiles and layers
  std::map<uint32_t, bool> pictures_;  // whether an item is an image
  std::map<uint32_t, Part> parts_;
  std::map<uint32_t, double> pixels_;
};

}  // namespace

bool LXHEIFLinksAreClear(Bytes file) {
  const Bytes places = find(metaOf(file), "iloc");
  const uint32_t placeSizes = BWBigNumber(places, 4, 2);
  for (int shift = BWBigNumber(places, 0, 1) ? 0 : 4; shift < 16; shift += 4)
    if (const uint32_t size = placeSizes >> shift & 15; size != 0 && size != 4 && size != 8) return false;
  Bytes references = find(metaOf(file), "iref");
  size_t metas = 0;
  for (Box box; take(file, box);) metas += box.type == "meta";
  const size_t size = BWBigNumber(references, 0, 1) ? 4 : 2;
  references = references.subspan(std::min<size_t>(references.size(), 4));
  for (Box box; take(references, box);)
    if (box.type == "uuid" || box.content.size() != size + 2 + BWBigNumber(box.content, size, 2) * size) return false;
  return metas == 1 && references.empty();
}

bool LXHEIFItemsFitTheFile(Bytes file) {
  const Bytes meta = metaOf(file);
  codexa::Budget budget(file.size());
  bool fit = true;
  uint64_t pieces = 0, types = 0, owners = 0, links = 0, derived = 0;
  forEachPiece(meta, [&](uint32_t, uint32_t, bool, uint64_t, uint64_t length) {
    fit = fit && budget.spend(std::min<uint64_t>(length, file.size()));
    pieces++;
  });
  // libheif unpacks metadata whose encoding is "deflate", however long the result.
  forEachType(meta, [&](uint32_t item, std::string_view type, std::string_view rest) {
    types++;
    derived += type == "grid" || type == "iden" || type == "iovl";
    if (!fit || type != "mime" || rest.find("deflate") == std::string_view::npos) return;
    const auto plain = LXInflate(contentOf(file, meta, item), budget.left());
    fit = plain && budget.spend(plain->size());
  });
  // libheif copies the decoder's headers for each image that shares them.
  const auto properties = propertiesOf(meta);
  forEachItem(meta, [&](uint32_t, size_t count, auto property) {
    owners++;
    for (size_t i = 0; fit && i < count; i++)
      if (const uint32_t index = property(i); index > 0 && index <= properties.size())
        if (const auto& [type, content] = properties[index - 1]; type == "hvcC" || type == "av1C")
          fit = budget.spend(content.size());
  });
  forEachReference(meta, [&](std::string_view, uint32_t, size_t count, auto) { links += count; });
  const uint64_t most = std::max({pieces, types, owners, links});
  // libheif follows what derived images are made of, down to the last, for each of them.
  return fit && budget.spend(most * most) && budget.spend(derived * derived * links);
}

LXHEIFTiles LXDescribeHEIFTiles(Bytes file, uint32_t item) {
  const Bytes meta = metaOf(file), grid = contentOf(file, meta, item);
  const std::vector<uint32_t> tiles = tilesOf(meta, item);
  const size_t rows = BWBigNumber(grid, 2, 1) + 1, columns = BWBigNumber(grid, 3, 1) + 1,
               size = BWBigNumber(grid, 1, 1) & 1 ? 4 : 2;
  LXHEIFTiles result;
  Parts parts(file, meta, item);
  result.lackFactors = parts.lackFactors();
  result.pixels = parts.pixelsOf(item);
  result.areNested = parts.areNested();
  result.arePictures = parts.areMadeOfPictures();
  result.areInside = parts.areInside();
  if (tiles.empty() || grid.size() != 4 + 2 * size || tiles.size() != rows * columns) return result;
  const std::set<uint32_t> distinct(tiles.begin(), tiles.end());
  result.repeated = tiles.size() - distinct.size();
  const uint32_t width = parts[tiles[0]].width, height = parts[tiles[0]].height;
  const auto fits = [](uint64_t tile, size_t count, uint64_t whole) {
    return tile * (count - 1) < whole && whole <= tile * count;
  };
  result.areApart = fits(width, columns, BWBigNumber(grid, 4, size)) &&
                    fits(height, rows, BWBigNumber(grid, 4 + size, size)) &&
                    std::ranges::all_of(distinct, [&](uint32_t t) {
                      const Part tile = parts[t];
                      return tile.width == width && tile.height == height && tile.coded.shownWidth <= width &&
                             tile.coded.shownHeight <= height;
                    });
  return result;
}
