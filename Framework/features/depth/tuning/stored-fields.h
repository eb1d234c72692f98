// The fields that follow the header in a blob of rendering parameters. Each has four bytes, the lowest first.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

struct StoredField {
  enum class Kind { Float, Int, UInt } kind;
  const char *group, *key;
  std::optional<float> inShortForm = {};  // the value in short blobs of version 2, whatever they store
  const char* otherKey = nullptr;         // another name for the key in tunings
};

std::span<const StoredField> storedFields(uint32_t version);  // 1, 2 or 3
