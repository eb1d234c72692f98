/*
 * Gives auxiliary images and the gain map the crop, rotation and mirroring of the picture they
 * belong to, scaled to their own size. Shapes first collects these steps for each item, then
 * `share` works out new lists, and `written` builds an "iprp" box from them. The new "meta" box is
 * appended and the old one becomes free space of the same length, so the offsets of the image data
 * stay right. Nothing is written until the file has passed the checks.
 */
#include <cmath>
#include <map>

#include "Codexa/HEIF/HEIFBoxList.h"
#include "Codexa/HEIF/HEIFBoxViews.h"
#include "Codexa/HEIF/HEIFBoxes.h"

using namespace heif::views;

namespace {

constexpr std::string_view kCrop = "clap", kTurn = "irot", kMirror = "imir";
bool changesShape(std::string_view type) { return type == kCrop || type == kTurn || type == kMirror; }

struct Size {
  double width = 0, height = 0;
  bool operator==(const Size&) const = default;
  bool isScaled(const Size& s) const {  // to whole pixels
    // Compares the ratios by cross products and lets a side be off by about a pixel. For 4032 ×
    // 3024, 1008 × 757 passes with a difference of 4032 against 7056; 1008 × 758 has 8064 and
    // fails. Empty sizes don't match anything.
    return std::min({width, height, s.width, s.height}) > 0 &&
           std::fabs(width * s.height - height * s.width) <= s.width + s.height;
  }
};

// A stretch of one side. Files tell its length, and how far its middle lies from that of the side.
struct Stretch {
  double start = 0, length = 0;
  bool isInPixels = false;

  Stretch(Bytes crop, size_t at, double side) {
    const auto fraction = [&](size_t number) {
      const double below = BWBigNumber(crop, number + 4);
      return below > 0 ? static_cast<int32_t>(BWBigNumber(crop, number)) / below : 0;
    };
    // Lengths of both sides come first in the box and then both middles, so a side's middle is 16
    // bytes after its length.
    length = fraction(at);
    // Negative if the middle was measured in a larger side than this one.
    start = fraction(at + 16) + (side - length) / 2;
    isInPixels = BWBigNumber(crop, at + 4) == 1;
  }
  // Encoders fill pictures up to whole blocks, to the right and below, and crop them again. Some tell the length of the
  // side as it is after that, while the middle still lies where it did in the blocks.
  bool endsBlocksOf(double side) const {
    constexpr double kLargestBlock = 64;
    // For 1000 pixels in blocks of 1024, the side is either told as 1024 with start 0, or as 1000
    // with the middle at -12. Then the start is -12, and blocksOf gives 1000 + 24 = 1024.
    return isInPixels && length > 0 && (start == 0 || (start < 0 && length == side)) &&
           blocksOf(side) - length < kLargestBlock;
  }
  double blocksOf(double side) const { return side - 2 * start; }
  // The same of a side of another length, which lies at the start of so many pixels. In halves: it is no crop of
  // blocks.
  void write(double from, double to, double blocks, heif::Bytes& lengthTo, heif::Bytes& middleTo) const {
    const auto scaled = [&](double v) { return std::round(std::clamp(v * to / from, 0.0, to)); };
    // At least one pixel remains, and the crop ends within the side, whatever the rounding did.
    const double first = std::min(scaled(start), to - 1), count = std::clamp(scaled(length), 1.0, to - first);
    heif::put(lengthTo, static_cast<uint32_t>(static_cast<int64_t>(2 * count)), 4);
    heif::put(lengthTo, 2, 4);
    // The middle is measured in the whole blocks. A start of 400 and length of 3200 in 4000,
    // brought to 1000 in blocks of 1024, are 100 and 800: the length is 1600/2 and the middle (200
    // + 800 - 1024)/2 = -12. The cast goes through a signed type, because converting a negative
    // double to an unsigned one is undefined.
    heif::put(middleTo, static_cast<uint32_t>(static_cast<int64_t>(2 * first + count - blocks)), 4);
    heif::put(middleTo, 2, 4);
  }
};

struct Crop {
  Stretch across, down;
  Crop(Bytes crop, const Size& whole) : across(crop, 0, whole.width), down(crop, 8, whole.height) {}
  Size size() const { return {across.length, down.length}; }
  bool endsBlocksOf(const Size& whole) const {
    return across.endsBlocksOf(whole.width) && down.endsBlocksOf(whole.height);
  }
};

// How pictures are cropped and turned, by the numbers of their properties.
class Shapes {
 public:
  explicit Shapes(Bytes meta) : meta_(meta), properties_(propertiesOf(meta)) {
    forEachItem(meta, [&](uint32_t item, size_t count, auto property) {
      Shape& shape = shapes_[item];
      for (size_t i = 0; i < count; i++) {
        const std::string_view type = typeOf(property(i));
        // A type that isn't empty proves that the number is in range, so the element exists.
        if (type == "ispe") shape.size = sizeIn(properties_[property(i) - 1].content);
        shape.crops += type == kCrop;
        // Keeps the order of the file, on which the result of the steps depends.
        if (changesShape(type)) shape.steps.push_back(property(i));
      }
    });
  }

  // Unless that picture is cropped itself, or shows something else.
  void share(uint32_t master, uint32_t beside) {
    const auto from = shapes_.find(master), to = shapes_.find(beside);
    if (from == shapes_.end() || to == shapes_.end() || !from->second.crops) return;
    // Stops the list from growing further; areChanged then refuses the result.
    if (added_.size() > kMostProperties) return;
    Size whole = from->second.size, size = to->second.size;
    std::vector<uint32_t> steps;
    // `size` is what the picture shows, `blocks` what is stored. They differ if its own crop just
    // removes the filling of blocks.
    Size blocks = size;
    if (to->second.crops) {
      const auto cropOf = [&](const Shape& s) { return Crop(properties_[s.steps[0] - 1].content, s.size); };
      const auto isOfBlocks = [&](const Shape& s) {
        return s.steps.size() == 1 && s.crops == 1 && cropOf(s).endsBlocksOf(s.size);
      };
      // Such a crop can be merged with that of the master if the master's comes first and is a
      // real one. Otherwise the picture is left alone.
      if (!isOfBlocks(to->second) || isOfBlocks(from->second) || typeOf(from->second.steps[0]) != kCrop) return;
      const Crop old = cropOf(to->second);
      blocks = {old.across.blocksOf(size.width), old.down.blocksOf(size.height)};
      size = old.size();
    }
    if (!size.isScaled(whole)) return;
    const Size shown = size;
    for (const uint32_t step : from->second.steps) {
      const auto& [type, content] = properties_[step - 1];
      // An odd number of quarter turns exchanges the sides, and a crop after it is measured in the
      // turned picture.
      if (type == kTurn && BWBigNumber(content, 0, 1) & 1) {
        std::swap(whole.width, whole.height);
        std::swap(size.width, size.height);
        std::swap(blocks.width, blocks.height);
      }
      // A master of 4000 × 3000 cropped to 3200 × 2400 leaves a picture of 3200 × 2400 as it is:
      // cropping that again would cut off visible parts.
      if (type == kCrop && shown == Crop(content, whole).size()) return;  // it holds no more
      // With equal sizes the master's own property serves both. Turns and mirrorings don't depend
      // on the size and are shared too.
      steps.push_back(type == kCrop && blocks != whole ? cropped(content, whole, size, blocks) : step);
    }
    // A later call for the same picture replaces its steps.
    now_[beside] = std::move(steps);
  }

  // Numbers have 15 bits beside the flag, so 32767 is the last one that can be written.
  bool areChanged() const { return !now_.empty() && properties_.size() + added_.size() <= kMostProperties; }

  // The properties, and who has which.
  heif::Bytes written() const {
    heif::Bytes table{1, 0, 0, 1}, entries;  // items in 4 bytes, properties in 2
    uint32_t items = 0;
    forEachItem(meta_, [&](uint32_t item, size_t count, auto property) {
      const auto now = now_.find(item);
      heif::Bytes numbers;
      // Changed items keep their other properties first; the shared steps follow in the master's
      // order. Items without a change keep their list.
      for (size_t i = 0; i < count; i++)
        if (now == now_.end() || !changesShape(typeOf(property(i))))
          heif::put(numbers, property(i) | (property.isEssential(i) ? kEssential : 0), 2);
      if (now != now_.end())
        for (const uint32_t step : now->second) heif::put(numbers, step | kEssential, 2);
      heif::put(entries, item, 4);
      entries.push_back(static_cast<uint8_t>(numbers.size() / 2));
      entries.insert(entries.end(), numbers.begin(), numbers.end());
      items++;
    });
    heif::put(table, items, 4);
    table.insert(table.end(), entries.begin(), entries.end());
    heif::Boxes all({}, 0), properties({}, 0);
    for (const auto& [type, content] : properties_)
      all.all.push_back({std::string(type), {content.begin(), content.end()}});
    // Added ones come after those of the file, as `cropped` has numbered them.
    all.all.insert(all.all.end(), added_.begin(), added_.end());
    properties.all = {{"ipco", all.joined()}, {"ipma", std::move(table)}};
    return properties.joined();
  }

 private:
  static constexpr uint32_t kEssential = 0x8000, kMostProperties = kEssential - 1;

  struct Shape {
    Size size;
    size_t crops = 0;
    std::vector<uint32_t> steps;
  };

  std::string_view typeOf(uint32_t property) const {
    return property > 0 && property <= properties_.size() ? properties_[property - 1].type : "";
  }
  static Size sizeIn(Bytes content) {
    return {static_cast<double>(BWBigNumber(content, 4)), static_cast<double>(BWBigNumber(content, 8))};
  }
  // The number of a new property.
  uint32_t cropped(Bytes crop, const Size& whole, const Size& size, const Size& blocks) {
    // Each side yields a length and a middle, but the box wants both lengths first, so they are
    // gathered apart.
    heif::Bytes lengths, middles;
    const Crop old(crop, whole);
    old.across.write(whole.width, size.width, blocks.width, lengths, middles);
    old.down.write(whole.height, size.height, blocks.height, lengths, middles);
    lengths.insert(lengths.end(), middles.begin(), middles.end());
    added_.push_back({std::string(kCrop), std::move(lengths)});
    // Counted from 1: if the file has 10 properties, the first new one is 11.
    return static_cast<uint32_t>(properties_.size() + added_.size());
  }

  Bytes meta_;
  std::vector<Box> properties_;
  std::map<uint32_t, Shape> shapes_;
  std::map<uint32_t, std::vector<uint32_t>> now_;
  std::vector<heif::Box> added_;
};

}  // namespace

bool LXCropWhatBelongsToHEIFPictures(std::vector<uint8_t>& file) {
  const Bytes meta = metaOf(file);
  Shapes shapes(meta);
  forEachReference(meta, [&](std::string_view type, uint32_t from, size_t count, auto target) {
    // The auxiliary image refers to its master, so the target is the one to copy from.
    if (type == "auxl" && count == 1) shapes.share(target(0), from);
  });
  const Bytes primary = find(meta, "pitm");
  shapes.share(BWBigNumber(primary, 4, BWBigNumber(primary, 0, 1) ? 4 : 2), LXFindHEIFGainMap(file).item);
  if (!shapes.areChanged()) return false;

  heif::Bytes now(4);  // a version and flags
  Bytes rest = meta;
  for (Box box; take(rest, box);) {
    const heif::Bytes content =
        box.type == "iprp" ? shapes.written() : heif::Bytes(box.content.begin(), box.content.end());
    heif::put(now, static_cast<uint32_t>(content.size() + 8), 4);
    heif::put(now, box.type);
    now.insert(now.end(), content.begin(), content.end());
  }
  // No data may move, so the new description comes last.
  Bytes whole(file);
  size_t old = 0, last = 0, metas = 0;
  for (Box box; take(whole, box);) {
    // The type is 4 bytes after the start of its box, so these positions point at types and not at
    // boxes.
    last = reinterpret_cast<const uint8_t*>(box.type.data()) - file.data();
    if (box.type == "meta") old = last, metas++;
  }
  constexpr size_t kLengthBefore = 4;
  // Several "meta" boxes or bytes that are no box would make the change ambiguous, and lengths
  // have 32 bits. Must be asked before the first write.
  if (metas != 1 || !whole.empty() || file.size() > UINT32_MAX) return false;
  if (BWBigNumber(file, last - kLengthBefore) == 0)  // which means all that follows
    heif::set(file, last - kLengthBefore, static_cast<uint32_t>(file.size() - last + kLengthBefore), 4);
  std::ranges::copy(std::string_view("free"), file.begin() + static_cast<ptrdiff_t>(old));
  // Growing the file may move its bytes, so the views into it, `meta` and those in `shapes`, must
  // not be used from here on. `now` is a copy.
  heif::put(file, static_cast<uint32_t>(now.size() + 8), 4);
  heif::put(file, "meta");
  file.insert(file.end(), now.begin(), now.end());
  return true;
}
