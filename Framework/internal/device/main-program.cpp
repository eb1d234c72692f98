/*
 * Adds up the bytes of a program's non-texture arguments and prints its source text.
 */
#include "device/main-program.h"

#include "core/print.h"
#include "device/context.h"

namespace VL {

size_t MainProgram::vector_arguments_size(const Context* context) const {
  size_t size = 0;
  // A null context ends the loop at once, giving 0.
  for (int32_t i = 0; context && i < num_arguments(); ++i)
    if (!is_texture(argument_type(i))) size += context->kernel_argument_size(argument_type(i));
  return size;
}

void MainProgram::print_program(FILE* f) const { fprintf(f, "// Kernel Source\n%s\n", source_); }

}  // namespace VL
