// The shading language: its functions against the C library's, its types, and what it refuses.
#include <cmath>

#include "Basework/Format.h"
#include "device.h"

// Small kernels are compiled from strings, run once per input element, and their output buffers
// are compared with expected values. The numeric tests take these values either from the C
// library, computed in double precision, or from tables written by hand in the order in which the
// kernel writes its results. The last test mostly compiles without running anything: it expects a
// null result and looks for a fragment of the error message. No state passes between the tests
// except the device.
TEST(Language, FunctionsMatchTheCLibrary) {
  struct Case {
    const char* call;
    double (*want)(double x, double y);
    float low, high;
    // The allowed error is |want| * relative + absolute. The absolute part matters where results
    // come near 0; where it is 0, only the relative error counts.
    double relative = 4e-7, absolute = 1e-7;
  };
  // Functions that appear twice, such as log2, have a second, narrower range with stricter limits:
  // near x = 1 the logarithm nears 0, and there an absolute tolerance would hide a large relative
  // error. The arguments of ordinary_power are squares, so the wanted exponents are doubled: (1 /
  // x²)^(5/12) is x^(-2 / 2.4), and |-x²|^(12/5) is x^4.8, which also shows that the sign of the
  // base is ignored. The wanted fmod adds 1 to y as a float, to round the divisor as the kernel
  // does.
  const Case cases[] = {
      {"exp2(x)", [](double x, double) { return std::exp2(x); }, -120, 120, 2e-7, 0},
      {"exp(x)", [](double x, double) { return std::exp(x); }, -10, 10, 2e-6},
      {"log2(x)", [](double x, double) { return std::log2(x); }, 0.001f, 1000},
      {"log2(x)", [](double x, double) { return std::log2(x); }, 0.5f, 2, 3e-7, 0},
      {"log(x)", [](double x, double) { return std::log(x); }, 0.001f, 1000},
      {"log10(x)", [](double x, double) { return std::log10(x); }, 0.001f, 1000},
      {"pow(x, y)", [](double x, double y) { return std::pow(x, y); }, 0.01f, 10, 3e-6},
      {"powr(x, y)", [](double x, double y) { return std::pow(x, y); }, 0.01f, 10, 3e-6},
      {"pow(-x, 3.0)", [](double x, double) { return std::pow(-x, 3); }, 0.01f, 10, 3e-6},
      {"ordinary_power<five_twelfths>(float3(1.0 / (x * x))).y", [](double x, double) { return std::pow(x, -2 / 2.4); },
       0.001f, 20, 8e-7},
      {"ordinary_power<twelve_fifths>(float3(-x * x)).z", [](double x, double) { return std::pow(x, 4.8); }, 0.1f, 300,
       8e-7},
      {"srgb_pieces::at(float3(x)).y",
       [](double x, double) { return x < 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4); }, 0, 1.2f, 2e-6, 0},
      {"linear_pieces::at(float3(x * x)).y",
       [](double x, double) { return x * x < 0.0031308 ? x * x * 12.92 : std::pow(x, 2 / 2.4) * 1.055 - 0.055; }, 0,
       1.2f, 2e-6, 2e-6},
      {"sin(x)", [](double x, double) { return std::sin(x); }, -1000, 1000, 0, 2e-7},
      {"cos(x)", [](double x, double) { return std::cos(x); }, -1000, 1000, 0, 2e-7},
      {"tan(x)", [](double x, double) { return std::tan(x); }, -1.4f, 1.4f, 1e-6},
      {"asin(x)", [](double x, double) { return std::asin(x); }, -1, 1, 1e-6, 2e-7},
      {"acos(x)", [](double x, double) { return std::acos(x); }, -1, 1, 1e-6, 4e-7},
      {"atan(x)", [](double x, double) { return std::atan(x); }, -50, 50, 1e-6},
      {"atan2(x, y - 2)", [](double x, double y) { return std::atan2(x, y - 2); }, -5, 5, 1e-6, 3e-7},
      {"tanh(x)", [](double x, double) { return std::tanh(x); }, -5, 5, 2e-6, 2e-7},
      {"float(max(half(x), 0.5h) * 0.25h)", [](double x, double) { return std::max(x, 0.5) / 4; }, -5, 5, 5e-4},
      {"round(x)", [](double x, double) { return std::round(x); }, -5, 5},
      {"fmod(x, y + 1)", [](double x, double y) { return std::fmod(x, static_cast<float>(y) + 1); }, -9, 9, 1e-6, 1e-6},
      {"fract(x)", [](double x, double) { return x - std::floor(x); }, -9, 9, 1e-6, 1e-6},
      {"smoothstep(-1.0, 1.0, x)",
       [](double x, double) {
         // The range from -2 to 2 also covers both flat ends, where t is clamped to 0 or 1. At x =
         // 0, t is 0.5 and the result 0.5.
         const double t = std::clamp((x + 1) / 2, 0.0, 1.0);
         return t * t * (3 - 2 * t);
       },
       -2, 2, 1e-6, 2e-7},
  };
  std::string source;
  // One library holds a kernel for each case, f0, f1 and so on, so the source is compiled once and
  // only the pipelines are made one by one.
  for (size_t i = 0; i < std::size(cases); i++)
    source +=
        "kernel void f" + std::to_string(i) +
        "(constant float2* in [[buffer(0)]], device float* out [[buffer(1)]], uint i [[thread_position_in_grid]]) {"
        " float x = in[i].x, y = in[i].y; out[i] = " +
        cases[i].call + "; }\n";
  const auto functions = library(source);
  for (size_t i = 0; i < std::size(cases); i++) {
    const Case& c = cases[i];
    constexpr int n = 1001;
    std::vector<float> in;
    // x runs from low to high with both ends included, as k / (n - 1) reaches 1. y starts at 0 and
    // stays below 3, its last value being 3000 / 1001. So y + 1, the divisor of fmod, is at least
    // 1, and y - 2 in atan2 takes both signs.
    for (int k = 0; k < n; k++) in.insert(in.end(), {c.low + (c.high - c.low) * k / (n - 1), 3.f * k / n});
    auto out = buffer(std::vector<float>(n));
    run([&](QRNComputeCommandEncoder& e) {
      e.setComputePipelineState(pipeline(functions->newFunctionWithName("f" + std::to_string(i))));
      e.setBuffer(buffer(in), 0, 0);
      e.setBuffer(out, 0, 1);
      e.dispatchThreads({n, 1, 1}, {64, 1, 1});
    });
    const auto got = values<float>(out);
    for (int k = 0; k < n; k++) {
      // The wanted value is computed from the rounded floats that the kernel reads, so rounding of
      // the inputs doesn't count as an error of the function.
      const double want = c.want(in[2 * k], in[2 * k + 1]);
      // For exp(10), about 22026, the limit is about 0.044. The first value beyond its limit ends
      // the whole test, including the cases that follow.
      ASSERT_NEAR(got[k], want, std::abs(want) * c.relative + c.absolute)
          << c.call << " of " << in[2 * k] << ", " << in[2 * k + 1];
    }
  }
}

TEST(Language, SpecialNumbers) {
  const float inf = INFINITY, nan = NAN;
  const std::vector<float> in = {0, -0.f, -1, inf, -inf, nan, 1e-40f, 200, -200};
  auto out = buffer(std::vector<float>(in.size() * 4));
  run([&](QRNComputeCommandEncoder& e) {
    e.setComputePipelineState(pipeline(R"(
kernel void f(constant float* in, device float4* out, uint i [[thread_position_in_grid]]) {
  float x = in[i]; out[i] = float4(log2(x), exp2(x), pow(x, 2.0), min(x, 3.0));
})",
                                       "f"));
    e.setBuffer(buffer(in), 0, 0);
    e.setBuffer(out, 0, 1);
    e.dispatchThreads({in.size(), 1, 1}, {32, 1, 1});
  });
  // Four results for each input, in the order of `in`. min(nan, 3) gives the number, 3. The
  // denormal 1e-40 counts as zero for log2, which gives -inf, yet min must hand it on unchanged.
  // 2^200 is too large for a float and becomes inf, while 2^-200 becomes 0.
  const std::vector<float> want = {-inf, 1,   0,   0,      -inf,      1,   0,     -0.f, nan, .5,  1,     -1,
                                   inf,  inf, inf, 3,      nan,       0,   inf,   -inf, nan, nan, nan,   3,
                                   -inf, 1,   0,   1e-40f, 7.643856f, inf, 40000, 3,    nan, 0,   40000, -200};
  const auto got = values<float>(out);
  // NaN equals nothing, not even itself, and the difference of two equal infinities is NaN, so
  // both need checks of their own. A wanted 0 leaves no tolerance, but 0 and -0 pass for each
  // other.
  for (size_t i = 0; i < want.size(); i++)
    if (std::isnan(want[i]))
      EXPECT_TRUE(std::isnan(got[i])) << i;
    else if (std::isinf(want[i]))
      EXPECT_EQ(got[i], want[i]) << i;
    else
      EXPECT_NEAR(got[i], want[i], std::abs(want[i]) * 1e-6) << i;
}

TEST(Language, TypesConvertByElement) {
  auto out = buffer(std::vector<float>(20));
  run([&](QRNComputeCommandEncoder& e) {
    e.setComputePipelineState(pipeline(R"(
constant float3x2 kMatrix = float3x2(float2(1, 2), float2(3, 4), float2(5, 6));
kernel void f(device float* out) {
  int4 i = int4(1, -2, 3, 4);
  float4 a = (float4)i, b = static_cast<float4>(i), c = float4(float3(uchar3(7.9)), half2(0.5h, 2.0h).y);
  float2 d = kMatrix * float3(1, 10, 100);
  float3 v = float2(1, 2) * kMatrix;
  float3x3 m = float3x3(2.0) * float3x3(1, 2, 3, 4, 5, 6, 7, 8, 10);
  float r[] = {a.x, a.y, b.z, b.w, c.x, c.w, d.x, d.y, v.x, v.y, v.z, determinant(m), transpose(m)[0].z,
               select(1.0, 2.0, a.x < a.y), any(a < 0.0) ? 1.0 : 0.0, all(a < 0.0) ? 1.0 : 0.0, float(popcount(255u)),
               as_type<float>(0x40490fdbu), max(1, 2.5), float(clamp(300, 0, 255))};
  for (int k = 0; k < 20; k++) out[k] = r[k];
})",
                                       "f"));
    e.setBuffer(out, 0, 0);
    e.dispatchThreads({1, 1, 1}, {1, 1, 1});
  });
  // kMatrix has three columns of two rows, so kMatrix * (1, 10, 100) is 1 + 30 + 500 = 531 and 2 +
  // 40 + 600 = 642. With the vector on the left, each column gives a dot product: 1 + 4 = 5, 3 + 8
  // = 11, 5 + 12 = 17. Doubling a 3x3 matrix multiplies its determinant by 8, from -3 to -24.
  // select takes its second argument only if the condition holds; 1 < -2 doesn't, so it gives 1.
  const std::vector<float> want = {1, -2, 3, 4, 7, 2, 531, 642, 5, 11, 17, -24, 14, 1, 1, 0, 8, 3.14159274f, 2.5, 255};
  EXPECT_EQ(values<float>(out), want);
}

// `n` must not be negative, since the loop ends only when it counts down to 0.
static std::string times(int n, std::string_view text) {
  std::string all;
  while (n--) all += text;
  return all;
}

TEST(Language, ReportsErrors) {
  const auto body = [](const std::string& text) { return "kernel void f(device int* o) { " + text + " }"; };
  // Each macro names the one before it twice, so 51 short lines make A50 expand A0 2^50 times,
  // although A0 itself is empty.
  std::string doubling = "#define A0\n";
  for (int i = 0; i < 50; i++) doubling += bwFormat("#define A%d A%d A%d\n", i + 1, i, i);
  // Each source is paired with a fragment of the message that it must cause. Several sources are
  // short but grow exponentially: g<40> calls g<39> twice and so on, which makes about 2^40 calls
  // from 41 functions, and B<50, int> has two different bases at each level. Limits on depth alone
  // wouldn't stop these. Others are long or deeply nested as written, such as a million `!`. The
  // large array takes 80 MB, far above the 512 KB in its message.
  const std::pair<std::string, const char*> cases[] = {
      {"kernel void f(device float* o) {\n  o[0] = none;\n}",
       "program_source:2:10: error: use of undeclared identifier 'none'"},
      {"int a;\n#line 7 \"mine\"\nkernel void f() { none; }", "mine:7:19: error: use of undeclared identifier 'none'"},
      {"[[stitchable]] void f(int) {}\n[[stitchable]] void f(float) {}",
       ":2:21: error: the library has a function 'f'"},
      // Programs can't read files or contain machine code.
      {"#include \"/etc/passwd\"\n", "'/etc/passwd' file not found"},
      {"#include <stdio.h>\n", "'stdio.h' file not found"},
      {"constant char t[] = {\n#embed \"/etc/passwd\"\n};", "'/etc/passwd' file not found"},
      {"#if !__has_include(\"/etc/passwd\") && !__has_embed(\"/etc/passwd\")\n#error unseen\n#endif", "unseen"},
      {"asm(\".incbin \\\"/etc/passwd\\\"\");", "inline assembly"},
      {body("asm(\"hlt\");"), "inline assembly"},
      {body("((void (*)())o)();"), "through a pointer"},
      {"#pragma clang __debug crash\n_Pragma(\"clang __debug overflow_stack\")\n#error alive", "alive"},
      // Endless recursion and expansion are refused: calls, templates, macros, nesting.
      {"int g(int x) { return x > 0 ? g(x - 1) : 0; }" + body("o[0] = g(o[1]);"), "calls itself"},
      {"struct A { virtual int g(A* a) { return a->g(this) + 1; } };" + body("A a; *o = a.g(&a);"),
       "through a pointer"},
      {"template<int N> int g(int x) { if constexpr (N) return g<N - 1>(x) * g<N - 1>(x + 1); else return x; }" +
           body("*o = g<40>(*o);"),
       "too long with all that it calls"},
      {"template<int N> struct A { typedef typename A<N + 1>::t t; }; A<0>::t x;", "depth"},
      {"template<int, class> struct P; template<int N, class T> struct B : B<N - 1, P<0, T>>, B<N - 1, P<1, T>> {};"
       "template<class T> struct B<0, T> {}; B<50, int> b;",
       "too many instances"},
      {doubling + "A50", "grow too long"},
      {"#define D(x) x x\n" + times(40, "D(") + ";" + times(40, ")"), "grow too long"},
      {"#define D(x) x\n" + times(50000, "D(") + times(50000, ")"), "grow too long"},
      {"#if " + times(1000000, "!") + "1\n#endif", "too deeply"},
      {body(times(20000, "if (o[0] == 1) {} else ") + "{}"), "too deeply"},
      {body("o[0] = 1" + times(100000, " + quarn::min(o[1], 1)") + ";"), "too long"},
      {body("o[0]" + times(100000, ", 1") + ";"), "too long"},
      {body("int t[20000000]; t[o[0]] = 1; o[1] = t[o[2]];"), "more than 512 KB"},
      {body("int t[o[0]]; t[o[0]] = 1; o[1] = t[o[2]];"), "no constant"},
  };
  // Sources and messages are cut in the output, because some sources are longer than a million
  // characters.
  for (auto& [source, message] : cases) {
    Ref<BWError> error;
    EXPECT_FALSE(device()->newLibraryWithSource(source, {}, &error)) << source.substr(0, 80);
    EXPECT_NE(error->localizedDescription().find(message), std::string::npos)
        << error->localizedDescription().substr(0, 500);
  }
  Ref<BWError> error;
  // An option that includes a file is refused, while a definition passes and takes effect: the
  // #error below is skipped only if A is 3.
  EXPECT_FALSE(device()->newLibraryWithSource("", {"-include /etc/passwd"}, &error));
  EXPECT_TRUE(
      device()->newLibraryWithSource("#include <quarn_stdlib>\n#if A != 3\n#error\n#endif\n", {"-w -DA=3"}, &error))
      << error->localizedDescription();

  // Long tables don't count as long statements. Functions may be declared before they are defined.
  EXPECT_EQ(library("constant int t[] = {" + times(9000, "-1, ") + "};" +
                    "namespace { [[stitchable]] int f(int); [[stitchable]] int f(int i) { return t[i]; } }")
                ->functionNames(),
            std::vector<std::string>{"f"});

  // Calls of functions that the device doesn't have fail when the pipeline is created.
  const auto calls =
      library("extern \"C\" int open(const char*, int); kernel void f(device int* o) { o[0] = open(\"/\", 0); }");
  // library() has already expected this source to compile, so the failure belongs to this step,
  // and its message must quote the function's name.
  EXPECT_FALSE(device()->newComputePipelineStateWithFunction(calls->newFunctionWithName("f"), &error));
  EXPECT_NE(error->localizedDescription().find("'open'"), std::string::npos) << error->localizedDescription();
}
