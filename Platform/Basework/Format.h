// The text formatter. Format strings are those of printf, but arguments are checked by their type, so length modifiers
// aren't needed. The result doesn't depend on the locale. "%@" prints an object's description; "%{public}s" and
// "%{private}s" are the same as "%s".
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

class BWObject;
template <class T>
class Ref;

class BWFormatArgument {
 public:
  enum class Kind : uint8_t { Signed, Unsigned, Floating, Text, Pointer, Object };
  template <class T>
  BWFormatArgument(const T& v) {
    using D = std::decay_t<T>;
    if constexpr (std::is_same_v<D, char*> || std::is_same_v<D, const char*>) {
      const char* s = v;
      kind = Kind::Text;
      text = s ? std::string_view(s) : std::string_view("(null)");
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
      kind = Kind::Text;
      text = v;
    } else if constexpr (std::is_enum_v<D>) {
      *this = BWFormatArgument(static_cast<std::underlying_type_t<D>>(v));
    } else if constexpr (std::is_floating_point_v<D>) {
      kind = Kind::Floating;
      floating = static_cast<double>(v);
    } else if constexpr (std::is_integral_v<D>) {
      kind = std::is_signed_v<D> ? Kind::Signed : Kind::Unsigned;
      integer = static_cast<uint64_t>(v);
      size = sizeof(D);
    } else if constexpr (requires {
                           v.get();
                           typename D::element;
                         }) {
      *this = BWFormatArgument(v.get());
    } else if constexpr (std::is_pointer_v<D> && std::is_convertible_v<D, const BWObject*>) {
      kind = Kind::Object;
      object = v;
    } else {
      kind = Kind::Pointer;
      pointer = reinterpret_cast<const void*>(v);
    }
  }
  Kind kind;
  uint8_t size = 8;
  union {
    uint64_t integer;
    double floating;
    const void* pointer;
    const BWObject* object;
    std::string_view text;
  };
};

std::string bwFormatArguments(std::string_view format, const BWFormatArgument* arguments, size_t count);

template <class... A>
std::string bwFormat(std::string_view format, const A&... a) {
  const BWFormatArgument arguments[] = {BWFormatArgument(a)..., BWFormatArgument(0)};
  return bwFormatArguments(format, arguments, sizeof...(A));
}

// Convert numbers to text and back, independent of the locale. The text has six significant digits, as with "%g".
std::string bwTextFromDouble(double value);
// The number at the start of the text, after any spaces; 0 if there is none.
double bwDoubleFromText(std::string_view text);
// Reads a number at the start of `text`, after any spaces, and removes it from there. False if there is none.
bool bwTakeDouble(std::string_view& text, double& value);
