// Which channels of an OpenEXR file make up its picture. Renderers store many beside it, or all of them, in named
// layers such as "diffuse.R". For this layer.
#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "Codexa/Modules.h"

// The colours without a layer come first, then those of the layer that holds the whole picture by its name, then those
// of the first one. A file without colours shows its depths, or else its first channel, as gray. Nothing when there is
// no channel.
struct LXEXRPicture {
  codexa::EXRChannels channels;
  bool gray = false, alpha = false;
  bool light = false;                           // and not depths, or whatever else a file may hold
  int placeOf(std::string_view channel) const;  // in a pixel; below 0 for those that have none
};
std::optional<LXEXRPicture> LXChooseEXRChannels(std::vector<std::string_view> names);
