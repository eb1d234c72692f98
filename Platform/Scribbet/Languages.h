#pragma once
#include <string_view>

#include "Scribbet/ReaderModule.h"

namespace reader {

// Takes the value of Options::recognitionLanguage. Unknown languages are treated as English.
Language languageFor(std::string_view code);

// Punctuation isn't counted, since it is also detected in mouths, knitting and the like.
size_t lettersAndDigitsIn(std::string_view text);

// Replaces Latin-1 letters that have diacritics by plain ones.
std::string withoutDiacritics(std::string text);

}  // namespace reader
