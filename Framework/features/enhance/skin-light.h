// What light a face is in, by its colour.
#pragma once
#include <algorithm>

#include "Velorin/VLEnhancementCalculation.h"

namespace VL::Enhance {

// Daylight and lamps, from candles to open shade, move the colour of skin along one line, and tubes and water a little
// to its green side. The red, magenta, green and blue of a stage lie far off it or beyond its end. 1 for natural light,
// 0 for that of a stage, and between them in the little room that lies there, so that no frame of a film jumps.
inline double shareOfNaturalLight(VLChroma skin) {
  const auto share = [](double value, double natural, double stage) {
    return std::clamp((value - stage) / (natural - stage), 0.0, 1.0);
  };
  const double towardsMagenta = skin.q - (0.021 - 0.25 * skin.i);
  return std::min({share(towardsMagenta, 0.08, 0.1), share(towardsMagenta, -0.12, -0.14),
                   share(skin.q - 0.3 * skin.i, 0.05, 0.065), share(skin.i, -0.09, -0.12)});
}

}  // namespace VL::Enhance
