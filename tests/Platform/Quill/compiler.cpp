/*
 * Feeds shader text to the Quill compiler and checks the diagnostics and kernels that come out.
 * Each test, or each row of a table, uses a compiler of its own, loads the standard library first
 * where it needs it, and passes its text to `add`. Diagnostics collect in the compiler over
 * several calls, while their line numbers start again with each added text. Many tests compare the
 * whole list as `line:column text`, so a changed position, order or wording fails them as much as
 * a missing message.
 */
#include "Quill/Compiler.h"

#include <gtest/gtest.h>

using namespace quill;

namespace {

std::string messages(const Compiler& compiler) {
  std::string out;
  for (const Diagnostic& d : compiler.diagnostics())
    out += std::to_string(d.at.line) + ":" + std::to_string(d.at.column) + " " + d.text + "\n";
  return out;
}

std::string repeated(const char* text, int count) {
  std::string out;
  for (int i = 0; i < count; ++i) out += text;
  return out;
}

}  // namespace

TEST(Compiler, ReadsItsStandardLibrary) {
  Compiler c;
  c.addStandardLibrary();
  // Other tests expect exact lists after loading the library, so it must not add messages of its
  // own.
  EXPECT_EQ(messages(c), "");
  EXPECT_TRUE(c.program().kernels().empty());
}

// After a fault the compiler has to pick up again soon enough to report the next one, and one
// fault must not cause further messages. `usesFaultyConstant` uses the broken `k` yet gets no
// message, because the cause was already reported at 1:16.
TEST(Compiler, FindsEveryFaultInOneRun) {
  Compiler c;
  c.addStandardLibrary();
  c.add(R"(const vec3 k = vec3(1.0, 2.0);
float f(float x) { return g(x); }
kernel vec4 a(__sample s, float t) {
  float u = s;
  vec3 v = s.xyz
  v.r = 1;
  s.rr = vec2(1.0);
  return vec4(v, u, t);
}
kernel vec4 usesFaultyConstant(__sample s) { return s * k.x; }
kernel vec4 good(__sample s) { return s.bgra; }
int d( { }
kernel vec4 halfGood(__sample s) { if (s.a > 0.5) return s; }
kernel vec4 endless(__sample s) { return endless(s); }
kernel vec3 wrongResult(__sample s) { for (int i = 0; i < 3; i++) { s += float(i); } break; @ return s.rgb; }
kernel vec4 twiceNamed(__sample s, float s) { return vec4(s); }
kernel vec4 namedLikeAValue(__sample s) { float true = s.r; return s; }
)");
  EXPECT_EQ(messages(c),
            "1:16 these are not the components of 'vec3'\n"
            "2:27 unknown function 'g'\n"
            "4:13 cannot convert 'vec4' to 'float'\n"
            "6:3 expected ';' before 'v'\n"
            "7:4 this cannot be assigned to\n"
            "12:8 expected a type before '{'\n"
            "13:13 not every path of 'halfGood' returns a value\n"
            "14:42 'endless' cannot call itself\n"
            "15:13 a kernel returns vec4, hvec4 or vec2\n"
            "15:86 'break' outside a loop\n"
            "15:93 expected an expression before '@'\n"
            "16:42 redefinition of 's'\n"
            "17:49 expected a name before 'true'\n");
  std::string kernels;
  for (const Function* f : c.program().kernels()) kernels += f->name + " ";
  // A kernel with an error is left out, and so is one that relies on something faulty. `halfGood`
  // stays although a path without a return is reported for it.
  EXPECT_EQ(kernels, "good halfGood ");
}

// Each of these lines stands alone in a function.
TEST(Compiler, ChecksTypes) {
  // An empty message means that the text must compile. Some rows sit right at a limit: a mat4
  // takes 64 bytes, so two arrays of 4096 fill the 512 KB exactly and `c` goes over. In the `for`
  // row the declaration may hold a comma but the step may not.
  const struct {
    const char *text, *message;
  } cases[] = {
      {"int i = 1; float f = i; vec2 v = vec2(i, 2); v *= 2; v = v + i * 0.5;", ""},
      {"hvec4 h = hvec4(0.5); h = h * 0.5 + 1; h.rgb = min(h.rgb, 0.25); vec4 v = h; h = v;", ""},
      {"mat3 m = mat3(1.0); vec3 v = m * vec3(1.0) + vec3(2) * m; m = m * m * 2.0; v = m[1]; v.x = m[1][2];", ""},
      {"ivec2 i = ivec2(1, 2); i = i << 3 | 1; int k = i.x % 2; bool b = i == ivec2(1, 2) && !(k < 3);", ""},
      {"float a[4 * 2]; a[7] = 1.0; for (int i = 0, j = 8; i < j; ++i, --j) a[i] = 0.0;", "expected ')' before ','"},
      {"float a[2]; a[2] = 1.0;", "index 2 is outside 'float[]'"},
      {"float a[0];", "an array has a constant length between 1 and 4096"},
      {"mat4 a[4096], b[4096]; mat3 c[4]; vec4 d;", "the arrays of a function take at most 512 KB"},
      {"int i = 1.5;", "cannot convert 'float' to 'int'"},
      {"vec2 v = vec3(1.0) + vec2(1.0);", "'+' cannot take 'vec3' and 'vec2'"},
      {"vec4 v = vec4(vec2(1.0), 1.0);", "these are not the components of 'vec4'"},
      {"vec2 v; v.z = 1.0;", "'.z' is no part of 'vec2'"},
      {"vec2 v; float f = v.xr;", "'.xr' is no part of 'vec2'"},
      {"const float f = 1.0; f = 2.0;", "this cannot be assigned to"},
      {"float f = 1.0, f = 2.0;", "redefinition of 'f'"},
      {"vec4 s;", "redefinition of 's'"},
      {"float f = 09x;", "'09x' is not a number"},
      {"int i = 017; float f = 08.5;", ""},
      {"int i = 08;", "'08' is not a number"},
      {"int i[2]; i[i[0]++] %= 2;", "beside '%=' an index cannot call or change anything"},
      {"int i = 4294967296;", "'4294967296' is not a number"},
      {"int i = 2654435769u;", "'2654435769u' is not a number; write 0x9E3779B9"},
      {"int i = 0xFu;", "'0xFu' is not a number; write 0xF"},
      {"float f = max(vec2(1.0), vec3(1.0));", "'max' cannot take (vec2, vec3)"},
      {"vec2 v = true ? vec2(1.0) : 1.0;", "'?' cannot choose between 'vec2' and 'float'"},
      {"float f = round(0.5);", "unknown function 'round'; write floor(x + 0.5)"},
      {"float round = 0.5; float f = round;", ""},
      {"s = gl_FragCoord;", "unknown name 'gl_FragCoord'; write destCoord()"},
      {"s = texture2D(1.0);", "'texture2D' cannot take (float); write sample(image, point), in pixels"},
      {"s = sample(s, vec2(1.0));",
       "'sample' cannot take (vec4, vec2); write sample(image, point), where the image is a sampler, not a __sample"},
      {"float f = s.r % 2.0;", "'%' cannot take 'float' and 'float'; write mod(x, y)"},
      {"float4 v = s;", "unknown name 'float4'; write vec4"},
      {"if (1) s.a = 1.0;", "cannot convert 'int' to 'bool'"},
      {"sampler x;", "a variable cannot be of type 'sampler'"},
      {"float f = 1.0; change(f); change(f + 1.0);",
       "'change' changes this argument, which has to be a variable of its type"},
  };
  for (const auto& test : cases) {
    Compiler c;
    // The text becomes the body of `f`, whose parameter `s` the rows use; hence `vec4 s;` is a
    // redefinition. `change` exists for the rows on inout arguments.
    c.add("void change(inout float f) { f += 1.0; }\nvoid f(vec4 s) {" + std::string(test.text) + "}");
    // Only the first message counts here, so a row may cause others after it.
    EXPECT_EQ(c.diagnostics().empty() ? "" : c.diagnostics()[0].text, test.message) << test.text;
    EXPECT_EQ(c.hasErrors(), *test.message != 0);
  }
}

TEST(Compiler, ReplacesMacros) {
  Compiler c;
  c.addStandardLibrary();
  // Macros expand where they are used, so `ONE_` works while `ONE` is defined. `loop` names itself
  // and is replaced once, which leaves `loop + 1.0` after the comma. The error in it is reported
  // at 8:61, where the macro is used. The line continued with a backslash still counts as two.
  // `#if` is refused, but the text after it is still compiled.
  c.add(R"(#extension anything : enable
#define TWICE(x) \
  ((x) + (x))
#define ONE 1.0 /* a comment */
#define ONE_ ONE
#define SIZE samplerSize
#define loop loop + ONE
kernel vec4 new(sampler src, float x) { float f = TWICE(x), loop; return vec4(TWICE(TWICE(ONE_)), f, SIZE(src)); }
#undef ONE
#if 1
const float f = TWICE(1.0, 2.0);
)");
  EXPECT_EQ(messages(c),
            "8:61 expected ';' before '+'\n"
            "10:2 unknown directive '#if'\n"
            "11:17 wrong number of arguments for macro 'TWICE'\n"
            "11:32 expected an expression before ';'\n");
}

TEST(Compiler, KeepsUnitsApart) {
  Compiler c;
  c.addStandardLibrary();
  c.add("#define K 1.0\nfloat f(float x) { return x; } const float k = K;");
  // A new unit forgets the names and macros of the one before, so `f` and `k` can be defined again
  // with other values.
  c.startUnit();
  c.add("float f(float x) { return 2.0 * x; } const float k = 2.0; float g(float x) { return f(k); }");
  EXPECT_EQ(messages(c), "");
  // Continues the second unit: `f` is found, while the macro `K` from the first is gone, so one
  // message is expected.
  c.add("float h(float x) { return f(x) + K; }");
  EXPECT_EQ(messages(c), "1:34 unknown name 'K'\n");
}

// Text that could exhaust the stack or the memory of a careless compiler.
TEST(Compiler, SurvivesHostileText) {
  // Deep enough to overflow the stack if each level of nesting took a recursive call.
  const int n = 20000;
  // Each macro holds the previous one twice, so `m59` would expand to 2^60 numbers from a few
  // short lines.
  std::string bomb = "#define m0 1.0 + 1.0\n";
  for (int i = 1; i < 60; ++i) {
    const std::string before = " m" + std::to_string(i - 1);
    bomb += "#define m" + std::to_string(i) + before + " +" + before + "\n";
  }
  // `chain` is deep instead of wide: each macro leads to just one other. `constants` doubles a
  // value at each step, so c31 = 2^31 already exceeds an int, and c59 is then used as an array
  // length.
  std::string chain = "#define c0 1.0\n", constants = "const int c0 = 1;\n";
  for (int i = 1; i < n; ++i) chain += "#define c" + std::to_string(i) + " c" + std::to_string(i - 1) + "\n";
  for (int i = 1; i < 60; ++i) {
    const std::string before = "c" + std::to_string(i - 1);
    constants += "const int c" + std::to_string(i) + " = " + before + " + " + before + ";\n";
  }
  // Some of these are well formed, such as the balanced parentheses or the long sum, and must
  // still be refused for their size. The text with a zero byte is given its length of 15, since a
  // plain literal would end at that byte.
  const std::string texts[] = {
      "float f() { return " + repeated("(", n),
      "float f() { return " + repeated("(", n) + "1.0" + repeated(")", n) + "; }",
      "float f() { return " + repeated("-", n) + "1.0; }",
      "float f() { return 1.0" + repeated(" + 1.0", n) + "; }",
      "float f(vec4 v) { return v" + repeated(".xyzw", n) + "; }",
      "float f() { return 1.0" + repeated(" ? 1.0 : 1.0", n) + "; }",
      "void f() { float x; " + repeated("x = ", n) + "1.0; }",
      "void f() " + repeated("{", n),
      "void f() { " + repeated("if (true) ; else ", n) + "; }",
      repeated("float f(", n),
      repeated("}", n),
      bomb + "const float f = m59;",
      chain + "const float f = c" + std::to_string(n - 1) + ";",
      "#define F(x) x\nconst float f = " + repeated("F(", n) + "1.0" + repeated(")", n) + ";",
      constants + "float f() { float a[c59]; }",
      "/* no end",
      std::string("float f() { \0 }", 15),
      "#define",
      "#define M(",
      "\xff\xfe __attribute__((a(((",
  };
  for (const std::string& text : texts) {
    Compiler c;
    c.add(text);
    EXPECT_TRUE(c.hasErrors()) << text.substr(0, 60);
    // The number of messages has to be bounded too: 20000 closing braces must not give 20000
    // diagnostics.
    EXPECT_LE(c.diagnostics().size(), 210u) << text.substr(0, 60);
  }
}
