#pragma once
#include <string_view>
#include <vector>

// Finds the numbers in values as people and programs write them: "12:34:56", "1/200", "f/2.8", "24-70 mm". With
// `whole`, points separate numbers, as in the version "2.3.0.0".
std::vector<double> LXNumbersInText(std::string_view, bool whole = false);
