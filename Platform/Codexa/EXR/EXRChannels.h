// Which channels of an OpenEXR file make up its picture. Renderers store many beside it, or all of them, in named
// layers such as "diffuse.R". Internal to Codexa.
#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "Codexa/Modules.h"

// Colour channels without a layer come first, then those of the layer whose name says that it has the whole image, then
// those of the first layer. A file without colours is shown as gray, by its depths or else its first channel.
// LXChooseEXRChannels returns nullopt if there are no channels.
struct LXEXRPicture {
  codexa::EXRChannels channels;
  bool gray = false, alpha = false;
  bool light = false;                           // whether these are colours or luminance, and not depths or other data
  int placeOf(std::string_view channel) const;  // the component of a pixel; -1 if the channel isn't used
};
std::optional<LXEXRPicture> LXChooseEXRChannels(std::vector<std::string_view> names);
