// Kernels whose code is a function of a library of the device, with the constants that a client gave it.
#pragma once
#include "Basework/Dictionary.h"
#include "Quarn/Quarn.h"
#include "kernel/kernel.h"

namespace VL {

class QuarnKernel final : public Object {
 public:
  // Constants by name: numbers, or arrays of them. The types are codes of the device by the same names; a constant
  // without one is a float. What can't be used is reported and stays without a value. `url` is where the library came
  // from, if anywhere. `hasText`: the kernel's text tells it from others, so that its code need not.
  QuarnKernel(std::string name, const Ref<QRNLibrary>&, std::string url, Ref<BWDictionary> constants,
              Ref<BWDictionary> constantTypes, bool hasText);

  Type type() const override { return Type::Unknown; }
  void print(FILE*, int) const override {}
  // That of a kernel, or null.
  static const QuarnKernel* of(const Kernel& k) { return static_cast<const QuarnKernel*>(k.quarn_kernel()); }

  const Ref<QRNFunction>& function() const { return function_; }  // nil when the library has none
  const BWDictionary* constants() const { return constants_.get(); }
  const BWDictionary* constantTypes() const { return types_.get(); }
  uint64_t constantsDigest() const { return constantsDigest_; }
  uint64_t bitcodeDigest() const { return bitcodeDigest_; }
  bool isFromLibrary(std::string_view list) const;  // whether the text names the library's file
  void add_to_digest(XXHashHelper&) const;

 private:
  const std::string url_;
  const Ref<BWDictionary> constants_, types_;
  const bool hasText_;
  Ref<QRNFunction> function_;
  uint64_t constantsDigest_ = 0, bitcodeDigest_ = 0;
};

// A colour, warp or general kernel with such code.
template <class Base>
class PrecompiledKernel final : public Base {
 public:
  template <class... A>
  explicit PrecompiledKernel(Ref<QuarnKernel> k, A&&... base) : Base(std::forward<A>(base)...), quarn_(std::move(k)) {}
  const Object* quarn_kernel() const override { return quarn_.get(); }
  const BWDictionary* quarnConstants() const override { return quarn_->constants(); }
  const BWDictionary* quarnConstantTypes() const override { return quarn_->constantTypes(); }
  uint64_t quarnConstantsDigest() const override { return quarn_->constantsDigest(); }
  void add_to_digest(XXHashHelper& hash) const override {
    Base::add_to_digest(hash);
    quarn_->add_to_digest(hash);
  }

 private:
  const Ref<const QuarnKernel> quarn_;
};
using PrecompiledColorKernel = PrecompiledKernel<ColorKernel>;
using PrecompiledWarpKernel = PrecompiledKernel<WarpKernel>;
using PrecompiledGeneralKernel = PrecompiledKernel<GeneralKernel>;

}  // namespace VL
