/*
 * Wraps an internal kernel in an object of the public API, reads and sets its properties, and
 * applies general kernels to images. kernelOfKind chooses the class of the wrapper, which starts
 * with one entry in versions_, while kernel_ points at the version in use. Applying a kernel can
 * first swap in a version retyped for the given images, so applyWithExtent asks for core() again
 * after takeImages. The arguments are then checked against that version and go into a new image
 * node, together with the extent, the region callback and the thread group sizes.
 */
#include "Velorin/VLKernel.h"

#include <map>
#include <mutex>

#include "Velorin/VLBlendKernel.h"
#include "Velorin/VLConstants.h"
#include "Velorin/VLVector.h"
#include "Velorin/VLWarpKernel.h"
#include "Velorin/kernel/kernel-arguments.h"
#include "api/kernel/blend-kernels.vlkl.h"
#include "core/log.h"
#include "image/kernel-images.h"
#include "kernel-library/quarn-kernel.h"

BW_CLASS_IMPLEMENT(VLKernel, BWObject)

// Setters never change a built-in kernel, so its const can be cast away.
VLKernel::VLKernel(Ref<const VL::Kernel> kernel)
    : versions_{const_cast<VL::Kernel*>(kernel.get())}, kernel_(versions_[0].get()) {}
VLKernel::VLKernel() = default;
VLKernel::~VLKernel() = default;

// Gives each kind its own public class, which isa() and the descriptions then show. A value
// outside the four kinds falls out of the switch and gives nullptr.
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
  // The type is read before the call below, because the order in which arguments are evaluated is
  // unspecified and the move could empty the reference first. A type that is neither general nor
  // color counts as warp, and VLBlendKernel is not among the results.
  const VL::Type type = kernel->type();
  return kernelOfKind(type == VL::Type::GeneralKernel ? VL::KernelKind::General
                      : type == VL::Type::ColorKernel ? VL::KernelKind::Color
                                                      : VL::KernelKind::Warp,
                      std::move(kernel));
}
Ref<VLKernel> VLKernel::colorMatrixBiasKernel() {
  return kernelWithInternalRepresentation(&VL::_vl_colormatrix_canonical);
}

// Properties of kernels.

bool VLKernel::readsImages() const { return core() && core()->num_image_arguments() > 0; }
std::string VLKernel::name() const { return core() ? core()->name() : ""; }
VLFormat VLKernel::outputFormat() const { return core() ? core()->outputFormat() : 0; }
LXSize VLKernel::outputGroupSize() const {
  if (!core()) return {};
  const ISize s = core()->outputSize();
  return {static_cast<double>(s.width), static_cast<double>(s.height)};
}
void VLKernel::setOutputGroupSize(LXSize s) {
  // Negative sizes become 0 before the cast to unsigned, which would otherwise turn -3 into
  // 18446744073709551613.
  const auto whole = [](double d) { return static_cast<uint64_t>(std::max(BWNumber::truncated(d), int64_t{0})); };
  if (core()) core()->set_output_size(whole(s.width), whole(s.height));
}
// readsImages() also guards against a missing core. For a kernel without image arguments this flag
// reads as false and setting it has no effect, and the next two pairs of accessors follow the same
// rule.
bool VLKernel::perservesAlpha() const { return readsImages() && core()->preserves_alpha(); }
void VLKernel::setPerservesAlpha(bool on) {
  if (readsImages()) core()->set_preserves_alpha(on);
}
bool VLKernel::preservesRange() const { return readsImages() && core()->preserves_range(); }
void VLKernel::setPreservesRange(bool on) {
  if (readsImages()) core()->set_preserves_range(on);
}
bool VLKernel::canReduceOutputChannels() const { return readsImages() && core()->can_reduce_output_channels(); }
void VLKernel::setCanReduceOutputChannels(bool on) {
  if (readsImages()) core()->set_can_reduce_output_channels(on);
}
std::string VLKernel::ROISelector() const {
  // A missing selector is reported as an empty string, since a std::string can't be built from a
  // null pointer.
  const char* selector = core() ? core()->roi_selector() : nullptr;
  return selector ? selector : "";
}
void VLKernel::setROISelector(std::string_view selector) {
  // A string_view need not end in a null character, so a terminated copy is passed. That copy
  // lives only until the end of this statement.
  if (core()) core()->set_roi_selector(std::string(selector).c_str());
}

Ref<BWArray> VLKernel::parameters() const {
  auto all = make<BWArray>();
  // The core is tested in the loop condition, so an object without one reports an empty array.
  for (int i = 0; core() && i < core()->num_apply_arguments(); ++i) {
    const char* name = core()->argument_name(i);
    // An argument without a name is named after its index, so the third one becomes _arg2.
    auto parameter = BWDictionary::of({{kVLAttributeName, name && *name ? std::string(name) : bwFormat("_arg%d", i)}});
    describe_argument_type(core()->argument_type(i), *parameter);
    all->push_back(parameter);
  }
  return all;
}

std::string VLKernel::description() const { return bwFormat("<%s: %s>", isa().name, name()); }

// Lists the values of a kernel's function constants, sorted by name.
static std::string constantsText(const BWDictionary* constants) {
  if (!constants) return "";
  std::string list;
  for (const auto& [name, value] : std::map<std::string, Ref<BWObject>>(constants->begin(), constants->end()))
    list += (list.empty() ? "" : ", ") + name + " = " + value->description();
  return list;
}

std::string VLKernel::debugDescription() const {
  std::string text = bwFormat("<%s: %p>", isa().name, this);
  if (!core()) return text;
  text += "\n    name: " + name();
  if (const auto* quarn = core()->quarn_kernel())
    text += quarn->stitchable() ? "\n    quarn stitchable" : "\n    quarn";
  if (core()->position_invariant()) text += "\n    positionInvariant";
  if (preservesRange()) text += "\n    preservesRange";
  if (perservesAlpha()) text += "\n    preservesAlpha";
  if (canReduceOutputChannels()) text += "\n    canReduceOutputChannels";
  std::string list;
  const auto all = parameters();
  for (const auto& p : *all) {
    const auto& parameter = static_cast<const BWDictionary&>(*p);
    // A parameter s of class VLSampler is listed as "VLSampler s", and a vector size of 2 would
    // add " len2" before the name.
    const auto className = parameter[kVLAttributeClass], size = parameter["VLVectorSize"];
    list += list.empty() ? "" : ", ";
    list += className ? className->description() : "unknown";
    if (size) list += bwFormat(" len%d", size->intValue());
    list += " " + parameter[kVLAttributeName]->description();
  }
  if (!list.empty()) text += "\n    arguments: (" + list + ")";
  if (const std::string constants = constantsText(core()->quarnConstants()); !constants.empty())
    text += "\n    constants: (" + constants + ")";
  if (const auto f = core()->outputFormat()) text += std::string("\n    output: ") + VL::name_for_format(f);
  return text;
}

// Application of general kernels.

void VLKernel::takeImages(const Arguments& arguments) const {
  // Adapts the kernel to images passed where a float4 or half4 is declared: those parameters are
  // retyped as samples, and the others keep their type. With the declared types float4, float,
  // float4 and an image, a number and a vector as arguments, the new types are sample, float,
  // float4. The new version stays in use for later calls.
  const VL::QuarnKernel* function = core()->quarn_kernel();
  if (!function || !function->retyped) return;
  static constinit std::mutex lock;
  const std::lock_guard guard(lock);
  // The core is read again under the lock, so a second thread with the same kinds of arguments
  // sees the version that the first one stored and finds nothing left to change.
  const VL::Kernel& now = *core();
  std::vector<VL::KernelArgumentType> types;
  bool changed = false, halfColors = false;
  for (int32_t i = 0; i < now.num_arguments(); ++i) {
    const VL::KernelArgumentType t = now.argument_type(i);
    // A list shorter than the kernel's parameters gives null here instead of a read past its end.
    const BWObject* o = static_cast<size_t>(i) < arguments.size() ? arguments[static_cast<size_t>(i)].get() : nullptr;
    const bool half = t == VL::kArgument_half4, image = verify_argument_type(o, VL::kArgument_sample, false);
    types.push_back(image && (half || t == VL::kArgument_float4) ? VL::kArgument_sample : t);
    if (types.back() == t) continue;
    halfColors = half;
    changed = true;
  }
  if (!changed) return;
  const Ref<const VL::Kernel> made = now.quarn_kernel()->retyped(std::move(types));
  auto* next = const_cast<VL::Kernel*>(made.get());
  next->set_half_color_inputs(halfColors);
  // The properties set through this object must be carried over one by one, or they would be lost
  // with the swap. A property added to the setters above needs a line here too.
  next->set_preserves_alpha(now.preserves_alpha());
  next->set_preserves_range(now.preserves_range());
  next->set_can_reduce_output_channels(now.can_reduce_output_channels());
  next->set_output_size(now.outputSize().width, now.outputSize().height);
  next->set_roi_selector(now.roi_selector());
  if (const auto* blend = VL::object_cast<VL::ColorKernel>(&now)) {
    // The cast relies on retyped() giving a color kernel when it starts from one.
    auto* color = static_cast<VL::ColorKernel*>(next);
    color->set_extentType(blend->extentType());
    color->set_blendBehavior(static_cast<VL::ColorKernel::BlendKernelBehaviorBit>(blend->blendBehavior()), true);
  }
  // Earlier versions stay in versions_, so pointers to them remain valid as long as this object
  // lives.
  versions_.push_back(next);
  kernel_ = next;
}

// Returns three integers from a vector or an array; zeros if the option isn't given.
static std::array<int32_t, 3> threeOf(const BWDictionary* options, const char* key) {
  const auto value = options ? (*options)[key] : nullptr;
  if (!value) return {};
  // An array counts only if it has exactly three items: 8, 8, 1 is taken as it is, while 8, 8
  // gives three zeros.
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
  if (!core()) return nullptr;
  // This comes before the arguments are checked, so wrong arguments go unreported when the extent
  // is empty.
  if (LXRectIsEmpty(extent)) return VLImage::emptyImage();
  // This must precede argumentsOf, which would otherwise compare an image with the declared float4
  // or half4.
  takeImages(arguments);
  VL::ObjectArray objects;
  if (!argumentsOf(*core(), arguments, false, kMethod, objects)) return nullptr;
  if (!core()->num_image_arguments()) {
    vl_logger_api().log(BWLog::Error, "%{public}s no image in arguments array.", kMethod);
    return nullptr;
  }
  const VL::GeneralKernelNode::Groups groups{threeOf(options.get(), kVLKernelThreadsPerThreadgroup),
                                             threeOf(options.get(), kVLKernelThreadgroupsPerGrid)};
  return VLImage::imageWithInternalRepresentation(make<VL::GeneralKernelImage>(
      *core(), std::move(objects), extent, roi ? roi : defaultROI, knownPixels(*core(), options), groups));
}
