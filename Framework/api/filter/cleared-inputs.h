// Inputs without a value, where a new filter has one. Files and archives hold values only, and filters that are made by
// name have their defaults first.
#pragma once
#include "Velorin/VLFilter.h"

// Their keys; nil when there are none.
Ref<BWArray> clearedInputs(const VLFilter&, const std::string& name);
void clearInputs(VLFilter&, const Ref<BWObject>& keys);
