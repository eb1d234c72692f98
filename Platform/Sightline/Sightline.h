// Computer vision: a handler performs requests on an image, and each request then holds observations.
#pragma once
#include "Sightline/FaceObservation.h"
#include "Sightline/FaceRequests.h"
#include "Sightline/ImageRequests.h"
