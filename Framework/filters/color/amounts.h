// The amounts of the smart filters, which leave out each step whose amount is as good as 0.
#pragma once
#include <algorithm>
#include <cmath>

#include "Basework/Any.h"

inline bool acts(double amount) { return std::fabs(amount) >= 1e-10; }
inline bool noneActs(std::initializer_list<double> amounts) { return std::ranges::none_of(amounts, acts); }

// 0 for what is not a number.
inline double amountOf(const Ref<BWNumber>& input, double low, double high) {
  return acts(input->doubleValue()) ? std::clamp(input->doubleValue(), low, high) : 0;
}
