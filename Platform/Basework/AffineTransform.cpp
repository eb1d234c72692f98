/*
 * Lets an affine transform be stored, compared, copied and archived like other objects. Conversion
 * from loosely typed input goes through fromObject(), while archiving walks one table of keys in
 * both directions.
 */
#include "Basework/AffineTransform.h"

#include "Basework/Array.h"
#include "Basework/Coder.h"
#include "Basework/Value.h"

BW_CLASS_IMPLEMENT(BWAffineTransform, BWObject)

bool BWAffineTransform::isEqual(const BWObject& other) const {
  auto* t = bwCast<BWAffineTransform>(&other);
  // The comparison is exact, without a tolerance.
  return t && t->m_ == m_;
}

std::string BWAffineTransform::description() const {
  return bwFormat("{m11:%g, m12:%g, m21:%g, m22:%g, tX:%g, tY:%g}", m_.m11, m_.m12, m_.m21, m_.m22, m_.tX, m_.tY);
}

bool BWAffineTransform::fromObject(const BWObject* o, Struct& m) {
  if (!o) {
    m = {};
  } else if (auto* t = bwCast<BWAffineTransform>(o)) {
    m = t->m_;
  } else if (auto* v = bwCast<BWValue>(o)) {
    // The type string is checked first, so that only a structure of six doubles is read into `m`.
    return (v->objCType() == "{LXAffineTransform=dddddd}" || v->objCType() == "{?=dddddd}") && v->getValue(m);
  } else if (auto* a = bwCast<BWArray>(o); a && a->count() == 6) {
    // The order is that of the members: 1, 0, 0, 1, 5, 7 moves by (5, 7).
    const auto at = [&](size_t i) { return (*a)[i]->doubleValue(); };
    m = {at(0), at(1), at(2), at(3), at(4), at(5)};
  } else {
    return false;
  }
  return true;
}

Ref<BWObject> BWAffineTransform::copy() const { return isNil() ? nullptr : make<BWAffineTransform>(m_); }

// These keys are stored in archives; after a change, initWithCoder() would reject those written
// with the old ones.
static constexpr std::pair<const char*, double BWAffineTransform::Struct::*> members[] = {
    {"m11", &BWAffineTransform::Struct::m11}, {"m12", &BWAffineTransform::Struct::m12},
    {"m21", &BWAffineTransform::Struct::m21}, {"m22", &BWAffineTransform::Struct::m22},
    {"tX", &BWAffineTransform::Struct::tX},   {"tY", &BWAffineTransform::Struct::tY}};

void BWAffineTransform::encodeWithCoder(BWCoder& coder) const {
  for (auto& [key, member] : members) coder.encodeDouble(m_.*member, key);
}

bool BWAffineTransform::initWithCoder(BWCoder& coder) {
  for (auto& [key, member] : members) {
    // Members read before the missing key are already replaced, so the object shouldn't be used
    // after false.
    if (!coder.containsValueForKey(key)) return false;
    m_.*member = coder.decodeDouble(key);
  }
  return true;
}
