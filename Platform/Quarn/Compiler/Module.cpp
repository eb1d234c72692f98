// The interface that this module exports.
#include "Quarn/Compiler/Build.h"
#include "Quarn/ModuleEnd.h"

extern "C" __attribute__((visibility("default"))) const quarn::Compiler quarn_compiler;
const quarn::Compiler quarn_compiler = {quarn::buildProgram};
