/*
 * Maps between a type, its word in the kernel language and its number, all through one table that
 * is searched from the top. Where rows share a code or a type, the first one answers, so code 10
 * and the plain sampler type give "sampler" and not "__sampler".
 */
#include "Quill/Type.h"

namespace quill {
namespace {

struct NamedType {
  std::string_view word;
  Type type;
  int code;
};

constexpr Type sampleOf(Base base) { return {base, 4, false, Role::Sample}; }

// Callers outside know the types by these codes, so a row may move, but its number has to stay.
constexpr NamedType kTypes[] = {
    {"float", kFloat, 0},
    {"vec2", vectorOf(Base::Float, 2), 1},
    {"vec3", vectorOf(Base::Float, 3), 2},
    {"vec4", vectorOf(Base::Float, 4), 3},
    {"__color", {Base::Float, 4, false, Role::Color}, 4},
    {"mat3", matrixOf(Base::Float, 3), 5},
    {"mat4", matrixOf(Base::Float, 4), 6},
    {"int", kInt, 7},
    {"sampler2D", {Base::Sampler2D}, 8},
    {"__sample", sampleOf(Base::Float), 9},
    {"sampler", {Base::Sampler}, 10},
    {"__sampler", {Base::Sampler}, 10},
    {"bool", kBool, 11},
    {"mat2", matrixOf(Base::Float, 2), 12},
    {"ivec2", vectorOf(Base::Int, 2), 13},
    {"ivec3", vectorOf(Base::Int, 3), 14},
    {"ivec4", vectorOf(Base::Int, 4), 15},
    {"half", {Base::Half}, 16},
    {"hvec2", vectorOf(Base::Half, 2), 17},
    {"hvec3", vectorOf(Base::Half, 3), 18},
    {"hvec4", vectorOf(Base::Half, 4), 19},
    {"hmat2", matrixOf(Base::Half, 2), 20},
    {"hmat3", matrixOf(Base::Half, 3), 21},
    {"hmat4", matrixOf(Base::Half, 4), 22},
    {"void", kVoid, 23},
    {"hsampler2D", {Base::HalfSampler2D}, 24},
    {"__hsample", sampleOf(Base::Half), 25},
    {"hsampler", {Base::HalfSampler}, 26},
};

// Compares the role too, which Type's own equality leaves out: vec4, __color and __sample differ
// in nothing else, yet have the codes 3, 4 and 9. The length is ignored, so an array is found as
// its element type.
const NamedType* find(const Type& type) {
  for (const NamedType& t : kTypes)
    if (t.type.base == type.base && t.type.size == type.size && t.type.matrix == type.matrix &&
        t.type.role == type.role)
      return &t;
  return nullptr;
}

}  // namespace

const Type* typeNamed(std::string_view word) {
  for (const NamedType& t : kTypes)
    if (t.word == word) return &t.type;
  return nullptr;
}

std::string_view typeName(const Type& type) {
  const NamedType* t = find(type);
  return t ? t->word : "unknown";
}

// Gives -1 for a type without a row, such as Unknown.
int typeCode(const Type& type) {
  const NamedType* t = find(type);
  return t ? t->code : -1;
}

Type typeWithCode(int code) {
  for (const NamedType& t : kTypes)
    if (t.code == code) return t.type;
  return kFloat;
}

}  // namespace quill
