// What a filter class declares of itself: constant data, from which its keys, defaults and attributes follow.
#pragma once
#include <initializer_list>
#include <string>
#include <vector>

#include "Basework/Any.h"
#include "Velorin/VLConstants.h"

class VLFilter;

// A value that can stand in a declaration: a number, a truth value, a text, or {several, numbers}, which become a
// vector, a colour or a transform as the input's class says.
class VLFilterValue {
 public:
  constexpr VLFilterValue() = default;
  constexpr VLFilterValue(int i) : kind_(Int), few_{static_cast<double>(i)} {}
  constexpr VLFilterValue(double d) : kind_(Double), few_{d} {}
  constexpr VLFilterValue(bool b) : kind_(Truth), few_{static_cast<double>(b)} {}
  constexpr VLFilterValue(const char* text) : kind_(Text), text_(text) {}
  constexpr VLFilterValue(std::initializer_list<double> numbers) : kind_(Numbers), count_(numbers.size()) {
    double* to = few_;  // more than six belong in an array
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

// One input. Types, and what the other columns name, are the words of VLFilter.
struct VLInputDeclaration {
  const char* key = nullptr;
  const char* className = nullptr;
  const char* type = nullptr;
  VLFilterValue def{}, min{}, max{}, sliderMin{}, sliderMax{}, identity{};
  const char* ui = nullptr;
  const char* displayName = nullptr;
  const char* orClass = nullptr;  // another class that the filter takes here, and reads through object()
  const char* about = nullptr;    // one sentence, where the key doesn't say it
};

// Since when the two systems have had the filter, where it is listed, and in one sentence what it does.
struct VLFilterDeclaration {
  const char *pell = nullptr, *ossa = nullptr;
  const char* categories[12] = {};
  const char* about = nullptr;
};

// An input of a filter. It holds any object and reads as its own class: as nil, which is 0 or empty, when what it holds
// is of another.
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

// The keys of a class, parents' first.
struct VLFilterClassInfo {
  struct Input {
    const VLInputDeclaration* declaration;
    ptrdiff_t offset;                  // in the filter
    std::vector<ptrdiff_t> inherited;  // where parents that declare it too read it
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
  static const VLFilterClassInfo& of(const BWClass&);  // of a filter class
  static VLFilterClassInfo* takeDiscovery();           // for the instance whose inputs are to declare themselves
};
