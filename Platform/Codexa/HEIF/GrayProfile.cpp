/*
 * Converts ICC profiles between gray and RGB by rewriting their tag table. Both public functions
 * list the old profile's tags with tagsOf, exchange the curve and colour tags, and let profileOf
 * build a new profile around the old header. Tags are views, so the old profile and any new values
 * must live until profileOf has copied them.
 */
#include "Codexa/HEIF/GrayProfile.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

namespace {

constexpr size_t kHeader = 128, kEntry = 12, kModel = 16, kDigest = 84, kDigestSize = 16;

// Appends the low 32 bits, highest byte first: 300 becomes 00 00 01 2C.
void put(std::string& to, size_t number) {
  for (int shift = 24; shift >= 0; shift -= 8) to += static_cast<char>(number >> shift);
}

using Tags = std::vector<std::pair<std::string_view, std::string_view>>;

// Gives no tags if the profile is too short for a count. Entries whose values reach past the end
// are left out, and the loop ends where the table is cut off.
Tags tagsOf(std::string_view profile) {
  const auto number = [&](size_t at) {
    size_t value = 0;
    for (size_t i = 0; i < 4; i++) value = value << 8 | static_cast<uint8_t>(profile[at + i]);
    return value;
  };
  Tags tags;
  const size_t count = profile.size() < kHeader + 4 ? 0 : number(kHeader);
  for (size_t i = 0, entry = kHeader + 4; i < count && entry + kEntry <= profile.size(); i++, entry += kEntry)
    if (const size_t at = number(entry + 4), size = number(entry + 8);
        at <= profile.size() && size <= profile.size() - at)
      tags.emplace_back(profile.substr(entry, 4), profile.substr(at, size));
  return tags;
}

// With the header of the other one.
Ref<BWData> profileOf(std::string_view other, std::string_view model, const Tags& tags) {
  std::string profile(other.substr(0, kHeader)), values;
  profile.replace(kModel, model.size(), model);
  // The old digest was made from the other profile's contents and doesn't fit the new ones.
  std::fill_n(profile.begin() + kDigest, kDigestSize, '\0');
  put(profile, tags.size());
  // Values follow the header, the count and the table: with 3 tags they start at 128 + 4 + 36 =
  // 168.
  const size_t start = kHeader + 4 + tags.size() * kEntry;
  for (const auto& [tag, value] : tags) {
    profile += tag;
    put(profile, start + values.size());
    put(profile, value.size());
    // Pads to a multiple of 4, so that the next value starts aligned. A value of 14 bytes takes
    // 16, though its entry tells 14.
    values.append(value).resize((values.size() + 3) / 4 * 4);
  }
  profile += values;
  std::string size;
  put(size, profile.size());
  // The header begins with the length of the whole profile, known only now.
  profile.replace(0, size.size(), size);
  return BWData::withBytes(profile.data(), profile.size());
}

// The connection space must be XYZ, as the primaries are written in it. The length check keeps
// substr within the profile.
bool isOf(std::string_view profile, std::string_view model) {
  return profile.size() > kHeader && profile.substr(kModel, 4) == model && profile.substr(kModel + 4, 4) == "XYZ ";
}

std::string primary(std::array<double, 3> xyz) {
  // The explicit length keeps the zeroes, at which the string would otherwise end.
  std::string value("XYZ \0\0\0\0", 8);
  // Fixed-point numbers with 16 bits of fraction: 0.43607 becomes 28578.
  for (const double v : xyz) put(value, static_cast<size_t>(v * 65536 + 0.5));
  return value;
}

}  // namespace

Ref<BWData> LXProfileForRGB(const Ref<BWData>& ofGray) {
  const std::string_view gray = ofGray->text();
  // The primaries of sRGB. Together they make white.
  const std::string red = primary({0.43607, 0.22249, 0.01392}), green = primary({0.38515, 0.71687, 0.09708}),
                    blue = primary({0.14307, 0.06061, 0.71410});
  Tags tags;
  bool hasCurve = false;
  for (const auto& [tag, value] : tagsOf(gray)) {
    hasCurve |= tag == "kTRC";
    if (tag == "kTRC")
      tags.insert(tags.end(),
                  {{"rXYZ", red}, {"gXYZ", green}, {"bXYZ", blue}, {"rTRC", value}, {"gTRC", value}, {"bTRC", value}});
    else
      tags.emplace_back(tag, value);
  }
  // Null if there is no gray curve to convert, or if the profile is of another kind.
  return hasCurve && isOf(gray, "GRAY") ? profileOf(gray, "RGB ", tags) : nullptr;
}

Ref<BWData> LXProfileForGray(const Ref<BWData>& ofRGB) {
  const std::string_view rgb = ofRGB->text();
  constexpr std::string_view kOfColors[] = {"rXYZ", "gXYZ", "bXYZ", "rTRC", "bTRC"};
  Tags tags;
  bool hasCurve = false;
  for (const auto& [tag, value] : tagsOf(rgb)) {
    hasCurve |= tag == "gTRC";
    // Green's curve becomes the gray one; the other curves and the primaries are dropped, and the
    // remaining tags stay as they are.
    if (!std::ranges::count(kOfColors, tag)) tags.emplace_back(tag == "gTRC" ? "kTRC" : tag, value);
  }
  return hasCurve && isOf(rgb, "RGB ") ? profileOf(rgb, "GRAY", tags) : nullptr;
}
