/*
 * Checks the digest against the upper-case hexadecimal MD5 of an empty text and of 80 digits,
 * which fill more than one 64-byte block.
 */
#include "Basework/Formats/Digest.h"

#include <gtest/gtest.h>

TEST(Digest, IsMD5) {
  const auto of = [](std::string_view text) {
    return bwDigest({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
  };
  EXPECT_EQ(of(""), "D41D8CD98F00B204E9800998ECF8427E");
  EXPECT_EQ(of("12345678901234567890123456789012345678901234567890123456789012345678901234567890"),
            "57EDF4A22BE3C955AC49DA2E2107B67A");
}
