/*
 * Makes the shared null on first use, and copies an object as itself.
 */
#include "Basework/Null.h"

BW_CLASS_IMPLEMENT(BWNull, BWObject)

const Ref<BWNull>& BWNull::null() {
  static const auto& one = *new Ref<BWNull>(make<BWNull>());
  return one;
}

Ref<BWObject> BWNull::copy() const { return const_cast<BWNull*>(this); }
