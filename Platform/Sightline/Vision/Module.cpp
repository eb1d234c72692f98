// The module's table of functions, which analyse images with OpenCV and trained networks.
#include "Basework/Export.h"
#include "Sightline/Vision/Engines.h"

extern "C" BW_EXPORT const vision::Module sightline_module = {
    .setLoops = &vision::setLoops,
    .faces = &vision::findFaces,
    .rectangles = &vision::findRectangles,
    .personMask = &vision::drawPersonMask,
    .saliency = &vision::drawSaliency,
    .textLines = &vision::findTextLines,
    .loadModel = &vision::loadModel,
    .horizonDetectionFFT = &vision::findHorizon,
    .horizonGoesOnBothSides = &vision::goesOnBothSides,
    .horizonDetectionFFTAngles = &vision::findDominantAngles,
};
