#pragma once
#include <algorithm>
#include <vector>

namespace VL::RedEye {

// Returns the value below which the fraction `part` of the values lies; `part` is below 1. There must be values, and
// they lose their order.
template <class T>
T percentile(std::vector<T>& values, double part) {
  const auto found = values.begin() + ptrdiff_t(part * double(values.size()));
  std::ranges::nth_element(values, found);
  return *found;
}

}  // namespace VL::RedEye
