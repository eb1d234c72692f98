#include <cmath>
#include <map>
#include <optional>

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
    return std::min({width, height, s.width, s.height}) > 0 &&
           std::fabs(width * s.height - height * s.width) <= s.width + s.height;
  }
};

// A stretch of one side. Files tell its length, and how far its middle lies from that of the side.
struct Stretch {
  double start = 0, length = 0;

  Stretch(Bytes crop, size_t at, double side) {
    const auto fraction = [&](size_t number) {
      const double below = BWBigNumber(crop, number + 4);
      return below > 0 ? static_cast<int32_t>(BWBigNumber(crop, number)) / below : 0;
    };
    length = fraction(at);
    start = fraction(at + 16) + (side - length) / 2;
  }
  // The same of a side of another length.
  void write(double from, double to, heif::Bytes& lengthTo, heif::Bytes& middleTo) const {
    const auto scaled = [&](double v) { return std::round(std::clamp(v * to / from, 0.0, to)); };
    const double first = std::min(scaled(start), to - 1), count = std::clamp(scaled(length), 1.0, to - first);
    heif::put(lengthTo, static_cast<uint32_t>(count), 4);
    heif::put(lengthTo, 1, 4);
    heif::put(middleTo, static_cast<uint32_t>(static_cast<int64_t>(2 * first + count - to)), 4);
    heif::put(middleTo, 2, 4);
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
        if (type == "ispe") shape.size = sizeIn(properties_[property(i) - 1].content);
        shape.isCropped |= type == kCrop;
        if (changesShape(type)) shape.steps.push_back(property(i));
      }
    });
  }

  // Unless that picture is cropped itself, or shows something else.
  void share(uint32_t master, uint32_t beside) {
    const auto from = shapes_.find(master), to = shapes_.find(beside);
    if (from == shapes_.end() || to == shapes_.end() || !from->second.isCropped || to->second.isCropped) return;
    if (added_.size() > kMostProperties) return;
    Size whole = from->second.size, size = to->second.size;
    if (!size.isScaled(whole)) return;
    std::vector<uint32_t> steps;
    for (const uint32_t step : from->second.steps) {
      const auto& [type, content] = properties_[step - 1];
      if (type == kTurn && BWBigNumber(content, 0, 1) & 1) {
        std::swap(whole.width, whole.height);
        std::swap(size.width, size.height);
      }
      const Size left{Stretch(content, 0, 0).length, Stretch(content, 8, 0).length};
      if (type == kCrop && to->second.size == left) return;  // it holds no more
      steps.push_back(type == kCrop && size != whole ? cropped(content, whole, size) : step);
    }
    now_[beside] = std::move(steps);
  }

  bool areChanged() const { return !now_.empty() && properties_.size() + added_.size() <= kMostProperties; }

  // The properties, and who has which.
  heif::Bytes written() const {
    heif::Bytes table{1, 0, 0, 1}, entries;  // items in 4 bytes, properties in 2
    uint32_t items = 0;
    forEachItem(meta_, [&](uint32_t item, size_t count, auto property) {
      const auto now = now_.find(item);
      heif::Bytes numbers;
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
    all.all.insert(all.all.end(), added_.begin(), added_.end());
    properties.all = {{"ipco", all.joined()}, {"ipma", std::move(table)}};
    return properties.joined();
  }

 private:
  static constexpr uint32_t kEssential = 0x8000, kMostProperties = kEssential - 1;

  struct Shape {
    Size size;
    bool isCropped = false;
    std::vector<uint32_t> steps;
  };

  std::string_view typeOf(uint32_t property) const {
    return property > 0 && property <= properties_.size() ? properties_[property - 1].type : "";
  }
  static Size sizeIn(Bytes content) {
    return {static_cast<double>(BWBigNumber(content, 4)), static_cast<double>(BWBigNumber(content, 8))};
  }
  // The number of a new property.
  uint32_t cropped(Bytes crop, const Size& whole, const Size& size) {
    heif::Bytes lengths, middles;
    Stretch(crop, 0, whole.width).write(whole.width, size.width, lengths, middles);
    Stretch(crop, 8, whole.height).write(whole.height, size.height, lengths, middles);
    lengths.insert(lengths.end(), middles.begin(), middles.end());
    added_.push_back({std::string(kCrop), std::move(lengths)});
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
    last = reinterpret_cast<const uint8_t*>(box.type.data()) - file.data();
    if (box.type == "meta") old = last, metas++;
  }
  constexpr size_t kLengthBefore = 4;
  if (metas != 1 || !whole.empty() || file.size() > UINT32_MAX) return false;
  if (BWBigNumber(file, last - kLengthBefore) == 0)  // which means all that follows
    heif::set(file, last - kLengthBefore, static_cast<uint32_t>(file.size() - last + kLengthBefore), 4);
  std::ranges::copy(std::string_view("free"), file.begin() + static_cast<ptrdiff_t>(old));
  heif::put(file, static_cast<uint32_t>(now.size() + 8), 4);
  heif::put(file, "meta");
  file.insert(file.end(), now.begin(), now.end());
  return true;
}
