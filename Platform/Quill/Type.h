// The types of the kernel language.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace quill {

enum class Base : uint8_t {
  // The type of an expression that was found wrong: it fits everywhere, so one fault gives one message.
  Unknown,
  Void,
  Bool,
  Int,
  Float,
  Half,
  // An image input, sampled anywhere.
  Sampler,
  HalfSampler,
  // An image input that is read as a table, not in working-space coordinates.
  Sampler2D,
  HalfSampler2D,
};

// What an argument stands for: a vec4 may be one pixel of an input, or a colour that is matched to the working space.
enum class Role : uint8_t { Plain, Sample, Color };

struct Type {
  Base base = Base::Void;
  uint8_t size = 1;  // components of a vector, rows and columns of a matrix; 1 for a scalar
  bool matrix = false;
  Role role = Role::Plain;
  uint32_t length = 0;  // elements of an array; 0 for anything else

  constexpr bool isFloating() const { return (base == Base::Float || base == Base::Half) && !length; }
  constexpr bool isNumber() const { return (isFloating() || base == Base::Int) && !length; }
  constexpr bool isScalar() const { return size == 1 && !length; }
  constexpr bool isVector() const { return size > 1 && !matrix && !length; }
  constexpr bool isMatrix() const { return matrix && !length; }
  constexpr bool isImage() const { return base >= Base::Sampler; }
  constexpr bool isSampler() const { return base == Base::Sampler || base == Base::HalfSampler; }
  constexpr int components() const { return matrix ? size * size : size; }

  constexpr Type plain() const { return {base, size, matrix, Role::Plain, length}; }
  // What an index takes out: an element of an array, a column of a matrix, a component of a vector.
  constexpr Type element() const { return length ? Type{base, size, matrix} : matrix ? Type{base, size} : Type{base}; }
  // Types are equal if they hold the same values. The role isn't compared.
  constexpr bool operator==(const Type& o) const {
    return base == o.base && size == o.size && matrix == o.matrix && length == o.length;
  }
};

inline constexpr Type kUnknown{Base::Unknown}, kVoid{Base::Void}, kBool{Base::Bool}, kInt{Base::Int},
    kFloat{Base::Float};
constexpr Type vectorOf(Base base, int size) { return {base, uint8_t(size)}; }
constexpr Type matrixOf(Base base, int size) { return {base, uint8_t(size), true}; }

// The type that the word names, or null.
const Type* typeNamed(std::string_view word);
// The type as the kernel language writes it, without an array's length.
std::string_view typeName(const Type& type);
// The number by which callers of the pool know a parameter's or a result's type.
int typeCode(const Type& type);
Type typeWithCode(int code);  // float for a code without a type

}  // namespace quill
