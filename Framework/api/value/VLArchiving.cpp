/*
 * Converts points, rectangles and transforms to objects that can be archived, and back. Values box
 * the whole structure under a type string, while arrays hold its plain numbers in a fixed order.
 * The readers answer a box or an array of the wrong shape with a default.
 */
#include "Velorin/VLArchiving.h"

#include "Basework/Null.h"
#include "Velorin/VLFilter.h"
#include "Velorin/value/single-precision.h"

// Writers and readers share these strings, so a change here also decides which existing boxes are
// still recognised.
static constexpr const char *kPoint = "{LXPoint=dd}", *kRect = "{LXRect={LXPoint=dd}{LXSize=dd}}";

// Checks the type first, because the bytes of another type would not fit T. A mismatch gives a T
// with all fields zero.
template <class T>
static T unboxed(const Ref<BWValue>& value, const char* type) {
  T plain{};
  if (value->objCType() == type) value->getValue(plain);
  return plain;
}

Ref<BWValue> valueWithPoint(LXPoint p) { return BWValue::of(p, kPoint); }
Ref<BWValue> valueWithRect(const LXRect& r) { return BWValue::of(r, kRect); }
LXPoint pointFromValue(const Ref<BWValue>& value) { return unboxed<LXPoint>(value, kPoint); }
LXRect rectFromValue(const Ref<BWValue>& value) { return unboxed<LXRect>(value, kRect); }

static Ref<BWArray> arrayOf(std::initializer_list<double> numbers) {
  auto array = make<BWArray>();
  for (const double n : numbers) array->push_back(singlePrecision(n));
  return array;
}
// Numbers pass through singlePrecision here as well as in arrayOf, so arrays built elsewhere are
// treated alike.
static double at(const Ref<BWArray>& array, size_t i) { return singlePrecision((*array)[i]->doubleValue()); }

Ref<BWArray> VL_arrayWithAffineTransform(const LXAffineTransform& t) {
  return arrayOf({t.a, t.b, t.c, t.d, t.tx, t.ty});
}
Ref<BWArray> VL_arrayWithRect(const LXRect& r) { return arrayOf({r.x, r.y, r.width, r.height}); }

// The order is a, b, c, d, tx, ty, as written above. Any other count than six gives the identity.
LXAffineTransform VL_affineTransform(const Ref<BWArray>& a) {
  if (a->count() != 6) return LXAffineTransformIdentity;
  return {at(a, 0), at(a, 1), at(a, 2), at(a, 3), at(a, 4), at(a, 5)};
}
LXRect VL_rect(const Ref<BWArray>& a) {
  return a->count() == 4 ? LXRect{at(a, 0), at(a, 1), at(a, 2), at(a, 3)} : LXRectNull;
}

// The archive may hold these classes beside the one asked for. A type that archived objects newly
// contain has to be added to this list.
Ref<BWObject> unarchiveObjectOfClassAllowCommon(const BWClass& c, const Ref<BWData>& archive) {
  return bwUnarchivedObject(
      {&c, &BWDictionary::class_, &BWArray::class_, &BWNumber::class_, &BWValue::class_, &BWData::class_,
       &BWString::class_, &BWURL::class_, &BWNull::class_, &VLVector::class_, &VLImage::class_, &VLFilter::class_},
      *archive);
}
