// Lookup tables for the colours of palettes, and for grays with few bits.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "Layout.h"
#include "Runs.h"

using Entry = std::array<uint8_t, 4>;  // red, green and blue, or gray

// The colours of all values that a sample can have; empty when the file doesn't tell them.
std::vector<Entry> tableOf(TIFF*, const Layout&);
void lookUp(const Run&, const Layout&, std::span<const Entry> table, const Target&);
