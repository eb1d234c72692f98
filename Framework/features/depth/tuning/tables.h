// The built-in numbers of tunings.
#pragma once
#include <span>
#include <string_view>

struct TuningValue {
  std::string_view key;
  float value;
};
struct TuningGroup {
  std::string_view name;
  std::span<const TuningValue> values;
};

// The values that are used if a tuning lacks them.
std::span<const TuningGroup> builtInGroups();
// A whole tuning of version 3. A group may come in several parts.
std::span<const TuningGroup> standardGroups();
