/*
 * Converts a gain map's values between their binary form, made of big-endian fractions, and
 * "HDRToneMap" tags that hold them as decimal text. Reader and writer go through the same name
 * tables in the same order, which fixes the layout: headrooms first, then five values for each
 * channel. Changing the order of a table changes the format.
 */
#include "Codexa/Metadata/GainMapNumbers.h"

#include <cmath>
#include <utility>

#include "Basework/Format.h"
#include "Basework/Formats/BigEndian.h"
#include "Codexa/Metadata/GainMapXMP.h"

namespace {

// The binary form: a version of one byte, two of two bytes, flags, the headrooms, then the
// other values for each channel.
constexpr const char* kHeadrooms[] = {"BaseHeadroom", "AlternateHeadroom"};
constexpr const char* kOfChannel[] = {"GainMapMin", "GainMapMax", "Gamma", "BaseOffset", "AlternateOffset"};
constexpr size_t kStart = 6, kWord = 4, kChannels = 3;
constexpr uint8_t kSeveralChannels = 0x80, kBaseColor = 0x40, kOneDenominator = 8;

std::string pathOf(const char* name, size_t channel) { return bwFormat("ChannelMetadata[%zu].%s", channel, name); }

}  // namespace

Ref<LXImageMetadata> LXReadGainMapNumbers(std::span<const uint8_t> bytes) {
  if (bytes.size() < kStart || bytes[0] || bytes[1] || bytes[2]) return {};
  const size_t channels = bytes[5] & kSeveralChannels ? kChannels : 1;
  const bool one = bytes[5] & kOneDenominator;  // a common denominator precedes all numerators
  const size_t count = std::size(kHeadrooms) + channels * std::size(kOfChannel);
  // Checked once for all reads below. There are 7 values for one channel and 17 for three, so 62
  // or 142 bytes are needed, or 38 or 78 with a common denominator.
  if (bytes.size() < kStart + kWord * (one ? 1 + count : 2 * count)) return {};
  size_t at = kStart;
  const auto word = [&] { return BWBigNumber(bytes, std::exchange(at, at + kWord)); };
  const uint32_t ofAll = one ? word() : 0;
  const auto next = [&] {
    // Numerators are signed, denominators aren't. The numerator must be read first, as each call
    // of word moves on by 4 bytes.
    const auto above = static_cast<int32_t>(word());
    const uint32_t below = one ? ofAll : word();
    return bwFormat("%.9g", below ? above / static_cast<double>(below) : 0);
  };
  std::vector<std::pair<std::string, std::string>> values = {
      {"Version", "1"}, {"BaseColorIsWorkingColor", bytes[5] & kBaseColor ? "True" : "False"}};
  for (const char* name : kHeadrooms) values.emplace_back(name, next());
  for (size_t channel = 0; channel < channels; channel++)
    for (const char* name : kOfChannel) values.emplace_back(pathOf(name, channel), next());
  return LXImageMetadataCreateWithValues(kLXToneMapSpace, kLXToneMapPrefix, values);
}

std::vector<uint8_t> LXWriteGainMapNumbers(const Ref<LXImageMetadata>& metadata) {
  bool whole = true;
  const auto textOf = [&](const std::string& path) {
    return LXImageMetadataCopyTagWithPath(metadata, bwFormat("%s:%s", kLXToneMapPrefix, path))->text();
  };
  // The second channel's minimum decides whether three channels are written; then none of their
  // values may be missing.
  const bool several = !textOf(pathOf(kOfChannel[0], 1)).empty();
  const bool baseColor = textOf("BaseColorIsWorkingColor") != "False";
  std::vector<uint8_t> bytes{0, 0, 0, 0, 0, static_cast<uint8_t>(several * kSeveralChannels | baseColor * kBaseColor)};
  const auto add = [&](const std::string& path) {
    constexpr double kMost = 2048;
    const std::string text = textOf(path);
    const double value = bwDoubleFromText(text);
    whole &= !text.empty() && std::fabs(value) < kMost;
    // Values below 1 get the finer denominator: 0.015625 becomes 16777216 / 2^30. Others, up to
    // 2048, need 2^20 for the numerator to fit in 31 bits: 1.5 becomes 1572864 / 2^20.
    const uint32_t parts = std::fabs(value) < 1 ? 1 << 30 : 1 << 20;
    // Values out of range, and NaN, have already cleared `whole`. Limiting them here just keeps
    // the rounding defined until the result is discarded.
    BWAppendBig(bytes, static_cast<uint32_t>(
                           std::lround(std::fmin(std::fmax(value, -kMost), kMost) * static_cast<double>(parts))));
    BWAppendBig(bytes, parts);
  };
  for (const char* name : kHeadrooms) add(name);
  for (size_t channel = 0; channel < (several ? kChannels : 1); channel++)
    for (const char* name : kOfChannel) add(pathOf(name, channel));
  return whole ? bytes : std::vector<uint8_t>();
}
