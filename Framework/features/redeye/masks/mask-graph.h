// The image operations of which the two-image repair makes its masks. Masks and responses are in the red channel; their
// other channels have no meaning. A centre image is infinite, and holds a position in each pixel: x in red and y in
// green.
//
// If an image is nil, so is the result. The result of several images has the union of their extents.
#pragma once
#include "Velorin/VLImage.h"
#include "Velorin/VLVector.h"

namespace VL::RedEye {

using ImageRef = Ref<VLImage>;

// Masks of simple shapes, with infinite extent.

// An ellipse whose diameters are `radius` times the rectangle's sides, or a circle measured by the shorter side. By the
// squared distance, it fades from the fraction `falloff` on; 1 gives a hard edge.
ImageRef RRradialCentroidMask(const ImageRef& center, const LXRect&, float radius, float falloff, bool circular);
// Like RRradialCentroidMask(), but around a point, or around the middle of the rectangle if the point is nil.
ImageRef RRradialMask(const Ref<VLVector>& center, const LXRect&, float radius, float falloff, bool circular);
// A soft disc that ends `radius` × `size` from the centre. With a negative hardness even its centre is below 1.
ImageRef RRradialCenterMask(const ImageRef& center, float size, float radius, float hardness);
// A soft window that is `along` diagonals of the rectangle long and `across` wide, around a vector or a centre image.
// Values above the plateau become 1. Empty for an axis without length.
ImageRef RRradialEllipticalMask(const LXRect&, const Ref<VLVector>& axis, const Any& center, float along, float across,
                                float hardness, float plateau);

// Arithmetic on masks and responses.

ImageRef RRmaximumRh(const ImageRef&, const ImageRef&);
ImageRef RRminimumRh(const ImageRef&, const ImageRef&);
ImageRef RRmaxIfGreaterThanZeroRh(const ImageRef& a, const ImageRef& b);  // the larger where a is above 0, else a
ImageRef RRmultiplyRh(const ImageRef&, const ImageRef&);                  // an empty image if an argument is nil
ImageRef RRmaxRhScalar(const ImageRef&, float value);
ImageRef RRsmoothstep(const ImageRef&, float cutoff);
ImageRef RRbinarize(const ImageRef&);
ImageRef RRbinarizeInverse(const ImageRef&);
// 0 where the mask is at most `threshold`.
ImageRef RRconditionalZero(const ImageRef&, const ImageRef& mask, float threshold);
// Sets the colour channels that are below the threshold to 0.
ImageRef RRclip(const ImageRef&, float threshold);

// Conversions between channels.

ImageRef RRcombineRGBA(const ImageRef& r, const ImageRef& g, const ImageRef& b, const ImageRef& a);
ImageRef RRextractR8(const ImageRef&);
ImageRef RRextractG8(const ImageRef&);
ImageRef RRextractB8(const ImageRef&);
ImageRef RRextractA8(const ImageRef&);
ImageRef refilterChannel(const ImageRef&);  // copies red into green and blue

// Responses: how strongly each pixel shows a colour, such as the red of a pupil.

// Returns a mask that is low in glints.
ImageRef RRspecularMask(const ImageRef& primary, const ImageRef& secondary, float cutoff, float tuning);
ImageRef RRspecularResponse(const ImageRef&);
ImageRef RRrawRedWhiteResponseSmallMedium(const ImageRef&, float whiteness, float spectrum);
ImageRef RRrawRedWhiteResponseLarge(const ImageRef&, float whiteness, float spectrum);

// Keep the pixels inside the mask, or those outside, if their red isn't clipped: further than `clip` from 0 and 1. All
// others become transparent. The result is infinite.
ImageRef RRbinarizeAlpha(const ImageRef&, const ImageRef& mask, float clip);
ImageRef RRbinarizeAlphaInverse(const ImageRef&, const ImageRef& mask, float clip);
// Return infinite images of one colour: the average of a rectangle, and the opaque average of its pixels that aren't
// transparent.
ImageRef averageOver(const ImageRef&, const LXRect&);
ImageRef averageOfKeptPixels(const ImageRef&, const LXRect&);
// Returns an infinite image of 1, or of 0 if the colour inside the mask is like that around it, or like the white of an
// eye.
ImageRef chromaExclusion(const ImageRef&, const ImageRef& mask, const LXRect&, float tolerance, float clip,
                         float scleraRedness, float scleraBrightness);

// A blur or a morphology, by its name.
ImageRef withRadius(const ImageRef&, const char* filter, float radius);

// Smoothing of masks. The result has the extent of the image, or of the rectangle if there is one.

ImageRef RRcloseByDilation(const ImageRef&, float radius);  // fills gaps
ImageRef RRcloseByErosion(const ImageRef&, float radius);   // removes specks
ImageRef feather(const ImageRef& mask, const LXRect&, float size, float feathering, float dilation);
// Smooths an image, but keeps the edges of the guide.
ImageRef refilter(const ImageRef&, const ImageRef& guide, float sigmaSpace, float sigmaRange);

}  // namespace VL::RedEye
