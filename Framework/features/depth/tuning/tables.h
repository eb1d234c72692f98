// The numbers that are built in.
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

// What the look-ups fall back on.
std::span<const TuningGroup> builtInGroups();
// A whole tuning of version 3. A group may come in several parts.
std::span<const TuningGroup> standardGroups();
