// Known client kernels that older compilers accepted and this one does not, put right before they are compiled.
#pragma once
#include <cstdint>

#include "Basework/Dictionary.h"

namespace VL {

uint64_t kernel_text_hash(std::string_view text);

// Returns the corrected text of a known faulty kernel, or the text itself. The table's keys are hashes, as "0x" and
// upper-case hexadecimal digits. A value is the whole new text, or a dictionary of pieces and their replacements.
Ref<BWString> modifiedKernelStringForQuill(Ref<BWString> text, const BWDictionary& table);
Ref<BWString> modifiedKernelStringForQuill(Ref<BWString> text);  // with the library's own table

}  // namespace VL
