/*
 * Builds EXR headers with a given number of parts, attributes and bytes of channel list, and
 * checks which of them LXEXRHeadersAreShort accepts.
 */
#include <gtest/gtest.h>

#include "Codexa/EXR/EXRHeader.h"

// OpenEXR could take minutes to read the header of a file of a few megabytes.
TEST(EXRHeader, IsShortIfItHasFewPartsAndAttributes) {
  const auto file = [](size_t parts, size_t attributes, size_t channelBytes) {
    // The length is given because the literal holds zero bytes.
    std::string bytes("\x76\x2f\x31\1\2\0\0\0", 8);
    // Bit 12 of the version field marks a file of several parts. That is bit 4 of its second byte,
    // or 16.
    bytes[5] = parts > 1 ? 16 : 0;
    const auto add = [&](std::string_view type, std::string_view value) {
      const auto size = static_cast<uint32_t>(value.size());
      bytes.append("a\0", 2).append(type).append(1, '\0').append(reinterpret_cast<const char*>(&size), 4).append(value);
    };
    for (size_t part = 0; part < parts; part++) {
      add("chlist", std::string(channelBytes, 'c'));
      // Each of these takes 2 + 4 + 4 + 4 = 14 bytes, so 9,000 of them are about 126 kB.
      for (size_t i = 1; i < attributes; i++) add("int", "1234");
      // An empty name ends a part's header.
      bytes += '\0';
    }
    return bytes + std::string(100, '\0');
  };
  const struct {
    size_t parts, attributes, channelBytes;
    bool isShort;
  } cases[] = {{1, 20, 60, true},     {1, 9'000, 60, true},    {1, 11'000, 60, false},
               {60, 50, 1'000, true}, {1'600, 50, 60, true},   {3'000, 50, 60, false},
               {1, 20, 90'000, true}, {1, 20, 200'000, false}, {3, 20, 200'000, false}};
  for (const auto& c : cases) {
    const std::string bytes = file(c.parts, c.attributes, c.channelBytes);
    EXPECT_EQ(LXEXRHeadersAreShort({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}), c.isShort)
        << c.parts << " " << c.attributes << " " << c.channelBytes;
  }
}
