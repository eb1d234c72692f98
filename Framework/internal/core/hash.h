// The one way to digest: a 64-bit xxHash over fields fed in a fixed order.
#pragma once
#define XXH_STATIC_LINKING_ONLY  // shows the size of the state
#include <xxhash.h>

#include <array>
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
  // Strangers choose much of what pictures are made of: profiles, tables, numbers. Whoever could foresee a digest would
  // make contents that count as somebody else's, and are then used in their place. So digests hang on a secret of the
  // process. Lasting ones, which archives hold or people compare, are no proof of equal contents.
  enum class Kind { Secret, Lasting };
  explicit XXHashHelper(Kind kind = Kind::Secret) : lasting_(kind == Kind::Lasting) {
    lasting_ ? XXH64_reset(&plain_, 0) : XXH3_64bits_reset_withSecret(&state_, secret().data(), sizeof(Secret));
  }
  uint64_t digest() const { return lasting_ ? XXH64_digest(&plain_) : XXH3_64bits_digest(&state_); }

  void add(const void* bytes, size_t count) {
    if (count) lasting_ ? XXH64_update(&plain_, bytes, count) : XXH3_64bits_update(&state_, bytes, count);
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
  using Secret = std::array<uint64_t, 24>;
  static const Secret& secret();

  const bool lasting_;
  union {
    XXH64_state_t plain_;
    XXH3_state_t state_;
  };
};

}  // namespace VL
