// Kernels whose code is a function of a GPU library: an application's, or one that was made from the kernel's text.
#pragma once
#include <functional>
#include <mutex>
#include <utility>

#include "Basework/Dictionary.h"
#include "core/hash.h"
#include "kernel-library/kernel-library.h"
#include "kernel/kernel.h"
#include "software/compiled-kernel.h"

namespace VL {

// Numbers in a function constant of this type; 0 if constants can't have the type.
size_t items_of_constant(int64_t type);

// The function of a kernel of a GPU library. Libraries that compile on demand do so when function() is first called.
class QuarnKernel {
 public:
  // The constants are numbers and arrays of numbers by name, with the device's codes for their types. `halves` says of
  // each parameter whether it takes a colour in half precision.
  QuarnKernel(std::string name, Ref<VLKernelLibrary>, bool stitchable, const Ref<BWDictionary>& constants,
              Ref<BWDictionary> constantTypes, std::vector<bool> halves = {});

  const Ref<QRNFunction>& function() const;        // with the constants; nil when there is none
  bool mayHaveFunction() const;                    // doesn't compile anything to find out
  bool stitchable() const { return stitchable_; }  // otherwise it is linked by name
  bool takesHalf(int32_t argument) const { return std::cmp_less(argument, halves_.size()) && halves_[argument]; }
  const BWDictionary* constants() const { return constants_.get(); }
  uint64_t constantsDigest() const { return constantsDigest_; }
  // Creates another kernel of the same function with other argument types: a vector of four may become
  // an image's colour.
  using Retype = std::function<Ref<const Kernel>(std::vector<KernelArgumentType>)>;
  Retype retyped;
  std::string text;                                 // in the kernel language; the kernel refers to it
  bool isFromLibrary(std::string_view list) const;  // whether `list` has the name of its library's file
  uint64_t codeDigest() const;                      // doesn't compile anything

 private:
  const std::string name_;
  const Ref<VLKernelLibrary> library_;
  const bool stitchable_;
  const std::vector<bool> halves_;
  const Ref<BWDictionary> constants_, constantTypes_;
  uint64_t constantsDigest_ = 0;
  mutable std::once_flag made_;
  mutable Ref<QRNFunction> function_;
};

// Converts the constants for the device, and adds the runtime's own. Values that don't fit their types are
// logged and left out.
Ref<QRNFunctionConstantValues> function_constants(const BWDictionary* constants, const BWDictionary* types);
// Hashes the constants in the order of their names, with their types.
void add_constants_to_digest(XXHashHelper&, const BWDictionary* constants, const BWDictionary* types);
// The runtime's only constant, which applications don't set. It is false: texture coordinates count pixels.
inline constexpr const char* kNormalizedConstant = "velorin::_texture2D_is_normalized";

// A kernel together with its GPU function.
template <class Base>
class PrecompiledKernel final : public Base {
 public:
  PrecompiledKernel(std::unique_ptr<const QuarnKernel> quarn, const KernelParts& parts)
      : Base(parts), quarn_(std::move(quarn)) {}

  const QuarnKernel* quarn_kernel() const override { return quarn_.get(); }
  const BWDictionary* quarnConstants() const override { return quarn_->constants(); }
  uint64_t quarnConstantsDigest() const override { return quarn_->constantsDigest(); }
  void add_to_digest(XXHashHelper& hash) const override {
    Base::add_to_digest(hash);
    hash.add(quarn_->constantsDigest());
    hash.add(quarn_->codeDigest());
    // Kernels of one function may differ in which parameters are images.
    for (int32_t i = 0; i < this->num_arguments(); ++i) hash.add(this->argument_type(i));
  }
  bool takes_half_color(int32_t argument) const override { return quarn_->takesHalf(argument); }
  const SWFunction& software() const override {
    std::call_once(compiled_, [this] {
      software_ = CompiledKernel::make(*this, quarn_->function());
      if (software_) softwareFunction_ = software_->function(this->name());
    });
    return softwareFunction_;
  }

 private:
  const std::unique_ptr<const QuarnKernel> quarn_;
  mutable std::once_flag compiled_;
  mutable std::unique_ptr<const CompiledKernel> software_;
  mutable SWFunction softwareFunction_;
};

}  // namespace VL
