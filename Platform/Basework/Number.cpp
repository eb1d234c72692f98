/*
 * Numbers hold their value both as a double and as an int64_t, and comparison and text draw on
 * these.
 */
#include "Basework/Number.h"

#include <charconv>
#include <cmath>

BW_CLASS_IMPLEMENT(BWNumber, BWObject)

const Ref<BWNumber>& BWNumber::yes() {
  static const auto& n = *new Ref<BWNumber>(make<BWNumber>(Truth, 1, 1));
  return n;
}

const Ref<BWNumber>& BWNumber::no() {
  static const auto& n = *new Ref<BWNumber>(make<BWNumber>(Truth, 0, 0));
  return n;
}

int64_t BWNumber::truncated(double v) {
  if (std::isnan(v)) return 0;
  // 2^63 is the first double above INT64_MAX. Casting it would be undefined, so the limits are
  // checked first.
  if (v >= 0x1p63) return INT64_MAX;
  return v <= -0x1p63 ? INT64_MIN : static_cast<int64_t>(v);
}

bool BWNumber::isEqual(const BWObject& other) const {
  auto* n = bwCast<BWNumber>(&other);
  // Needs both: 0.5 and 0.25 share the integer 0, and large integers can share a double. The kind
  // doesn't count, so true equals 1.
  return n && n->double_ == double_ && n->integer_ == integer_;
}

std::string BWNumber::description() const {
  char text[40];
  std::to_chars_result r{};
  switch (kind_) {
    // As a double, 0.1f would print as 0.10000000149011612.
    case Float: r = std::to_chars(text, text + sizeof text, static_cast<float>(double_)); break;
    case Double: r = std::to_chars(text, text + sizeof text, double_); break;
    // Values above INT64_MAX are stored as negative integers; the cast restores them.
    case UInt: r = std::to_chars(text, text + sizeof text, static_cast<uint64_t>(integer_)); break;
    default: r = std::to_chars(text, text + sizeof text, integer_);
  }
  return {text, r.ptr};
}

Ref<BWObject> BWNumber::copy() const { return const_cast<BWNumber*>(this); }
