// Known client kernels that older compilers accepted and this one does not, put right before they are compiled.
#pragma once
#include <cstdint>

#include "Basework/Dictionary.h"

namespace VL {

uint64_t kernel_text_hash(std::string_view text);

// The corrected text of a known faulty kernel, or the text itself. Texts are known by their hash in the table, under
// "0x" and its upper-case hexadecimal digits: with the whole new text, or with a dictionary from pieces to what
// replaces them.
Ref<BWString> modifiedKernelStringForQuill(Ref<BWString> text, const BWDictionary& table);
Ref<BWString> modifiedKernelStringForQuill(Ref<BWString> text);  // with the library's own table

}  // namespace VL
