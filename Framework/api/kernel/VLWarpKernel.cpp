#include "Velorin/VLWarpKernel.h"

#include <cmath>

#include "Basework/Null.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLContext.h"
#include "Velorin/kernel/kernel-arguments.h"
#include "api/kernel/warp-kernels.vlkl.h"
#include "core/log.h"
#include "image/kernel-images.h"
#include "values/vector.h"

BW_CLASS_IMPLEMENT(VLWarpKernel, VLKernel)

constexpr const char* kMethod = "-[VLWarpKernel applyWithExtent:roiCallback:inputImage:arguments:options:]";

static Ref<VLImage> warped(const Ref<VLImage>& image, const VL::Kernel& kernel, VL::ObjectArray arguments,
                           const LXRect& extent, const VLKernel::ROICallback& roi) {
  return VLImage::imageWithInternalRepresentation(make<VL::WarpKernelImage>(
      image->_internalRepresentation(), kernel, std::move(arguments), extent, roi ? roi : defaultROI));
}

// Warps an image whose colours are its coordinates, and renders that on a grid over the extent. All steps are fused
// into one program, so nothing is computed between the points of the grid.
LXRect VLWarpKernel::autogenerateROI(const Arguments& arguments, const LXRect& extent) const {
  constexpr int kPoints = 16;
  constexpr double kFar = 10000;  // relative to the extent; positions farther away come from a division by 0
  const VL::Kernel* kernel = _internalRepresentation();
  VL::ObjectArray objects;
  if (!kernel || LXRectIsEmpty(extent) || LXRectIsInfinite(extent) ||
      !argumentsOf(*kernel, arguments, false, kMethod, objects))
    return LXRectNull;

  constexpr LXRect kGrid{0, 0, kPoints, kPoints};
  const auto places =
      as<VLColorKernel>(kernelWithInternalRepresentation(&VL::_vl_place))->applyWithExtent(LXRectInfinite, {});
  const auto step = [](double length) { return static_cast<float>(std::max(length - 1, 0.0) / (kPoints - 1)); };
  const auto spread = make<VL::Vector>(static_cast<float>(extent.x + 0.5), static_cast<float>(extent.y + 0.5),
                                       step(extent.width), step(extent.height));
  const auto grid = warped(warped(places, *kernel, std::move(objects), LXRectInfinite, nullptr), VL::_vl_spread,
                           {spread}, LXRectInfinite, nullptr);
  std::vector<vec4> points(kPoints * kPoints, vec4{NAN, NAN, 0, 0});
  VLContext::_cachedContext("VLWarpKernel-autoROI", {{kVLContextUseSoftwareRenderer, 2},
                                                     {kVLContextWorkingFormat, kVLFormatRGBAf},
                                                     {kVLContextWorkingColorSpace, BWNull::null()}})
      ->render(grid, points.data(), kPoints * sizeof(vec4), kGrid, kVLFormatRGBAf, nullptr);

  LXRect all = LXRectNull;
  for (const vec4& p : points)
    if (std::fabs(p.x - extent.x) <= kFar * extent.width && std::fabs(p.y - extent.y) <= kFar * extent.height)
      all = LXRectUnion(all, {p.x - 0.5, p.y - 0.5, 1, 1});
  return all;
}

// Returns false, with a message in the log, if the kernel reads more of its image than the callback says.
static bool testRegion(const char* kernel, const LXRect& provided, const LXRect& estimate) {
  // Renders add the neighbours that interpolation reads, so the callback needn't include them.
  constexpr double kNeighbours = 0.5, kRounding = 0.01;
  const LXRect places = LXRectInset(estimate, kNeighbours, kNeighbours);
  if (LXRectIsEmpty(places) || LXRectContainsRect(LXRectInset(provided, -kRounding, -kRounding), places)) return true;
  const auto text = [](const LXRect& r) { return bwFormat("{%g,%g %g x %g}", r.x, r.y, r.width, r.height); };
  vl_logger_api().log(BWLog::Error,
                      "%{public}s provided rect for kernel %{public}s is %{public}@ but should be at least %{public}@",
                      kMethod, kernel, text(provided), text(estimate));
  return false;
}

// Returns the extent and parts of it. A callback that returns too little for a part may still return the whole image
// for the whole extent.
static std::vector<LXRect> partsToTest(const LXRect& extent) {
  constexpr int kPieces = 3;  // along each side of the extent
  std::vector<LXRect> parts{extent};
  if (LXRectIsInfinite(extent)) return parts;
  const double width = std::ceil(extent.width / kPieces), height = std::ceil(extent.height / kPieces);
  for (int i = 0; i < kPieces * kPieces; i++)
    parts.push_back(
        LXRectIntersection({extent.x + i % kPieces * width, extent.y + i / kPieces * height, width, height}, extent));
  return parts;
}

Ref<VLImage> VLWarpKernel::applyWithExtent(const LXRect& extent, const ROICallback& roi, const Ref<VLImage>& input,
                                           const Arguments& arguments) const {
  const VL::Kernel* kernel = _internalRepresentation();
  if (!kernel) return nullptr;
  if (LXRectIsEmpty(extent) || LXRectIsEmpty(input->extent())) return VLImage::emptyImage();
  VL::ObjectArray objects;
  if (!argumentsOf(*kernel, arguments, false, kMethod, objects)) return nullptr;
  const auto result = warped(input, *kernel, std::move(objects), extent, roi);
  if (!VL_AUTOTEST_ROI()) return result;
  for (const LXRect& part : partsToTest(LXRectIsInfinite(extent) ? input->extent() : extent))
    if (!testRegion(kernel->name(), LXRectIntersection((roi ? roi : defaultROI)(0, part), input->extent()),
                    LXRectIntersection(autogenerateROI(arguments, part), input->extent())))
      break;
  return result;
}

Ref<VLImage> VLWarpKernel::applyWithExtent(const LXRect&, const ROICallback&, const Arguments&,
                                           const Ref<BWDictionary>&) const {
  vl_logger_api().log(BWLog::Error,
                      "%{public}s is not supported.  Use applyWithExtent:roiCallback:inputImage:arguments:options: "
                      "instead.",
                      "-[VLWarpKernel applyWithExtent:roiCallback:arguments:options:]");
  return nullptr;
}
