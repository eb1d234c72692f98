#pragma once
#include "Parser.h"

// What LibRaw has found in a file's header.
codexa::RAWShot shotOf(Parser&, codexa::File);
