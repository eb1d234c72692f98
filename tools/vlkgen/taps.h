// Whether the points that a kernel samples can be read a row at a time.
#pragma once
#include <optional>
#include <vector>

#include "Quill/Tree.h"

// How many points the kernel samples of each parameter, if it samples them at every pixel, whatever its arguments are,
// and at places that don't depend on what was read before. Nothing otherwise, or when there are none or too many.
std::optional<std::vector<int>> tapsOf(const quill::Function& kernel);
