/*
 * Holds up to sixteen numbers and writes them out in the layout that kernels expect. The
 * constructors go through set(), which fills the floats, zeroes the rest and derives the matrix
 * from the first nine, so the three always agree. Integer arguments are also kept exactly in
 * `whole`, which the other constructors leave at zero.
 */
#include "values/vector.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "Pixway/Half.h"
#include "core/print.h"

namespace VL {

Vector::Vector(float x) { set({x}); }
Vector::Vector(float x, float y) { set({x, y}); }
Vector::Vector(float x, float y, float z) { set({x, y, z}); }
Vector::Vector(float x, float y, float z, float w) { set({x, y, z, w}); }
Vector::Vector(const LXRect& r) {
  if (LXRectIsInfinite(r))
    set({-HUGE_VAL, -HUGE_VAL, HUGE_VAL, HUGE_VAL});
  else
    set({r.x, r.y, r.width, r.height});
}
// A translation by (5, 7) is stored as 1 0 5, 0 1 7, 0 0 1.
Vector::Vector(const Affine& m) { set({m.a, m.c, m.tx, m.b, m.d, m.ty, 0, 0, 1}); }
Vector::Vector(const Affine& m, const LXRect& r) {
  set({m.a, m.c, m.tx, m.b, m.d, m.ty, 0, 0, 1, r.x, r.y, r.width, r.height});
}
Vector::Vector(const double* values, size_t count) {
  assert(values != NULL);
  set(values, count);
}
Vector::Vector(std::span<const int32_t> numbers) {
  const size_t n = std::min(numbers.size(), std::size(whole));
  std::copy_n(numbers.begin(), n, whole);
  // Reading all four is fine for shorter input, as the rest of `whole` is zero; only n of them
  // count.
  const double rounded[] = {double(whole[0]), double(whole[1]), double(whole[2]), double(whole[3])};
  set(rounded, n);
}

void Vector::set(std::initializer_list<double> numbers) { set(numbers.begin(), numbers.size()); }

void Vector::set(const double* numbers, size_t n) {
  // Input beyond sixteen numbers is dropped, so 20 gives a count of 16.
  count = static_cast<uint32_t>(std::min(n, std::size(values)));
  // The unused values must be zero, because the matrix takes nine of them whatever the count is.
  for (size_t i = 0; i < std::size(values); i++) values[i] = i < count ? static_cast<float>(numbers[i]) : 0;
  const float* v = values;
  matrix = {v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7], v[8]};
  // The type depends on the elements, so it is worked out after they are set.
  matrix.type = matrix.classify();
}

void Vector::clone(const Vector& other) {
  count = other.count;
  std::copy(std::begin(other.values), std::end(other.values), values);
  std::copy(std::begin(other.whole), std::end(other.whole), whole);
  matrix = other.matrix;
}

// Undoes the order by rows: b is the first number of the second row, values[3], and c is the
// second of the first, values[1].
Affine Vector::affine() const { return {values[0], values[3], values[1], values[4], values[2], values[5]}; }

size_t Vector::copy_to(float* out) const {
  // Only a count of exactly nine is padded as a matrix: 1 to 9 become 1 2 3 0 4 5 6 0 7 8 9 0.
  // Callers provide room for twelve floats then, and for `count` otherwise.
  if (count != 9) return std::copy_n(values, count, out) - out;
  for (const float* row = values; row < values + 9; row += 3) {
    out = std::copy_n(row, 3, out);
    *out++ = 0;
  }
  return 12;
}

size_t Vector::copy_to(uint16_t* halves) const {
  // Sixteen is enough for the longest vector and for a padded matrix.
  float floats[16];
  size_t n = copy_to(floats);
  PixwayHalvesFromFloats(floats, halves, n);
  return n;
}

// Formats numbers as "[a b c]".
static std::string listed(const float* values, size_t count) {
  std::string text = "[";
  for (size_t i = 0; i < count; i++) text += bwFormat(i ? " %g" : "%g", values[i]);
  return text + "]";
}

std::string Vector::description() const {
  std::string text = bwFormat("<VL::Vector %p>", static_cast<const void*>(this));
  return text + (count <= 4 || count == 9 ? listed(values, count) : bwFormat("[%d values]", count));
}

void Vector::print(FILE* stream, int) const {
  float positive[16];  // without -0
  // Adding +0 turns -0 into 0 and leaves other numbers alone, so equal vectors print alike.
  std::transform(values, values + count, positive, [](float v) { return v + 0.0f; });
  fprintf(stream, "%s", count == 1 ? bwFormat("%g", positive[0]) : listed(positive, count));
}

}  // namespace VL
