// How bright files with the curves PQ and HLG say that their pictures are. For this layer.
#pragma once
#include "Lattix/Image.h"

struct LXLightLevel {
  double brightest = 0, mean = 0;  // cd/m² of a pixel, and of the picture; 0 for what isn't told
};

// The picture with the headroom that follows, if it can be believed. Others keep that of their curve.
Ref<LXImage> LXImageWithLightLevel(const Ref<LXImage>&, const LXLightLevel&);
// What a file is to say of the picture. There is nothing to tell of ordinary ones.
LXLightLevel LXLightLevelForFile(const Ref<LXImage>&);
