// Lens corrections from Lensfun's database.
#pragma once
#include "Codexa/RAW/RAWModule.h"

struct LensHints {
  std::string name;
  float shortest = 0, longest = 0;  // focal lengths; older cameras don't tell the name
};

codexa::RadialTable lensCorrection(const codexa::RAWShot&, const LensHints&);
