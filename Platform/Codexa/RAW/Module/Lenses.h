// Lens corrections from Lensfun's database.
#pragma once
#include "Codexa/RAW/RAWModule.h"

struct LensHints {
  std::string name;
  float shortest = 0, longest = 0;  // focal lengths: all that older cameras tell
};

codexa::RadialTable lensCorrection(const codexa::RAWShot&, const LensHints&);
