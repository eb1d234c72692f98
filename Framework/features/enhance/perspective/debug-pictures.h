// Pictures of what the estimators and the line detector have found.
#pragma once
#include "Velorin/VLColor.h"
#include "Velorin/VLImage.h"
#include "enhance/perspective/estimate.h"
#include "enhance/perspective/vanishing-points.h"

namespace VL::Perspective {

// Over the image and within its extent, with a cross at each end.
Ref<VLImage> plotLines(const Ref<VLImage>&, const Ref<VLColor>&, const Lines&);
// Outliers in red, inliers in green, and the pair that proposed them in cyan.
Ref<VLImage> plotCluster(const Ref<VLImage>&, const Cluster&);
// Corrected, over a checkerboard that shows faintly through it: lines can be judged against its edges.
Ref<VLImage> correctedOverCheckerboard(const Ref<VLImage>&, const Estimate&, double focalLength);

// "<name>.png" in the folder for dumps, for the user alone. Nothing is said when that fails.
void VLImageToFile(const Ref<VLImage>&, std::string_view name);

}  // namespace VL::Perspective
