// Applies kernels from within a filter.
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLFilterShape.h"
#include "Velorin/VLSampler.h"
#include "Velorin/VLWarpKernel.h"
#include "color/color-space.h"
#include "core/log.h"

static constexpr const char* kMethod = "-[VLFilter apply:arguments:options:]";

// Reads a rectangle from a shape or an array of four numbers.
static std::optional<LXRect> rectangleOf(const Ref<BWObject>& o) {
  if (const auto shape = as<VLFilterShape>(o)) return shape->extent();
  const auto array = as<BWArray>(o);
  if (array->count() != 4) return std::nullopt;
  const auto at = [&](size_t i) { return (*array)[i]->doubleValue(); };
  return LXRect{at(0), at(1), at(2), at(3)};
}

// Filters override this to name the region that a kernel needs of the input with the given index.
// Nullopt means the destination rectangle itself, which regionsOf fills in.
std::optional<LXRect> VLFilter::regionOf(std::string_view, int, const LXRect&, const Any&) { return std::nullopt; }

// Returns the region of interest that the filter has for the kernel; by default the rectangle itself.
static VLKernel::ROICallback regionsOf(const VLFilter& filter, const std::string& selector, const Any& userInfo) {
  // The callback may run long after apply() has returned, so it holds a copy of the filter. Inputs
  // that change in the meantime then don't alter the regions of an image that already exists.
  const auto asIs = as<VLFilter>(filter.copy());
  return [=](int index, LXRect dest) { return asIs->regionOf(selector, index, dest, userInfo).value_or(dest); };
}

Ref<VLImage> VLFilter::apply(const Ref<VLKernel>& kernel, const VLKernel::Arguments& arguments,
                             const Ref<BWDictionary>& options) {
  if (!kernel) {
    vl_logger_api().log(BWLog::Error, "%{public}s first parameter should be VLKernel.", kMethod);
    return nullptr;
  }
  // Without options the image is unbounded. A definition takes precedence over an extent, and the
  // two differ on bad input: a malformed definition ends the call with nullptr, a malformed extent
  // is logged and leaves the infinite rectangle.
  LXRect extent = LXRectInfinite;
  if (const auto definition = (*options)[kVLApplyOptionDefinition]) {
    const auto r = rectangleOf(definition);
    if (!r) {
      vl_logger_api().log(
          BWLog::Error, "%{public}s kVLApplyOptionDefinition is not a VLFilterShape or an BWArray with four elements.",
          kMethod);
      return nullptr;
    }
    extent = *r;
  } else if (const auto given = (*options)[kVLApplyOptionExtent]) {
    const auto r = given->isKindOf<BWArray>() ? rectangleOf(given) : std::nullopt;
    if (!r)
      vl_logger_api().log(BWLog::Info,
                          "%{public}s kVLApplyOptionExtent is not an BWArray with four elements. Ignoring.", kMethod);
    extent = r.value_or(extent);
  }

  // A function rather than a value, because regionsOf copies the whole filter, and colour kernels
  // take no region callback and so can do without the copy.
  const auto regions = [&] { return regionsOf(*this, kernel->ROISelector(), Any((*options)[kVLApplyOptionUserInfo])); };
  Ref<VLImage> result;
  if (const auto color = as<VLColorKernel>(kernel)) {
    result = color->applyWithExtent(extent, arguments);
  } else if (const auto warp = as<VLWarpKernel>(kernel)) {
    VLKernel::Arguments values = arguments;
    // A warp kernel takes its image apart from the other arguments. The first argument must
    // therefore be the image, or a sampler whose image is used instead. Arguments of (image, 2, 3)
    // become the input image and the values (2, 3).
    const auto sampler = values.empty() ? nullptr : as<VLSampler>(values.front());
    const auto input = sampler ? sampler->image() : values.empty() ? nullptr : as<VLImage>(values.front());
    if (!values.empty()) values.erase(values.begin());
    result = warp->applyWithExtent(extent, regions(), input, values);
  } else {
    result = kernel->applyWithExtent(extent, regions(), arguments);
  }
  // If a colour space is given, the kernel's result counts as being in that space and is converted
  // from it to the working space. Otherwise the result is returned as it is.
  const auto space = VL::given_ColorSpace((*options)[kVLApplyOptionColorSpace], kVLApplyOptionColorSpace);
  return space ? result->imageByColorMatchingColorSpaceToWorkingSpace(space) : result;
}
