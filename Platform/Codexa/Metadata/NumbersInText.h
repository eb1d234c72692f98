#pragma once
#include <string_view>
#include <vector>

// Of values as people and other programs write them: "12:34:56", "1/200", "f/2.8", "24-70 mm". What else stands between
// them has no meaning. In whole numbers points do neither: "2.3.0.0".
std::vector<double> LXNumbersInText(std::string_view, bool whole = false);
