#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace codes {

// Returns the text of a QR symbol's data codewords, in UTF-8. They may be untrusted: nullopt if they break a rule.
std::optional<std::string> textOfQRPayload(std::span<const uint8_t>, int version, const char* defaultEncoding);

}  // namespace codes
