/*
 * Converts affine transforms to and from objects: desktop hosts get a boxed BWAffineTransform,
 * others a BWValue whose type encoding names six doubles.
 */
#include "Velorin/VLTypedFilter.h"

#include "Basework/Value.h"
#include "core/host.h"

LXAffineTransform VLTransformFromObject(const Ref<BWObject>& object) {
  BWAffineTransform::Struct m;  // stays the identity when the object is no transform
  BWAffineTransform::fromObject(object.get(), m);
  return {m.m11, m.m12, m.m21, m.m22, m.tX, m.tY};
}

Ref<BWObject> VLObjectFromTransform(const LXAffineTransform& m) {
  if (VL::host().desktop) return BWAffineTransform::box(m);
  return BWValue::of(m, "{LXAffineTransform=dddddd}");
}
