#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace codes {

// What the data code words of a QR symbol say, in UTF-8. They may come from anywhere: none if they break a rule.
std::optional<std::string> textOfQRPayload(std::span<const uint8_t>, int version, const char* defaultEncoding);

}  // namespace codes
