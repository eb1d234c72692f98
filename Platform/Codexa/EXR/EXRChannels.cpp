#include "Codexa/EXR/EXRChannels.h"

#include <algorithm>
#include <string>
#include <vector>

#include "Basework/Formats/IgnoringCase.h"

namespace {

using Names = std::span<const std::string_view>;

// The names of the channels for red, green, blue and alpha; the standard's names first.
constexpr std::string_view kSpellings[][4] = {
    {"R", "G", "B", "A"}, {"r", "g", "b", "a"}, {"red", "green", "blue", "alpha"}, {"Red", "Green", "Blue", "Alpha"}};

// The layer of a channel, with the dot at its end; empty if it has none.
std::string_view layerOf(std::string_view channel) { return channel.substr(0, channel.rfind('.') + 1); }

bool holdsAll(std::string_view layer) {
  constexpr const char* kWhole[] = {"combined", "beauty", "rgba", "composite"};
  layer.remove_suffix(!layer.empty());
  const std::string_view last = layer.substr(layer.rfind('.') + 1);
  return std::ranges::any_of(kWhole, [&](const char* name) { return bwEqualIgnoringCase(name, last); });
}

std::vector<std::string_view> layersOf(Names names) {
  std::vector<std::string_view> layers{""};
  for (const bool whole : {true, false})
    for (const std::string_view name : names)
      if (const auto layer = layerOf(name); !layer.empty() && layer != layers.back() && holdsAll(layer) == whole)
        layers.push_back(layer);
  return layers;
}

// Returns the channel's full name; empty if there is none. `names` must be sorted, since a
// file may have any number of them.
std::string found(Names names, std::string_view layer, std::string_view part) {
  auto name = std::string(layer).append(part);
  return std::ranges::binary_search(names, name) ? std::move(name) : std::string();
}

std::optional<LXEXRPicture> colorsOf(Names names, std::string_view layer) {
  for (const auto& spelling : kSpellings) {
    LXEXRPicture p;
    for (size_t i = 0; i < 4; i++) p.channels[i] = found(names, layer, spelling[i]);
    p.alpha = !p.channels[3].empty();
    p.light = true;
    if (std::any_of(p.channels.begin(), p.channels.begin() + 3, [](auto& c) { return !c.empty(); })) return p;
  }
  return {};
}

std::optional<LXEXRPicture> grayOf(Names names, std::string_view layer) {
  LXEXRPicture p{{found(names, layer, "Y"), found(names, layer, "A")}, true};
  p.alpha = !p.channels[1].empty();
  p.light = true;
  return p.channels[0].empty() ? std::nullopt : std::optional(p);
}

}  // namespace

int LXEXRPicture::placeOf(std::string_view channel) const {
  const auto place = std::ranges::find(channels, channel);
  return place == channels.end() ? -1 : static_cast<int>(place - channels.begin());
}

std::optional<LXEXRPicture> LXChooseEXRChannels(std::vector<std::string_view> names) {
  if (names.empty()) return {};
  std::ranges::sort(names);
  const auto layers = layersOf(names);
  for (const std::string_view layer : layers) {
    if (auto p = colorsOf(names, layer)) return p;
    if (auto p = grayOf(names, layer)) return p;
  }
  for (const std::string_view layer : layers)
    if (const auto depth = found(names, layer, "Z"); !depth.empty()) return LXEXRPicture{{depth}, true};
  return LXEXRPicture{{std::string(names[0])}, true};
}
