// The corrections that change the sensor's values where they are: gain maps, curves, and numbers for rows or columns.
#pragma once
#include "Codexa/RAW/Opcodes.h"
#include "Codexa/RAW/RAWModule.h"

namespace codexa {

bool changesValues(uint32_t opcodeID);
// Does nothing for the others, nor for what is damaged. `moved` is how far the picture begins behind the corner from
// which opcodes count.
void correctValues(const Opcode&, const SensorValues&, Site moved);

}  // namespace codexa
