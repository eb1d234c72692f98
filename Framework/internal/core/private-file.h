#pragma once
#include <string>
#include <string_view>

namespace VL {

// Writes a debugging dump. It may show people's photos, and its folder may be writable for others, who can guess the
// name. So the file is new and private, and replaces a link instead of following it. Returns false, and leaves no file,
// on failure or if there are no bytes.
bool writePrivately(std::string_view bytes, const std::string& path);

}  // namespace VL
