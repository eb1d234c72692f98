// The content light level (MaxCLL and MaxFALL) of files with a PQ or HLG curve. Internal to Codexa.
#pragma once
#include "Lattix/Image.h"

struct LXLightLevel {
  double brightest = 0, mean = 0;  // MaxCLL and MaxFALL in cd/m²; 0 if not told
};

// Returns the image with the headroom that follows from its light level. If that level is implausible, the
// headroom remains that of the curve.
Ref<LXImage> LXImageWithLightLevel(const Ref<LXImage>&, const LXLightLevel&);
// The light level to write into a file; 0 for SDR images.
LXLightLevel LXLightLevelForFile(const Ref<LXImage>&);
