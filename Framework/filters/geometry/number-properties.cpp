/*
 * Pairs names with numbers by their position, writes each pair as a metadata property, and looks
 * the names up again to return the numbers in the same order.
 */
#include "filters/geometry/number-properties.h"

#include "core/metadata-property.h"

// There must be at least as many values as names.
Ref<BWArray> numberProperties(PropertyNames names, const std::vector<double>& values) {
  auto properties = make<BWArray>();
  auto value = values.begin();
  for (const char* name : names)
    properties->push_back(metadataPropertyWithDouble({kAdjustmentSpace, kAdjustmentPrefix, name}, *value++));
  return properties;
}

std::optional<std::vector<double>> numbersOf(const Ref<BWArray>& properties, PropertyNames names) {
  std::vector<double> values;
  for (const char* name : names) {
    const auto value = metadataPropertyArrayGetDouble(properties, kAdjustmentSpace, name);
    if (!value) return std::nullopt;
    values.push_back(*value);
  }
  return values;
}
