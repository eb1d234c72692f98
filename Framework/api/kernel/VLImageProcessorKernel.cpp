/*
 * Makes images from processor classes. applyWithExtent asks the overridable methods for formats,
 * regions and flags, gathers the answers in a VL::Processor and puts it with the inputs into a
 * ProcessorImage; processWithInputs runs later, when the callback is called. The callbacks hold a
 * bare pointer to the kernel, so it must outlive the images, as the instances that only()
 * publishes do.
 */
#include "Velorin/VLImageProcessorKernel.h"

#include "Basework/DeepCopy.h"
#include "Basework/Process/Module.h"
#include "Quarn/KernelBank.h"
#include "Velorin/kernel/processor-arguments.h"
#include "Velorin/kernel/processor-call.h"
#include "core/log.h"
#include "gpu/kernel-set.h"
#include "image/processor-image.h"

constinit BWClass VLImageProcessorKernel::class_{"VLImageProcessorKernel", &BWObject::class_, nullptr, nullptr, true};
constinit BWClass VLImageProcessorArgument::class_{"VLImageProcessorArgument", &BWObject::class_, nullptr, nullptr,
                                                   true};

// Defaults for classes that don't override them.
LXRect VLImageProcessorKernel::roiForInput(int, const Ref<BWDictionary>&, const LXRect& r) const { return r; }
// applyWithExtent asks only this method for regions, so a class that overrides just roiForInput is
// still heard, with one rectangle per call.
std::vector<LXRect> VLImageProcessorKernel::roiTileArrayForInput(int input, const Ref<BWDictionary>& arguments,
                                                                 const LXRect& r) const {
  return {roiForInput(input, arguments, r)};
}
// 0 is a valid answer and passes the format checks.
VLFormat VLImageProcessorKernel::formatForInputAtIndex(int, const Ref<BWDictionary>&) const { return 0; }
VLFormat VLImageProcessorKernel::outputFormat(const Ref<BWDictionary>&) const { return 0; }
Ref<QKBUnaryImageKernel> VLImageProcessorKernel::_bankKernel(const Ref<BWDictionary>&) const { return nullptr; }
std::string VLImageProcessorKernel::logDescription(const Ref<BWDictionary>&) const { return isa().name; }

Ref<QRNLibrary> VLImageProcessorKernel::_functions() { return internalLibraryWithName("default"); }

// Not a static variable: the linker could merge those of several plug-ins that have a class of this name.
const VLImageProcessorKernel& VLImageProcessorKernel::only(const BWClass& c, VLImageProcessorKernel* (*create)()) {
  // Acquire pairs with the release below: a thread that sees the pointer also sees the finished
  // object.
  const void* one = c.info.load(std::memory_order_acquire);
  if (!one) {
    bwKeepModuleOf(c);  // images may outlive the plug-in that made them
    const VLImageProcessorKernel* made = create();
    // Two threads may both get here and call create(). The first to exchange wins; for the other,
    // the failed exchange loads the winner into `one`, and its own instance is released.
    if (c.info.compare_exchange_strong(one, made, std::memory_order_acq_rel)) return *made;
    bwRelease(made);
  }
  return *static_cast<const VLImageProcessorKernel*>(one);
}

static constexpr const char* kDomain = "VLImageProcessorKernel";

Ref<VLImage> VLImageProcessorKernel::applyWithExtent(const LXRect& extent, const std::vector<Ref<VLImage>>& inputs,
                                                     const Ref<BWDictionary>& given, Ref<BWError>* error) const {
  constexpr const char* kMethod = "+[VLImageProcessorKernel applyWithExtent:inputs:arguments:error:]";
  if (LXRectIsEmpty(extent)) return VLImage::emptyImage();
  // Codes 1 to 3 are for calls that are refused here. Code 4 is for a processor that fails later.
  const auto refuse = [&](int code, const std::string& why) -> Ref<VLImage> {
    BWError::set(error, kDomain, code, {{"VLNonLocalizedDescriptionKey", why}, {kBWLocalizedDescriptionKey, why}});
    return nullptr;
  };
  // A copy, because the caller may change its dictionary later.
  const auto arguments = as<BWDictionary>(bwDeepCopy(given));

  VL::Processor p;
  p.outputFormat = VL::format_modernize(outputFormat(arguments), kMethod);
  if (!skipFormatChecks() && !VL::processorFormatIsSupported(p.outputFormat, false))
    return refuse(1, bwFormat("outputFormat must be 0, %s.", VL::kProcessorFormats));
  std::vector<Ref<VL::Image>> images;
  for (const auto& input : inputs) {
    // The index is the number of images taken so far, which keeps images and inputFormats in step:
    // for the second input, one image is stored and i is 1.
    const int i = static_cast<int>(images.size());
    if (!input) return refuse(2, bwFormat("input %d is not a VLImage.", i));
    images.push_back(input->_internalRepresentation());
    p.inputFormats.push_back(VL::format_modernize(formatForInputAtIndex(i, arguments), kMethod));
    if (!skipFormatChecks() && !VL::processorFormatIsSupported(p.inputFormats.back(), true))
      return refuse(3, bwFormat("inputFormat for image %d must be 0, %s.", i, VL::kProcessorFormats));
  }

  p.name = logDescription(arguments);
  p.argumentsDigest = digestOfCall(*this, arguments);
  if (!p.argumentsDigest)
    vl_logger_performance().log(BWLog::Default,
                                "%{public}s each object in arguments dictionary be an BWArray, BWDictionary, BWNumber, "
                                "BWValue, BWData, BWString, "
                                "BWNull, VLVector, VLColor, VLImage, LXImageRef or LXColorSpaceRef for Velorin to "
                                "cache optimally (%{public}@).",
                                kMethod, isa().name);
  // Reads `images`, so it must come before they are moved into the result at the end.
  p.regions = VL::processorRegions(
      images, [this, arguments](int32_t input, const LXRect& r) { return roiTileArrayForInput(input, arguments, r); });
  // Formats with a single channel store no alpha, so it counts as 1 whatever outputIsOpaque()
  // says.
  p.alphaOne = p.outputFormat == VL::kVLFormatR8 || p.outputFormat == VL::kVLFormatRh ||
               p.outputFormat == VL::kVLFormatRf || outputIsOpaque();
  p.allowsCompressed = allowCompressedInputsAndOutputs();
  p.canOutputLossyCompressed = canOutputLossyCompressed();
  p.canReduceOutputChannels = canReduceOutputChannels();
  p.allowsPartialOutputRegion = allowPartialOutputRegion();
  p.synchronizeInputs = synchronizeInputs();
  p.hasEffects = _hasEffects();
  p.readsSources = _readsSources();
  p.suppliesEdges = _suppliesEdges();
  p.joinsParts = _joinsParts();
  // Asked for when it is needed, not now, and only of kernels that supply edges.
  if (p.suppliesEdges) p.bankKernel = [this, arguments] { return _bankKernel(arguments); };
  p.callback = VL::processorCallback(
      p, isa().library, [this, arguments](const Inputs& in, const Ref<VLImageProcessorOutput>& out) {
        Ref<BWError> failure;
        // A processor that returns false without an error gets a general one, so that the failure
        // isn't lost. An error that it sets is passed on even if it returns true.
        if (!processWithInputs(in, arguments, out, &failure) && !failure)
          BWError::set(&failure, kDomain, 4, bwFormat("%s failed without saying why.", logDescription(arguments)));
        out->setError(failure);
      });
  return VLImage::imageWithInternalRepresentation(make<VL::ProcessorImage>(std::move(images), extent, std::move(p)));
}
