/*
 * Wraps internal kernels in public objects of the class for their kind, passes their properties
 * through, and turns a general kernel with its arguments into an image. Properties aren't kept
 * here: getters and setters go straight to the internal kernel, so objects around the same one
 * share them. The promises about alpha, range and channels also pass through readsImages(), which
 * makes them false and unchangeable for kernels without images. Application checks the arguments,
 * collects the extents of the images among them, and hands everything to an image node.
 */
#include "Velorin/VLKernel.h"

#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLConstants.h"
#include "Velorin/VLVector.h"
#include "Velorin/VLWarpKernel.h"
#include "Velorin/private/kernel-arguments.h"
#include "api/private/blend-kernels.vlkl.h"
#include "core/log.h"
#include "image/kernel-images.h"

BW_CLASS_IMPLEMENT(VLKernel, BWObject)

// Built-in kernels are constant; what would change one leaves it alone.
VLKernel::VLKernel(Ref<const VL::Kernel> kernel) : kernel_(const_cast<VL::Kernel*>(kernel.get())) {}
// Leaves kernel_ null. Methods therefore test kernel_ before they use it, and answer with an empty
// name, format 0, no parameters or a nil image.
VLKernel::VLKernel() = default;
VLKernel::~VLKernel() = default;

// The switch has no default case; a value outside the four kinds ends at the nil below. The kind
// decides only the class of the object, and isn't compared with the type of the kernel.
Ref<VLKernel> kernelOfKind(VL::KernelKind kind, Ref<const VL::Kernel> kernel) {
  switch (kind) {
    case VL::KernelKind::General: return make<VLKernel>(std::move(kernel));
    case VL::KernelKind::Color: return make<VLColorKernel>(std::move(kernel));
    case VL::KernelKind::Warp: return make<VLWarpKernel>(std::move(kernel));
    case VL::KernelKind::Blend: return make<VLBlendKernel>(std::move(kernel));
  }
  return nullptr;
}

Ref<VLKernel> VLKernel::kernelWithInternalRepresentation(Ref<const VL::Kernel> kernel) {
  if (!kernel) return nullptr;
  // Read before the call below, because the order in which a call's arguments are evaluated isn't
  // fixed: the kernel could already have been moved away. Blend kernels aren't told apart here and
  // come out as colour kernels; what is neither general nor colour becomes a warp kernel.
  const VL::Type type = kernel->type();
  return kernelOfKind(type == VL::Type::GeneralKernel ? VL::KernelKind::General
                      : type == VL::Type::ColorKernel ? VL::KernelKind::Color
                                                      : VL::KernelKind::Warp,
                      std::move(kernel));
}
Ref<VLKernel> VLKernel::colorMatrixBiasKernel() {
  return kernelWithInternalRepresentation(&VL::_vl_colormatrix_canonical);
}

// What it says of itself.

bool VLKernel::readsImages() const { return kernel_ && kernel_->num_image_arguments() > 0; }
std::string VLKernel::name() const { return kernel_ ? kernel_->name() : ""; }
VLFormat VLKernel::outputFormat() const { return kernel_ ? kernel_->outputFormat() : 0; }
LXSize VLKernel::outputGroupSize() const {
  if (!kernel_) return {};
  const ISize s = kernel_->outputSize();
  return {static_cast<double>(s.width), static_cast<double>(s.height)};
}
void VLKernel::setOutputGroupSize(LXSize s) {
  // Drops fractions and raises negative sizes to 0, since a negative number would wrap to a huge
  // one as uint64_t. So 2.9 becomes 2, and -3 becomes 0.
  const auto whole = [](double d) { return static_cast<uint64_t>(std::max(BWNumber::truncated(d), int64_t{0})); };
  if (kernel_) kernel_->set_output_size(whole(s.width), whole(s.height));
}
bool VLKernel::perservesAlpha() const { return readsImages() && kernel_->preserves_alpha(); }
void VLKernel::setPerservesAlpha(bool on) {
  if (readsImages()) kernel_->set_preserves_alpha(on);
}
bool VLKernel::preservesRange() const { return readsImages() && kernel_->preserves_range(); }
void VLKernel::setPreservesRange(bool on) {
  if (readsImages()) kernel_->set_preserves_range(on);
}
bool VLKernel::canReduceOutputChannels() const { return readsImages() && kernel_->can_reduce_output_channels(); }
void VLKernel::setCanReduceOutputChannels(bool on) {
  if (readsImages()) kernel_->set_can_reduce_output_channels(on);
}
std::string VLKernel::ROISelector() const {
  const char* selector = kernel_ ? kernel_->roi_selector() : nullptr;
  return selector ? selector : "";
}
void VLKernel::setROISelector(std::string_view selector) {
  // The copy adds the terminating zero that a string_view needn't have.
  if (kernel_) kernel_->set_roi_selector(std::string(selector).c_str());
}

Ref<BWArray> VLKernel::parameters() const {
  auto all = make<BWArray>();
  // The index counts all parameters, not just the unnamed ones: if only the third has no name, it
  // is called _arg2. Without a kernel the loop doesn't start, and the array is empty.
  for (int i = 0; kernel_ && i < kernel_->num_apply_arguments(); ++i) {
    const char* name = kernel_->argument_name(i);
    auto parameter = BWDictionary::of({{kVLAttributeName, name && *name ? std::string(name) : bwFormat("_arg%d", i)}});
    describe_argument_type(kernel_->argument_type(i), *parameter);
    all->push_back(parameter);
  }
  return all;
}

std::string VLKernel::description() const { return bwFormat("<%s: %s>", isa().name, name()); }

std::string VLKernel::debugDescription() const {
  std::string text = bwFormat("<%s: %p>", isa().name, this);
  if (!kernel_) return text;
  text += "\n    name: " + name();
  if (kernel_->position_invariant()) text += "\n    positionInvariant";
  if (preservesRange()) text += "\n    preservesRange";
  if (perservesAlpha()) text += "\n    preservesAlpha";
  if (canReduceOutputChannels()) text += "\n    canReduceOutputChannels";
  std::string list;
  const auto all = parameters();
  // Each entry is the class, the length if there is one, and the name. A parameter c of class
  // VLVector with size 4 reads "VLVector len4 c".
  for (const auto& p : *all) {
    const auto& parameter = static_cast<const BWDictionary&>(*p);
    const auto className = parameter[kVLAttributeClass], size = parameter["VLVectorSize"];
    list += list.empty() ? "" : ", ";
    list += className ? className->description() : "unknown";
    if (size) list += bwFormat(" len%d", size->intValue());
    list += " " + parameter[kVLAttributeName]->description();
  }
  if (!list.empty()) text += "\n    arguments: (" + list + ")";
  // Format 0 means that of the context, so there is nothing to print.
  if (outputFormat()) text += std::string("\n    output: ") + VL::name_for_format(outputFormat());
  return text;
}

// Application of general kernels.

// Three whole numbers, from a vector or an array.
static std::optional<std::array<int32_t, 3>> threeOf(const BWDictionary* options, const char* key) {
  const auto value = options ? (*options)[key] : nullptr;
  if (!value) return std::nullopt;
  // Starts as zeros, which remain if an array doesn't have exactly three elements: {8, 8} gives 0,
  // 0, 0. Components of a vector lose their fractions.
  std::array<int32_t, 3> three{};
  const auto vector = as<VLVector>(value);
  const auto array = as<BWArray>(value);
  for (size_t i = 0; i < 3; ++i)
    three[i] = static_cast<int32_t>(vector                ? BWNumber::truncated(vector->valueAtIndex(i))
                                    : array->count() == 3 ? (*array)[i]->integerValue()
                                                          : 0);
  return three;
}

Ref<VLImage> VLKernel::applyWithExtent(const LXRect& extent, const ROICallback& roi, const Arguments& arguments,
                                       const Ref<BWDictionary>& options) const {
  constexpr const char* kMethod = "-[VLKernel applyWithExtent:roiCallback:arguments:options:]";
  if (!kernel_) return nullptr;
  // Comes before the check of the arguments, so an empty extent gives the empty image even if they
  // don't fit.
  if (LXRectIsEmpty(extent)) return VLImage::emptyImage();
  VL::ObjectArray objects;
  if (!argumentsOf(*kernel_, arguments, false, kMethod, objects)) return nullptr;
  std::vector<LXRect> inputs;
  // Keeps the extents of images only, in the order of the arguments. For an image, a number and
  // another image there are two extents, at 0 and 1, which is also how the ROI callback counts.
  // The test of the type is what makes the cast to VL::Image valid.
  for (size_t i = 0; i < objects.size(); ++i)
    if (VL::is_image_argument(kernel_->argument_type(static_cast<int32_t>(i))))
      inputs.push_back(static_cast<const VL::Image*>(objects[i].get())->extent());
  if (inputs.empty()) {
    vl_logger_api().log(BWLog::Error, "%{public}s no image in arguments array.", kMethod);
    return nullptr;
  }
  auto image =
      make<VL::GeneralKernelImage>(*kernel_, std::move(objects), std::move(inputs), extent, roi,
                                   outputFormatOf(*kernel_, options.get()), (*options)[kVLImageAlphaOne]->boolValue());
  // A missing option leaves the node's own setting as it is. Both settings are made before the
  // node is wrapped and handed out.
  if (const auto n = threeOf(options.get(), kVLKernelThreadsPerThreadgroup)) image->groups.threadsPerGroup = *n;
  if (const auto n = threeOf(options.get(), kVLKernelThreadgroupsPerGrid)) image->groups.threadgroupsPerGrid = *n;
  return VLImage::imageWithInternalRepresentation(image);
}
