// Functions that a generated program brings along because its language lacks them.
#pragma once
#include <set>
#include <string>
#include <string_view>

#include "Quill/Builtins.h"

namespace quill {

// What happens to a colour `s` that a general kernel samples, before the kernel sees it.
struct SampledColor {
  std::string expression;  // another order of its channels, or empty
  bool srgbToLinear = false;
};

// The definitions of the named helpers, those that others need first.
std::string helperTexts(Target target, const std::set<std::string_view>& names, const SampledColor& sampled);

}  // namespace quill
