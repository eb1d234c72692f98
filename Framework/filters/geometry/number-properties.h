// Stores filters whose inputs are a few numbers in the metadata of a photo.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "Velorin/VLFilter.h"

using PropertyNames = std::span<const char* const>;
Ref<BWArray> numberProperties(PropertyNames, const std::vector<double>& values);
// Reads the values back. Returns nothing if a property is missing.
std::optional<std::vector<double>> numbersOf(const Ref<BWArray>& properties, PropertyNames);
