// Gives applications the kernels of VLDepthBlurEffect by their names. The effect's own filters apply the kernels
// directly.
#include "Basework/Process/Module.h"
#include "Basework/URL.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "core/settings.h"

namespace {

Ref<BWURL> libraryURL(int version) {
  // Version 3 gives VLPortraitBlurV3.quarnlib, or VLPortraitBlurStitchableV3.quarnlib if stitching
  // is enabled.
  const std::string path = bwProductFile(
      bwFormat("VLPortraitBlur%sV%d.quarnlib", VL_ENABLE_FUNCTION_STITCHING() ? "Stitchable" : "", version));
  // The overload with an error code doesn't throw; a path that can't be examined counts as missing
  // and gives null.
  std::error_code ignored;
  return std::filesystem::exists(path, ignored) ? BWURL::fileURLWithPath(path) : nullptr;
}

// Some kernels have another name on the device.
std::string_view kernelName(std::string_view name) {
  if (name == "slm_calcV2") return "_vlLensModelCalculator";
  if (name == "_VLPortraitBlurBlendWithMaskFromAlphaWithMatte") return "_VLPortraitBlurBlendWithMaskMatteFromAlpha";
  // Drops a final M, but only behind the prefix: "_VLSampleM" becomes "_VLSample", while "SampleM"
  // stays. The result may point into the argument, so it mustn't outlive the caller's string.
  return name.starts_with("_VL") && name.ends_with('M') ? name.substr(0, name.size() - 1) : name;
}

Ref<VLKernel> kernelNamed(std::string_view name, const Ref<BWURL>& library) {
  // Without a library the answer is null, and no lookup is tried.
  return library ? VLKernel::cachedKernelWithFunctionName(kernelName(name), library) : nullptr;
}

}  // namespace

Ref<BWURL> SDOFV2QuarnLibURL() { return libraryURL(2); }
Ref<BWURL> SDOFV3QuarnLibURL() { return libraryURL(3); }
Ref<VLKernel> SDOFV2QuarnKernelNamed(std::string_view name) { return kernelNamed(name, SDOFV2QuarnLibURL()); }
Ref<VLKernel> SDOFV3QuarnKernelNamed(std::string_view name) { return kernelNamed(name, SDOFV3QuarnLibURL()); }
