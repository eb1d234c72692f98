// What an argument of a kernel adds to the digest of the image or node that applies it.
#pragma once
#include "core/hash.h"
#include "core/object.h"

namespace VL {

void add_argument_to_digest(XXHashHelper&, const Object* argument, bool useRecipeDigest);

}  // namespace VL
