/*
 * Builds small graphs of kernels, reads, samplers and uniforms and compares the program text that
 * comes out of them with expected lines. Graph owns the graph under test and counts the image and
 * uniform indices; a test connects nodes from the leaves up and passes the root to text(), which
 * parses the graph before it synthesizes main. The type given there selects the language: 0 for
 * GLSL, 1 for OpenCL C, 2 for Metal. OpenCL text is also handed to expectValidOpenCL.
 */
#include <gtest/gtest.h>

#include <string>

#include "Quill/Compiler.h"
#include "Quill/quill.h"
#include "support/opencl.h"

namespace {

// The position is a row vector on the left of the matrix. The parameters are in the order in which
// Graph::read() adds its children: image, position, matrix.
constexpr const char* kRead =
    "vec4 _read_pixel(sampler2D image, vec2 c, mat3 m){ return texture2D(image, (vec3(c, 1.0) * m).xy);}";

// The member initializer creates g before the constructor body runs, so the library can be added
// there, ahead of the nodes that a test makes.
struct Graph {
  Graph() { quill_filter_addLibraryFunction(g, std::string(quill::Compiler::standardLibrary()).c_str()); }
  ~Graph() { quill_filter_destroyGraph(g); }
  // The order of the children is the order of the kernel's arguments. The parent is returned so
  // that calls can be nested. A braced list is evaluated from left to right, so in {g.read(),
  // g.uniform(5)} the read takes its indices first.
  quill_node* with(quill_node* parent, std::initializer_list<quill_node*> children) {
    for (quill_node* c : children) quill_filter_addChild(g, parent, c);
    return parent;
  }
  // Values and matrices share one counter. After a read has taken 0 for its matrix, which is
  // printed as _t0, the next value is _u1.
  quill_node* uniform(int code) { return quill_filter_createUniform(g, uniforms++, code); }
  quill_node* read() {
    quill_node* image = quill_filter_createImage(g, images++, false);
    return with(quill_filter_createSampleTransform(g, kRead),
                {image, quill_filter_createUsePosition(g), quill_filter_createTransformMatrix(g, uniforms++)});
  }
  // The order matters: the root has to be known before parsing, and main is synthesized from the
  // parsed nodes under the name set just before.
  std::string text(quill_node* root, int type) {
    quill_filter_assignRoot(g, root);
    quill_filter_parseNodesInGraph(g);
    quill_filter_setMainEntryPointName(g, "vl_test");
    quill_filter_synthesizeMainInGraphOfType(g, type);
    // A graph that can't be synthesized gives null, from which no std::string may be made. It
    // becomes an empty text, which the test of faulty kernels expects.
    const char* s = quill_filter_getStringForGraphWithOptions(g, type == 1 ? 5 : 0);
    return s ? s : "";
  }
  quill_graph* g = quill_filter_createGraph();
  int uniforms = 0, images = 0;
};

// Cuts off the functions printed before the part of interest. Without a match the result is empty,
// so a comparison fails with a readable message where substr would throw.
std::string from(const std::string& text, const char* start) {
  const size_t i = text.find(start);
  return i == text.npos ? "" : text.substr(i);
}

}  // namespace

// A warp changes the position of the reads below it. A read is computed once for each position.
TEST(Graph, ComputesEachNodeOncePerPosition) {
  Graph g;
  quill_node* read = g.read();
  quill_node* update = quill_filter_createPositionUpdate(g.g);
  quill_filter_setPositionUpdatePosition(
      update,
      g.with(quill_filter_createCoordinateTransform(g.g, "vec2 zoom(float z) { return _dc * z; }"), {g.uniform(0)}));
  // The continuation is evaluated at the position that the update computes, here the result of
  // zoom.
  quill_filter_setPositionUpdateContinuation(update, read);
  quill_node* root = g.with(quill_filter_createKernel(g.g, "vec4 mix3(vec4 a, vec4 b, vec4 c) { return a + b * c; }"),
                            {read, update, read});
  // The read is used three times but called twice: r1 at p0 serves as both a and c, and r2 is the
  // read at p1. _dc is set to p0 before zoom_f runs because zoom reads it.
  EXPECT_EQ(from(g.text(root, 0), "uniform"), R"(uniform lowp sampler2D _i0;
uniform highp mat3 _t0;
uniform highp float _u1;
void main() {
  vec4 r1 = _read_pixel_f(_i0, p0, _t0);
  _dc = p0;
  vec2 p1 = zoom_f(_u1);
  vec4 r2 = _read_pixel_f(_i0, p1, _t0);
  vec4 r0 = mix3_f(r1, r2, r1);
  gl_FragColor = r0;
}
)");
}

// Both kernels define k, h and f. The constants 2.0 and 1.0 show which definition a name belongs
// to: the outer kernel keeps the plain suffixes, the inner one gets _2, and the uses in the bodies
// have to follow their own definitions.
TEST(Graph, KeepsKernelsOfOneNameApart) {
  Graph g;
  quill_node* inner =
      g.with(quill_filter_createKernel(
                 g.g, "const float k = 1.0; float h(float x) { return x * k; } vec4 f(vec4 s) { return s * h(1.0); }"),
             {g.read()});
  quill_node* outer =
      g.with(quill_filter_createKernel(
                 g.g, "const float k = 2.0; float h(float x) { return x * k; } vec4 f(vec4 s) { return s * h(1.0); }"),
             {inner});
  const std::string text = g.text(outer, 0);
  for (const char* part : {"const float k_v = 2.0;", "const float k_2 = 1.0;", "return x_v * k_v;", "return x_v * k_2;",
                           "s_v * h_f(1.0)", "s_v * h_2(1.0)", "r0 = f_f(r1);", "r1 = f_2(r2);"})
    EXPECT_NE(text.find(part), text.npos) << part << "\n" << text;
}

TEST(Graph, ReturnsNoTextForFaultyKernels) {
  {
    Graph g;
    // The capture has to begin before text() runs, since the message is written to stderr on the
    // way.
    testing::internal::CaptureStderr();
    EXPECT_EQ(g.text(quill_filter_createKernel(g.g, "vec4 f() { return 1.0; }"), 0), "");
    // The 42 characters end after "in ", so what follows isn't compared. Column 19 is where 1.0
    // begins in the kernel.
    EXPECT_EQ(testing::internal::GetCapturedStderr().substr(0, 42), "1:19: cannot convert 'float' to 'vec4'\nin ");
  }
  Graph g;
  // The kernel compiles by itself but has a parameter and no child to fill it.
  EXPECT_EQ(g.text(quill_filter_createKernel(g.g, "vec4 f(vec4 s) { return s; }"), 0), "") << "an argument is missing";
}

// The kernel uses all features of the language.
TEST(Graph, WritesValidOpenCL) {
  Graph g;
  // In the for loop, the locals sample and change bear the names of functions. They hide these
  // only inside the loop, and sample is called again after it.
  quill_node* root = quill_filter_createKernel(g.g, R"(
const float one = 1.0; const vec3 two = vec3(one, 2.0, 3.0);
void change(inout vec4 a, out float b) { a.r += 1.0; b = a.r; a *= b; }
vec4 all(vec4 s, sampler image, hsampler h, mat3 m, mat2 q, mat4 w, int n, half hh, sampler2D table) {
  mat3 k = m * mat3(1.0) * mat3(two, two, two) * 2.0;
  mat2 z; z[0] = vec2(1.0); z = q;
  vec3 v = k * s.rgb + s.rgb * k; v[1] = v[n]; v.x = k[n][1];
  vec4 x = w * s; float f;
  change(x, f);
  ivec2 i = ivec2(n, 3) % 2; i.x = i.x | 1;
  if (i == ivec2(1) && !(f > 1.0)) x = -x; else if (f < 0.0) x = - -x;
  bool b = v != two;
  hvec4 y = hvec4(hh * 0.5); y = min(y, 0.5) + 1;
  s = premultiply(y) + unpremultiply(s) + vec4(i, vec2(i)) + vec4(float(n), 0x10, 1, 1.);
  float a[4]; vec4 c[8 * 2]; a[n] = 1.0; c[2].xy = vec2(a[n], f);
  do { f -= 0.1; if (f < 0.5) continue; else break; } while (f > 0.0);
  while (b) { b = false; }
  for (int filter = 0; filter < 3; ++filter) { float sample = 1.0, change = f; s.a = b ? sample : change; }
  s += gatherX(image, destCoord()) + sample(h, samplerCoord(h)) + texture2D(table, samplerSize(image));
  writeImage(s, writeCoord());
  return mod(s, 0.5) + reflect(s, x) + refract(s, x, 0.5) + lessThan(s, x) + vec4(mat3(w)[0], atan(1.0, f)) + fract(c[n]);
})");
  // The nine children match the nine parameters by position. The sampler made with true stands for
  // the hsampler. The image indices 1 to 3 are written out because read() has already taken 0.
  g.with(root,
         {g.read(), quill_filter_createSampler(g.g, 1, false), quill_filter_createSampler(g.g, 2, true), g.uniform(5),
          g.uniform(12), g.uniform(6), g.uniform(7), g.uniform(16), quill_filter_createImage(g.g, 3, false)});
  // With the constants (1, 0, 1/257, 256/257), xxxy is (1, 1, 1, 0) and yyyx is (0, 0, 0, 1). A
  // pixel gets red and blue exchanged and an alpha of 0 + 1 = 1.
  quill_filter_setSamplerSwizzleMask(g.g, ".bgra * _vl_constants.xxxy + _vl_constants.yyyx");
  quill_filter_setSamplerNeedsSRGBToLinear(g.g);
  // The swizzle mask refers to _vl_constants, so their definition is put in front of the text.
  expectValidOpenCL("static constant float4 _vl_constants = (float4)(1.0,0.0,1.0/257.0,256.0/257.0);\n" +
                    g.text(root, 1));
}

// All functions that lead to `writeImage` get the destination as additional arguments.
TEST(Graph, LetsAKernelWriteItsDestination) {
  // half_ writes nothing, two writes, and k does both itself and through two. This shows which
  // functions get which additional arguments.
  constexpr const char* kernel = R"(
float half_(float x) { return x * 0.5; }
void two(vec4 s, vec2 p) { writeImage(s * half_(2.0), p); writePixel(1, 2, 3, 4, p + float(writeImageWidth())); }
vec4 k(vec4 s) { two(s, writeCoord()); writeImagePlane(s, writeCoord() * 0.5); return s; })";
  // In OpenCL, half_ gets only _dc, while two also gets both images and the write location. GLSL
  // has no such arguments. Types 0 and 2 have three parts, so their fourth pointer is null and is
  // skipped below.
  const struct {
    int type;
    const char* parts[4];
  } cases[] = {
      {0, {"gl_FragData[0] = c", "void two_f(vec4 s_v, vec2 p_v) {", " r0 = k_f(r1);\n}"}},
      {1,
       {"vl_test(write_only image2d_t out, write_only image2d_t out1, float4 outputRect",
        "float half__f(float x_v, float2 _dc) {",
        "two_f(s_v, writeCoord(_dc), _dc, _outputTexture, _outputTexturePlane, _writeLoc);",
        "k_f(r1, p0, out, out1, _writeLoc);\n}"}},
      {2,
       {"vl_test(texture2d<float, access::write> outputTexture, texture2d<float, access::write> outputTexture1, ",
        "two_f(s_v, writeCoord(_dc), _dc, _outputTexture, _outputTexturePlane, _wc);",
        "k_f(r1, p0, outputTexture, outputTexture1, _wc);\n}"}},
  };
  for (const auto& c : cases) {
    Graph g;
    quill_filter_setKernelWritesDestination(g.g);
    const std::string text = g.text(g.with(quill_filter_createKernel(g.g, kernel), {g.read()}), c.type);
    for (const char* part : c.parts)
      if (part) EXPECT_NE(text.find(part), text.npos) << part << "\n" << text;
    if (c.type == 1) expectValidOpenCL(text);
  }
}

TEST(Graph, PutsImagesIntoTheSamplersArrays) {
  Graph g;
  quill_filter_setImagesInArrays(g.g);
  quill_node* sampler = quill_filter_createSampler(g.g, g.images++, false);
  // The read is put together by hand so that image and matrix both have index 1. Graph::read()
  // would take the matrix index from the uniform counter, which is still 0.
  quill_node* read = g.with(quill_filter_createSampleTransform(g.g, kRead),
                            {quill_filter_createImage(g.g, 1, false), quill_filter_createUsePosition(g.g),
                             quill_filter_createTransformMatrix(g.g, 1)});
  quill_node* root =
      g.with(quill_filter_createKernel(g.g, "vec4 k(sampler a, vec4 b) { return sample(a, samplerCoord(a)) * b; }"),
             {sampler, read});
  // The arrays have two elements, for the indices 0 and 1. The sampler parameter turns into three
  // arguments with the same index: image, transform and extent.
  EXPECT_EQ(from(g.text(root, 0), "uniform"), R"(uniform highp sampler2D _samplers [2];
uniform highp mat3 _transforms [2];
uniform highp vec4 _extents [2];
void main() {
  vec4 r1 = _read_pixel_f(_samplers[1], p0, _transforms[1]);
  _dc = p0;
  vec4 r0 = k_f(_samplers[0], _transforms[0], _extents[0], r1);
  gl_FragColor = r0;
}
)");
}
