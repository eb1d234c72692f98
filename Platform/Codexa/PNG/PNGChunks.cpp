#include "Codexa/PNG/PNGChunks.h"

#include <isa-l/crc.h>

#include <algorithm>
#include <memory>
#include <string>

#include "Basework/Format.h"
#include "Basework/Formats/BigEndian.h"
#include "Codexa/Budget.h"
#include "Codexa/JPEG/JPEGSegments.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/PNG/Deflate.h"

namespace {

using Bytes = std::span<const uint8_t>;
constexpr std::string_view kXMPKeyword = "XML:com.adobe.xmp", kProfileKeyword = "Raw profile type ";

std::string_view textOf(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

// Removes the text before the next zero byte, and that byte. Returns the text.
std::string_view takeText(Bytes& rest) {
  const size_t end = std::min(textOf(rest).find('\0'), rest.size());
  const std::string_view text = textOf(rest).substr(0, end);
  rest = rest.subspan(std::min(end + 1, rest.size()));
  return text;
}

// Decompresses the data if they are `packed`. Empty for damaged streams, and for those that exceed the budget.
std::vector<uint8_t> unpacked(Bytes bytes, bool packed, codexa::Budget& budget) {
  if (!packed) return {bytes.begin(), bytes.end()};
  auto result = LXInflate(bytes, budget.left()).value_or(std::vector<uint8_t>());
  constexpr size_t kMostTimes = 1032;  // the highest compression ratio of DEFLATE
  budget.spend(result.empty() ? std::min<uint64_t>(budget.left(), kMostTimes * bytes.size()) : result.size());
  return result;
}

std::vector<uint8_t> bytesOfText(std::string_view type, Bytes rest, codexa::Budget& budget) {
  bool packed = type == "zTXt";
  if (type == "iTXt") {
    packed = rest.size() > 1 && rest[0];
    rest = rest.subspan(std::min<size_t>(2, rest.size()));
    takeText(rest);  // the language
    takeText(rest);  // the translated keyword
  } else if (packed) {
    rest = rest.subspan(std::min<size_t>(1, rest.size()));
  }
  return unpacked(rest, packed, budget);
}

// Decodes a "Raw profile type": an empty line, the kind, the length, then two hexadecimal digits for each byte.
std::vector<uint8_t> bytesOfProfile(std::string_view text) {
  for (int line = 0; line < 3; line++) text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1);
  std::vector<uint8_t> bytes;
  int half = -1;
  for (const char c : text) {
    const int digit = c >= '0' && c <= '9' ? c - '0' : (c | 32) >= 'a' && (c | 32) <= 'f' ? (c | 32) - 'a' + 10 : -1;
    if (digit < 0) continue;
    if (half >= 0) bytes.push_back(static_cast<uint8_t>(half << 4 | digit));
    half = half < 0 ? digit : -1;
  }
  return bytes;
}

std::vector<uint8_t> without(std::string_view signature, Bytes bytes) {
  if (textOf(bytes).starts_with(signature)) bytes = bytes.subspan(signature.size());
  return {bytes.begin(), bytes.end()};
}

bool isWanted(std::string_view keyword) {
  constexpr std::string_view kinds[] = {"APP1", "exif", "xmp", "iptc", "8bim"};
  return keyword == kXMPKeyword ||
         (keyword.starts_with(kProfileKeyword) && std::ranges::count(kinds, keyword.substr(kProfileKeyword.size())));
}

// Whether a text is written for people. Some programs repeat Exif tags, even the location, as "exif:GPSLatitude", or
// describe old files as "Thumb::URI". Such copies would stay in the file after the tags were changed or removed.
bool isForPeople(std::string_view keyword) {
  return !keyword.empty() && !keyword.starts_with(kProfileKeyword) && keyword.find(':') == keyword.npos;
}

// Merges image resources of several texts. Some programs write the IPTC record twice, or change the copy that they know
// and put it first, so the first one counts.
void addResources(std::vector<uint8_t> more, std::vector<uint8_t>& resources) {
  if (resources.empty()) return resources.swap(more);
  const auto add = [&](const std::vector<uint8_t>& blocks) {
    resources.insert(resources.end(), blocks.begin(), blocks.end());
  };
  const bool hasOthers = !LXResourcesWithoutPressRecord(resources).empty();
  if (const auto record = LXPressRecordOf(more); LXPressRecordOf(resources).empty() && !record.empty())
    add(LXResourcesWithPressRecord(record));
  if (!hasOthers) add(LXResourcesWithoutPressRecord(more));
}

struct Text {
  std::string_view keyword, type;
  Bytes content;
};

// Of several texts of the same kind the first one counts, but XMP under its proper keyword takes precedence.
void readText(const Text& text, codexa::Budget& budget, LXPNGChunks& chunks) {
  std::vector<uint8_t> bytes = bytesOfText(text.type, text.content, budget);
  if (text.keyword == kXMPKeyword) {
    if (!bytes.empty()) chunks.xmp = std::move(bytes);
    return;
  }
  bytes = bytesOfProfile(textOf(bytes));
  const std::string_view kind = text.keyword.substr(kProfileKeyword.size());
  if (kind == "xmp" || textOf(bytes).starts_with(kLXXMPSignature))
    chunks.xmp = chunks.xmp.empty() ? without(kLXXMPSignature, bytes) : chunks.xmp;
  else if (kind == "exif" || kind == "APP1")
    chunks.exif = chunks.exif.empty() ? without(kLXExifSignature, bytes) : chunks.exif;
  else
    addResources(textOf(bytes).starts_with("8BIM") ? bytes : LXResourcesWithPressRecord(bytes), chunks.resources);
}

}  // namespace

std::optional<LXPNGChunks> LXReadPNGChunks(Bytes file) {
  LXPNGChunks chunks;
  std::vector<Text> texts, forPeople;  // `texts` has metadata, and only the first of each keyword
  std::optional<Bytes> profile;        // of the first "iCCP" chunk, valid or not
  for (size_t at = 8; at + 12 <= file.size();) {
    const size_t length = BWBigNumber(file, at);
    if (length > file.size() - at - 12) break;
    const std::string_view type = textOf(file.subspan(at + 4, 4));
    const Bytes content = file.subspan(at + 8, length);
    if (type == "IEND") break;
    const bool follows = chunks.pixels.empty() || std::to_address(chunks.pixels.back().end()) == &file[at];
    if (type == "IDAT" && follows) chunks.pixels.push_back(file.subspan(at + 4, length + 8));
    if (type == "cICP" && length == 4) chunks.color = content;
    if (type == "cLLI" && length == 8)
      chunks.light = {BWBigNumber(content, 0) / kLXPNGLightSteps, BWBigNumber(content, 4) / kLXPNGLightSteps};
    // Some programs leave the signature that the block had in a JPEG file.
    if (type == "eXIf" && chunks.exif.empty()) chunks.exif = without(kLXExifSignature, content);
    if (type == "iCCP" && !profile) profile = content;
    if (type == "tEXt" || type == "zTXt" || type == "iTXt") {
      Bytes rest = content;
      const auto keyword = takeText(rest);
      if (isWanted(keyword) && !std::ranges::count(texts, keyword, &Text::keyword))
        texts.push_back({keyword, type, rest});
      else if (isForPeople(keyword))
        forPeople.push_back({keyword, type, rest});
    }
    at += 12 + length;
  }
  if (chunks.pixels.empty()) return {};
  codexa::Budget budget(file.size());
  if (profile) {
    // Files from before the "cICP" chunk mark PQ only by the name of their profile, since no
    // profile can contain that curve.
    static constexpr uint8_t kPQ[] = {9, 16, 0, 1};
    if (takeText(*profile) == "ITUR_2100_PQ_FULL" && chunks.color.empty()) chunks.color = kPQ;
    chunks.profile = unpacked(profile->subspan(std::min<size_t>(1, profile->size())), true, budget);
  }
  for (const Text& text : texts) readText(text, budget, chunks);
  for (const Text& text : forPeople)
    LXAddText(chunks.texts, text.keyword, textOf(bytesOfText(text.type, text.content, budget)));
  return chunks;
}

std::vector<uint8_t> LXPNGChunk(std::string_view type, Bytes content) {
  std::vector<uint8_t> bytes;
  bytes.reserve(content.size() + 12);
  BWAppendBig(bytes, static_cast<uint32_t>(content.size()));
  bytes.insert(bytes.end(), type.begin(), type.end());
  bytes.insert(bytes.end(), content.begin(), content.end());
  BWAppendBig(bytes, crc32_gzip_refl(0, &bytes[4], bytes.size() - 4));
  return bytes;
}

std::vector<uint8_t> LXPNGProfileChunk(std::string_view name, Bytes bytes) {
  std::string text = bwFormat("\n%s\n%8zu", name, bytes.size());
  for (size_t i = 0; i < bytes.size(); i++) text += bwFormat(i % 36 ? "%02x" : "\n%02x", bytes[i]);
  text += '\n';
  const auto packed = LXDeflate({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
  // A zero that ends it, and the compression method.
  std::string content = std::string(kProfileKeyword) + std::string(name) + std::string(2, '\0');
  content.append(packed.begin(), packed.end());
  return LXPNGChunk("zTXt", {reinterpret_cast<const uint8_t*>(content.data()), content.size()});
}
