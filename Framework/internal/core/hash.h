// The one way to digest: a 64-bit xxHash over fields fed in a fixed order.
#pragma once
#define XXH_STATIC_LINKING_ONLY  // shows the size of the state
#include <xxhash.h>

#include <string_view>
#include <type_traits>

class BWData;
class BWNumber;
class BWString;
class LXColor;
class LXColorSpace;

namespace VL {

class XXHashHelper {
 public:
  XXHashHelper() { reset(); }
  void reset() { XXH64_reset(&state_, 0); }
  uint64_t digest() const { return XXH64_digest(&state_); }

  void add(const void* bytes, size_t count) {
    if (count) XXH64_update(&state_, bytes, count);
  }
  // Feeds exactly the bytes of the value, which has no padding. Name the width at the call, and widen flags to 32 bits.
  template <class T>
    requires std::is_trivially_copyable_v<T> && (!std::is_pointer_v<T>) && (!std::is_same_v<T, bool>)
  void add(const T& value) {
    add(&value, sizeof value);
  }
  void addstr(std::string_view text) { add(text.data(), text.size()); }

  // Nothing at all feeds four zero bytes, which tells it from something empty.
  void add(const BWString* text);
  void add(const BWNumber* number);  // a double or a signed 64-bit integer, as the number's kind is
  void add(const BWData* data);
  // By name, else by profile, else by type and numbers, so that equal spaces feed the same. None feeds a marker.
  void add(const LXColorSpace* space);
  void add(const LXColor* color);

 private:
  XXH64_state_t state_;
};

}  // namespace VL
