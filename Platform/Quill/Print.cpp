/*
 * Turns whole functions, constants and kernels into source text, and decides how types, images and
 * functions are named in each target. A table holds the small differences between the languages;
 * typeText, imageParts and functionName add the rules that don't fit in a table. Each function or
 * constant gets a Printer of its own, so only the PrintStyle carries over from one to the next.
 * printKernel and printLibrary first collect what their kernels need, then print constants ahead
 * of functions, because a name must be declared before its use.
 */
#include "Quill/Print.h"

#include <algorithm>

#include "Quill/Printer.h"

namespace quill {

// In the order of Target.
static constexpr Dialect kDialects[kTargets] = {
    {.vector = {"ivec", "vec", "hvec"}, .constant = "const", .half = true},
    {.vector = {"int", "float", "float"},
     .constant = "constant",
     .floatSuffix = "f",
     .halfSuffix = "f",
     .convertFunctions = true,
     .reference = "*",
     .lastParameter = "float2 _dc",
     .lastArgument = "_dc"},
    {.vector = {"ivec", "vec", "vec"}, .constant = "const"},
    {.vector = {"int", "float", "half"},
     .constant = "constant",
     .halfSuffix = "h",
     .half = true,
     .reference = "&",
     .lastParameter = "float2 _dc",
     .lastArgument = "_dc"},
    {.vector = {"int", "float", "half"},
     .constant = "constant",
     .halfSuffix = "h",
     .half = true,
     .reference = "&",
     .lastParameter = " _dst",
     .lastArgument = "_dst",
     .destCoord = "_dst.coord()"},
};

const Dialect& dialectOf(Target t) { return kDialects[int(t)]; }

std::string typeText(const Type& type, Target target) {
  const Dialect& d = dialectOf(target);
  if (target == Target::Kernel || type.base == Base::Void || type.base == Base::Bool || type.isImage())
    return std::string(typeName(type));
  const std::string size = std::to_string(type.size);
  if (type.matrix) {
    if (target == Target::Quarn || target == Target::Library)
      return (type.base == Base::Half ? "half" : "float") + size + "x" + size;
    return "mat" + size;
  }
  // A dialect without half falls back to float, so a Base::Half scalar is "float" in GLSL and
  // "half" in Quarn.
  if (type.size == 1) return type.base == Base::Int ? "int" : type.base == Base::Half && d.half ? "half" : "float";
  // Relies on Int, Float and Half following each other in Base, in the order of Dialect::vector.
  // Three halves take entry 2, which gives "half3" in Quarn and "float3" in OpenCL.
  return d.vector[int(type.base) - int(Base::Int)] + size;
}

std::vector<ImagePart> imageParts(const Type& type, Target target) {
  if (!type.isImage()) return {};
  std::vector<ImagePart> parts;
  switch (target) {
    case Target::OpenCL:
      // The order must match the parameters in SAMPLER_OPENCL in Prelude.cpp, because calls of
      // `_sample` pass the parts one after another. The same holds for the other two targets and
      // their macros.
      parts = {{"global const uchar*", ""}, {"int4", "_sampler"}};
      if (type.isSampler())
        parts.insert(parts.end(), {{"float4", "_transform0"}, {"float4", "_transform1"}, {"float4", "_extent"}});
      break;
    case Target::GLSL:
      parts = {{"sampler2D", ""}};
      if (type.isSampler()) parts.insert(parts.end(), {{"mat3", "_transform"}, {"vec4", "_extent"}});
      break;
    case Target::Quarn:
      parts = {{"texture2d<float>", ""}, {"sampler", "_sampler"}};
      if (type.isSampler()) parts.push_back({"float4x4", "_transform"});
      break;
    // The list stays empty for images too, which tells Printer::argument to pass them as a single
    // object.
    default: break;
  }
  return parts;
}

// GLSL reserves names that start with "gl_". A plain "gl" is changed as well, because functionName
// appends a suffix and would turn it into "gl_f".
std::string allowedName(const std::string& name, Target target) {
  return target == Target::GLSL && (name == "gl" || name.starts_with("gl_")) ? "_" + name : name;
}

// Functions that quarn-runtime.qrn and quarn-prelude.qrn define in their own way. All others of stdlib.vlkl are printed
// with the kernels that use them.
bool isInRuntime(const Function& f) {
  // clang-format off
  static constexpr std::string_view names[] = {
      "compare", "cos_", "sin_", "tan_", "cossin", "cossin_", "sincos", "sincos_", "premultiply", "unpremultiply",
      "srgb_to_linear", "_srgb_to_linear", "linear_to_srgb", "_linear_to_srgb", "destCoord", "gatherX", "gatherY",
      "gatherZ", "gatherW", "writeImage", "writeImageWidth", "writeImageHeight", "writeImagePlane",
      "_vl_writeImagePlaneMean", "writePixel", "writeCoord"};
  // clang-format on
  return f.library && std::find(std::begin(names), std::end(names), f.name) != std::end(names);
}

// The first rule that fits wins: a name given in the style, then the name as written, then the
// suffix for half parameters, then the one for client functions.
std::string functionName(const Function& f, const PrintStyle& style) {
  if (style.names)
    if (const auto found = style.names->find(&f); found != style.names->end()) return found->second;
  if (style.target == Target::Kernel || (f.kernel && style.kernelsAsWritten)) return f.name;
  const auto isHalf = [](const auto& p) {
    return p->type.base == Base::Half || p->type.base == Base::HalfSampler || p->type.base == Base::HalfSampler2D;
  };
  // Where half is printed as float, two overloads that differ only in that would get the same
  // signature. The suffix keeps them apart.
  if (!dialectOf(style.target).half && std::any_of(f.parameters.begin(), f.parameters.end(), isHalf))
    return allowedName(f.name, style.target) + "_h";
  // In the library target, a standard function that the runtime lacks is printed along with the
  // kernels, so it gets a suffix like a client function.
  const bool itsOwn = style.target == Target::Library ? isInRuntime(f) : f.library;
  return itsOwn ? f.name : allowedName(f.name, style.target) + "_f";
}

std::string printFunction(const Function& function, const PrintStyle& style) {
  Printer printer(style);
  printer.function(function);
  return printer.take();
}

std::string printConstant(const Variable& constant, const PrintStyle& style) {
  Printer printer(style);
  printer.constant(constant);
  return printer.take();
}

std::string printKernel(const Program& program, const Function& kernel) {
  std::vector<const Function*> functions = withHelpers(program, kernel);
  // Must come before constantsOf, so that constants are collected for the client functions alone.
  std::erase_if(functions, [](const Function* f) { return f->library; });
  std::string out;
  for (const Variable* c : constantsOf(program, functions)) out += printConstant(*c, {});
  for (const Function* f : functions) out += printFunction(*f, {});
  return out;
}

std::string printLibrary(const Program& program, const std::vector<const Function*>& kernels,
                         const std::vector<const Function*>& writers, bool kernelsAsWritten) {
  // Keeps the order in which functions are first met and takes each once, so a helper shared by
  // two kernels isn't defined twice.
  const auto withTheirHelpers = [&](const std::vector<const Function*>& of) {
    std::vector<const Function*> functions;
    for (const Function* kernel : of)
      for (const Function* f : withHelpers(program, *kernel))
        if (!isInRuntime(*f) && std::find(functions.begin(), functions.end(), f) == functions.end())
          functions.push_back(f);
    return functions;
  };
  PrintStyle style{.target = Target::Library, .kernelsAsWritten = kernelsAsWritten};
  const std::vector<const Function*> plain = withTheirHelpers(kernels), writing = withTheirHelpers(writers);
  std::vector<const Function*> all = plain;
  all.insert(all.end(), writing.begin(), writing.end());
  std::string out;
  for (const Variable* c : constantsOf(program, all)) out += printConstant(*c, style);
  // Holds `style` by reference, so the change of destination between the two calls affects the
  // second one.
  const auto print = [&](const std::vector<const Function*>& functions) {
    for (const Function* f : functions) out += (f->kernel ? "[[stitchable]] " : "") + printFunction(*f, style);
  };
  print(plain);
  style.destination = "velorin::priv::destination";
  // A helper that both lists need is printed again here. Its last parameter now has another type,
  // which makes the copy an overload and not a redefinition.
  print(writing);
  return out;
}

}  // namespace quill
