// What a filter class declares about itself: constants, from which its keys, defaults and attributes follow.
#pragma once
#include <initializer_list>
#include <string>
#include <vector>

#include "Basework/Any.h"
#include "Velorin/VLConstants.h"

class VLFilter;

// A value in a declaration: a number, a boolean, a text, or {several, numbers}, which become a vector, a colour or a
// transform, depending on the input's class.
class VLFilterValue {
 public:
  constexpr VLFilterValue() = default;
  constexpr VLFilterValue(int i) : kind_(Int), few_{static_cast<double>(i)} {}
  constexpr VLFilterValue(double d) : kind_(Double), few_{d} {}
  constexpr VLFilterValue(bool b) : kind_(Truth), few_{static_cast<double>(b)} {}
  constexpr VLFilterValue(const char* text) : kind_(Text), text_(text) {}
  constexpr VLFilterValue(std::initializer_list<double> numbers) : kind_(Numbers), count_(numbers.size()) {
    double* to = few_;  // holds up to six numbers; pass more as an array
    for (double d : numbers) *to++ = d;
  }
  template <size_t N>
  constexpr VLFilterValue(const double (&array)[N]) : kind_(Numbers), count_(N), many_(array) {}

  constexpr explicit operator bool() const { return kind_ != Missing; }
  Ref<BWObject> object(std::string_view className) const;

 private:
  enum Kind : uint8_t { Missing, Int, Double, Truth, Text, Numbers } kind_ = Missing;
  size_t count_ = 0;
  double few_[6] = {};
  const double* many_ = nullptr;
  const char* text_ = nullptr;
};

// An input. `type` and `ui` are constants of VLFilter, such as VLFilter::Scalar.
struct VLInputDeclaration {
  const char* key = nullptr;
  const char* className = nullptr;
  const char* type = nullptr;
  VLFilterValue def{}, min{}, max{}, sliderMin{}, sliderMax{}, identity{};
  const char* ui = nullptr;
  const char* displayName = nullptr;
  const char* orClass = nullptr;  // another class that the filter accepts, and reads by object()
  const char* about = nullptr;    // one sentence, if the key doesn't explain it
};

// The versions of the systems Pell and Ossa that first had the filter, its categories, and one sentence that says what
// it does.
struct VLFilterDeclaration {
  const char *pell = nullptr, *ossa = nullptr;
  const char* categories[12] = {};
  const char* about = nullptr;
};

// An input of a filter. It can hold an object of any class; if that isn't a T, the input reads as nil, and thus as 0 or
// empty.
template <class T>
class VLInput {
 public:
  inline VLInput(VLFilter* owner, const VLInputDeclaration&);
  T* get() const { return bwCast<T>(value_.get()); }
  T* operator->() const { return Ref<T>(get()).operator->(); }
  T& operator*() const { return *operator->(); }
  operator Ref<T>() const { return Ref<T>(get()); }
  operator Any() const { return value_; }
  explicit operator bool() const { return get(); }
  const Ref<BWObject>& object() const { return value_; }
  VLInput& operator=(Ref<T> v) {
    value_ = std::move(v);
    return *this;
  }

 private:
  Ref<BWObject> value_;
};

// An output besides "outputImage".
struct VLOutput {
  using Compute = Ref<BWObject> (*)(VLFilter*);
  inline VLOutput(VLFilter* owner, const char* key, Compute);
};

// The inputs and outputs of a filter class, with those of its base classes first.
struct VLFilterClassInfo {
  struct Input {
    const VLInputDeclaration* declaration;
    ptrdiff_t offset;                  // where the input lies within the filter object, in bytes
    std::vector<ptrdiff_t> inherited;  // offsets of the same input in base classes
  };
  struct Output {
    const char* key;
    VLOutput::Compute compute;  // null for "outputImage"
  };
  std::vector<Input> inputs;
  std::vector<Output> outputs{{kVLOutputImageKey, nullptr}};
  std::vector<std::string> inputKeys, outputKeys{kVLOutputImageKey};
  const Input* input(std::string_view key) const;
  const Output* output(std::string_view key) const;
  static const VLFilterClassInfo& of(const BWClass&);  // the declarations of a filter class
  // Called by the constructor of the instance that collects the declarations.
  static VLFilterClassInfo* takeDiscovery();
};
