// What a value among a kernel's arguments adds to the digest of the image or node that applies it. Images and nodes add
// their own.
#pragma once
#include "core/hash.h"
#include "core/object.h"

namespace VL {

void add_argument_to_digest(XXHashHelper&, const Object* argument);

}  // namespace VL
