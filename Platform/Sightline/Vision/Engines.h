// The functions of the module's table. Each has its own file.
#pragma once
#include "Sightline/VisionModule.h"

namespace vision {

void setLoops(size_t threads, ForEach);
std::vector<Face> findFaces(const Pixels&, const FaceSearch&);
std::vector<Quadrilateral> findRectangles(const Pixels&, const RectangleSearch&);
void drawPersonMask(const Pixels&, float pixelAspect, bool followsEdges, const Plane<uint8_t>&);
void drawSaliency(const Pixels&, const Plane<float>&);
std::vector<TextLine> findTextLines(const Plane<const uint8_t>&);
// Sizes that the file leaves open become `freeSide` in the last two axes and 1 elsewhere: with
// 224, {0, 3, 0, 0} becomes {1, 3, 224, 224}. Loading includes a trial run on zeros, and throws if
// the model can't be used.
std::unique_ptr<const Model> loadModel(std::span<const uint8_t> file, int freeSide);
float findHorizon(const Pixels&);
bool goesOnBothSides(const Pixels&, float turn);
std::vector<DetectedAngle> findDominantAngles(const Pixels&, float leastDifference, size_t maximumCount);

}  // namespace vision
