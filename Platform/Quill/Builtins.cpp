/*
 * Holds the table of builtin functions and finds the row that a call means. A signature has one
 * letter for the result and then one for each parameter. resolveBuiltin goes through the rows in
 * order, works out a common size and precision from the arguments, lets fits check them against
 * the letters, and turns the letters into types. The first row that fits wins, so the order of
 * rows with the same name matters.
 */
#include "Quill/Builtins.h"

#include <algorithm>

namespace quill {
namespace {

// Spelling: kernel language, OpenCL, GLSL, Quarn, Library. Names with a leading underscore are helpers that the printed
// program brings along (Prelude.h). `min` and `max` must ignore NaN.
constexpr Builtin kBuiltins[] = {
    {"radians", "GG", {nullptr, nullptr, nullptr, "_radians", nullptr}},
    {"degrees", "GG", {nullptr, nullptr, nullptr, "_degrees", nullptr}},
    {"sin", "GG", {}},
    {"cos", "GG", {}},
    {"tan", "GG", {}},
    {"asin", "GG", {nullptr, nullptr, "_asin", nullptr, nullptr}},
    {"acos", "GG", {nullptr, nullptr, "_acos", nullptr, nullptr}},
    {"atan", "GG", {}},
    {"atan", "GGG", {nullptr, "atan2", "_atan2", "atan2", nullptr}},
    {"pow", "GGG", {nullptr, "_pow", "_pow", nullptr, nullptr}},
    {"exp", "GG", {}},
    {"log", "GG", {}},
    {"exp2", "GG", {}},
    {"log2", "GG", {}},
    {"sqrt", "GG", {}},
    {"inversesqrt", "GG", {nullptr, "rsqrt", nullptr, "rsqrt", nullptr}},
    {"abs", "GG", {nullptr, "fabs", nullptr, nullptr, nullptr}},
    {"sign", "GG", {}},
    {"floor", "GG", {}},
    {"ceil", "GG", {}},
    {"fract", "GG", {nullptr, "_fract", nullptr, nullptr, nullptr}},
    {"mod", "GGG", {nullptr, "_mod", nullptr, "_mod", nullptr}},
    {"mod", "GGF", {nullptr, "_mod", nullptr, "_mod", nullptr}},
    {"min", "GGG", {nullptr, "fmin", nullptr, nullptr, nullptr}},
    {"min", "GGF", {nullptr, "fmin", nullptr, nullptr, nullptr}},
    {"max", "GGG", {nullptr, "fmax", nullptr, nullptr, nullptr}},
    {"max", "GGF", {nullptr, "fmax", nullptr, nullptr, nullptr}},
    {"clamp", "GGGG", {}},
    {"clamp", "GGFF", {}},
    {"mix", "GGGG", {}},
    {"mix", "GGGF", {}},
    {"step", "GGG", {}},
    {"step", "GFG", {}},
    {"smoothstep", "GGGG", {nullptr, nullptr, "_smoothstep", nullptr, nullptr}},
    {"smoothstep", "GFFG", {nullptr, nullptr, "_smoothstep", nullptr, nullptr}},
    {"lessThan", "GGG", {nullptr, "_lessThan", "_lessThan", "_lessThan", nullptr}},
    {"length", "FG", {}},
    {"distance", "FGG", {}},
    {"dot", "FGG", {nullptr, nullptr, "_dot", nullptr, nullptr}},
    {"cross", "333", {}},
    {"normalize", "GG", {nullptr, nullptr, "_normalize", nullptr, nullptr}},
    {"reflect", "GGG", {nullptr, "_reflect", nullptr, nullptr, nullptr}},
    {"refract", "GGGF", {nullptr, "_refract", nullptr, nullptr, nullptr}},
    {"sample", "CS2", {nullptr, "_sample", "_sample", "_sample", nullptr}},
    {"samplerTransform", "2S2", {nullptr, "_samplerTransform", "_samplerTransform", "_samplerTransform", nullptr}},
    {"samplerCoord", "2S", {nullptr, "_samplerTransform", "_samplerTransform", "_samplerTransform", nullptr}},
    {"samplerExtent", "4S", {nullptr, "_samplerExtent", "_samplerExtent", "_samplerExtent", nullptr}},
    {"texture2D", "CT2", {nullptr, "_texture2D", nullptr, "_texture2D", nullptr}},
};

// G takes a number of the call's common size, F a scalar, and a digit a vector of just that many
// components, so '3' asks for size 3. C stands only at the front of signatures, as a result, and
// so doesn't get here.
bool fits(char letter, const Type& argument, int size) {
  switch (letter) {
    case 'G': return argument.isNumber() && !argument.matrix && argument.size == size;
    case 'F': return argument.isNumber() && argument.isScalar();
    case 'S': return argument.isSampler();
    case 'T': return argument.isImage() && !argument.isSampler();
    default: return argument.isNumber() && !argument.matrix && argument.size == letter - '0';
  }
}

}  // namespace

// Says only that some row has this name; whether a call's arguments fit is for resolveBuiltin to
// find out.
bool isBuiltinName(std::string_view name) {
  return std::any_of(std::begin(kBuiltins), std::end(kBuiltins), [&](const Builtin& b) { return b.name == name; });
}

Resolved resolveBuiltin(std::string_view name, std::span<const Type> arguments) {
  for (const Builtin& b : kBuiltins) {
    if (b.name != name || size_t(b.parameters()) != arguments.size()) continue;
    // With the result's letter gone, letters[i] belongs to arguments[i].
    const std::string_view letters = b.signature.substr(1);
    int size = 1;
    bool half = false, full = false;
    for (size_t i = 0; i < arguments.size(); ++i) {
      // The widest G argument sets the size, and fits then wants all of them to have it. So min of
      // a vector of 3 and a scalar fails in the GGG row, where 1 is not 3, and is taken by the GGF
      // row after it.
      if (letters[i] == 'G') size = std::max<int>(size, arguments[i].size);
      half |= arguments[i].base == Base::Half;
      full |= arguments[i].base == Base::Float;
    }
    bool good = true;
    for (size_t i = 0; i < arguments.size(); ++i) good = good && fits(letters[i], arguments[i], size);
    if (!good) continue;

    // One Float argument makes the whole call Float; Half needs a Half argument and no Float one.
    // With neither, it is Float.
    const Base base = half && !full ? Base::Half : Base::Float;
    const auto typeOf = [&](char letter, const Type& argument) -> Type {
      switch (letter) {
        case 'G': return vectorOf(base, size);
        case 'F': return vectorOf(base, 1);
        case 'S':
        case 'T': return argument;
        case 'C': {
          // The colour's precision comes from the image and not from the coordinates.
          const bool halfImage = argument.base == Base::HalfSampler || argument.base == Base::HalfSampler2D;
          return vectorOf(halfImage ? Base::Half : Base::Float, 4);
        }
        // Coordinates stay in full precision.
        default: return vectorOf(arguments[0].isImage() ? Base::Float : base, letter - '0');
      }
    };
    Resolved resolved{&b, typeOf(b.signature[0], arguments[0]), {}};
    // These can differ from the types passed in: pow of a half and a float vector of 3 asks for
    // two float vectors of 3.
    for (size_t i = 0; i < arguments.size(); ++i) resolved.parameters.push_back(typeOf(letters[i], arguments[i]));
    return resolved;
  }
  // No row fits, and the caller gets an empty Resolved.
  return {};
}

}  // namespace quill
