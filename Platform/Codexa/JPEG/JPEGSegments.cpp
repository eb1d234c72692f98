#include "Codexa/JPEG/JPEGSegments.h"

#include <algorithm>
#include <cstring>

#include "Basework/Formats/BigEndian.h"
#include "Codexa/Budget.h"
#include "Codexa/FileFormat.h"
#include "Codexa/JPEG/LongXMP.h"
#include "Codexa/Metadata/PhotoResources.h"

namespace {

enum Marker : uint8_t {
  TEM = 0x01,
  RST0 = 0xD0,
  SOI = 0xD8,
  EOI = 0xD9,
  SOS = 0xDA,
  APP0 = 0xE0,
  APP1 = 0xE1,
  APP2 = 0xE2,
  APP13 = 0xED,
  COM = 0xFE
};

bool isFrame(uint8_t marker) {
  return marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
}

// Whether a marker has no length and no data.
bool isBare(uint8_t marker) { return marker == TEM || (marker >= RST0 && marker <= SOI); }

// Removes the signature at the start. Returns false if the segment has another one.
bool take(std::span<const uint8_t>& segment, std::string_view signature) {
  if (segment.size() < signature.size() || std::memcmp(segment.data(), signature.data(), signature.size()))
    return false;
  segment = segment.subspan(signature.size());
  return true;
}

bool readFrame(std::span<const uint8_t> s, LXJPEGSegments& out) {
  if (s.size() < 6 || s.size() < 6 + size_t{3} * s[5]) return false;
  out.info.depth = s[0];
  out.info.height = BWBigNumber(s, 1, 2);
  out.info.width = BWBigNumber(s, 3, 2);
  out.components = s[5];
  out.info.kind = {LXSample::Integer8, out.components == 1, LXAlpha::None};
  out.info.colors = out.components == 4 ? LXStoredColors::Inks : LXStoredColors::GrayOrRGB;
  if (out.components == 4) out.info.kind.sample = LXSample::Integer16;
  if (out.components == 3 && s[10] >> 4 && s[10] & 15) {
    out.samplingX = static_cast<uint8_t>((s[7] >> 4) / (s[10] >> 4));
    out.samplingY = static_cast<uint8_t>((s[7] & 15) / (s[10] & 15));
  }
  return out.info.width && out.info.height;
}

void readDensity(std::span<const uint8_t> s, LXFileInfo& info) {
  if (s.size() < 12 || s[7] == 0) return;
  const double unit = s[7] == 2 ? 2.54 : 1;
  info.dotsPerInchX = unit * BWBigNumber(s, 8, 2);
  info.dotsPerInchY = unit * BWBigNumber(s, 10, 2);
}

// An image behind the first one, as the MPF index describes it.
struct Indexed {
  size_t from, size;

  std::span<const uint8_t> in(std::span<const uint8_t> file) const {
    return from >= file.size() || size > file.size() - from ? std::span<const uint8_t>() : file.subspan(from, size);
  }
  bool isJPEG(std::span<const uint8_t> file) const { return LXIsJPEG(in(file)); }
};

// Programs that add a comment or another profile behind the index move the images, but don't correct the index. The
// last image still ends with the file, which shows how far they were moved.
void findMoved(std::vector<Indexed>& pictures, std::span<const uint8_t> file) {
  const auto areThere = [&](const auto& all) {
    return std::ranges::all_of(all, [&](const Indexed& p) { return p.isJPEG(file); });
  };
  if (pictures.empty() || areThere(pictures)) return;
  size_t end = 0;
  for (const Indexed& p : pictures) end = std::max(end, p.from + p.size);
  auto moved = pictures;
  for (Indexed& p : moved) p.from += file.size() - end;  // wraps around if the file became shorter
  if (areThere(moved)) pictures = std::move(moved);
}

// An Exif block that is too large for a segment continues in the next ones. Some programs add a
// second block, which is ignored.
void readTags(std::span<const std::span<const uint8_t>> segments, LXJPEGSegments& out) {
  const auto first = std::ranges::find_if(segments, LXBeginsWithTags);
  if (first == segments.end()) return;
  const auto end = std::find_if(first + 1, segments.end(), LXBeginsWithTags);
  if (end - first > 1)
    for (const auto part : std::span(first, end)) out.tagBytes.insert(out.tagBytes.end(), part.begin(), part.end());
  out.info.tags = LXReadTags(out.tagBytes.empty() ? *first : out.tagBytes);
}

}  // namespace

bool LXReadJPEGSegments(std::span<const uint8_t> file, LXJPEGSegments& out) {
  bool framed = false;
  std::map<uint8_t, std::span<const uint8_t>> profile;  // the segments of the ICC profile, by their number
  LXXMPContinuations continuations;
  std::vector<std::span<const uint8_t>> tags;
  for (size_t at = 2; at + 4 <= file.size();) {
    const uint8_t marker = file[at + 1];
    if (file[at] != 0xFF || marker == 0xFF || marker == 0) {  // fill bytes, or stray bytes that some cameras leave
      at++;
      continue;
    }
    if (marker == SOS || marker == EOI) break;
    if (isBare(marker)) {
      at += 2;
      continue;
    }
    const size_t length = BWBigNumber(file, at + 2, 2);
    if (length < 2 || length > file.size() - at - 2) return false;
    auto s = file.subspan(at + 4, length - 2);
    at += 2 + length;
    if (isFrame(marker)) framed = readFrame(s, out);
    if (marker == APP0 && s.size() >= 5 && !std::memcmp(s.data(), "JFIF", 5)) readDensity(s, out.info);
    if (marker == APP1 && take(s, kLXExifSignature)) tags.push_back(s);
    if (marker == APP1 && take(s, kLXXMPSignature)) out.info.xmp = s;
    if (marker == APP1 && take(s, kLXXMPContinuationSignature)) continuations.add(s);
    if (marker == APP13 && take(s, kLXResourcesSignature))
      out.info.resources.insert(out.info.resources.end(), s.begin(), s.end());
    if (marker == COM)
      LXAddText(out.info.texts, kLXCommentKeyword, {reinterpret_cast<const char*>(s.data()), s.size()});
    if (marker == APP2 && take(s, kLXProfileSignature) && s.size() > 2) profile[s[0]] = s.subspan(2);
    if (marker == APP2 && out.pictureIndex.empty() && take(s, kLXPictureIndexSignature)) out.pictureIndex = s;
    if (marker == APP2 && take(s, kLXGainMapNumbersSignature)) out.gainMapNumbers = s;
  }
  readTags(tags, out);
  out.info.moreXMP = continuations.of(out.info.xmp);
  for (auto& [number, part] : profile) out.profile.insert(out.profile.end(), part.begin(), part.end());
  return framed;
}

// The index is an IFD whose offsets count from its own start.
std::vector<std::span<const uint8_t>> LXPicturesBehindJPEG(std::span<const uint8_t> file,
                                                           std::span<const uint8_t> index) {
  constexpr uint16_t kEntries = 0xB002;
  constexpr size_t kEntrySize = 16;
  const bool bigEndian = !index.empty() && index[0] == 'M';
  const LXTagBlock block = LXReadTags(index);
  const auto entries = block.main.find(kEntries);
  if (entries == block.main.end()) return {};
  const auto& bytes = entries->second.bytes;  // of the type Undefined, so still in the file's byte order
  const auto number = [&](size_t at) {
    uint32_t v = 0;
    for (size_t i = 0; i < 4; i++) v |= uint32_t{bytes[at + i]} << 8 * (bigEndian ? 3 - i : i);
    return size_t{v};
  };
  const size_t start = index.data() - file.data();
  std::vector<Indexed> pictures;
  // The first entry is the main image.
  for (size_t at = kEntrySize; at + kEntrySize <= bytes.size(); at += kEntrySize)
    if (const size_t size = number(at + 4)) pictures.push_back({start + number(at + 8), size});
  findMoved(pictures, file);
  std::vector<std::span<const uint8_t>> files;
  codexa::Budget budget(file.size(), 0);  // thousands of entries can name the same bytes
  for (const Indexed& p : pictures) {
    const auto found = p.in(file);
    if (!budget.spend(found.size())) break;
    if (!found.empty()) files.push_back(found);
  }
  return files;
}
