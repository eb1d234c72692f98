// Programs as generated source, for contexts that compile text: OpenCL C, GLSL or the GPU shading language.
#pragma once
#include <string>

#include "device/main-program.h"
#include "kernel/kernel.h"

namespace VL {

struct GeneratedProgram {
  std::string source;  // empty when the program can't be expressed
  KernelArguments arguments;
};

// Appends the objects of the program's arguments. The vertex transform stands there already.
GeneratedProgram generate_program(Context&, const ProgramRequest&, ObjectArray&);
// Appends only the arguments' objects, for a program that exists already.
void generate_arguments(Context&, const ProgramRequest&, ObjectArray&);

}  // namespace VL
