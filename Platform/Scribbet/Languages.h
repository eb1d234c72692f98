#pragma once
#include <string_view>

#include "Scribbet/ReaderModule.h"

namespace reader {

// For a recognition language of the text detector. Those that it doesn't know are English.
Language languageFor(std::string_view code);

// Not marks, which are seen in mouths, knitting and the like.
size_t lettersAndDigitsIn(std::string_view text);

// Letters of Latin-1 that have a mark become the plain ones.
std::string withoutDiacritics(std::string text);

}  // namespace reader
