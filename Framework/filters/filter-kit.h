// What filters are written with. A filter is a class in a .cpp file of its family's folder, and its kernels stand in
// the .vlkl file beside it, which gives a header: "filters/<family>/<file>.vlkl.h" declares kernel _name as VL::_name.
//
//   class VLCheckerboardGenerator final : public VLFilter { VL_FILTER(…) VL_INPUT(…) … output() override { … } };
//
// Everything here but orEmpty answers no image for no image.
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

// Kernels of .vlkl files, applied: kernelImage(VL::_checkerboard, LXRectInfinite, {vec(x, y), color}).
Ref<VLImage> kernelImage(const VL::ColorKernel&, const LXRect& extent, const Arguments&,
                         const Ref<BWDictionary>& options = nullptr);
Ref<VLImage> kernelImage(const VL::GeneralKernel&, const LXRect& extent, const Region&, const Arguments&,
                         const Ref<BWDictionary>& options = nullptr);
Ref<VLImage> kernelImage(const VL::WarpKernel&, const LXRect& extent, const Region&, const Ref<VLImage>&,
                         const Arguments&);

// Which rectangle of its image a kernel reads. Region callbacks outlive the filter: they hold values, never the filter
// or its inputs.
Region grownBy(double dx, double dy);
inline Region grownBy(double d) { return grownBy(d, d); }
Region scaledBy(double sx, double sy);  // about the origin, in whole pixels: (2, 2) for a kernel that halves its image
inline Region scaledBy(double s) { return scaledBy(s, s); }

// The side of a picture that any texture holds, with what is read around it.
inline constexpr double kLargestTexture = 32000;

// Whether there is an image, and it has pixels and an end.
bool hasFiniteArea(const Ref<VLImage>&);
// Whether the image has no end, so that the filter can't measure it. The log then says so, once for each filter.
bool isEndless(const VLFilter&, const Ref<VLImage>&);
// What a warp made of the image, cropped to where its picture lies now. A clamped image goes on around that.
Ref<VLImage> withPictureIn(const LXRect&, const Ref<VLImage>& image, const Ref<VLImage>& warped);
// The image moved so that its extent begins at the origin; one without a corner stays.
Ref<VLImage> atOrigin(const Ref<VLImage>&);
// A picture of which a kernel may read any two places at once, such as a gradient: reduced where no texture holds it.
Ref<VLImage> heldByTexture(const Ref<VLImage>&);
// The image, whose area must be finite, scaled and moved to fill the rectangle. Its edges stay as opaque as they are.
Ref<VLImage> fitted(const Ref<VLImage>&, const LXRect&);
// The same with reductions that average what they leave out, and with edge pixels that go on for ever.
Ref<VLImage> laidOver(const Ref<VLImage>&, const LXRect&);

// A colour kernel on colours that are not multiplied with alpha, over the whole image, which is its first argument.
Ref<VLImage> onStraightColor(const Ref<VLImage>&, const VL::ColorKernel&, Arguments others = {});
// What `f` makes of the image when the colours are those of the space; of the image as it is without a space.
Ref<VLImage> inColorSpace(const Ref<VLImage>&, const Ref<LXColorSpace>&,
                          const std::function<Ref<VLImage>(const Ref<VLImage>&)>& f);

// Values for a kernel to look up: pixels row by row, without colour matching, their edges clamped. Equal data are one
// table to the caches.
Ref<VLImage> tableImage(const char* name, const Ref<BWData>&, size_t width, size_t height, VLFormat,
                        bool opaque = true);
// The same for one row of entries, which may be longer than a backend's textures are wide. After so many steps it goes
// on in the next row, which begins with the entry that ends the one before: whatever two entries a kernel reads between
// lie side by side.
inline constexpr size_t kTableRowSteps = 16000;
Ref<VLImage> tableInRows(const char* name, const Ref<BWData>&, VLFormat, bool opaque = true);

// Applies a kernel of (sampler, vec2 size) again and again, each time to half the width and height.
Ref<VLImage> halvings(Ref<VLImage>, int count, const VL::GeneralKernel&);
// The mean colour of the extent, everywhere.
Ref<VLImage> meanOver(const Ref<VLImage>&, const LXRect& extent);

// The image, or in contexts that have the device's kernel bank what `f` makes, which is faster and looks the same.
Ref<VLImage> withBankForm(const Ref<VLImage>&, const std::function<Ref<VLImage>()>& f);

inline Ref<VLImage> orEmpty(const Ref<VLImage>& image) { return image ? image : VLImage::emptyImage(); }
template <class... N>
Ref<VLVector> vec(N... numbers) {
  return VLVector::vectorWithValues({static_cast<double>(numbers)...});
}
// A client's number as a count: its whole part, whatever its size; 0 for what is not a number.
int truncated(double);
// A client's number between two bounds; the lower one for what is not a number.
inline double within(double v, double low, double high) { return v > low ? std::min(v, high) : low; }
// One over a client's size, which counts as a millionth at least: kernels would multiply an infinity with 0.
double reciprocal(double);
// The x and the y axis of a grid that is turned by the angle, for a kernel's dot products.
Ref<VLVector> turnedAxes(double angle, double length = 1);
// Of what a colour input holds, which may be a vector: its alpha, and the colour itself, clear when there is none.
double alphaOf(const Ref<BWObject>& color);
inline Any orClear(const Ref<BWObject>& color) { return color ? color : VLColor::clearColor(); }
Ref<VLColor> colorOf(const Ref<BWObject>& color);  // as kernels take it; nil when there is none
// Red, green, blue and alpha in sRGB, whatever its space: for what goes by the numbers of a colour, as a factor does.
std::array<double, 4> numbersOf(const Ref<BWObject>& color);
