#pragma once
#include <string>
#include <string_view>

namespace VL {

// For dumps: people's photos, under names that others can guess, in a folder that others can write to. So the file is
// new and private, and it replaces a link instead of following it. Without bytes, and on failure, there is none, and
// the answer is false.
bool writePrivately(std::string_view bytes, const std::string& path);

}  // namespace VL
