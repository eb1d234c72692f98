// DNG opcodes that change single values of the sensor: gain maps, curves, and numbers for rows or columns.
#pragma once
#include "Codexa/RAW/Opcodes.h"
#include "Codexa/RAW/RAWModule.h"

namespace codexa {

bool changesValues(uint32_t opcodeID);
// Applies an opcode. Does nothing for other opcodes, and for damaged ones. `moved` is the image's offset from the
// corner at which opcodes count. `ofColors` is for opcodes that expect all colours in each pixel: in a mosaic, each
// pixel is changed as its own colour.
void correctValues(const Opcode&, const SensorValues&, Site moved, bool ofColors);

}  // namespace codexa
