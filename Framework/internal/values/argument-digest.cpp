/*
 * Feeds the contents of a colour, vector or buffer to a running hash, with the branch chosen by
 * the object's run-time type. Other types add nothing.
 */
#include "values/argument-digest.h"

#include "values/buffer.h"
#include "values/color.h"
#include "values/vector.h"

namespace VL {

void add_argument_to_digest(XXHashHelper& hash, const Object* argument) {
  if (const auto* color = object_cast<Color>(argument)) {
    for (const float component : {color->r, color->g, color->b, color->a}) hash.add(component);
    hash.add(color->colorSpace.get());
  } else if (const auto* vector = object_cast<Vector>(argument)) {
    hash.add(vector->values, vector->count * sizeof(float));
    // The exact integers go in as well: 16777216 and 16777217 are the same float.
    hash.add(vector->whole, sizeof vector->whole);
  } else if (const auto* buffer = object_cast<Buffer>(argument)) {
    // Nil data counts as length 0.
    hash.add(uint64_t{buffer->data ? buffer->data->length() : 0});
    hash.add(buffer->data.get());
  }
}

}  // namespace VL
