// Inputs that were set to nil though they have a default. Files and archives only hold values, and a filter that is
// made by name starts with its defaults, so the keys of these inputs are stored separately.
#pragma once
#include "Velorin/VLFilter.h"

// Returns the keys of these inputs; nil when there are none.
Ref<BWArray> clearedInputs(const VLFilter&, const std::string& name);
void clearInputs(VLFilter&, const Ref<BWObject>& keys);
