/*
 * Registers the observation classes with their base classes and builds rectangle observations,
 * whose bounding box is derived from the four corners instead of being passed in, so that the box
 * and the corners can't disagree.
 */
#include "Sightline/Observation.h"

#include "Lattix/Points.h"

BW_CLASS_IMPLEMENT(OQObservation, BWObject)
BW_CLASS_IMPLEMENT(OQDetectedObjectObservation, OQObservation)
BW_CLASS_IMPLEMENT(OQRectangleObservation, OQDetectedObjectObservation)
BW_CLASS_IMPLEMENT(OQPixelBufferObservation, OQObservation)

OQRectangleObservation::OQRectangleObservation(LXPoint topLeft, LXPoint topRight, LXPoint bottomLeft,
                                               LXPoint bottomRight, float confidence)
    : OQDetectedObjectObservation(LXRectAroundPoints({{topLeft, topRight, bottomLeft, bottomRight}}), confidence),
      topLeft_(topLeft),
      topRight_(topRight),
      bottomLeft_(bottomLeft),
      bottomRight_(bottomRight) {}
