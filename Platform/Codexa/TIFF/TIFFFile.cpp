#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>
#include <numeric>

#include "Codexa/ConvertedPixels.h"
#include "Codexa/FileFormat.h"
#include "Codexa/FileInfo.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/ModuleAccess.h"
#include "Codexa/RowRanges.h"
#include "Codexa/Strips.h"
#include "Work/Limits.h"

namespace {

constexpr uint16_t kHeight = 257, kCompression = 259, kStripPlaces = 273, kStripSizes = 279, kWhitePoint = 318,
                   kPalette = 320, kProfile = 34675, kXMP = 700;
constexpr int kLZW = 5;
constexpr size_t kLargestFile = UINT32_MAX / 2;  // offsets have 32 bits, and some readers take them as signed

// The white point in the tags, if light can have it, from a blue sky's to a candle's; otherwise D50.
LXTriple whiteOf(const LXTagBlock& tags) {
  constexpr double kLeast = 0.2, kMost = 0.6;
  const auto found = tags.main.find(kWhitePoint);
  if (found == tags.main.end()) return LXWhiteD50;
  const double x = found->second.number(0), y = found->second.number(1);
  return std::min(x, y) > kLeast && x + y < 1 && std::max(x, y) < kMost ? LXChromaticityToXYZ({x, y}) : LXWhiteD50;
}

// Reads a TIFF file's tags; the module decodes the pixels.
class Reader : public LXFileReader {
 public:
  Reader(const codexa::TIFFModule& module, const Ref<BWData>& file)
      : module_(module), file_(file), pages_(LXPlacesOfTags(*file, module.countPages(*file))) {}

  size_t count() const override { return pages_.size(); }

  Ref<BWDictionary> properties(size_t page) const override {
    LXFileInfo info;
    codexa::Picture picture;
    return read(page, picture, info) ? LXPropertiesOf(info, file_->length()) : nullptr;
  }

  std::optional<LXPictureForm> form(size_t page) const override {
    LXFileInfo info;
    codexa::Picture picture;
    return read(page, picture, info) ? std::optional(LXFormOf(info)) : std::nullopt;
  }

  Ref<LXImage> image(size_t page, size_t, Ref<BWError>* error) const override {
    LXFileInfo info;
    codexa::Picture picture;
    if (!read(page, picture, info))
      return LXImageFail(error, kLXImageErrorUnsupported,
                         "The picture of the TIFF file is of a kind that can't be read.");
    // libtiff would decode the image without its palette or profile, in wrong colours.
    if (std::ranges::any_of(info.tags.lost, [](uint16_t tag) { return tag == kPalette || tag == kProfile; }))
      return LXImageFail(error, kLXImageErrorDamaged, "The TIFF file ends too early.");
    const auto found = info.tags.main.find(kCompression);
    const int compression = found == info.tags.main.end() ? 1 : static_cast<int>(found->second.number());
    if (!module_.canUnpack(compression))
      return LXImageFail(error, kLXImageErrorUnsupported, "The TIFF file is compressed in a way that can't be read.");
    if (!codexa::mayHold(*file_, picture, compression))
      return LXImageFail(error, kLXImageErrorDamaged, "The TIFF file is too short for its size.");
    const auto noMemory = [&] {
      return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
    };
    // The largest strip or tile counts as well, because many files consist of a single strip.
    if (!work::mayTakeMemory(picture.partBytes + picture.width * picture.height * picture.kind.bytes()))
      return noMemory();
    const LXDecodedPixels pixels(picture.width, picture.height, picture.kind);
    const bool alphaApart = info.colors != LXStoredColors::GrayOrRGB && info.kind.alpha != LXAlpha::None;
    uint8_t* bytes = nullptr;
    const auto apart = pixels && alphaApart ? BWData::withLength(2 * info.width * info.height, &bytes) : nullptr;
    auto* alpha = reinterpret_cast<uint16_t*>(bytes);
    if (!pixels || (alphaApart && !apart)) return noMemory();
    const auto forEachRange = [&](size_t step, const codexa::DecodeRows& decode) {
      return LXRowRanges{picture.height, step, pixels.rowBytes() * picture.height, picture.partBytes}.forEach(decode);
    };
    if (!module_.decode(*file_, pages_[page], picture, pixels.row(0), pixels.rowBytes(), alpha, forEachRange))
      return LXImageFail(error, kLXImageErrorDamaged, "The TIFF file is damaged.");
    const auto space = LXConvertStoredColors(pixels, info);
    if (!space) return noMemory();
    for (size_t y = 0; alpha && y < info.height; y++)
      for (size_t x = 0; x < info.width; x++) reinterpret_cast<uint16_t*>(pixels.row(y))[4 * x + 3] = *alpha++;
    pixels.fillUnused();
    if (!info.kind.gray) pixels.makeFinite();  // gray floats may be measurements, with NaN for missing ones
    return pixels.image(space);
  }

 private:
  // Remembers each page, because the module reads all pixels of 32-bit integers to describe them.
  bool describe(size_t page, codexa::Picture& picture) const {
    {
      const std::lock_guard guard(lock_);
      if (const auto known = described_.find(page); known != described_.end()) return picture = known->second, true;
    }
    if (!module_.describe(*file_, pages_[page], picture)) return false;
    const std::lock_guard guard(lock_);
    return described_[page] = picture, true;
  }

  bool read(size_t page, codexa::Picture& picture, LXFileInfo& info) const {
    if (!LXTagsFitTheFile(*file_, pages_[page]) || !describe(page, picture)) return false;
    info.width = picture.width;
    info.height = picture.height;
    info.depth = picture.bits;
    info.kind = picture.kind;
    info.colors = picture.colors;
    info.tags = LXReadTags(*file_, pages_[page]);
    const auto bytes = [&](uint16_t tag) -> std::span<const uint8_t> {
      const auto found = info.tags.main.find(tag);
      return found == info.tags.main.end() ? std::span<const uint8_t>() : found->second.bytes;
    };
    info.xmp = bytes(kXMP);
    info.resources = LXResourcesInTags(info.tags.main);
    info.colorSpace = LXColorSpaceCreateWithICCData(BWData::withBytes(bytes(kProfile).data(), bytes(kProfile).size()));
    if (!info.colorSpace) info.white = whiteOf(info.tags);  // profiles have a white point of their own
    if (!info.colorSpace && picture.isLinear)
      info.colorSpace = LXColorSpaceCreateWithName(info.kind.gray ? kLXColorSpaceExtendedLinearGray
                                                                  : kLXColorSpaceExtendedLinearSRGB);
    if (!info.colorSpace) info.colorSpace = LXColorSpaceByTags(info.tags, info.kind.gray);
    return true;
  }

  const codexa::TIFFModule& module_;
  Ref<BWData> file_;
  std::vector<size_t> pages_;  // the offset of each page's IFD
  mutable std::mutex lock_;
  mutable std::map<size_t, codexa::Picture> described_;
};

LXTag longs(const std::vector<size_t>& values) {
  LXTag tag{LXTagType::Long, {}};
  for (const size_t value : values)
    for (int shift = 0; shift < 32; shift += 8) tag.bytes.push_back(static_cast<uint8_t>(value >> shift));
  return tag;
}

// Limits the alpha of floats to 0 to 1, which sums and convolutions can exceed. Readers would take larger values for
// alpha from 0 to 255, as in maps, and show the image almost transparent.
class RowsWithinAlpha {
 public:
  RowsWithinAlpha(LXImageRows& rows, const LXPixelKind& kind, size_t width)
      : rows_(rows),
        step_(kind.components()),
        row_(kind.isFloat() && kind.alpha != LXAlpha::None ? width * step_ : 0) {}

  const uint8_t* next() {
    const uint8_t* row = rows_.next();
    if (!row || row_.empty()) return row;
    std::memcpy(row_.data(), row, row_.size() * sizeof(float));
    for (size_t i = step_ - 1; i < row_.size(); i += step_) row_[i] = std::clamp(row_[i], 0.0f, 1.0f);
    return reinterpret_cast<const uint8_t*>(row_.data());
  }

 private:
  LXImageRows& rows_;
  const size_t step_;
  std::vector<float> row_;  // empty where rows are written as they are
};

// The pixel data of a file that the module has encoded.
std::span<const uint8_t> onlyStripOf(std::span<const uint8_t> file) {
  const LXTagDirectory tags = LXReadTags(file).main;
  const auto number = [&](uint16_t tag) {
    uint32_t value = 0;
    std::memcpy(&value, tags.at(tag).bytes.data(), std::min(tags.at(tag).bytes.size(), sizeof value));
    return value;
  };
  return file.subspan(number(kStripPlaces), number(kStripSizes));
}

// Joins the strips' files to one: the tags, then the strips.
Ref<BWData> joined(LXTagBlock tags, const std::vector<std::vector<uint8_t>>& stripFiles, Ref<BWError>* error) {
  std::vector<std::span<const uint8_t>> pieces(1);
  std::vector<size_t> sizes, places(stripFiles.size());
  for (const auto& file : stripFiles) sizes.push_back(pieces.emplace_back(onlyStripOf(file)).size());
  tags.main[kStripSizes] = longs(sizes);
  tags.main[kStripPlaces] = longs(places);  // placeholders, which give the tags their final length
  std::exclusive_scan(sizes.begin(), sizes.end(), places.begin(), LXWriteTags(tags).size());
  if (places.back() + sizes.back() > kLargestFile)
    return LXImageFail(error, kLXImageErrorUnsupported, "The picture is too large for a TIFF file.");
  tags.main[kStripPlaces] = longs(places);
  const auto head = LXWriteTags(tags);
  pieces.front() = head;
  return LXDataByJoining(pieces, error);
}

}  // namespace

bool LXIsTIFF(std::span<const uint8_t> file) { return LXBeginsWithTags(file); }

std::unique_ptr<LXFileReader> LXOpenTIFF(const Ref<BWData>& file, Ref<BWError>* error) {
  const auto* module = LXGetTIFFModule(error);
  if (!module) return nullptr;
  // Check the first IFD before libtiff counts the pages, because that reads all values of the IFD.
  const auto first = LXPlacesOfTags(*file, 1);
  auto reader = !first.empty() && LXTagsFitTheFile(*file, first[0]) ? std::make_unique<Reader>(*module, file) : nullptr;
  if (reader && reader->count() > 0) return reader;
  return LXImageFail(error, kLXImageErrorDamaged, "The TIFF file is damaged.");
}

Ref<BWData> LXWriteTIFF(const LXImageDestination& d, Ref<BWError>* error) {
  const auto* module = LXGetTIFFModule(error);
  if (!module) return nullptr;
  LXPixelKind kind = LXPixelKindOf(d.image);
  if (kind.sample == LXSample::Float16) kind.sample = LXSample::Float32;  // few programs read half floats
  const auto tiff = as<BWDictionary>((*d.properties)[kLXImagePropertyTIFFDictionary]);
  const bool compressed = (*tiff)[kLXImagePropertyTIFFCompression]->integerValue() == kLZW;
  const LXStrips strips(d.image, kind);
  std::vector<std::vector<uint8_t>> files(strips.count());  // each strip as a file of its own
  std::atomic<size_t> written = 0;
  const auto encode = [&](LXStrip& strip) {
    std::vector<uint8_t>& file = files[strip.index];
    RowsWithinAlpha rows(strip.rows, kind, d.image->width());
    return module->encode(
               {d.image->width(), strip.height, 8, kind}, compressed, [&] { return rows.next(); }, file) &&
           (written += file.size()) < kLargestFile;
  };
  // The size of compressed strips is only known afterwards: `encode` checks it.
  const size_t plainSize = d.image->width() * d.image->height() * kind.packedBytes();
  if ((!compressed && plainSize >= kLargestFile) || !strips.encode(encode))
    return LXImageFail(error, kLXImageErrorNoPixels,
                       "The picture's pixels can't be had, or don't fit into a TIFF file.");

  const LXFileMetadata metadata = LXMetadataForFile(LXPictureOf(d), {.resources = true});
  LXTagBlock tags = metadata.tags;
  if (kind.sampleBytes() > 1) LXMakeLittleEndian(tags);
  tags.main.merge(LXReadTags(files.front()).main);
  tags.main[kHeight] = longs({d.image->height()});
  auto profile = LXColorSpaceCopyEquivalentICCData(d.image->colorSpace());
  // Readers, this one too, take floats without a profile for linear light.
  if (!profile && kind.isFloat()) profile = LXColorSpaceCopyICCData(LXColorSpaceByTags({}, kind.gray));
  if (profile) tags.main[kProfile] = {LXTagType::Undefined, {profile->bytes(), profile->bytes() + profile->length()}};
  if (const auto xmp = metadata.xmp())
    tags.main[kXMP] = {LXTagType::Byte, {xmp->bytes(), xmp->bytes() + xmp->length()}};
  const auto record = LXPressRecordOf(metadata.resources);
  if (!record.empty()) tags.main[kLXPressRecordTag] = {LXTagType::Undefined, {record.begin(), record.end()}};
  if (const auto others = LXResourcesWithoutPressRecord(metadata.resources); !others.empty())
    tags.main[kLXResourcesTag] = {LXTagType::Byte, others};
  return joined(std::move(tags), files, error);
}
