// Looks at pictures with OpenCV and trained networks.
#include "Basework/Export.h"
#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/OpenCVUse.h"

[[maybe_unused]] static const bool heedsExit = OpenCVUse::heedExit();

namespace {

// The function, around which the process doesn't end.
template <auto f>
struct Whole;
template <class R, class... A, R (*f)(A...)>
struct Whole<f> {
  static R call(A... a) {
    const OpenCVUse use;
    return f(std::forward<A>(a)...);
  }
};

}  // namespace

extern "C" BW_EXPORT const vision::Module sightline_module = {
    .setLoops = &vision::setLoops,
    .faces = &Whole<&vision::findFaces>::call,
    .rectangles = &Whole<&vision::findRectangles>::call,
    .personMask = &Whole<&vision::drawPersonMask>::call,
    .saliency = &Whole<&vision::drawSaliency>::call,
    .textLines = &Whole<&vision::findTextLines>::call,
    .loadModel = &Whole<&vision::loadModel>::call,
    .horizonDetectionFFT = &Whole<&vision::findHorizon>::call,
    .horizonGoesOnBothSides = &Whole<&vision::goesOnBothSides>::call,
    .horizonDetectionFFTAngles = &Whole<&vision::findDominantAngles>::call,
};
