/*
 * Checks vectors, which hold a list of floats together with a matrix view of them, and the text
 * forms of vectors and buffers. The first tests build vectors from transforms, rectangles and
 * arrays, then compare both the list and the matrix, since each constructor and clone must fill
 * the two alike. The others compare the short description with the printed form.
 */
#include "values/vector.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Pixway/Half.h"
#include "core/print.h"
#include "values/buffer.h"

using namespace VL;

namespace {

std::vector<float> numbers(const Vector& v) { return {v.values, v.values + v.count}; }

std::string printed(const Object& object) {
  return stream_to_string([&](FILE* stream) { object.print(stream, 0); })->str();
}

std::string described(const Object& object) {
  const std::string text = object.description();
  // Drops the prefix up to the first '>'. Without one, npos + 1 wraps to 0 and the whole text is
  // returned.
  return text.substr(text.find('>') + 1);
}

}  // namespace

TEST(Vector, HoldsAMatrixByRows) {
  const Affine affine(1, 2, 3, 4, 5, 6);
  const Ref<Vector> v = make<Vector>(affine);
  // The translation 5, 6 ends the first two rows, and a last row 0, 0, 1 is added.
  EXPECT_EQ(numbers(*v), (std::vector<float>{1, 3, 5, 2, 4, 6, 0, 0, 1}));
  EXPECT_EQ(v->affine(), affine);
  EXPECT_EQ(v->matrix.m2, 5);
  std::vector<float> padded(12);
  // Each row of three is padded with a zero to four, so 9 values need room for 12.
  EXPECT_EQ(v->copy_to(padded.data()), 12u);
  EXPECT_EQ(padded, (std::vector<float>{1, 3, 5, 0, 2, 4, 6, 0, 0, 0, 1, 0}));
  uint16_t halves[12];
  v->copy_to(halves);
  EXPECT_EQ(PixwayFloatFromHalf(halves[2]), 5);

  const Ref<Vector> withRect = make<Vector>(Affine(2, 0, 0, 2, 0, 0), LXRect{7, 8, 9, 10});
  // Nine matrix values are followed by the four of the rectangle, so its height is at index 12.
  EXPECT_EQ(withRect->count, 13u);
  EXPECT_EQ(withRect->values[12], 10);
  // The type is 1 for a plain scale, 2 for the identity and 0 for the general matrix.
  EXPECT_EQ(withRect->matrix.type, 1);
  EXPECT_EQ(make<Vector>(Affine())->matrix.type, 2);
  EXPECT_EQ(v->matrix.type, 0);
}

TEST(Vector, EveryFormFillsTheMatrix) {
  const double many[20] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
  const Ref<Vector> v = make<Vector>(many, 20);
  // A vector keeps at most 16 values, and the other four are dropped.
  EXPECT_EQ(v->count, 16u);
  EXPECT_EQ(v->matrix.m8, 9);
  const Ref<Vector> four = make<Vector>(1.f, 2.f, 3.f, 4.f);
  EXPECT_EQ(four->matrix.m3, 4);
  four->clone(*v);
  EXPECT_EQ(numbers(*four), numbers(*v));
  EXPECT_EQ(four->matrix.m8, 9);
  // An infinite rectangle is stored as its edges, not as an origin and a size.
  EXPECT_EQ(numbers(*make<Vector>(LXRectInfinite)), (std::vector<float>{-HUGE_VALF, -HUGE_VALF, HUGE_VALF, HUGE_VALF}));
}

TEST(Vector, Texts) {
  const double five[5] = {};
  // The description shows nine values but shortens five to a count. Printing writes them out,
  // drops the brackets around a single value and turns -0 into 0.
  const struct {
    Ref<Vector> vector;
    const char *description, *print;
  } cases[] = {
      {make<Vector>(0.5f), "[0.5]", "0.5"},
      {make<Vector>(1.f, -0.f), "[1 -0]", "[1 0]"},
      {make<Vector>(five, 5), "[5 values]", "[0 0 0 0 0]"},
      {make<Vector>(five, 0), "[]", "[]"},
      {make<Vector>(Affine()), "[1 0 0 0 1 0 0 0 1]", "[1 0 0 0 1 0 0 0 1]"},
  };
  for (auto& c : cases) {
    EXPECT_EQ(described(*c.vector), c.description);
    EXPECT_EQ(printed(*c.vector), c.print);
  }
}

TEST(Buffer, PrintsShortDataWhole) {
  const uint8_t bytes[33] = {1, 171};
  EXPECT_EQ(printed(*make<Buffer>(BWData::withBytes(bytes, 2))), "0x01AB");
  EXPECT_EQ(printed(*make<Buffer>(nullptr)), "0x");
  EXPECT_EQ(described(*make<Buffer>(nullptr)), "[0 bytes]");
  const std::string text = printed(*make<Buffer>(BWData::withBytes(bytes, 33)));
  EXPECT_EQ(text.substr(0, 15), "[len:33 digest:");
  // The prefix has 15 characters, the digest 16, and the bracket closes the text.
  EXPECT_EQ(text.size(), 15u + 16 + 1);
}
