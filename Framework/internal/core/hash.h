// Digests: a 64-bit xxHash over fields that are added in a fixed order.
#pragma once
#define XXH_STATIC_LINKING_ONLY  // declares xxHash's states, so that their size is known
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
  // Strangers choose much of an image's content: profiles, tables, numbers. If they could predict digests, they
  // could make content with the same digest as somebody else's, and caches would confuse the two. So digests
  // depend on a secret of the process. Those of the kind Lasting don't, for archives and logs: equal ones are no
  // proof of equal content.
  enum class Kind { Secret, Lasting };
  explicit XXHashHelper(Kind kind = Kind::Secret) : lasting_(kind == Kind::Lasting) {
    lasting_ ? XXH64_reset(&plain_, 0) : XXH3_64bits_reset_withSecret(&state_, secret().data(), sizeof(Secret));
  }
  uint64_t digest() const { return lasting_ ? XXH64_digest(&plain_) : XXH3_64bits_digest(&state_); }

  void add(const void* bytes, size_t count) {
    if (count) lasting_ ? XXH64_update(&plain_, bytes, count) : XXH3_64bits_update(&state_, bytes, count);
  }
  // Adds exactly the bytes of the value, which must have no padding. Name the type's width at the call, and widen
  // flags to 32 bits.
  template <class T>
    requires std::is_trivially_copyable_v<T> && (!std::is_pointer_v<T>) && (!std::is_same_v<T, bool>)
  void add(const T& value) {
    add(&value, sizeof value);
  }
  void addstr(std::string_view text) { add(text.data(), text.size()); }

  // Null adds four zero bytes, which tells it from empty text or data.
  void add(const BWString* text);
  void add(const BWNumber* number);  // as a double or a signed 64-bit integer, whichever the number is
  void add(const BWData* data);
  // Adds the space's name, or else its profile, or else its type and numbers, so that equal spaces have
  // the same digest.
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
