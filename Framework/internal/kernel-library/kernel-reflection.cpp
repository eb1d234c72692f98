/*
 * Describes a kernel from a compiled pool and turns the description into a kernel object.
 * reflect() reads name, kind, types, flags and attributes from the pool. take_function() may then
 * add a GPU function, either from the pool's own library or from another reflection. makeKernel()
 * comes last and chooses by whether a library is present: without one it makes a plain kernel,
 * with one a precompiled kernel around that function.
 */
#include "kernel-library/kernel-reflection.h"

#include <algorithm>

#include "core/log.h"
#include "kernel-library/quarn-kernel.h"

namespace VL {

// The argument types for the compiler's codes; nil where there is none.
static constexpr KernelArgumentType kTypeOfCode[] = {
    kArgument_float,    kArgument_float2,   kArgument_float3,   kArgument_float4,    kArgument_color,
    kArgument_float3x3, kArgument_float4x4, kArgument_int,      kArgument_sampler2D, kArgument_sample,
    kArgument_sampler,  kArgument_nil,      kArgument_float2x2, kArgument_nil,       kArgument_nil,
    kArgument_nil,      kArgument_half,     kArgument_half2,    kArgument_half3,     kArgument_half4,
    kArgument_half2x2,  kArgument_half3x3,  kArgument_half4x4,  kArgument_nil,       kArgument_sampler2D,
    kArgument_sample,   kArgument_sampler};
// Codes 24 to 26 map to the same argument types as 8 to 10, so whether an image is half can be
// told only from the code, not from the type.
constexpr int kFirstHalfImage = 24, kHalfSample = 25;

// A valid name is the prefix followed by what name_for_format() gives for one of the listed
// formats. Anything else is logged and yields nil, which doesn't make the reflection fail.
static PixelFormat formatNamed(std::string_view text) {
  constexpr std::string_view kPrefix = "kVLFormat";
  constexpr PixelFormat kFormats[] = {kVLFormatR8,    kVLFormatRG8, kVLFormatRGBA8, kVLFormatRh,   kVLFormatRGh,
                                      kVLFormatRGBAh, kVLFormatRf,  kVLFormatRGf,   kVLFormatRGBAf};
  if (text.starts_with(kPrefix))
    for (const PixelFormat f : kFormats)
      if (text.substr(kPrefix.size()) == name_for_format(f)) return f;
  vl_logger_api().log(BWLog::Info, "%{public}s is not an known pixel format name. Will use working format instead.",
                      text);
  return kVLFormatNil;
}

bool KernelReflection::reflect(const KernelPool& pool, int index, Ref<BWError>* error) {
  // An index past the end is treated like a missing kernel, so an empty pool ends here with error
  // 4.
  const auto* kernel = index < pool.count() ? quill_filter_kernelpool_getKernelByIdx(pool.get(), index) : nullptr;
  if (!kernel) {
    VLKernelError(error, 4, "No valid kernels were in the string");
    vl_logger_compile().log(BWLog::Error,
                            "[VLKernel initWithString:] failed because no valid kernels were in the string.");
    return false;
  }
  name = quill_filter_kernelpool_getKernelName(kernel);
  function = pool.functionName(index);
  source = quill_filter_kernelpool_getPrintedKernel(kernel);
  const int kindCode = quill_filter_kernelpool_getKernelKind(kernel);
  kind = kindCode == 1 ? KernelKind::Warp : kindCode == 2 ? KernelKind::Color : KernelKind::General;
  switch (quill_filter_kernelpool_getKernelReturnType(kernel)) {
    case 1: returnType = KernelReturnType::Float2; break;
    case 3: returnType = KernelReturnType::Float4; break;
    case 19: returnType = KernelReturnType::Half4; break;
    // Other codes leave returnType at the value it had.
    default: break;
  }

  bool hasImage = false;
  for (int i = 0; i < quill_filter_kernelpool_getNumKernelParameters(kernel); ++i) {
    const char* parameter = quill_filter_kernelpool_getParamName(kernel, i);
    const int code = quill_filter_kernelpool_getParamType(kernel, i);
    // Checked before the lookup, as the code is used as an index. A code outside the table ends up
    // as nil, just like a gap within it, and is refused below.
    const bool known = code >= 0 && static_cast<size_t>(code) < std::size(kTypeOfCode);
    const KernelArgumentType type = known ? kTypeOfCode[code] : kArgument_nil;
    if (type == kArgument_nil) {
      VLKernelError(error, 4, bwFormat("Kernel %s has an unsupported type for the parameter %s", name, parameter));
      vl_logger_compile().log(BWLog::Error,
                              "[VLKernel initWithString:] failed because '%{public}s', the first kernel in the string, "
                              "has an unsupported type for the parameter '%{public}s'.",
                              name, parameter);
      return false;
    }
    arguments.types.push_back(type);
    arguments.names.push_back(parameter);
    // Added for each parameter, so that the entry matches the type and name at the same index.
    halves.push_back(code == kHalfSample || type == kArgument_half4);
    hasImage |= is_image_argument(type);
    hasSampler |= type == kArgument_sampler;
    if (code >= kFirstHalfImage) flags |= kKernelHalfColorInputs;
  }
  writes = quill_filter_kernelpool_writesPixels(kernel);
  if (quill_filter_kernelpool_isPositionInvariant(kernel)) flags |= kKernelPositionInvariant;
  // Preserving alpha is considered only when there is an image argument whose alpha could be kept.
  if (hasImage && quill_filter_kernelpool_preservesAlpha(kernel)) flags |= kKernelPreservesAlpha;
  // The keyword counts only if it has parameters. If it occurs more than once, the last one
  // decides.
  for (int i = 0; i < quill_filter_kernelpool_getNumKernelAttributes(kernel); ++i)
    if (std::string_view(quill_filter_kernelpool_getAttributeKeyword(kernel, i)) == "outputFormat" &&
        quill_filter_kernelpool_hasAttributeParameters(kernel, i))
      outputFormat = formatNamed(quill_filter_kernelpool_getAttributeParameters(kernel, i));
  return true;
}

// Adds the pool's generated function to a reflected kernel. A kernel that writes its pixels keeps
// a null library, so makeKernel() gives it the plain form.
void KernelReflection::take_function(const KernelPool& pool) {
  if (writes) return;  // only generated programs can run kernels that write their pixels themselves
  library = pool.library();
  // The function takes a destination coordinate that the kernel's own parameters don't include. No
  // name is added, so types is now one longer than names.
  arguments.types.push_back(kArgument_dest_coord);
}

// Combines two descriptions of one kernel: f supplies the function and its library, while this
// record supplies text, output format, sampler use and names. Flags of both are united.
void KernelReflection::take_function(const KernelReflection& f) {
  KernelReflection merged = f;
  merged.source = std::move(source);
  merged.outputFormat = outputFormat;
  merged.hasSampler = hasSampler;
  merged.flags |= flags;
  merged.arguments.names = std::move(arguments.names);
  // The kernel's own types replace those at the front. With two of them and three in f, the third,
  // such as a destination, stays as f had it. The smaller size keeps the copy within both lists.
  std::copy_n(arguments.types.begin(), std::min(arguments.types.size(), merged.arguments.types.size()),
              merged.arguments.types.begin());
  *this = std::move(merged);
}

Ref<const Kernel> KernelReflection::makeKernel(const Ref<BWDictionary>& constants,
                                               const Ref<BWDictionary>& constantTypes) const {
  const bool isWarp = kind == KernelKind::Warp;  // its result is a position, not a colour
  KernelParts parts{.name = name.c_str(),
                    .source = source.empty() ? nullptr : source.c_str(),
                    .arguments = arguments,
                    .flags = flags,
                    .returnType = returnType,
                    .outputFormat = isWarp ? kVLFormatNil : outputFormat,
                    .outputSize = isWarp ? ISize{1, 1} : outputSize,
                    .usesSamplers = hasSampler};
  // Only the text is available here, so the kernel gets neither constants nor a precompiled
  // function.
  if (!library) {
    switch (kind) {
      case KernelKind::Warp: return make<WarpKernel>(parts);
      case KernelKind::General: return make<GeneralKernel>(parts);
      default: return make<ColorKernel>(parts);
    }
  }
  auto quarn = std::make_unique<QuarnKernel>(function, library, isStitchable, constants, constantTypes, halves);
  quarn->text = source;
  // The kernel borrows its source text, so the pointer is moved from this record to the copy
  // inside quarn, which is handed to the kernel. Moving the unique_ptr later doesn't move that
  // copy.
  if (parts.source)
    parts.source = quarn->text.c_str();
  else
    quarn->retyped = [=, record = *this](std::vector<KernelArgumentType> types) mutable {
      // Works on a captured copy of the record, so other argument types give a new kernel of the
      // same function without reflecting again. It is set only for kernels that have no source
      // text.
      record.arguments.types = std::move(types);
      return record.makeKernel(constants, constantTypes);
    };
  // A library's text is shared by its kernels, of which it may have thousands.
  parts.quarnSource = library->source().empty() ? nullptr : library->source().c_str();
  parts.borrowsTexts = true;
  parts.destCoord = DestCoord::Declared;
  // The wrapper follows the kind as in the branch without a library, and ownership of quarn passes
  // to whichever kernel is made.
  switch (kind) {
    case KernelKind::Warp: return make<PrecompiledKernel<WarpKernel>>(std::move(quarn), parts);
    case KernelKind::General: return make<PrecompiledKernel<GeneralKernel>>(std::move(quarn), parts);
    default: return make<PrecompiledKernel<ColorKernel>>(std::move(quarn), parts);
  }
}

}  // namespace VL
