/*
 * Builds small programs node by node, runs them on the processor and compares the bytes they
 * write. A program is put together first, with textures, transforms and constants as inputs of its
 * nodes; finish() takes the node with the resulting colour, and run() then renders a rectangle
 * into a picture. The last argument of run() chooses between whole rows and single pixels, and
 * both ways have to agree. The last test prints a program instead of running it.
 */
#include <gtest/gtest.h>

#include <functional>

#include "core/print.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "kernel/swizzles.vlkl.h"
#include "software/dag-descriptor.h"
#include "support/software-program.h"
#include "test-software/forms.vlkl.h"

namespace VL {
namespace {

TEST(SoftwareDAG, CopiesItsInput) {
  // The two formats store red and blue in opposite order, so byte 0 of a source pixel has to
  // arrive at byte 2, while alpha stays at byte 3. A plain copy of the memory would fail.
  Pixels from(kVLFormatRGBA8, 300, 20), to(kVLFormatBGRA8, 300, 20);
  from.fill(1);
  Program p;
  p.finish(p.add(builtin::read_pixel(), {p.texture(from), p.transform(kSame), kPlace}));
  p.run({0, 0, 300, 20}, to, true);
  for (size_t i = 0; i < from.bytes.size(); i += 4) {
    ASSERT_EQ(from.bytes[i], to.bytes[i + 2]);
    ASSERT_EQ(from.bytes[i + 3], to.bytes[i + 3]);
  }
  // Writes nothing outside the rectangle.
  Pixels part(kVLFormatBGRA8, 300, 20);
  p.run({130, 3, 140, 8}, part, true);
  for (int y = 0; y < 20; y++)
    for (int x = 0; x < 300; x++) {
      // 1200 is the length of a row: 300 pixels of 4 bytes.
      const size_t i = size_t(y) * 1200 + size_t(x) * 4;
      // The rectangle is x, y, width and height, so it covers columns 130 to 269 and rows 3 to 10.
      // The untouched rest must still be 0.
      ASSERT_EQ(part.bytes[i + 3], x >= 130 && x < 270 && y >= 3 && y < 11 ? to.bytes[i + 3] : 0) << x << " " << y;
    }
}

TEST(SoftwareDAG, Luma420) {
  Pixels luma(kVLFormatR8, 4, 2), chroma(kVLFormatRG8, 2, 1), to(kVLFormatRGBAf, 4, 2);
  for (int i = 0; i < 8; i++) luma.bytes[size_t(i)] = uint8_t(i * 30);
  chroma.bytes = {51, 102, 153, 204};
  chroma.sampler.write({0, 0}, {0.2f, 0.4f, 0, 0});
  chroma.sampler.write({1, 0}, {0.6f, 0.8f, 0, 0});
  Program p;
  p.finish(p.add(builtin::read_pixel_420(),
                 {p.texture(luma), p.transform(kSame), p.texture(chroma), p.slot(vec2{0.5, 0.5}), kPlace}));
  for (bool rows : {false, true}) {
    p.run({0, 0, 4, 2}, to, rows);
    // The centre of pixel (2, 1). Its luma is byte 1 * 4 + 2 = 6, with the value 6 * 30 = 180. The
    // chroma transform halves the place to x = 1.25, between the chroma centres at 0.5 and 1.5,
    // which gives 0.2 + 0.75 * 0.4 = 0.5.
    const vec4 c = to.sampler.read(vec2{2.5, 1.5});
    EXPECT_NEAR(c.x, 180 / 255.0, 1e-6);
    EXPECT_NEAR(c.y, 0.5, 1e-6);  // three quarters of the way from 0.2 to 0.6
    EXPECT_EQ(c.w, 1);
  }
}

// Programs of every kind: rows and pixels give the same bytes.
TEST(SoftwareDAG, RowsReturnTheSameBytesAsSinglePixels) {
  Pixels a(kVLFormatRGBA8, 211, 40), b(kVLFormatRGBAh, 190, 37);
  a.fill(1), b.fill(2);
  // Both matrices are written row by row, with the offset as the third value of a row. The
  // fractional offsets make reads fall between pixels, where rounding could differ between the two
  // forms.
  const mat3 turned{0.9f, 0.2f, -3, -0.2f, 0.9f, 11, 0, 0, 1, 0}, moved{1, 0, 2.25f, 0, 1, -1.5f, 0, 0, 1, 1};
  const auto read = [](Program& p, const Pixels& from, const mat3& m, Input place = kPlace) {
    return p.add(builtin::read_pixel(), {p.texture(from), p.transform(m), place});
  };
  const struct {
    const char* name;
    std::function<Input(Program&)> build;
  } programs[] = {
      {"color chain",
       [&](Program& p) {
         Input c = p.add(builtin::srgb_to_linear(), {read(p, a, kSame)});
         c = p.add(_vl_colormatrix3x3.software(),
                   {c, p.slot(vec3{0.9f, 0.1f, 0}), p.slot(vec3{0, 1, 0}), p.slot(vec3{0, 0.2f, 0.7f}), kPlace});
         c = p.add(_vl_crop.software(), {c, p.slot(vec4{-2.25f, -1.5f, 180, 33}), p.slot(vec2{1, 1}), kPlace});
         return p.add(builtin::linear_to_srgb(), {c});
       }},
      {"warp of two pictures",
       [&](Program& p) {
         const Input place =
             p.add(_vl_affine.software(), {p.slot(vec4{0.9f, 0.1f, 3, 0}), p.slot(vec4{-0.1f, 1.1f, 2, 0}), kPlace});
         // Only the first picture is read at the warped place; the second uses the plain one with
         // its own transform. The program so has two different places in use at once.
         const Input first = read(p, a, kSame, place), second = read(p, b, moved);
         return p.add(_vl_combine_rg.software(), {first, second, kPlace});
       }},
      {"general kernel",
       [&](Program& p) {
         return p.add(_test_taps.software(), {p.sampler(b, turned), p.slot(vec2{1.25f, 0.5f}), kPlace});
       }},
      // The second colour is the result of another node, but the row form only takes constants.
      {"colour without a row form for its inputs",
       [&](Program& p) {
         const Input first = read(p, a, moved), second = read(p, b, kSame);
         return p.add(_test_position.software(), {first, p.add(_vl_bgra.software(), {second, kPlace}), kPlace});
       }},
      {"function without a row form",
       [&](Program& p) {
         // A copy, so that removing the row form doesn't change the kernel for other programs.
         SWFunction f = _vl_to_YCbYCr_as_rg8.software();
         f.row = nullptr;
         return p.add(f, {read(p, a, kSame), kPlace});
       }},
  };
  for (const auto& program : programs) {
    Program p;
    // Argument 0 is the input of _vl_init_destcoord, as the listing in the last test shows. A
    // transform with an offset makes sure that both forms apply it.
    p.arguments[0].transform = {1, 0, 0.5f, 0, 1, 1, 0, 0, 1, 0};
    p.finish(program.build(p));
    Pixels rows(kVLFormatRGBAh, 200, 33), pixels(kVLFormatRGBAh, 200, 33);
    // The rectangle leaves out the first column and the first two rows, but reaches the last ones:
    // 1 + 199 = 200 and 2 + 31 = 33.
    p.run({1, 2, 199, 31}, rows, true);
    p.run({1, 2, 199, 31}, pixels, false);
    EXPECT_EQ(rows.bytes, pixels.bytes) << program.name;
    // Two pictures that were both left empty would be equal too, so the result is also compared
    // with an untouched one.
    EXPECT_NE(rows.bytes, Pixels(kVLFormatRGBAh, 200, 33).bytes) << program.name;
  }
}

TEST(SoftwareDAG, PrintsItsFunctions) {
  Pixels a(kVLFormatRGBA8, 4, 4);
  Program p;
  const Input sampler = p.sampler(a, kSame);
  // In the listing, index 0 belongs to the destination, as a buffer for its transform and as the
  // texture that is written. The sampler then takes 1 for its texture and 2 for its matrix, and
  // this constant gets 3. Nodes have their own count, in which #0 is the destination coordinate.
  const Input c = p.add(_test_taps.software(), {sampler, p.slot(vec2{}), kPlace});
  p.finish(p.add(builtin::linear_to_srgb(), {c}));
  const auto text = stream_to_string([&](FILE* f) { p.dag.print(f); });
  EXPECT_EQ(text->str(),
            "// Software DAG Functions\n"
            "#0 = _vl_init_destcoord(Buffer[0])\n"
            "#1 = _vl_sampler_builder( Texture[1], Buffer[2])\n"
            "#2 = _test_taps( #1, Buffer[3], #0)\n"
            "#3 = _vl_linear_to_srgb( #2)\n"
            "#4 = _vl_write_pixel( Texture[0], #3, ThreadPosition)\n\n");
}

}  // namespace
}  // namespace VL
