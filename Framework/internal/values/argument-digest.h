// Adds a value among a kernel's arguments to the digest of the image or node that uses the kernel. Images and nodes
// among the arguments aren't added here.
#pragma once
#include "core/hash.h"
#include "core/object.h"

namespace VL {

void add_argument_to_digest(XXHashHelper&, const Object* argument);

}  // namespace VL
