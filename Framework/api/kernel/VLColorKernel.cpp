/*
 * Turns a call of a colour kernel into an image that keeps the kernel, its converted arguments and
 * its extent as a recipe. The checks run from cheap to costly: a missing kernel or wrong arguments
 * give nil, an empty extent gives the empty image. The overload that takes a region callback just
 * compares the callback's answer with the extent and forwards to the other one.
 */
#include "Velorin/VLColorKernel.h"

#include "Velorin/kernel/kernel-arguments.h"
#include "core/log.h"

BW_CLASS_IMPLEMENT(VLColorKernel, VLKernel)

Ref<VLImage> VLColorKernel::applyWithExtent(const LXRect& extent, const Arguments& arguments,
                                            const Ref<BWDictionary>& options) const {
  constexpr const char* kMethod = "-[VLColorKernel applyWithExtent:arguments:options:]";
  if (!_internalRepresentation()) return nullptr;
  if (LXRectIsEmpty(extent)) return VLImage::emptyImage();
  takeImages(arguments);
  const auto* kernel = VL::object_cast<VL::ColorKernel>(_internalRepresentation());
  if (!kernel) return nullptr;
  // An application's kernel without images draws everywhere, so an extent that ends between pixels is a crop.
  if (!kernel->num_image_arguments() && !kernel->is_builtin() && !LXRectEqualToRect(LXRectIntegral(extent), extent))
    return applyWithExtent(LXRectInfinite, arguments, options)->imageByCroppingToRect(extent);
  // Fractional extents get here too if the kernel has image arguments or is built in. A width of
  // 10.5 then goes into the recipe as it is.
  VL::ObjectArray objects;
  if (!argumentsOf(*kernel, arguments, true, kMethod, objects)) return nullptr;

  // Both findings are only logged, and the image is made all the same. A negative index means that
  // no argument is an image, so there is no extent to compare with.
  if (kernel->preserves_alpha()) {
    const int32_t first = kernel->index_of_first_image_argument();
    const auto input = first < 0 ? nullptr : as<VLImage>(arguments[static_cast<size_t>(first)]);
    if (first < 0)
      vl_logger_api().log(BWLog::Debug, "%{public}s kernel '%{public}s' specified 'preservesAlpha' but has no inputs.",
                          kMethod, kernel->name());
    else if (!LXRectEqualToRect(extent, input->extent()))
      vl_logger_api().log(BWLog::Debug,
                          "%{public}s kernel '%{public}s' specified 'preservesAlpha' but extent is not the same as the "
                          "extent of the first input image.",
                          kMethod, kernel->name());
  }
  return VLImage::imageWithInternalRepresentation(
      make<VL::ColorKernelImage>(*kernel, std::move(objects), extent, nullptr, knownPixels(*kernel, options)));
}

Ref<VLImage> VLColorKernel::applyWithExtent(const LXRect& extent, const ROICallback& roi, const Arguments& arguments,
                                            const Ref<BWDictionary>& options) const {
  // The callback is asked once, for input 0 and the whole extent, and isn't kept. If it answers a
  // 10 by 10 extent with 12 by 12, that is logged, and the image is the same as without it.
  if (roi && !LXRectEqualToRect(roi(0, extent), extent))
    vl_logger_api().log(BWLog::Info,
                        "%{public}s ignores callback and is not recomended.  Use applyWithExtent:arguments:options: "
                        "instead.",
                        "-[VLColorKernel applyWithExtent:roiCallback:arguments:options:]");
  return applyWithExtent(extent, arguments, options);
}
