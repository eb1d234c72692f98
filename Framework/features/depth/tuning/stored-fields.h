// What a blob of rendering parameters holds after its header: four bytes for each field, the lowest first.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

struct StoredField {
  enum class Kind { Float, Int, UInt } kind;
  const char *group, *key;
  std::optional<float> inShortForm = {};  // holds for short blobs of version 2, whatever they store
  const char* otherKey = nullptr;         // by which tunings may name it too
};

std::span<const StoredField> storedFields(uint32_t version);  // 1, 2 or 3
