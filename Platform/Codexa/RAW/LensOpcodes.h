// The corrections of a lens's distortion, colour fringes and dark corners.
#pragma once
#include "Codexa/RAW/Development.h"
#include "Codexa/RAW/Opcodes.h"

namespace codexa {

// Adds a correction to the earlier ones. Does nothing for other opcodes, and for damaged ones.
void correctLens(const Opcode&, const RAWShot&, LXLensCorrection&);

}  // namespace codexa
