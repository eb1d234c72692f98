#pragma once
#include "Basework/Object.h"

// A number that keeps the type from which it was created, one of five. True and false are shared objects, and differ
// from 1 and 0 by their address.
class BWNumber : public BWObject {
  BW_CLASS(BWNumber)
  enum Kind : uint8_t { Truth, Int, UInt, Float, Double };
  BWNumber() = default;
  BWNumber(Kind kind, double value, int64_t integer) : kind_(kind), double_(value), integer_(integer) {}
  template <class V>
    requires std::is_arithmetic_v<V> || std::is_enum_v<V>
  static Ref<BWNumber> box(V v) {
    if constexpr (std::is_same_v<V, bool>)
      return v ? yes() : no();
    else if constexpr (std::is_floating_point_v<V>)
      return make<BWNumber>(std::is_same_v<V, float> ? Float : Double, static_cast<double>(v), truncated(v));
    else
      return make<BWNumber>(std::is_unsigned_v<V> ? UInt : Int, static_cast<double>(v), static_cast<int64_t>(v));
  }
  static const Ref<BWNumber>& yes();
  static const Ref<BWNumber>& no();
  // Rounds towards zero and clamps to the range of int64_t. 0 for NaN.
  static int64_t truncated(double v);

  Kind kind() const { return kind_; }
  bool isFloating() const { return kind_ >= Float; }
  double doubleValue() const override { return double_; }
  int64_t integerValue() const override { return integer_; }
  bool boolValue() const override { return double_ != 0 || integer_ != 0; }
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override { return static_cast<uint64_t>(integer_) * 2654435761u; }
  std::string description() const override;
  Ref<BWObject> copy() const override;

 private:
  Kind kind_ = Int;
  double double_ = 0;
  int64_t integer_ = 0;
};
