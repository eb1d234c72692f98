/*
 * Builds kernels at run time and answers questions about the parameters of these and of built-in
 * ones. A run-time kernel keeps its data in `owned_`, and its name and types point into that; a
 * built-in kernel has a null `owned_` and points to constant data. That pointer therefore decides
 * where names are looked up and whether a setter has any effect.
 */
#include "kernel/kernel.h"

#include <algorithm>
#include <iterator>

#include "core/hash.h"
#include "core/log.h"
#include "core/print.h"
#include "kernel/swizzles.vlkl.h"

namespace VL {

// The data of a kernel that was built at run time.
struct Kernel::Owned {
  std::string name, source, quarnSource, roiSelector;
  KernelArguments arguments;
};

const char* KernelArguments::name_for_type(KernelArgumentType type) {
  static constexpr const char* kNames[] = {
#define VL_ARGUMENT_NAME(value, name) #name,
      VL_KERNEL_ARGUMENT_TYPES(VL_ARGUMENT_NAME)
#undef VL_ARGUMENT_NAME
  };
  // The listed values run from 0 without gaps, so a type is its own index: 5 gives "float", while
  // -1 and 48 give null.
  return type >= 0 && static_cast<size_t>(type) < std::size(kNames) ? kNames[type] : nullptr;
}
void KernelArguments::print_names(FILE* stream) const {
  for (size_t i = 0; i < names.size(); i++) fprintf(stream, "[%i] = %s\n", static_cast<int>(i), names[i]);
}
void KernelArguments::print_types(FILE* stream) const {
  for (size_t i = 0; i < types.size(); i++)
    fprintf(stream, "[%d] = %s\n", static_cast<int>(i), name_for_type(types[i]));
}

Kernel::Kernel(const KernelParts& parts)
    : source_(parts.source),
      quarnSource_(parts.quarnSource),
      returnType_(parts.returnType),
      flags_(parts.flags),
      outputFormat_(parts.outputFormat),
      outputSize_(parts.outputSize),
      owned_(new Owned{parts.name, {}, {}, {}, parts.arguments}) {
  // Must come before `types_` is set: the span points into this vector, and a later push could
  // move its elements and leave the span dangling.
  if (parts.destCoord == DestCoord::Appended) owned_->arguments.types.push_back(kArgument_dest_coord);
  name_ = owned_->name.c_str();
  types_ = owned_->arguments.types;
  if (parts.borrowsTexts) return;
  // The copy is made first, then the pointer moves to it, so the caller may free its text. A null
  // source stays null.
  if (source_) source_ = (owned_->source = source_).c_str();
  if (quarnSource_) quarnSource_ = (owned_->quarnSource = quarnSource_).c_str();
}

Kernel::~Kernel() { delete owned_; }

const Kernel* Kernel::builtin(SwizzleType type) {
  switch (type) {
#define VL_SWIZZLE(number, name, kernel) \
  case number: return &kernel;
    VL_SWIZZLES(VL_SWIZZLE)
#undef VL_SWIZZLE
    default: break;
  }
  vl_logger_render().log(BWLog::Error, "don't know how to create builtin kernel for type %d", static_cast<int>(type));
  return nullptr;
}

// The linker defines these two symbols as the bounds of the section `vl_kernels`, which
// VL_LIST_KERNEL fills with one pointer per kernel.
extern "C" const Kernel* const __start_vl_kernels[];
extern "C" const Kernel* const __stop_vl_kernels[];
std::span<const Kernel* const> builtin_kernels() { return {__start_vl_kernels, __stop_vl_kernels}; }

const char* Kernel::roi_selector() const {
  return owned_ && !owned_->roiSelector.empty() ? owned_->roiSelector.c_str() : nullptr;
}

const char* Kernel::argument_name(int32_t i) const {
  if (i < 0) return nullptr;
  // Static names cover only the parameters that the caller supplies, so the bound is their count
  // and not that of all types.
  if (!owned_) return i < num_apply_arguments() ? staticNames_[i] : nullptr;
  const std::vector<std::string>& names = owned_->arguments.names;
  return static_cast<size_t>(i) < names.size() ? names[static_cast<size_t>(i)].c_str() : nullptr;
}
size_t Kernel::referred_bytes(int32_t i) const {
  const size_t count = owned_ ? owned_->arguments.referred.size() : 0;
  return i >= 0 && static_cast<size_t>(i) < count ? owned_->arguments.referred[static_cast<size_t>(i)] : 0;
}
int32_t Kernel::num_apply_arguments() const {
  return static_cast<int32_t>(std::ranges::count_if(types_, [](auto t) { return t < kArgument_dest_coord; }));
}
int32_t Kernel::num_image_arguments() const {
  return static_cast<int32_t>(std::ranges::count_if(types_, is_image_argument));
}
int32_t Kernel::num_sample_arguments() const {
  return static_cast<int32_t>(std::ranges::count(types_, kArgument_sample));
}
// `n` drops only at image arguments. With types float, sampler, sample and n = 1, the sampler
// lowers it to 0 and the sample returns 2. A negative `n` gives -1.
int32_t Kernel::index_of_nth_image_argument(int32_t n) const {
  for (int32_t i = 0; i < num_arguments(); i++)
    if (is_image_argument(argument_type(i)) && n-- == 0) return i;
  return -1;
}

void Kernel::set_output_size(uint64_t width, uint64_t height) {
  if (owned_) outputSize_ = {width, height};
}
void Kernel::set_flag(uint32_t flag, bool on) {
  if (owned_) flags_ = on ? flags_ | flag : flags_ & ~flag;
}
void Kernel::set_roi_selector(const char* selector) {
  if (owned_) owned_->roiSelector = selector ? selector : "";
}

// Kernels with equal kernel-language source get equal digests here, whatever their names.
void Kernel::add_to_digest(XXHashHelper& hash) const {
  if (source_) return hash.addstr(source_);
  // The source of a library has all of its functions, so the name is needed too.
  if (quarnSource_) hash.addstr(quarnSource_);
  hash.addstr(name_);
}

void ColorKernel::set_extentType(BlendKernelExtentType type) {
  if (!is_builtin()) extentType_ = type;
}
void ColorKernel::set_blendBehavior(BlendKernelBehaviorBit bits, bool on) {
  if (!is_builtin()) blendBehavior_ = on ? blendBehavior_ | bits : blendBehavior_ & ~bits;
}

// Set after the base has taken `parts.flags`, so both flags are on even if the parts lack them.
WarpKernel::WarpKernel(const KernelParts& parts) : Kernel(parts) {
  set_preserves_range(true);
  set_preserves_colorspace(true);
}

}  // namespace VL
