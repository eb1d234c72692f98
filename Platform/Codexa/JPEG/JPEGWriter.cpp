/*
 * Turns an image and its metadata into the bytes of a JPEG file, with complete JPEG files for
 * auxiliary pictures behind it. LXWriteJPEG gathers the segments, then encode cuts the picture
 * into strips, runs one Encoder per strip and has pieceOf trim the results so that they join into
 * a single scan. Auxiliary pictures are encoded before the main one, because its XMP and index
 * must tell of them. The index starts with empty entries, which fillIndex overwrites in place once
 * the sizes are known. A failure travels up as empty pieces or a null result.
 */
#include <algorithm>
#include <atomic>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>

extern "C" {
#include <jpeglib.h>
}

#include "Basework/Log.h"
#include "Codexa/AuxiliaryPicture.h"
#include "Codexa/DecodedPixels.h"
#include "Codexa/FileFormat.h"
#include "Codexa/JPEG/JPEGScan.h"
#include "Codexa/JPEG/JPEGSegments.h"
#include "Codexa/JPEG/LongXMP.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/GainMapXMP.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/Strips.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Pieces = std::vector<Bytes>;  // the pieces of a file, in their order

constexpr int kUsualQuality = 85, kAuxiliaryQuality = 95;
// A segment's length field has 16 bits and counts its own two bytes, so 65535 - 2 remain for
// signature and content.
constexpr size_t kLargestSegment = 65533;
constexpr double kThumbnailSide = 160;

struct Settings {
  int quality = kUsualQuality;
  int samplingX = 2, samplingY = 2;
  uint16_t dotsPerInchX = 0, dotsPerInchY = 0;  // 0 when not told
};
struct Segment {
  int marker;
  Bytes bytes;
};

// What precedes the image data of a file, in this order.
struct Head {
  std::span<const Segment> segments;
  Ref<BWData> profile;
  const Segment* index = nullptr;  // the MPF index, if there are more images in the file
};

// `marker` is the n of APPn. The marker and the length aren't part of `bytes`, since libjpeg
// writes both; the signature is, and counts towards kLargestSegment.
Segment segment(int marker, std::string_view signature, std::span<const uint8_t> bytes) {
  Segment s{JPEG_APP0 + marker, {signature.begin(), signature.end()}};
  s.bytes.insert(s.bytes.end(), bytes.begin(), bytes.end());
  return s;
}

// Lets libjpeg write into memory that grows as the file does.
struct Output : jpeg_destination_mgr {
  Bytes bytes;
  Output() : jpeg_destination_mgr{} {
    init_destination = [](j_compress_ptr j) { of(j).grow(1 << 14); };
    // libjpeg calls this when the buffer is full, so growing by the present size doubles it:
    // 16384, 32768, 65536.
    empty_output_buffer = [](j_compress_ptr j) -> boolean { return of(j).grow(of(j).bytes.size()), TRUE; };
    term_destination = [](j_compress_ptr j) { of(j).bytes.resize(of(j).bytes.size() - of(j).free_in_buffer); };
  }
  static Output& of(j_compress_ptr j) { return *static_cast<Output*>(j->dest); }
  // resize can move the memory, so the write position is set anew, at the start of the added part.
  // The old part must be full by then, or empty as at the beginning.
  void grow(size_t more) {
    bytes.resize(bytes.size() + more);
    next_output_byte = bytes.data() + bytes.size() - more;
    free_in_buffer = more;
  }
};

// Encodes one file with libjpeg. Its errors leave by longjmp, so no object that needs a destructor may be
// created between setjmp and the call.
class Encoder {
 public:
  // The handlers are in place before jpeg_create_compress, which can itself report an error.
  // libjpeg's own error_exit would end the whole process.
  Encoder() {
    jpeg_.err = jpeg_std_error(&errors_);
    jpeg_.client_data = this;
    errors_.error_exit = [](j_common_ptr j) { longjmp(static_cast<Encoder*>(j->client_data)->jump_, 1); };
    errors_.output_message = [](j_common_ptr) {};
  }
  // Also works after a failed start: `jpeg_` begins zeroed, and libjpeg releases nothing while its
  // memory manager is null.
  ~Encoder() { jpeg_destroy_compress(&jpeg_); }
  Encoder(const Encoder&) = delete;
  Encoder& operator=(const Encoder&) = delete;

  bool start(size_t width, size_t height, bool gray, const Settings& settings, size_t restartRows) {
    // start, head, row and end each set the jump target again, because it is dead once the
    // function that set it has returned.
    if (setjmp(jump_)) return false;
    jpeg_create_compress(&jpeg_);
    jpeg_.client_data = this;
    jpeg_.dest = &output_;
    jpeg_.image_width = static_cast<JDIMENSION>(width);
    jpeg_.image_height = static_cast<JDIMENSION>(height);
    jpeg_.input_components = gray ? 1 : 4;
    jpeg_.in_color_space = gray ? JCS_GRAYSCALE : JCS_EXT_RGBX;
    // Reads in_color_space and resets quality, sampling and density, so it must come after the one
    // and before the others.
    jpeg_set_defaults(&jpeg_);
    jpeg_set_quality(&jpeg_, settings.quality, TRUE);
    if (!gray) {
      jpeg_.comp_info[0].h_samp_factor = settings.samplingX;
      jpeg_.comp_info[0].v_samp_factor = settings.samplingY;
    }
    jpeg_.restart_in_rows = static_cast<int>(restartRows);
    if (settings.dotsPerInchX) {
      jpeg_.density_unit = 1;
      jpeg_.X_density = settings.dotsPerInchX;
      jpeg_.Y_density = settings.dotsPerInchY;
    }
    // Writes the start of the file. libjpeg accepts further markers from here until the first row,
    // so head belongs in between.
    jpeg_start_compress(&jpeg_, TRUE);
    return true;
  }
  bool head(const Head& head) {
    if (setjmp(jump_)) return false;
    for (auto& s : head.segments) write(s);
    if (const BWData* profile = head.profile.get())
      jpeg_write_icc_profile(&jpeg_, profile->bytes(), static_cast<unsigned>(profile->length()));
    if (head.index) write(*head.index);
    return true;
  }
  bool row(const uint8_t* bytes) {
    if (setjmp(jump_)) return false;
    auto* row = const_cast<JSAMPROW>(bytes);
    jpeg_write_scanlines(&jpeg_, &row, 1);
    return true;
  }
  // Writes EOI and makes libjpeg call term_destination, which cuts off the unused end of the
  // buffer. Only then does file() give the exact bytes, and only once, as it moves them out.
  bool end() {
    if (setjmp(jump_)) return false;
    jpeg_finish_compress(&jpeg_);
    return true;
  }
  Bytes file() { return std::move(output_.bytes); }

 private:
  void write(const Segment& s) {
    jpeg_write_marker(&jpeg_, s.marker, s.bytes.data(), static_cast<unsigned>(s.bytes.size()));
  }

  jpeg_compress_struct jpeg_{};
  jpeg_error_mgr errors_{};
  jmp_buf jump_;
  Output output_;
};

// Each strip is encoded as a file of its own. They have the same tables, so with a restart marker between them their
// data can follow one another behind the segments of the first.
Bytes pieceOf(Bytes file, size_t index, size_t count, size_t wholeHeight) {
  const LXJPEGScan scan = *LXFindJPEGScan(file);
  // The strip's header tells only the strip's own height, but the first one will stand for the
  // whole picture.
  scan.setHeight(file, wholeHeight);
  // The file ends in FF D9. A new last byte makes that a restart marker, whose number runs from 0
  // to 7 and begins again: strip 0 ends in FF D0, strip 9 in FF D1.
  if (index + 1 < count) file.back() = JPEG_RST0 + index % 8;  // in place of EOI
  return {file.begin() + (index ? scan.data : 0), file.end()};
}

Bytes joined(const Pieces& pieces) {
  Bytes file;
  for (const Bytes& piece : pieces) file.insert(file.end(), piece.begin(), piece.end());
  return file;
}

Pieces encode(const Ref<LXImage>& image, const Settings& settings, const Head& head, Ref<BWError>* error) {
  const auto fail = [&](LXImageError code, const char* why) { return LXImageFail(error, code, why), Pieces(); };
  if (std::max(image->width(), image->height()) > JPEG_MAX_DIMENSION)
    return fail(kLXImageErrorUnsupported, "The picture doesn't fit into a JPEG file.");
  const LXPixelKind kind{LXSample::Integer8, LXPixelKindOf(image).gray, LXAlpha::None};
  // The rows that libjpeg codes together: 8 x 2 = 16 at the usual sampling, 8 for gray. A strip
  // that ended within such a unit would leave padding in the middle of the picture.
  const size_t unitHeight = DCTSIZE * (kind.gray ? 1 : settings.samplingY);
  const LXStrips strips(image, kind, unitHeight);
  // A strip is one restart interval, so the only marker is the one that pieceOf puts at its end.
  // Strips of 256 rows in units of 16 give 16; a single strip needs no restarts.
  const size_t restartRows = strips.count() > 1 ? strips.height() / unitHeight : 0;
  Pieces pieces(strips.count());
  std::atomic<bool> refused = false;
  const bool done = strips.encode([&](LXStrip& strip) {
    Encoder encoder;
    bool good = encoder.start(image->width(), strip.height, kind.gray, settings, restartRows) &&
                (strip.index > 0 || encoder.head(head));
    for (size_t y = 0; good && y < strip.height; y++) {
      const uint8_t* row = strip.rows.next();
      // Leaves `refused` unset, so that the error speaks of missing pixels and not of a failed
      // encoder.
      if (!row) return false;
      good = encoder.row(row);
    }
    if (!good || !encoder.end()) return refused = true, false;
    pieces[strip.index] = pieceOf(encoder.file(), strip.index, pieces.size(), image->height());
    return true;
  });
  if (refused) return fail(kLXImageErrorNoMemory, "The JPEG file could not be made.");
  if (!done) return fail(kLXImageErrorNoPixels, "The picture's pixels can't be had.");
  return pieces;
}

// Little-endian, like the count in pictureIndex: 0x20030000 becomes 00 00 03 20.
void put(Bytes& out, size_t at, size_t value) {
  for (size_t i = 0; i < 4; i++) out[at + i] = static_cast<uint8_t>(value >> 8 * i);
}

// The MPF index: an IFD with an entry of 16 bytes for each image. `fillIndex` sets the sizes
// and offsets once they are known.
constexpr size_t kIndexEntry = 16;
// Only the count is real here: 3 images give the bytes 3 0 0 0 and 48 zero bytes for the entries.
// Filling them doesn't change the length.
Segment pictureIndex(size_t count) {
  LXTagBlock block;
  block.main[0xB000] = {LXTagType::Undefined, {'0', '1', '0', '0'}};
  block.main[0xB001] = {LXTagType::Long, {static_cast<uint8_t>(count), 0, 0, 0}};
  block.main[0xB002] = {LXTagType::Undefined, Bytes(kIndexEntry * count)};
  return segment(2, kLXPictureIndexSignature, LXWriteTags(block));
}

// The first piece must contain the index, as the search has no other end. LXWriteJPEG ensures this
// by passing the index to encode whenever there are other images.
void fillIndex(Pieces& primary, const std::vector<Bytes>& others) {
  Bytes& file = primary.front();
  constexpr size_t kPrimary = 0x20030000;
  // The length is big-endian and counts its own two bytes but not the marker's, hence the 2 added
  // to reach the next segment.
  const auto lengthAt = [&](size_t segment) { return size_t{file[segment + 2]} << 8 | file[segment + 3]; };
  size_t segment = 2;
  while (std::memcmp(&file[segment + 4], kLXPictureIndexSignature.data(), kLXPictureIndexSignature.size()) != 0)
    segment += 2 + lengthAt(segment);
  const size_t start = segment + 4 + kLXPictureIndexSignature.size();  // offsets count from here
  // The entries are the last thing in the segment.
  size_t entry = segment + 2 + lengthAt(segment) - kIndexEntry * (1 + others.size());
  put(file, entry, kPrimary);
  size_t place = 0;
  for (const Bytes& piece : primary) place += piece.size();
  put(file, entry + 4, place);
  for (auto& other : others) {
    entry += kIndexEntry;
    put(file, entry + 4, other.size());
    // `place` counts from the beginning of the file, the entry from `start`: behind a primary of
    // 900000 bytes whose index starts at 5000, the first image gets 895000.
    put(file, entry + 8, place - start);
    place += other.size();
  }
}

// 4000 x 3000 has the scale 0.04 and becomes 160 x 120; at 4000 x 10 the shorter side is held at
// 1. Pictures of at most 160 get no thumbnail, and a failure here doesn't fail the file.
Bytes thumbnail(const Ref<LXImage>& image) {
  const double scale = kThumbnailSide / static_cast<double>(std::max(image->width(), image->height()));
  if (scale >= 1) return {};
  const auto side = [&](size_t whole) { return std::max<size_t>(1, std::lround(static_cast<double>(whole) * scale)); };
  const LXSize whole{static_cast<double>(image->width()), static_cast<double>(image->height())};
  const auto small = LXImageCreateReduced(image, whole, side(image->width()), side(image->height()));
  return small ? joined(encode(small, {}, {}, nullptr)) : Bytes();
}

Settings settingsOf(const LXImageDestination& d) {
  Settings s{.quality = LXQualityForFile(LXPictureOf(d), kUsualQuality)};
  const auto among = as<BWDictionary>((*d.properties)[kLXImagePropertyJPEGDictionary]);
  const auto set = [&](int& sampling, const char* key) {
    // A value directly among the properties takes precedence over one in the JPEG dictionary.
    // Anything but 1 or 2 leaves the default of 2.
    const auto asked = (*d.properties)[key] ? (*d.properties)[key] : (*among)[key];
    if (asked->integerValue() == 1 || asked->integerValue() == 2) sampling = asked->intValue();
  };
  set(s.samplingX, kLXImagePropertyJPEGChromaSubsamplingX);
  set(s.samplingY, kLXImagePropertyJPEGChromaSubsamplingY);
  // Resolutions that don't fit into JFIF's 16 bits are only written as Exif tags.
  const auto [across, down] = LXResolutionOf(*d.properties);
  const double x = std::round(across), y = std::round(down);
  if (std::min(x, y) >= 1 && std::max(x, y) <= UINT16_MAX)
    s.dotsPerInchX = static_cast<uint16_t>(x), s.dotsPerInchY = static_cast<uint16_t>(y);
  return s;
}

constexpr BWLog kLog("codexa", "jpeg");

// All Exif tags must fit into one segment. If they don't, the thumbnail is left out, then the largest tags, so that the
// orientation and other small ones always stay.
Segment cameraTags(LXTagBlock tags) {
  for (;;) {
    Segment s = segment(1, kLXExifSignature, LXWriteTags(tags));
    if (s.bytes.size() <= kLargestSegment) return s;
    // The exchange empties the thumbnail, so this branch is taken once at most and the next pass
    // goes on to the tags.
    if (!std::exchange(tags.thumbnail, {}).empty()) continue;
    LXTagDirectory* holder = nullptr;
    LXTagDirectory::iterator largest;
    for (LXTagDirectory* directory : {&tags.main, &tags.exif, &tags.gps, &tags.maker})
      for (auto tag = directory->begin(); tag != directory->end(); ++tag)
        if (!holder || tag->second.bytes.size() > largest->second.bytes.size()) holder = directory, largest = tag;
    // Logged before the erasure, which makes `largest` invalid.
    kLog.log(BWLog::Default, "The camera tag %#x is too large for a JPEG file and is left out.", largest->first);
    holder->erase(largest);
  }
}

// `tags` announce the images behind this one. They stay in the first XMP segment, because some programs read no other.
void addXMP(std::vector<Segment>& segments, const LXFileMetadata& metadata, LXImageMetadataTag::Children tags) {
  // Counted before the other tags are appended, since LXDivideXMP keeps this many from the front
  // in the first part.
  const size_t announcement = tags.size();
  tags.insert(tags.end(), metadata.properties.begin(), metadata.properties.end());
  constexpr size_t kMost = kLargestSegment - kLXXMPSignature.size();
  const auto& unread = metadata.unreadXMP;
  if (tags.empty() && !unread) return;
  LXLongXMP xmp = unread ? LXContinueXMP(tags, unread, kMost) : LXLongXMP();
  // The tags don't fit beside the reference to the unread XMP, so that XMP is given up and the
  // tags are divided on their own.
  if (unread && !xmp.first) LXTellOfLostXMP();
  if (!xmp.first) xmp = LXDivideXMP(tags, announcement, kMost);
  if (!xmp.first) return;
  segments.push_back(segment(1, kLXXMPSignature, *xmp.first));
  // These already begin with their signature, which segment() would add again.
  for (Bytes& continuation : xmp.segments) segments.push_back({JPEG_APP0 + 1, std::move(continuation)});
}

// Cuts wherever a segment is full, regardless of borders within the resources, and repeats the
// signature in each piece.
void addResources(std::vector<Segment>& segments, std::span<const uint8_t> resources) {
  constexpr size_t kMost = kLargestSegment - kLXResourcesSignature.size();
  for (; !resources.empty(); resources = resources.subspan(std::min(kMost, resources.size())))
    segments.push_back(segment(13, kLXResourcesSignature, resources.first(std::min(kMost, resources.size()))));
}

// A comment of 70000 bytes becomes two segments, of 65533 and 4467. An empty one adds none.
void addComments(std::vector<Segment>& segments, const LXFileTexts& comments) {
  for (const LXFileText& comment : comments)
    for (size_t at = 0; at < comment.text.size(); at += kLargestSegment) {
      const std::string_view part = std::string_view(comment.text).substr(at, kLargestSegment);
      segments.push_back({JPEG_COM, {part.begin(), part.end()}});
    }
}

}  // namespace

Ref<BWData> LXWriteJPEG(const LXImageDestination& d, Ref<BWError>* error) {
  std::vector<Segment> segments;
  const LXFileMetadata metadata = LXMetadataForFile(LXPictureOf(d), {.resources = true, .comments = true});
  LXTagBlock tags = metadata.tags;
  Bytes small;
  if ((*d.properties)[kLXImageDestinationEmbedThumbnail]->boolValue()) small = thumbnail(d.image);
  tags.thumbnail = small;
  if (!tags.isEmpty() || !small.empty()) {
    // These tags are mandatory.
    constexpr uint16_t kYCbCrPositioning = 0x0213, kComponentsConfiguration = 0x9101;
    tags.main[kYCbCrPositioning] = LXTagWithNumber(LXTagType::Short, 1);  // centred
    const bool isGray = LXPixelKindOf(d.image).gray;
    if (!tags.exif.empty())
      tags.exif[kComponentsConfiguration] = {LXTagType::Undefined, isGray ? Bytes{1, 0, 0, 0} : Bytes{1, 2, 3, 0}};
    segments.push_back(cameraTags(tags));
  }

  std::vector<Bytes> others;
  LXImageMetadataTag::Children announcement;
  for (auto& auxiliary : d.auxiliaries) {
    const auto picture = LXAuxiliaryPictureWithInfo(auxiliary.type, auxiliary.info, 8);
    if (!picture) continue;
    const auto common =
        auxiliary.type == kLXImageAuxiliaryDataTypeISOGainMap ? LXGainMapInCommonForm(picture->metadata) : nullptr;
    const Segment xmp = segment(1, kLXXMPSignature, *LXImageMetadataCreateXMPData(common ? common : picture->metadata));
    if (xmp.bytes.size() > kLargestSegment)
      return LXImageFail(error, kLXImageErrorUnsupported, "An auxiliary image has too much metadata for a JPEG file.");
    auto file = joined(encode(picture->image, {kAuxiliaryQuality, 1, 1}, {.segments = {&xmp, 1}}, error));
    if (file.empty()) return nullptr;
    if (common) announcement = LXGainMapAnnouncement(file.size());
    // The announced gain map goes to the front, directly behind the primary. Its size was read
    // above, before this move.
    others.insert(common ? others.begin() : others.end(), std::move(file));
  }
  addXMP(segments, metadata, std::move(announcement));
  addResources(segments, metadata.resources);
  addComments(segments, metadata.texts);

  // The offsets in the index count from its own start. As the last segment it stays correct when other programs
  // change the segments before it.
  const Segment index = pictureIndex(1 + others.size());
  Pieces pieces = encode(
      d.image, settingsOf(d),
      {segments, LXColorSpaceCopyEquivalentICCData(d.image->colorSpace()), others.empty() ? nullptr : &index}, error);
  if (pieces.empty()) return nullptr;
  // Must precede the move below, which empties the files whose sizes are read here.
  if (!others.empty()) fillIndex(pieces, others);
  std::ranges::move(others, std::back_inserter(pieces));
  return LXDataByJoining({pieces.begin(), pieces.end()}, error);
}
