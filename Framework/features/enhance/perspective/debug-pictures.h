// Draws what the estimators and the line detector have found.
#pragma once
#include "Velorin/VLColor.h"
#include "Velorin/VLImage.h"
#include "enhance/perspective/estimate.h"
#include "enhance/perspective/vanishing-points.h"

namespace VL::Perspective {

// Draws the lines over the image and within its extent, with a cross at each end.
Ref<VLImage> plotLines(const Ref<VLImage>&, const Ref<VLColor>&, const Lines&);
// Draws outliers in red, inliers in green, and the two lines that proposed the cluster in cyan.
Ref<VLImage> plotCluster(const Ref<VLImage>&, const Cluster&);
// Returns the corrected image. A checkerboard shows faintly through it, with whose edges its lines can be compared.
Ref<VLImage> correctedOverCheckerboard(const Ref<VLImage>&, const Estimate&, double focalLength);

// Writes "<name>.png" into the folder for debug files, readable by the user alone. Ignores errors.
void VLImageToFile(const Ref<VLImage>&, std::string_view name);

}  // namespace VL::Perspective
