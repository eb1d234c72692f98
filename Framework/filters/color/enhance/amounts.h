// Amounts of the smart filters, which skip each step whose amount is nearly 0.
#pragma once
#include <algorithm>
#include <cmath>

#include "Basework/Any.h"

inline bool acts(double amount) { return std::fabs(amount) >= 1e-10; }
inline bool noneActs(std::initializer_list<double> amounts) { return std::ranges::none_of(amounts, acts); }

// Returns the clamped amount; 0 for NaN.
inline double amountOf(const Ref<BWNumber>& input, double low, double high) {
  return acts(input->doubleValue()) ? std::clamp(input->doubleValue(), low, high) : 0;
}
