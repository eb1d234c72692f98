// Properties of kernels that the render graph needs before it moves or fuses them.
#pragma once
#include "Quill/Tree.h"

namespace quill {

enum class KernelKind { General = 0, Warp = 1, Color = 2 };

// Warp: returns the position to read; General: samples its inputs where it likes; Color: anything else.
KernelKind kindOf(const Function& kernel);

// The result does not depend on the output position.
bool isPositionInvariant(const Function& kernel);

struct Preserved {
  bool alpha = false;  // the result's alpha is that of the first image input at the same position
  bool range = false;  // inputs between 0 and 1 give results between 0 and 1
};
// Returns what can be proven from the kernel's code. A member that is false may hold all the same.
Preserved preservedBy(const Function& kernel);

}  // namespace quill
