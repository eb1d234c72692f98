/*
 * Carries a trivially copyable structure through interfaces that take objects. of() copies its
 * bytes in, and getValue() copies them out into a variable of the same size; the type encoding
 * isn't checked there, so callers compare objCType() themselves when it matters.
 */
#pragma once
#include <cstring>
#include <vector>

#include "Basework/Object.h"

// A plain structure as an object, with an encoding of its type: "{LXAffineTransform=dddddd}".
class BWValue : public BWObject {
  BW_CLASS(BWValue)
  BWValue() = default;
  static Ref<BWValue> withBytes(const void* bytes, size_t size, std::string_view objCType);
  template <class T>
    requires std::is_trivially_copyable_v<T>
  static Ref<BWValue> of(const T& value, std::string_view objCType) {
    return withBytes(&value, sizeof value, objCType);
  }
  const std::string& objCType() const { return type_; }
  size_t size() const { return bytes_.size(); }
  const void* bytes() const { return bytes_.data(); }
  // False, with `value` unchanged, if the size differs.
  template <class T>
    requires std::is_trivially_copyable_v<T>
  bool getValue(T& value) const {
    if (bytes_.size() != sizeof value) return false;
    // Copying avoids reading the byte buffer through a pointer to T.
    std::memcpy(&value, bytes_.data(), sizeof value);
    return true;
  }
  bool isEqual(const BWObject& other) const override;
  // Equal values have equal types, so this agrees with isEqual; values of one type share a hash.
  uint64_t hash() const override { return std::hash<std::string>{}(type_); }
  std::string description() const override;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  std::string type_;
  std::vector<uint8_t> bytes_;
};
