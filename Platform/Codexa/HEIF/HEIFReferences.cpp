#include <map>
#include <optional>
#include <set>

#include "Codexa/HEIF/HEIFBoxList.h"
#include "Codexa/HEIF/HEIFBoxViews.h"
#include "Codexa/HEIF/HEIFBoxes.h"

using namespace heif::views;

namespace {

constexpr size_t kHeader = 8;

// Chooses the one image that an item refers to afterwards, if it referred to several.
class Masters {
 public:
  explicit Masters(Bytes meta) : main_(mainItemOf(meta)) {
    forEachType(meta, [&](uint32_t item, std::string_view type, auto) { types_.try_emplace(item, type); });
    forEachReference(meta, [&](std::string_view type, uint32_t from, size_t count, auto target) {
      if (type == "dimg" && count > 0 && typeOf(from) == "tmap") toneMapped_.try_emplace(from, target(0));
      for (size_t i = 0; type == "cdsc" && i < count; i++)
        if (target(i) == main_) ofMain_.insert(typeOf(from));
    });
  }

  // Returns the primary image if it is among the targets, otherwise the first image. A tone-mapped image stands for the
  // one that it is made from. Nullopt if there is no image.
  template <class F>
  std::optional<uint32_t> among(size_t count, F target) const {
    std::optional<uint32_t> first;
    for (size_t i = 0; i < count && first != main_; i++) {
      const auto from = toneMapped_.find(target(i));
      const uint32_t item = from == toneMapped_.end() ? target(i) : from->second;
      if (isPicture(typeOf(item)) && (!first || item == main_)) first = item;
    }
    return first;
  }

  // Whether a metadata item only describes tone-mapped images, while the primary image has its own.
  template <class F>
  bool isSpare(uint32_t description, size_t count, F target) const {
    for (size_t i = 0; i < count; i++)
      if (!toneMapped_.contains(target(i))) return false;
    return ofMain_.contains(typeOf(description));
  }

 private:
  std::string_view typeOf(uint32_t item) const {
    const auto type = types_.find(item);
    return type == types_.end() ? "" : type->second;
  }

  const uint32_t main_;
  std::map<uint32_t, std::string_view> types_;
  std::map<uint32_t, uint32_t> toneMapped_;  // tone-mapped images, each with the image that it is made from
  std::set<std::string_view> ofMain_;        // the types of the primary image's metadata items
};

std::vector<uint8_t> header(size_t contentSize, std::string_view type) {
  std::vector<uint8_t> bytes;
  heif::put(bytes, static_cast<uint32_t>(contentSize + kHeader), 4);
  heif::put(bytes, type);
  return bytes;
}

}  // namespace

bool LXGiveHEIFItemsOneMaster(std::vector<uint8_t>& file) {
  const Bytes meta = metaOf(file), references = find(meta, "iref"), name = find(meta, "hdlr");
  if (references.size() < 4 || name.empty() || name.data() > references.data()) return false;
  const Masters masters(meta);
  const size_t size = BWBigNumber(references, 0, 1) ? 4 : 2;
  std::vector<uint8_t> now(references.begin(), references.begin() + 4);
  bool changed = false;
  forEachReference(meta, [&](std::string_view type, uint32_t from, size_t count, auto target) {
    const bool describes = type == "cdsc", belongs = describes || type == "auxl" || type == "thmb";
    const auto master = belongs ? masters.among(count, target) : std::nullopt;
    const bool isNew = master && (count > 1 || target(0) != *master);
    changed |= isNew;
    if (isNew && describes && masters.isSpare(from, count, target)) return;
    const size_t left = isNew ? 1 : count;
    const auto start = header(size + 2 + left * size, type);
    now.insert(now.end(), start.begin(), start.end());
    heif::put(now, from, size);
    heif::put(now, static_cast<uint32_t>(left), 2);
    for (size_t i = 0; i < left; i++) heif::put(now, isNew ? *master : target(i), size);
  });
  const auto startOf = [&](Bytes content) { return static_cast<size_t>(content.data() - file.data()) - kHeader; };
  const auto isShort = [&](Bytes content) {
    return BWBigNumber(file, startOf(content), 4) == content.size() + kHeader;
  };
  if (!changed || now.size() > references.size() || !isShort(references) || !isShort(name)) return false;
  // The images' data must keep their offsets. So the bytes saved here are added to the handler box, after its
  // name, where nobody reads them.
  const size_t saved = references.size() - now.size();
  const auto newHeader = header(now.size(), "iref"), newName = header(name.size() + saved, "hdlr");
  const auto first = file.begin() + startOf(references), nameStart = file.begin() + startOf(name);
  std::copy(now.begin(), now.end(), std::copy(newHeader.begin(), newHeader.end(), std::fill_n(first, saved, 0)));
  std::rotate(std::copy(newName.begin(), newName.end(), nameStart) + name.size(), first, first + saved);
  return true;
}
