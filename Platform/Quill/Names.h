// Names that a target language keeps for itself.
#pragma once
#include <string_view>

namespace quill {

// Whether a variable or function of this name would clash in one of the targets.
bool isReserved(std::string_view name);

}  // namespace quill
