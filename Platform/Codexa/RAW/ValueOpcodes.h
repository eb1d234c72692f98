// The corrections that change the sensor's values where they are: gain maps, curves, and numbers for rows or columns.
#pragma once
#include "Codexa/RAW/Opcodes.h"
#include "Codexa/RAW/RAWModule.h"

namespace codexa {

bool changesValues(uint32_t opcodeID);
// Does nothing for the others, nor for what is damaged. `moved` is how far the picture begins behind the corner from
// which opcodes count. Those that are meant for a picture with all colours in each pixel change a mosaic's sites by
// their colours.
void correctValues(const Opcode&, const SensorValues&, Site moved, bool ofColors);

}  // namespace codexa
