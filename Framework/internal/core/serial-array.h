// Arrays for the hot path of a render: the first ten elements are inline, the others in storage that grows by a step
// which the maker chooses from the expected size.
#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/object.h"

namespace VL {

template <class T>
class SerialValArray {
 public:
  static constexpr int32_t kInline = 10;
  explicit SerialValArray(int32_t expected = 0) : step_(std::max(expected, 1)) {
    if (expected > kInline) reserve(expected);
  }
  SerialValArray(const SerialValArray& o) : SerialValArray(o.count_) {
    for (const T& value : o) append(value);
  }
  SerialValArray& operator=(const SerialValArray&) = delete;

  int32_t count() const { return count_; }
  int32_t capacity() const { return capacity_; }
  void append(T value) {
    if (count_ == capacity_) reserve(capacity_ + step_);
    (*this)[count_++] = std::move(value);
  }
  T& operator[](int32_t i) { return i < kInline ? first_[i] : rest_[i - kInline]; }
  const T& operator[](int32_t i) const { return i < kInline ? first_[i] : rest_[i - kInline]; }

  struct Iterator {
    const SerialValArray* array;
    int32_t index;
    const T& operator*() const { return (*array)[index]; }
    Iterator& operator++() {
      index++;
      return *this;
    }
    bool operator==(const Iterator&) const = default;
  };
  Iterator begin() const { return {this, 0}; }
  Iterator end() const { return {this, count_}; }

 private:
  void reserve(int32_t capacity) {
    auto larger = std::make_unique<T[]>(capacity - kInline);
    for (int32_t i = kInline; i < count_; i++) larger[i - kInline] = std::move(rest_[i - kInline]);
    rest_ = std::move(larger);
    capacity_ = capacity;
  }
  int32_t count_ = 0, capacity_ = kInline, step_;
  T first_[kInline]{};
  std::unique_ptr<T[]> rest_;
};

// Counted objects, each held by one reference; an element may be none.
class SerialObjectPtrArray : public SerialValArray<Ref<const Object>> {
 public:
  using SerialValArray::SerialValArray;
  SerialObjectPtrArray(const Object* a, const Object* b) : SerialValArray(2) { append(a), append(b); }
  SerialObjectPtrArray(const Object* a, const Object* b, const Object* c) : SerialValArray(3) {
    append(a), append(b), append(c);
  }
  void replace(const Object* o, int32_t index) { (*this)[index] = o; }
};

// Texts back to back in one buffer, each ended by a zero byte.
class SerialStringArray {
 public:
  SerialStringArray(int32_t expected, int32_t bytesPerString) {
    starts_.reserve(std::max(expected, 0));
    text_.reserve(size_t(std::max(bytesPerString, 0) + 1) * std::max(expected, 0));
  }
  int32_t count() const { return static_cast<int32_t>(starts_.size()); }
  void append(std::string_view s) {
    starts_.push_back(text_.size());
    text_.append(s).push_back('\0');
  }
  // Good until the next append.
  const char* operator[](int32_t i) const { return text_.data() + starts_[i]; }
  int32_t firstIndexOfString(std::string_view s) const {  // -1 when there is none
    for (int32_t i = 0; i < count(); i++)
      if (s == (*this)[i]) return i;
    return -1;
  }

 private:
  std::vector<size_t> starts_;
  std::string text_;
};

}  // namespace VL
