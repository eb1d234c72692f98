// Files of functions and of native code: a mark, a version, a digest of the contents, and the contents.
#pragma once
#include <string>
#include <string_view>

#include "Quarn/Code.h"

namespace quarn {

enum class FileState { Good, Damaged, OtherVersion };

std::string sealFile(const char (&mark)[5], uint64_t version, std::string contents);
FileState openFile(const char (&mark)[5], uint64_t version, std::string_view file, std::string_view& contents);

std::string writeLibrary(const LibraryCode&);
FileState readLibrary(std::string_view file, LibraryCode&);

}  // namespace quarn
