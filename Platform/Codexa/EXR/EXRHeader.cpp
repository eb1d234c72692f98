#include "Codexa/EXR/EXRHeader.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <string_view>

#include "Codexa/Budget.h"
#include "Codexa/EXR/EXRAttributes.h"

namespace {

constexpr size_t kStart = 8;
constexpr uint8_t kLongNames = 4, kParts = 16;

struct Attribute {
  std::string_view name, type;
  std::span<const uint8_t> value, whole;
};

// Calls f with each attribute of the header at this offset. Returns the offset of the zero byte at its end,
// or 0 if the header is damaged.
template <class F>
size_t forEachAttribute(std::span<const uint8_t> file, size_t at, F f) {
  const auto textAt = [&](size_t from) {
    const auto rest = file.subspan(std::min(from, file.size()));
    const auto end = std::ranges::find(rest, 0);
    return std::string_view(reinterpret_cast<const char*>(rest.data()), end - rest.begin());
  };
  while (at < file.size() && file[at]) {
    const std::string_view name = textAt(at), type = textAt(at + name.size() + 1);
    const size_t valueAt = at + name.size() + type.size() + 2 + sizeof(uint32_t);
    if (valueAt > file.size()) return 0;
    uint32_t size;
    std::memcpy(&size, &file[valueAt - sizeof size], sizeof size);
    if (size > file.size() - valueAt) return 0;
    f(Attribute{name, type, file.subspan(valueAt, size), file.subspan(at, valueAt + size - at)});
    at = valueAt + size;
  }
  return at < file.size() ? at : 0;
}

}  // namespace

bool LXEXRHeadersAreShort(std::span<const uint8_t> file) {
  // OpenEXR compares each attribute's name with all others, which takes quadratic time. Six comparisons take about as
  // long as unpacking a byte.
  constexpr size_t kLongestChannelList = 128 << 10, kOfEachPart = 1000, kNamesInAByte = 6;
  if (file.size() < kStart) return true;
  codexa::Budget budget(file.size());
  bool isShort = true;
  size_t at = kStart;
  do {
    size_t count = 0;
    at = forEachAttribute(file, at, [&](const Attribute& a) {
      count++;
      isShort &= a.type != "chlist" || a.value.size() <= kLongestChannelList;
    });
    isShort &= budget.spend(count * (count + kOfEachPart) / kNamesInAByte);
  } while (at && isShort && file[5] & kParts && ++at < file.size() && file[at]);
  return isShort;
}

std::vector<uint8_t> LXEXRHeaderToKeep(std::span<const uint8_t> file) {
  constexpr size_t kMost = 1 << 20;
  size_t left = 5000;  // attributes; with more, LXEXRHeadersAreShort may refuse the new file
  constexpr std::string_view kOfTheOldPixels[] = {
      "chromaticities", "chunkCount", "dwaCompressionLevel", "multiView", "name", "preview", "tiles", "type",
      "version",        "view"};
  if (file.size() < kStart) return {};
  std::vector<uint8_t> kept(file.begin(), file.begin() + kStart);
  kept[5] &= kLongNames;  // clears the flags for tiled and for multi-part files
  const size_t end = forEachAttribute(file, kStart, [&](const Attribute& a) {
    // Some programs repeat the location as "GPS:…", where it would stay after "{GPS}" was removed.
    const bool isKept =
        !std::ranges::count(kOfTheOldPixels, a.name) && !LXIsEXRProperty(a.name) && !a.name.starts_with("GPS:");
    if (!isKept || kept.size() + a.whole.size() >= kMost || left == 0) return;
    kept.insert(kept.end(), a.whole.begin(), a.whole.end());
    left--;
  });
  kept.push_back(0);
  return end ? kept : std::vector<uint8_t>();
}

size_t LXCountEXRAttributes(std::span<const uint8_t> file) {
  size_t count = 0;
  forEachAttribute(file, kStart, [&](const Attribute&) { count++; });
  return count;
}

std::vector<uint8_t> LXEXRHeaderWithKept(std::span<const uint8_t> file, std::span<const uint8_t> kept) {
  std::set<std::string_view> own;
  const size_t end = forEachAttribute(file, kStart, [&](const Attribute& a) { own.insert(a.name); });
  if (!end || kept.size() < kStart) return {};
  std::vector<uint8_t> header(file.begin(), file.begin() + static_cast<ptrdiff_t>(end));
  header[5] |= kept[5] & kLongNames;
  forEachAttribute(kept, kStart, [&](const Attribute& a) {
    if (!own.contains(a.name)) header.insert(header.end(), a.whole.begin(), a.whole.end());
  });
  header.push_back(0);
  return header;
}

void LXReplaceEXRHeader(std::vector<uint8_t>& file, std::span<const uint8_t> header, size_t chunks) {
  const size_t size = forEachAttribute(file, kStart, [](const Attribute&) {}) + 1;
  if (size == 1 || chunks * sizeof(uint64_t) > file.size() - size) return;
  for (size_t i = 0; i < chunks; i++) {  // corrects the table of chunk offsets, which follows the header
    uint64_t place;
    uint8_t* at = &file[size + i * sizeof place];
    std::memcpy(&place, at, sizeof place);
    place += header.size() - size;
    std::memcpy(at, &place, sizeof place);
  }
  file.insert(file.begin(), header.size() - size, 0);
  std::ranges::copy(header, file.begin());
}
