#include "core/hash.h"

#include <gtest/gtest.h>

#include "Basework/Data.h"

namespace VL {
namespace {

// If others can compute a digest, they can forge content for it by choosing 32 bytes.
TEST(XXHashHelper, SecretDigestsCantBeForged) {
  constexpr std::array<uint64_t, 8> known{1, 2, 3, 4, 5, 6, 7, 8},
      forged{9, 10, 11, 12, 0x2a359f08628a3728, 0x2a359f08628a3729, 0x2a359f08628a372a, 0x2a359f08628a372b};
  const auto digest = [](const auto& content, XXHashHelper::Kind kind) {
    XXHashHelper hash(kind);
    hash.add(BWData::withBytes(content.data(), sizeof content).get());
    return hash.digest();
  };
  using enum XXHashHelper::Kind;
  EXPECT_EQ(digest(known, Lasting), digest(forged, Lasting));
  EXPECT_EQ(digest(known, Secret), digest(known, Secret));
  EXPECT_NE(digest(known, Secret), digest(forged, Secret));
}

}  // namespace
}  // namespace VL
