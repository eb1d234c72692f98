/*
 * Holds a list of doubles whose length is fixed when it is filled. The factories and the decoder
 * all end in setValues(), which limits the count and chooses between storage inside the object and
 * on the heap. Equality compares exact bits, while the hash is coarser.
 */
#include "Velorin/VLVector.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "Basework/Coder.h"
#include "Lattix/GeometryCoding.h"
#include "Velorin/value/single-precision.h"

BW_CLASS_IMPLEMENT(VLVector, BWObject)

bool VLVector::setValues(const double* values, size_t count) {
  // Too many values are refused before anything changes, and the factories turn this into null.
  if (count > kMost) return false;
  count_ = count;
  if (count > kInline) more_ = std::make_unique<double[]>(count);
  std::copy_n(values, count, more_ ? more_.get() : few_);
  return true;
}

Ref<VLVector> VLVector::vectorWithValues(const double* values, size_t count) {
  auto v = make<VLVector>();
  return v->setValues(values, count) ? v : nullptr;
}

Ref<VLVector> VLVector::vectorWithValues(std::initializer_list<double> values) {
  return vectorWithValues(values.begin(), values.size());
}

Ref<VLVector> VLVector::vectorWithLXPoint(LXPoint p) { return vectorWithX(p.x, p.y); }

Ref<VLVector> VLVector::vectorWithLXRect(const LXRect& r) { return vectorWithX(r.x, r.y, r.width, r.height); }

Ref<VLVector> VLVector::vectorWithLXAffineTransform(const LXAffineTransform& t) {
  return vectorWithValues({t.a, t.b, t.c, t.d, t.tx, t.ty});
}

// Reads until something isn't a number, so "[1 2 x 3]" gives two values and a text without numbers
// an empty vector.
Ref<VLVector> VLVector::vectorWithString(std::string_view text) {
  if (text.starts_with('[')) text.remove_prefix(1);
  std::vector<double> values;
  for (double value; bwTakeDouble(text, value);) values.push_back(value);
  return vectorWithValues(values.data(), values.size());
}

std::string VLVector::description() const {
  std::string text = "[";
  for (size_t i = 0; i < count_; i++) text += (i ? " " : "") + bwTextFromDouble(_values()[i]);
  return text + "]";
}

bool VLVector::isEqual(const BWObject& other) const {
  if (&other == this) return true;
  if (&other.isa() != &isa()) return false;
  const auto& v = static_cast<const VLVector&>(other);
  // Compares bytes, not numbers: 0 and -0 differ, while a NaN equals one with the same bits.
  return v.count_ == count_ && std::memcmp(v._values(), _values(), count_ * sizeof(double)) == 0;
}

uint64_t VLVector::hash() const {
  // Unsigned, so that overflow wraps. For [1 2], h goes from 2 to 2 * 33 + 1024 = 1090 and then to
  // 1090 * 33 + 2048 = 38018.
  uint32_t h = static_cast<uint32_t>(count_);
  for (size_t i = 0; i < count_; i++)
    h = h * 33 + static_cast<uint32_t>(BWNumber::truncated(std::floor(_values()[i] * 1024)));
  // The detour through int32_t extends the sign, so a hash from 2^31 up fills the upper half with
  // ones.
  return static_cast<uint64_t>(static_cast<int32_t>(h));
}

Ref<BWObject> VLVector::copy() const { return const_cast<VLVector*>(this); }

void VLVector::encodeWithCoder(BWCoder& coder) const {
  coder.encodeInteger(static_cast<int64_t>(count_), "VLCount");
  for (size_t i = 0; i < count_; i++) coder.encodeDouble(singlePrecision(_values()[i]), bwFormat("VL_%zu", i));
}

bool VLVector::initWithCoder(BWCoder& coder) {
  const int64_t count = coder.decodeInteger("VLCount");
  // The count comes from the archive, so it is checked before it sizes the memory below.
  if (!coder.containsValueForKey("VLCount") || count < 0 || count > static_cast<int64_t>(kMost)) return false;
  std::vector<double> values(static_cast<size_t>(count));
  if (coder.containsValueForKey("VLVector.x")) {  // older archives store a rectangle instead
    const LXRect r = decodeRectForKey(coder, "VLVector");
    values = {r.x, r.y, r.width, r.height};
    // The count still decides the length: 2 keeps x and y, and 6 adds two zeros.
    values.resize(static_cast<size_t>(count));
  } else {
    for (size_t i = 0; i < values.size(); i++) values[i] = singlePrecision(coder.decodeDouble(bwFormat("VL_%zu", i)));
  }
  return setValues(values.data(), values.size());
}
