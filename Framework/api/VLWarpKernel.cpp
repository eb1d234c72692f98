/*
 * Checks the arguments of a warp against its kernel function and wraps the input image, kernel,
 * converted arguments, extent and region callback in an image node; nothing is rendered here. The
 * overload without an input image has nothing to warp, so it logs an error and returns nil.
 */
#include "Velorin/VLWarpKernel.h"

#include "Velorin/private/kernel-arguments.h"
#include "core/log.h"
#include "image/kernel-images.h"

BW_CLASS_IMPLEMENT(VLWarpKernel, VLKernel)

Ref<VLImage> VLWarpKernel::applyWithExtent(const LXRect& extent, const ROICallback& roi, const Ref<VLImage>& input,
                                           const Arguments& arguments) const {
  const VL::Kernel* kernel = _internalRepresentation();
  if (!kernel) return nullptr;
  // Nothing to write or nothing to read gives an empty image rather than nil, which is kept for
  // failures. The arguments aren't checked in this case.
  if (LXRectIsEmpty(extent) || LXRectIsEmpty(input->extent())) return VLImage::emptyImage();
  VL::ObjectArray objects;
  if (!argumentsOf(*kernel, arguments, false,
                   "-[VLWarpKernel applyWithExtent:roiCallback:inputImage:arguments:options:]", objects))
    return nullptr;
  return VLImage::imageWithInternalRepresentation(
      make<VL::WarpKernelImage>(input->_internalRepresentation(), *kernel, std::move(objects), extent, roi));
}

Ref<VLImage> VLWarpKernel::applyWithExtent(const LXRect&, const ROICallback&, const Arguments&,
                                           const Ref<BWDictionary>&) const {
  vl_logger_api().log(BWLog::Error,
                      "%{public}s is not supported.  Use applyWithExtent:roiCallback:inputImage:arguments:options: "
                      "instead.",
                      "-[VLWarpKernel applyWithExtent:roiCallback:arguments:options:]");
  return nullptr;
}
