// Small files whose metadata would fill each file that is written from them.
#include "Codexa/PNG/Deflate.h"
#include "Codexa/PNG/PNGChunks.h"
#include "saved-again.h"
#include "support/log-capture.h"

namespace {

constexpr size_t kTooLarge = 5 << 20;  // a small file hands on 4 MB of metadata

std::span<const uint8_t> bytesOf(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// XMP with these properties and dc:rights. `prefix` is a second prefix for the namespace of "a".
Bytes xmpChunk(const std::string& properties, const std::string& prefix = "b") {
  // The namespace of "a" is declared twice, and `first` uses the second prefix before any of the
  // properties appear. The small dc:rights comes last, so it shows whether a reader or writer
  // still gets to what follows the large part.
  const std::string text = bwFormat(
      "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\" xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"><rdf:RDF>"
      "<rdf:Description xmlns:%s=\"http://a/\" xmlns:a=\"http://a/\" xmlns:dc=\"%s\"><%s:first/>%s"
      "<dc:rights>mine</dc:rights></rdf:Description></rdf:RDF></x:xmpmeta>",
      prefix, kDublinCore, prefix, properties);
  return LXPNGProfileChunk("xmp", bytesOf(text));
}

// `property` is a format with one %d, which receives the index.
std::string numbered(const char* property, int count) {
  std::string text;
  for (int i = 0; i < count; i++) text += bwFormat(property, i);
  return text;
}

// An Exif block whose eight tags all have the same value.
Bytes exifChunk() {
  constexpr uint8_t kCount = 8, kMegabytes = 1;
  Bytes block{'I', 'I', 42, 0, 8, 0, 0, 0, kCount, 0};
  // Each entry has type 7, a count of 0x100000 bytes and offset 0, so all eight refer to the same
  // megabyte, which is the block itself. Copied one by one, they would take 8 MB.
  for (uint8_t i = 0; i < kCount; i++) block.insert(block.end(), {i, 0xA9, 7, 0, 0, 0, kMegabytes << 4, 0, 0, 0, 0, 0});
  block.resize(kMegabytes << 20);
  return LXPNGProfileChunk("exif", block);
}

Bytes keywordsChunk() {
  // A field of record 2, data set 25, with the length 0x7000, high byte first. The length must
  // match the number of bytes appended below. Each field takes 28,677 bytes, so the loop ends
  // after 183 of them.
  constexpr uint8_t kField[] = {0x1C, 2, 25, 0x70, 0};
  Bytes record;
  while (record.size() < kTooLarge) {
    record.insert(record.end(), std::begin(kField), std::end(kField));
    record.resize(record.size() + 0x7000, 'k');
  }
  return LXPNGProfileChunk("iptc", LXResourcesWithPressRecord(record));
}

// Serves both zTXt and iCCP, which share this layout: name, zero, method, compressed data.
Bytes packedChunk(std::string_view type, std::string_view name, std::string_view text) {
  std::string content = std::string(name) + std::string(2, '\0');  // a zero that ends it, and the compression method
  const Bytes packed = LXDeflate(bytesOf(text));
  return LXPNGChunk(type, bytesOf(content.append(packed.begin(), packed.end())));
}

Ref<LXImageSource> sourceWith(const Bytes& chunk) {
  // The signature of 8 bytes and the IHDR chunk of 25. The new chunk thus comes directly after
  // IHDR and before the pixels, where a colour profile has to be.
  constexpr size_t kHeader = 33;
  std::string file(fileOf(kLXImageTypePNG, nullptr, picture())->text());
  file.insert(kHeader, std::string(chunk.begin(), chunk.end()));
  return LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
}

// A valid profile, with zeroes behind its tags.
Bytes profileChunk() {
  std::string profile(LXColorSpaceCopyICCData(LXColorSpaceCreateWithName(kLXColorSpaceAdobeRGB1998))->text());
  profile.resize(0x900000);
  // The size field must agree with the 0x900000 bytes of the text. The explicit length is needed
  // because the literal begins with a zero byte, which would otherwise end it.
  profile.replace(0, 4, std::string_view("\0\x90\0\0", 4));  // the size
  return packedChunk("iCCP", "ICC profile", profile);
}

}  // namespace

TEST(LargeMetadata, LeavesRoomForThePicture) {
  // Each chunk is small in the file but grows when it is unpacked or written. The million
  // quotation marks become 6 MB of XMP, and the 1000 properties with a prefix of 30,000 letters
  // would take 30 MB. The cases without XMP have no dc:rights and expect an empty text.
  const struct {
    const char* name;
    Bytes chunk;
    const char* rights = "";
  } cases[] = {
      {"quotation marks, which take six bytes in XMP", xmpChunk("<a:q>" + std::string(1 << 20, '"') + "</a:q>"),
       "mine"},
      {"a long prefix", xmpChunk(numbered("<a:p%d/>", 1000), std::string(30'000, 'p')), "mine"},
      {"one property many times", xmpChunk(numbered("<a:p>%d</a:p>", 10'000)), "mine"},
      {"names that XMP can't contain", xmpChunk(numbered("<p%d/>", 10'000)), "mine"},
      {"Exif tags", exifChunk()},
      {"keywords", keywordsChunk()},
      {"a comment", packedChunk("zTXt", "Comment", std::string(kTooLarge, 'c'))},
      {"a colour profile", profileChunk()},
  };
  for (const auto& [name, chunk, rights] : cases) {
    constexpr size_t kMost = 100'000;
    // Makes sure that the input is small, so that a large output could only come from the
    // metadata.
    ASSERT_LT(chunk.size(), kMost) << name;
    const auto source = sourceWith(chunk);
    const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
    const auto image = LXImageSourceCreateImageAtIndex(source, 0);
    for (const char* type : kTypes) {
      SCOPED_TRACE(std::string(name) + " in " + type);
      const LogCapture log;
      const auto written = fileOf(type, properties, image);
      EXPECT_LT(written->length(), kMost);
      // Leaving out metadata may be logged once per file, but not once per property.
      EXPECT_LE(std::ranges::count(log.text(), '\n'), 1) << log.text();
      const auto again = LXImageSourceCopyPropertiesAtIndex(LXImageSourceCreateWithData(written), 0);
      EXPECT_EQ(textAt(again, "dc:rights"), rights);
    }
  }
}

// Programs that draw diagrams store the whole document in the PNG file.
TEST(LargeMetadata, IsKeptIfTheFileWasAsLarge) {
  const std::string document(kTooLarge, 'd');
  // tEXt is not compressed, so the source file itself is larger than 5 MB. That is the difference
  // from the cases above, whose files are below 100 KB.
  const auto source = sourceWith(LXPNGChunk("tEXt", bytesOf("Document" + std::string(1, '\0') + document)));
  const auto written = fileOf(kLXImageTypePNG, LXImageSourceCopyPropertiesAtIndex(source, 0), picture());
  EXPECT_NE(written->text().find(document), std::string_view::npos);
}
