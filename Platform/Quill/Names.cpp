/*
 * Tells whether a name would clash in a target language: it counts as reserved when it stands in a
 * fixed list of words or when isBuiltinName knows it. The list holds what the kernel language
 * itself leaves free, so a word belongs here when a program may use it as a name but a target may
 * not. The comparison is exact: float4 is in the list, while Float4 isn't and is left to
 * isBuiltinName.
 */
#include "Quill/Names.h"

#include <algorithm>
#include <iterator>

#include "Quill/Builtins.h"

namespace quill {
namespace {

// Words of OpenCL C, GLSL and the GPU shading language that the kernel language leaves free.
constexpr std::string_view kWords[] = {
    "active",        "alignas",     "asm",       "attribute",  "auto",        "buffer",    "case",        "cast",
    "catch",         "centroid",    "char",      "char2",      "char3",       "char4",     "class",       "common",
    "complex",       "constant",    "constexpr", "decltype",   "default",     "device",    "double",      "dvec2",
    "dvec3",         "dvec4",       "enum",      "explicit",   "export",      "extern",    "external",    "fabs",
    "filter",        "fixed",       "flat",      "float2",     "float2x2",    "float3",    "float3x3",    "float4",
    "float4x4",      "fmax",        "fmin",      "fragment",   "friend",      "global",    "goto",        "gpu",
    "half2",         "half3",       "half4",     "image2d_t",  "imageblock",  "inline",    "input",       "int2",
    "int3",          "int4",        "interface", "invariant",  "isinf",       "isnan",     "kernel",      "layout",
    "local",         "long",        "main",      "metadata",   "mutable",     "namespace", "noexcept",    "noinline",
    "noperspective", "nullptr",     "operator",  "output",     "packed",      "partition", "pipe",        "precision",
    "private",       "protected",   "ptrdiff_t", "public",     "quad",        "quarn",     "read_only",   "read_write",
    "register",      "restrict",    "row_major", "rsqrt",      "sampler_h",   "sampler_t", "samplerCube", "saturate",
    "select",        "short",       "short2",    "short4",     "signed",      "size_t",    "sizeof",      "smooth",
    "static",        "static_cast", "struct",    "subroutine", "superp",      "switch",    "template",    "texture",
    "texture2d",     "textureSize", "this",      "thread",     "threadgroup", "throw",     "try",         "typedef",
    "typeid",        "typename",    "uchar",     "uchar4",     "uint",        "uint2",     "uint3",       "uint4",
    "uniform",       "union",       "unsigned",  "ushort",     "ushort2",     "using",     "varying",     "velorin",
    "vertex",        "virtual",     "volatile",  "write_only",
};

}  // namespace

bool isReserved(std::string_view name) {
  // The search goes through the words one by one, so their order is free. A binary search would
  // need another order: sampler_t stands before samplerCube, though '_' comes after 'C' in ASCII.
  return std::find(std::begin(kWords), std::end(kWords), name) != std::end(kWords) || isBuiltinName(name);
}

}  // namespace quill
