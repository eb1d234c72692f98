/*
 * Compiles kernel source and checks what can be learned from the result: kinds, types, attributes,
 * diagnostics, whether alpha is preserved, and the printed source. Most tests put their text into
 * a Pool and ask for kernels by index. The last one uses quill::Compiler directly and prints a
 * whole program as Metal functions for stitching.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "Quill/Compiler.h"
#include "Quill/Print.h"
#include "Quill/quill.h"

namespace {

// The library is added before the text, whose kernels call functions such as destCoord and
// premultiply.
struct Pool {
  Pool(const char* text) {
    quill_filter_kernelpool_addLibrary(pool, std::string(quill::Compiler::standardLibrary()).c_str());
    quill_filter_kernelpool_addString(pool, text);
  }
  ~Pool() { quill_filter_kernelpool_destroyPool(pool); }
  const quill_kernel* kernel(int i) const { return quill_filter_kernelpool_getKernelByIdx(pool, i); }
  quill_kernelpool* pool = quill_filter_kernelpool_createPool();
};

}  // namespace

// The text has four kernels and a helper. The helper lacks the keyword kernel and isn't counted,
// and neither is wrong, which has a syntax error. The other kernels stay usable.
TEST(Pool, DescribesKernels) {
  const Pool p(R"(
vec4 tint(vec4 s, __color c) { return s * c; }
kernel vec4 color(__sample s, __color c) __attribute__((outputFormat(kVLFormatRGBAh), plain)) { return tint(s, c); }
kernel vec2 warp(float amount) { return destCoord() * amount; }
kernel hvec4 general(hsampler src, sampler2D table, int n) { return sample(src, samplerCoord(src)); }
kernel vec4 wrong(__sample s) { return s + ; })");
  ASSERT_EQ(quill_filter_kernelpool_getNumKernels(p.pool), 3);
  // The codes go with the declared types: as results, 3 is vec4, 1 is vec2 and 19 is hvec4; as
  // parameters, 9 is __sample, 4 __color, 0 float, 26 hsampler, 8 sampler2D and 7 int. Only color
  // is position invariant, as the other two use a coordinate.
  const struct {
    const char* name;
    int kind, result;
    bool invariant, alpha;
    std::vector<std::pair<std::string, int>> parameters;
  } expected[] = {
      {"color", 2, 3, true, false, {{"s", 9}, {"c", 4}}},
      {"warp", 1, 1, false, false, {{"amount", 0}}},
      {"general", 0, 19, false, true, {{"src", 26}, {"table", 8}, {"n", 7}}},
  };
  for (int i = 0; i < 3; ++i) {
    const quill_kernel* k = p.kernel(i);
    EXPECT_STREQ(quill_filter_kernelpool_getKernelName(k), expected[i].name);
    EXPECT_EQ(quill_filter_kernelpool_getKernelKind(k), expected[i].kind);
    EXPECT_EQ(quill_filter_kernelpool_getKernelReturnType(k), expected[i].result);
    EXPECT_EQ(quill_filter_kernelpool_isPositionInvariant(k), expected[i].invariant);
    EXPECT_EQ(quill_filter_kernelpool_preservesAlpha(k), expected[i].alpha);
    // Comparing whole lists also finds missing, additional or exchanged parameters.
    std::vector<std::pair<std::string, int>> parameters;
    for (int j = 0; j < quill_filter_kernelpool_getNumKernelParameters(k); ++j)
      parameters.push_back({quill_filter_kernelpool_getParamName(k, j), quill_filter_kernelpool_getParamType(k, j)});
    EXPECT_EQ(parameters, expected[i].parameters);
  }
  // outputFormat has a parameter and plain has none, which has to be told apart.
  ASSERT_EQ(quill_filter_kernelpool_getNumKernelAttributes(p.kernel(0)), 2);
  EXPECT_STREQ(quill_filter_kernelpool_getAttributeKeyword(p.kernel(0), 0), "outputFormat");
  EXPECT_STREQ(quill_filter_kernelpool_getAttributeParameters(p.kernel(0), 0), "kVLFormatRGBAh");
  EXPECT_FALSE(quill_filter_kernelpool_hasAttributeParameters(p.kernel(0), 1));
  // wrong gets no index, so the one after the last good kernel gives null.
  EXPECT_EQ(p.kernel(3), nullptr);

  ASSERT_EQ(quill_filter_kernelpool_getNumDiagnostics(p.pool), 1);
  quill_filter_diagnostic* d = quill_filter_kernelpool_getDiagnosticByIdx(p.pool, 0);
  EXPECT_EQ(std::to_string(d->kind) + " " + std::to_string(d->line) + ":" + std::to_string(d->column) + " " + d->text,
            "4 6:44 expected an expression before ';'");
  // The diagnostic belongs to the caller, who releases it with free.
  free(d);
  EXPECT_EQ(quill_filter_kernelpool_getDiagnosticByIdx(p.pool, 1), nullptr);
}

TEST(Pool, PrintsWhatAKernelNeeds) {
  const Pool p(R"(
#define HALF 0.5
const float one = 1;  const vec2 unused = vec2(1.0), two = vec2(one, 2.0);
float unusedHelper(float x) { return x; }
float inner(float x) { return x * two.y; }
vec4 helper(__color c) { return c * inner(HALF); }
kernel vec4 k(__sample s, __color c, sampler src) {
  if (s.a > HALF) return premultiply(s); else if (s.a < 0.1) s.rgb += 1;
  for (int i = 0; i < 3; ++i) { s = -(s - (s - s)) * (s * s); }
  return true ? helper(c) : vec4(destCoord(), samplerOrigin(src));
})");
  // Only what k reaches is printed: unused and unusedHelper are gone, while one stays because two
  // needs it. Macros are replaced, whole numbers used as floats get a decimal point, and branches
  // get braces. Parentheses stay where they change the meaning, as in s - (s - s).
  const std::string expected = R"(const float one = 1.0;
const vec2 two = vec2(one, 2.0);
float inner(float x) {
  return x * two.y;
}
vec4 helper(__color c) {
  return c * inner(0.5);
}
vec4 k(__sample s, __color c, sampler src) {
  if (s.a > 0.5) {
    return premultiply(s);
  } else if (s.a < 0.1) {
    s.rgb += 1.0;
  }
  for (int i = 0; i < 3; ++i) {
    s = -(s - (s - s)) * (s * s);
  }
  return true ? helper(c) : vec4(_dc, samplerExtent(src).xy);
}
)";
  ASSERT_EQ(quill_filter_kernelpool_getPrintedKernel(p.kernel(0)), expected);

  // Compiling and printing the result again gives the same text.
  std::string again = expected;
  // The kernel is printed without its keyword. It is put back, since a plain function wouldn't be
  // counted as a kernel.
  again.insert(again.find("vec4 k("), "kernel ");
  const Pool q(again.c_str());
  EXPECT_EQ(quill_filter_kernelpool_getNumDiagnostics(q.pool), 0);
  EXPECT_EQ(quill_filter_kernelpool_getPrintedKernel(q.kernel(0)), expected);
}

TEST(Pool, KnowsWhichKernelsPreserveAlpha) {
  // Alpha counts as preserved if every way out returns the alpha of s, the first sample. Returning
  // t therefore doesn't count, nor does a branch or loop that may change alpha, even inside a
  // conditional expression. The check follows where alpha comes from and does no arithmetic, so s
  // * 1.0 doesn't count although the value is the same.
  const struct {
    const char* body;
    bool alpha;
  } cases[] = {
      {"s.rgb *= 2.0; return s;", true},
      {"s = unpremultiply(s); s.rgb = srgb_to_linear(s.rgb); return premultiply(s);", true},
      {"return vec4(t.rgb, s.a);", true},
      {"return t;", false},
      {"if (x > 0.0) return s; return vec4(x, x, x, s.a);", true},
      {"if (x > 0.0) s.a = 0.5; return s;", false},
      {"if (x > 0.0) { s.a = 0.5; s = t; return vec4(1.0); } return s;", false},
      {"vec4 u = s; for (int i = 0; i < 2; ++i) u = t; return u;", false},
      {"vec4 u = s; for (int i = 0; i < 2; ++i) u.r += 1.0; return vec4(u.rgb, s.a);", true},
      {"x > 0.0 ? (s.a = 1.0) : 0.0; return s;", false},
      {"return mix(s, vec4(t.rgb, s.a), x);", true},
      {"return s.aaaa;", true},
      {"return s * 1.0;", false},
  };
  for (const auto& c : cases) {
    const Pool p(("kernel vec4 k(__sample s, __sample t, float x) {" + std::string(c.body) + "}").c_str());
    // A body with an error yields no kernel. Stopping here names the body and keeps a null kernel
    // from the next call.
    ASSERT_EQ(quill_filter_kernelpool_getNumKernels(p.pool), 1) << c.body;
    EXPECT_EQ(quill_filter_kernelpool_preservesAlpha(p.kernel(0)), c.alpha) << c.body;
  }
}

TEST(Print, MakesFunctionsForStitching) {
  quill::Compiler c;
  c.addStandardLibrary();
  c.addLibrary("float onlyHere(float x) { return x + 1.0; }");  // the GPU language lacks this function
  // Both kernels call shared, but only b calls onlyHere. The output should have shared once,
  // before a, and onlyHere just before b.
  c.add(R"(
const float k = 2.0;
float shared(float x) { return x * k + destCoord().x; }
kernel vec4 a(__sample s, float filter) { return premultiply(s) * shared(shared(filter)); }
kernel hvec4 b(hsampler src) { float w[4]; w[int(_dc.y)] = 1.0; return sample(src, vec2(shared(onlyHere(w[0])))) * 0.5; })");
  // The position comes from _dst, which is passed to every printed function, even to onlyHere,
  // which doesn't read it. The computed index into the four elements is clamped to 0 to 3, while
  // the constant index 0 is left as it is. The array starts as zeros.
  EXPECT_EQ(quill::printLibrary(c.program(), c.program().kernels()), R"(constant float k_v = 2.0;
float shared_f(float x_v, velorin::destination _dst) {
  return x_v * k_v + _dst.coord().x;
}
[[stitchable]] float4 a_f(float4 s_v, float filter_v, velorin::destination _dst) {
  return premultiply(s_v) * shared_f(shared_f(filter_v, _dst), _dst);
}
float onlyHere_f(float x_v, velorin::destination _dst) {
  return x_v + 1.0;
}
[[stitchable]] half4 b_f(hsampler src_v, velorin::destination _dst) {
  float w_v[4] = {};
  w_v[clamp(int(_dst.coord().y), 0, 3)] = 1.0;
  return sample(src_v, float2(shared_f(onlyHere_f(w_v[0], _dst), _dst))) * 0.5h;
}
)");
}
