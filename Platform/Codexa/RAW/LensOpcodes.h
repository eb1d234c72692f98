// The corrections of a lens's distortion, colour fringes and dark corners.
#pragma once
#include "Codexa/RAW/Development.h"
#include "Codexa/RAW/Opcodes.h"

namespace codexa {

// Adds one to those that come before it. Does nothing for other opcodes, nor for what is damaged.
void correctLens(const Opcode&, const RAWShot&, LXLensCorrection&);

}  // namespace codexa
