#include "Codexa/EXR/EXRHeader.h"

#include <algorithm>
#include <string_view>

#include "Codexa/EXR/EXRAttributes.h"

static constexpr uint8_t kLongNames = 4;

bool LXEXRHeaderHasLongNames(std::span<const uint8_t> header) { return header[5] & kLongNames; }

std::vector<uint8_t> LXEXRHeaderToKeep(std::span<const uint8_t> file) {
  constexpr size_t kMost = 1 << 20, kStart = 8;
  constexpr std::string_view kOfTheOldPixels[] = {
      "chromaticities", "chunkCount", "dwaCompressionLevel", "multiView", "name", "preview", "tiles", "type",
      "version",        "view"};
  if (file.size() < kStart) return {};
  std::vector<uint8_t> kept(file.begin(), file.begin() + kStart);
  kept[5] &= kLongNames;  // neither tiles nor further parts
  for (size_t at = kStart;;) {
    const auto text = [&](size_t from) {
      const auto rest = file.subspan(std::min(from, file.size()));
      const auto end = std::ranges::find(rest, 0);
      return std::string_view(reinterpret_cast<const char*>(rest.data()), end - rest.begin());
    };
    const std::string_view name = text(at), type = text(at + name.size() + 1);
    if (name.empty()) {
      kept.push_back(0);
      return at < file.size() && kept.size() <= kMost ? kept : std::vector<uint8_t>();
    }
    const size_t sizeAt = at + name.size() + type.size() + 2;
    if (sizeAt + 4 > file.size()) return {};
    const size_t size = file[sizeAt] | file[sizeAt + 1] << 8 | file[sizeAt + 2] << 16 | size_t{file[sizeAt + 3]} << 24;
    if (size > file.size() - sizeAt - 4) return {};
    const auto whole = file.subspan(at, sizeAt + 4 + size - at);
    // Some programs repeat the place on earth under such names, where it would outlive its removal.
    const bool isKept =
        !std::ranges::count(kOfTheOldPixels, name) && !LXIsEXRProperty(name) && !name.starts_with("GPS:");
    if (isKept && kept.size() + whole.size() <= kMost) kept.insert(kept.end(), whole.begin(), whole.end());
    at += whole.size();
  }
}
