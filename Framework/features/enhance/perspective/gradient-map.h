// Recipes for the gradient map in which lines are searched. Red holds how the image changes to the right, and green how
// it changes upwards.
#pragma once
#include "Velorin/VLContext.h"

namespace VL::Perspective {

// Makes dark areas brighter and gives them more contrast, so that edges in the shadows count too.
Ref<VLImage> withShadowsEnhanced(const Ref<VLImage>&);
Ref<VLImage> blurredWithinExtent(const Ref<VLImage>&, double sigma);
// The map has no gradients along the edges of the image. Contexts cache it, because it is read for its strongest
// gradient and again for its lines.
Ref<VLImage> gradientMapOf(const Ref<VLImage>&);

Ref<VLImage> gradDirImage(const Ref<VLImage>& gradients);
Ref<VLImage> gradMagImage(const Ref<VLImage>& gradients);
float maxGradientMagnitude(const Ref<VLImage>& gradients, VLContext&);

// Scale the gradients so that the strongest becomes 1. normalizedBy() is given the strongest gradient, normalized()
// finds it in the same render.
Ref<VLImage> normalizedBy(const Ref<VLImage>& gradients, float strongest);
Ref<VLImage> normalized(const Ref<VLImage>& gradients);
// Weak gradients fade out between the two strengths.
Ref<VLImage> thresholded(const Ref<VLImage>& gradients, float gone, float whole);
// Fades out edges that are further than these angles from vertical and from horizontal.
Ref<VLImage> rangeLimited(const Ref<VLImage>& gradients, double rangeV, double rangeH);

}  // namespace VL::Perspective
