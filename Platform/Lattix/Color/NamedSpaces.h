// The table of named colour spaces. Only for this layer.
#pragma once
#include <span>

#include "Lattix/Color/ColorSpaceDefinition.h"

struct LXNamedSpace {
  const char* name;
  const char* description;  // the description in its ICC profile
  LXColorSpaceModel model;
  const LXPrimaries* primaries;
  const Ref<LXColorTRC>& (*curve)();
  LXTransfer transfer;
  bool extended;
  LXColorCode code;
};
std::span<const LXNamedSpace> lxNamedSpaces();
std::unique_ptr<LXColorSpaceDefinition> lxDefineNamedSpace(const LXNamedSpace&);
