// Helpers for writing filters. A filter is a class in a .cpp file of its family's folder. Its kernels are in the .vlkl
// file beside it, from which a header is generated: "filters/<family>/<file>.vlkl.h" declares kernel _name as
// VL::_name.
//
//   class VLCheckerboardGenerator final : public VLFilter { VL_FILTER(…) VL_INPUT(…) … output() override { … } };
//
// All functions here but orEmpty return nil for a nil image.
#pragma once
#include <algorithm>

#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "Velorin/VLWarpKernel.h"
#include "kernel/kernel.h"

using Arguments = VLKernel::Arguments;
using Region = VLKernel::ROICallback;

// Apply kernels of .vlkl files: kernelImage(VL::_checkerboard, LXRectInfinite, {vec(x, y), color}).
Ref<VLImage> kernelImage(const VL::ColorKernel&, const LXRect& extent, const Arguments&,
                         const Ref<BWDictionary>& options = nullptr);
Ref<VLImage> kernelImage(const VL::GeneralKernel&, const LXRect& extent, const Region&, const Arguments&,
                         const Ref<BWDictionary>& options = nullptr);
Ref<VLImage> kernelImage(const VL::WarpKernel&, const LXRect& extent, const Region&, const Ref<VLImage>&,
                         const Arguments&);

// Regions of interest. These callbacks outlive the filter, so they hold values, never the filter or its inputs.
Region grownBy(double dx, double dy);
inline Region grownBy(double d) { return grownBy(d, d); }
// Scales about the origin, in whole pixels: (2, 2) for a kernel that halves its image.
Region scaledBy(double sx, double sy);
inline Region scaledBy(double s) { return scaledBy(s, s); }

// The longest side of an image that fits into any texture, with the margin that is read around it.
inline constexpr double kLargestTexture = 32000;

// Whether the image is neither nil, empty nor infinite.
bool hasFiniteArea(const Ref<VLImage>&);
// Whether the image is infinite, so that the filter can't measure it. That is logged once for each filter.
bool isEndless(const VLFilter&, const Ref<VLImage>&);
// Crops a warped image to the rectangle where it lies now. If `image` is infinite, as a clamped one is, so is the
// result.
Ref<VLImage> withPictureIn(const LXRect&, const Ref<VLImage>& image, const Ref<VLImage>& warped);
// Moves the image so that its extent begins at the origin. Infinite images stay in place.
Ref<VLImage> atOrigin(const Ref<VLImage>&);
// For an image that a kernel reads at any two positions at once, such as a gradient: scales it down if it fits into no
// texture.
Ref<VLImage> heldByTexture(const Ref<VLImage>&);
// Scales and moves the image, whose area must be finite, to fill the rectangle. Its edges stay as opaque as they are.
Ref<VLImage> fitted(const Ref<VLImage>&, const LXRect&);
// Like fitted(), but reductions average all pixels, and the edge pixels are repeated infinitely.
Ref<VLImage> laidOver(const Ref<VLImage>&, const LXRect&);

// Applies a colour kernel to unpremultiplied colours, over the whole image, which is its first argument.
Ref<VLImage> onStraightColor(const Ref<VLImage>&, const VL::ColorKernel&, Arguments others = {});
// Applies `f` to the image with its colours converted to the space, and converts the result back. Without a space, `f`
// gets the image as it is.
Ref<VLImage> inColorSpace(const Ref<VLImage>&, const Ref<LXColorSpace>&,
                          const std::function<Ref<VLImage>(const Ref<VLImage>&)>& f);

// A lookup table for kernels: rows of pixels, without colour matching, clamped. Caches share tables with equal data.
Ref<VLImage> tableImage(const char* name, const Ref<BWData>&, size_t width, size_t height, VLFormat,
                        bool opaque = true);
// Like tableImage(), but for one row of entries, which may be longer than textures are wide. After kTableRowSteps steps
// it continues in the next row, which begins with the last entry of the row before. So kernels can interpolate between
// any two entries.
inline constexpr size_t kTableRowSteps = 16000;
Ref<VLImage> tableInRows(const char* name, const Ref<BWData>&, VLFormat, bool opaque = true);

// Applies a kernel of (sampler, vec2 size) again and again, each time to half the width and height.
Ref<VLImage> halvings(Ref<VLImage>, int count, const VL::GeneralKernel&);
// Returns an infinite image of the average colour in the extent.
Ref<VLImage> meanOver(const Ref<VLImage>&, const LXRect& extent);

// Returns the image, or what `f` makes in contexts that have the device's kernel bank: it looks the same and is faster.
Ref<VLImage> withBankForm(const Ref<VLImage>&, const std::function<Ref<VLImage>()>& f);

inline Ref<VLImage> orEmpty(const Ref<VLImage>& image) { return image ? image : VLImage::emptyImage(); }
template <class... N>
Ref<VLVector> vec(N... numbers) {
  return VLVector::vectorWithValues({static_cast<double>(numbers)...});
}
// Returns the integer part of an application's number, clamped to the range of int; 0 for NaN.
int truncated(double);
// Clamps an application's number; NaN gives the lower bound.
inline double within(double v, double low, double high) { return v > low ? std::min(v, high) : low; }
// Returns one over an application's size, which counts as at least a millionth: kernels might multiply infinity by 0.
double reciprocal(double);
// Returns the x and the y axis of a grid rotated by the angle, for dot products in a kernel.
Ref<VLVector> turnedAxes(double angle, double length = 1);
// Read a colour input, which may also hold a vector: its alpha, and the colour itself, transparent if there is none.
double alphaOf(const Ref<BWObject>& color);
inline Any orClear(const Ref<BWObject>& color) { return color ? color : VLColor::clearColor(); }
Ref<VLColor> colorOf(const Ref<BWObject>& color);  // the colour in the form that kernels take; nil for nil
// Returns red, green, blue and alpha in sRGB, whatever the colour's space, for filters that use them as plain numbers.
std::array<double, 4> numbersOf(const Ref<BWObject>& color);
