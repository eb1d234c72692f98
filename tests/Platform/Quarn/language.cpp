// The shading language: its functions against the C library's, its types, and what it refuses.
#include <cmath>

#include "device.h"

TEST(Language, FunctionsAreRight) {
  struct Case {
    const char* call;
    double (*want)(double x, double y);
    float low, high;
    double relative = 4e-7, absolute = 1e-7;
  };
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
      {"sin(x)", [](double x, double) { return std::sin(x); }, -100, 100, 1e-6, 2e-7},
      {"cos(x)", [](double x, double) { return std::cos(x); }, -100, 100, 1e-6, 2e-7},
      {"tan(x)", [](double x, double) { return std::tan(x); }, -1.4f, 1.4f, 1e-6},
      {"asin(x)", [](double x, double) { return std::asin(x); }, -1, 1, 1e-6, 2e-7},
      {"acos(x)", [](double x, double) { return std::acos(x); }, -1, 1, 1e-6, 4e-7},
      {"atan(x)", [](double x, double) { return std::atan(x); }, -50, 50, 1e-6},
      {"atan2(x, y - 2)", [](double x, double y) { return std::atan2(x, y - 2); }, -5, 5, 1e-6, 3e-7},
      {"tanh(x)", [](double x, double) { return std::tanh(x); }, -5, 5, 2e-6, 2e-7},
      {"round(x)", [](double x, double) { return std::round(x); }, -5, 5},
      {"fmod(x, y + 1)", [](double x, double y) { return std::fmod(x, static_cast<float>(y) + 1); }, -9, 9, 1e-6, 1e-6},
      {"fract(x)", [](double x, double) { return x - std::floor(x); }, -9, 9, 1e-6, 1e-6},
      {"smoothstep(-1.0, 1.0, x)",
       [](double x, double) {
         const double t = std::clamp((x + 1) / 2, 0.0, 1.0);
         return t * t * (3 - 2 * t);
       },
       -2, 2, 1e-6, 2e-7},
  };
  std::string source;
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
      const double want = c.want(in[2 * k], in[2 * k + 1]);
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
  const std::vector<float> want = {-inf, 1,   0,   0,      -inf,      1,   0,     -0.f, nan, .5,  1,     -1,
                                   inf,  inf, inf, 3,      nan,       0,   inf,   -inf, nan, nan, nan,   3,
                                   -inf, 1,   0,   1e-40f, 7.643856f, inf, 40000, 3,    nan, 0,   40000, -200};
  const auto got = values<float>(out);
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
  const std::vector<float> want = {1, -2, 3, 4, 7, 2, 531, 642, 5, 11, 17, -24, 14, 1, 1, 0, 8, 3.14159274f, 2.5, 255};
  EXPECT_EQ(values<float>(out), want);
}

TEST(Language, WhatIsWrongIsSaid) {
  const std::string deep(100000, '-');
  std::string elses = "kernel void f(device int* o) { ";
  for (int i = 0; i < 20000; i++) elses += "if (o[0] == " + std::to_string(i) + ") o[1] = 1; else ";
  const std::pair<std::string, const char*> cases[] = {
      {"kernel void f(device float* o) {\n  o[0] = none;\n}",
       "program_source:2:10: error: use of undeclared identifier 'none'"},
      {"int a;\n#line 7 \"mine\"\nkernel void f() { none; }", "mine:7:19: error: use of undeclared identifier 'none'"},
      {"#include \"/etc/passwd\"\n", "'/etc/passwd' file not found"},
      {"#include <stdio.h>\n", "'stdio.h' file not found"},
      {"kernel void f() { asm(\"hlt\"); }", "inline assembly"},
      {"float f(float x) { return x > 0 ? f(x - 1) : 0; } kernel void g(device float* o) { o[0] = f(o[1]); }",
       "calls itself"},
      {"kernel void f(device float* o) { o[0] = " + deep + "1; }", "too long"},
      {elses + "{} }", "too long"},
      {"template<int N> struct A { typedef typename A<N + 1>::t t; }; A<0>::t x;", "depth"},
  };
  for (auto& [source, message] : cases) {
    Ref<BWError> error;
    EXPECT_FALSE(device()->newLibraryWithSource(source, {}, &error)) << source.substr(0, 80);
    EXPECT_NE(error->localizedDescription().find(message), std::string::npos)
        << error->localizedDescription().substr(0, 500);
  }
  Ref<BWError> error;
  EXPECT_FALSE(device()->newLibraryWithSource("", {"-include /etc/passwd"}, &error));
  EXPECT_TRUE(
      device()->newLibraryWithSource("#include <quarn_stdlib>\n#if A != 3\n#error\n#endif\n", {"-w -DA=3"}, &error))
      << error->localizedDescription();

  // A call of what the device does not have is found when the program is made.
  const auto calls =
      library("extern \"C\" int open(const char*, int); kernel void f(device int* o) { o[0] = open(\"/\", 0); }");
  EXPECT_FALSE(device()->newComputePipelineStateWithFunction(calls->newFunctionWithName("f"), &error));
  EXPECT_NE(error->localizedDescription().find("'open'"), std::string::npos) << error->localizedDescription();
}
