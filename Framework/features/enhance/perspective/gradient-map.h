// Recipes for the gradient map in which lines are searched. Red holds how the image changes to the right, and green how
// it changes upwards.
#pragma once
#include "Velorin/VLContext.h"

namespace VL::Perspective {

// Brighter and with more contrast where it is dark, so that edges in the shadows count too.
Ref<VLImage> withShadowsEnhanced(const Ref<VLImage>&);
Ref<VLImage> blurredWithinExtent(const Ref<VLImage>&, double sigma);
// Without gradients along the edges of the image. Contexts cache the map, because it is read for its strongest gradient
// and again for its lines.
Ref<VLImage> gradientMapOf(const Ref<VLImage>&);

Ref<VLImage> gradDirImage(const Ref<VLImage>& gradients);
Ref<VLImage> gradMagImage(const Ref<VLImage>& gradients);
float maxGradientMagnitude(const Ref<VLImage>& gradients, VLContext&);

// The strongest gradient becomes 1: by a number that is known, or by one that the same render finds.
Ref<VLImage> normalizedBy(const Ref<VLImage>& gradients, float strongest);
Ref<VLImage> normalized(const Ref<VLImage>& gradients);
// Weak gradients fade out between the two strengths.
Ref<VLImage> thresholded(const Ref<VLImage>& gradients, float gone, float whole);
// Edges fade out around these angles from the vertical and from the horizontal.
Ref<VLImage> rangeLimited(const Ref<VLImage>& gradients, double rangeV, double rangeH);

}  // namespace VL::Perspective
