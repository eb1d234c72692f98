#pragma once
#include <algorithm>
#include <vector>

namespace VL::RedEye {

// The value that so large a part of them lies below. There must be some, and they lose their order.
template <class T>
T percentile(std::vector<T>& values, double part) {
  const auto found = values.begin() + ptrdiff_t(part * double(values.size()));
  std::ranges::nth_element(values, found);
  return *found;
}

}  // namespace VL::RedEye
