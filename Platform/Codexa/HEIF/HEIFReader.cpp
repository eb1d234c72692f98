#include <algorithm>
#include <cerrno>
#include <mutex>
#include <string_view>

#include "Basework/Formats/BigEndian.h"
#include "Codexa/AuxiliaryPicture.h"
#include "Codexa/Budget.h"
#include "Codexa/DecodedPixels.h"
#include "Codexa/FileFormat.h"
#include "Codexa/FileInfo.h"
#include "Codexa/HEIF/HEIFBoxes.h"
#include "Codexa/HEIF/HEIFFile.h"
#include "Codexa/Metadata/GainMapNumbers.h"
#include "Codexa/ModuleAccess.h"
#include "Lattix/Color/CodedSpaces.h"
#include "Work/Limits.h"
#include "Work/OutOfMemory.h"
#include "Work/Thread.h"

namespace {

constexpr uint16_t kOrientation = 0x0112;
// Matrix coefficients by ISO 23091-2 that aren't Y'CbCr: RGB, and YCgCo.
constexpr uint16_t kRGB = 0, kYCgCo = 8;

// An Exif item begins with the offset of the tags.
LXTagBlock tagsOf(std::span<const uint8_t> exif) {
  const size_t start = size_t{4} + BWBigNumber(exif);
  return start < exif.size() ? LXReadTags(exif.subspan(start)) : LXTagBlock();
}

class Reader : public LXFileReader {
 public:
  Reader(const codexa::HEIFModule& module, const Ref<BWData>& file) : module_(module), file_(file) {}

  bool open() {
    if (!LXHEIFItemsFitTheFile(*file_)) return false;
    const Ref<BWData> original = file_;
    std::vector<uint8_t> changed(file_->bytes(), file_->bytes() + file_->length());
    // Images are decoded as stored; the application decides whether to apply their orientation.
    const bool isTurned = LXRemoveHEIFOrientations(changed);
    const bool haveOneMaster = LXGiveHEIFItemsOneMaster(changed);
    if (haveOneMaster || isTurned) file_ = LXDataWithVector(std::move(changed));
    const LXHEIFGainMap gainMap = LXFindHEIFGainMap(*file_);
    gainMap_ = LXReadGainMapNumbers(gainMap.numbers);
    gainMapItem_ = gainMap_ ? gainMap.item : 0;
    if (!LXHEIFLinksAreClear(*file_) || !module_.describe(*file_, gainMapItem_, pictures_)) return false;
    items_ = LXDescribeHEIFItems(*file_);
    auto originals = LXDescribeHEIFItems(*original);
    for (auto& picture : pictures_) {
      orientations_.push_back(static_cast<uint8_t>(originals[picture.item].orientation));
      describe(picture);
      picture.crop = itemOf(picture).crop;
      for (auto& auxiliary : picture.auxiliaries) {
        describe(auxiliary);
        auxiliary.crop = picture.crop;
        const bool isCropped = itemOf(auxiliary).crop.wholeWidth > 0;
        const auto area = picture.crop.of(auxiliary.width, auxiliary.height, isCropped);
        auxiliary.width = area.width, auxiliary.height = area.height;
      }
    }
    return true;
  }

  size_t count() const override { return pictures_.size(); }

  Ref<BWDictionary> properties(size_t index) const override {
    const auto& p = pictures_[index];
    LXFileInfo info;
    info.width = p.width;
    info.height = p.height;
    info.depth = p.bits;
    info.kind = p.kind;
    info.colorSpace = spaceOf(p);
    info.tags = tagsOf(*p.exif);
    // The orientation in the boxes counts. Some programs write none there, and only copy the camera's Exif tag.
    if (orientations_[index] || !info.tags.main.contains(kOrientation))
      info.tags.main[kOrientation] = {LXTagType::Short, {std::max(orientations_[index], uint8_t{1}), 0}};
    info.xmp = *p.xmp;
    return LXPropertiesOf(info, file_->length());
  }

  std::optional<LXPictureForm> form(size_t index) const override {
    const auto& p = pictures_[index];
    return LXPictureForm{p.width, p.height, p.kind, spaceOf(p)};
  }

  LXLightLevel lightLevel(size_t index) const override { return itemOf(pictures_[index]).light; }

  Ref<LXImage> image(size_t index, size_t, Ref<BWError>* error) const override {
    return decode(pictures_[index], error);
  }

  Ref<LXImage> thumbnail(size_t index) const override {
    codexa::HEIFPicture small = pictures_[index];
    small.master = std::exchange(small.item, small.thumbnail);
    small.crop = {};
    return small.thumbnail ? decode(small, nullptr) : nullptr;
  }

  Ref<BWDictionary> auxiliary(size_t index, std::string_view type) const override {
    const auto& main = pictures_[index];
    for (auto& p : main.auxiliaries) {
      if (!codexa::mayHoldBeside(file_->length(), main.width * main.height, p.width * p.height)) continue;
      const auto metadata = metadataOf(p);
      if (LXAuxiliaryTypeOf(metadata) == type) return LXAuxiliaryInfo(type, decode(p, nullptr), metadata);
    }
    return nullptr;
  }

 private:
  const LXHEIFItem& itemOf(const codexa::HEIFPicture& p) const {
    static const LXHEIFItem unknown;
    const auto found = items_.find(p.item);
    return found == items_.end() ? unknown : found->second;
  }

  bool isGainMap(const codexa::HEIFPicture& p) const { return gainMapItem_ && p.item == gainMapItem_; }

  void describe(codexa::HEIFPicture& p) const {
    const LXHEIFItem& item = itemOf(p);
    // libheif converts Y'CbCr to the full range, but not gray and YCgCo. It even narrows RGB once more.
    constexpr double kBlack = 16, kWhite = 235, kShare = 219.0 / 256;
    if (!item.fullRange && (item.gray || item.color.matrix == kYCgCo))
      p.black = kBlack, p.white = kWhite;
    else if (!item.fullRange && item.color.matrix == kRGB)
      p.black = kBlack + kShare * kBlack, p.white = kBlack + kShare * kWhite;
    // Other programs store depth with meaningless chroma. Gray colour spaces have no HDR curves, so
    // gray HDR images are read as RGB.
    p.kind.gray = isDepth(p) || item.gray;
    if (p.kind.gray && !isBeside(p)) p.kind.gray = !LXColorSpaceIsHDR(codedSpace(p, kLXColorSpaceModelRGB));
  }

  bool isBeside(const codexa::HEIFPicture& p) const { return p.master || isGainMap(p); }

  Ref<LXColorSpace> codedSpace(const codexa::HEIFPicture& p, LXColorSpaceModel model) const {
    const codexa::ColorCode code = itemOf(p).color;
    return LXColorSpaceCreateWithCode({code.primaries, code.transfer}, model);
  }

  static bool isDepth(const codexa::HEIFPicture& p) {
    return p.role == kLXHEIFDepth || p.role == "urn:mpeg:mpegB:cicp:systems:auxiliary:depth";
  }

  // Returns the metadata of an auxiliary image. XMP that this library wrote has its type and all values; for other
  // files these are added from the standards' own fields.
  Ref<LXImageMetadata> metadataOf(const codexa::HEIFPicture& p) const {
    const auto told = LXImageMetadataCreateFromXMPData(*p.xmp);
    if (!LXAuxiliaryTypeOf(told).empty()) return told;
    if (isGainMap(p)) return LXAuxiliaryMetadata(kLXImageAuxiliaryDataTypeISOGainMap, 0, 0, gainMap_);
    if (!isDepth(p)) return told;
    return LXAuxiliaryMetadata(p.depth.inMetres ? kLXImageAuxiliaryDataTypeDepth : kLXImageAuxiliaryDataTypeDisparity,
                               p.depth.darkest, p.depth.brightest, told);
  }

  Ref<LXColorSpace> spaceOf(const codexa::HEIFPicture& p) const {
    // Values of a map or a mask aren't colours.
    const auto coded = !p.kind.gray  ? codedSpace(p, kLXColorSpaceModelRGB)
                       : isBeside(p) ? nullptr
                                     : codedSpace(p, kLXColorSpaceModelMonochrome);
    if (LXColorSpaceIsHDR(coded)) return coded;
    const auto stored = itemOf(p).profile;
    const auto space = LXColorSpaceCreateWithICCData(BWData::withBytes(stored.data(), stored.size()));
    if (p.kind.gray && LXColorSpaceGetModel(space) == kLXColorSpaceModelRGB)
      if (const auto gray = LXColorSpaceCreateWithCurveOf(space, kLXColorSpaceModelMonochrome)) return gray;
    if (space) return space;
    return coded ? coded : LXColorSpaceByTags(tagsOf(*p.exif), p.kind.gray);
  }

  // Returns false, with an error, for images that libheif would decode wrongly, or that cost far
  // more than their size suggests.
  bool mayBeDecoded(const codexa::HEIFPicture& p, const LXHEIFTiles& tiles, Ref<BWError>* error) const {
    // How many pixels may be decoded for an image. This leaves room for tiles that exceed the image, for auxiliary
    // images, and for small images in large coding blocks.
    constexpr double kAlways = 4 << 20, kMostTimes = 8;
    constexpr size_t kMostRepeatedTiles = 1000;  // a tile that is used several times is decoded each time
    // libheif converts YCgCo correctly only if it has 8 bits.
    const bool areMixedUp = p.bits > 8 && !p.kind.gray && itemOf(p).color.matrix == kYCgCo;
    const struct {
      bool isSo;
      LXImageError code;
      const char* text;
    } obstacles[] = {
        {!tiles.arePictures, kLXImageErrorDamaged, "The HEIF file's picture is made of something that is none."},
        {!tiles.areInside, kLXImageErrorUnsupported, "The HEIF file's picture has layers that begin outside of it."},
        {tiles.pixels > kAlways + kMostTimes * static_cast<double>(p.width * p.height), kLXImageErrorDamaged,
         "The HEIF file holds more or larger pictures than it says."},
        {tiles.repeated > kMostRepeatedTiles, kLXImageErrorDamaged, "The HEIF file repeats too many tiles."},
        {tiles.lackFactors || areMixedUp, kLXImageErrorUnsupported,
         "The HEIF file is compressed in a way that can't be read."},
    };
    for (const auto& obstacle : obstacles)
      if (obstacle.isSo) return LXImageFail(error, obstacle.code, obstacle.text), false;
    return true;
  }

  Ref<LXImage> decode(codexa::HEIFPicture p, Ref<BWError>* error) const {
    if (p.width * p.height > codexa::mostHEIFPixels(file_->length()))
      return LXImageFail(error, kLXImageErrorDamaged, "The HEIF file is too short for its size.");
    const LXHEIFTiles tiles = LXDescribeHEIFTiles(*file_, p.item);
    if (!mayBeDecoded(p, tiles, error)) return nullptr;
    constexpr size_t kMostThreads = 10;
    // For nested tiles, libheif would start threads within each of its threads.
    p.oneByOne = !tiles.areApart || tiles.areNested || !work::canStartThreads(kMostThreads);
    // At the end the pixels exist twice, and before that together with the planes that they are made from. The memory
    // is reserved, because libde265 crashes or reports damage if an allocation fails.
    const uint64_t bytes = p.width * p.height * p.kind.bytes() * (p.bits > 8 ? 7 : 5) / 2;
    const work::MemoryShare share(bytes);
    if (!work::mayTakeMemory(bytes))
      return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
    std::optional<LXDecodedPixels> pixels;
    const auto make = [&](size_t width, size_t height, size_t& rowBytes) -> uint8_t* {
      pixels.emplace(width, height, p.kind);
      if (!*pixels) throw std::bad_alloc();
      rowBytes = pixels->rowBytes();
      return pixels->row(0);
    };
    codexa::OpenHEIF opened = pictures_.size() > 1 ? opened_.take() : nullptr;
    errno = 0;
    if (!module_.decode(*file_, p, make, opened)) {
      work::throwIfOutOfResources(errno);
      return LXImageFail(error, kLXImageErrorDamaged, "The HEIF file is damaged, or of a kind that can't be read.");
    }
    if (pictures_.size() > 1 && !p.oneByOne) opened_.keep(std::move(opened));
    return pixels->image(spaceOf(p));
  }

  // Keeps libheif's contexts: in a file with thousands of images, parsing the boxes takes
  // longer than decoding an image.
  class Opened {
   public:
    codexa::OpenHEIF take() {
      const std::lock_guard lock(mutex_);
      if (idle_.empty()) return nullptr;
      auto last = std::move(idle_.back());
      idle_.pop_back();
      return last;
    }
    void keep(codexa::OpenHEIF opened) {
      const std::lock_guard lock(mutex_);
      idle_.push_back(std::move(opened));
    }

   private:
    std::mutex mutex_;
    std::vector<codexa::OpenHEIF> idle_;  // contexts that no thread is using
  };

  const codexa::HEIFModule& module_;
  Ref<BWData> file_;
  mutable Opened opened_;  // its contexts refer to the bytes of `file_`
  std::map<uint32_t, LXHEIFItem> items_;
  std::vector<codexa::HEIFPicture> pictures_;
  std::vector<uint8_t> orientations_;  // the Exif orientation of each image
  Ref<LXImageMetadata> gainMap_;
  uint32_t gainMapItem_ = 0;
};

}  // namespace

// Any brand counts: the first only tells what the file is best used as, such as an animation.
bool LXIsHEIF(std::span<const uint8_t> f) {
  constexpr size_t kBrand = 4, kFirst = 8, kVersion = 12;
  constexpr std::string_view brands[] = {"heic", "heix", "heim", "heis", "hevc", "hevx",
                                         "mif1", "mif2", "msf1", "avif", "avis"};
  const std::string_view text(reinterpret_cast<const char*>(f.data()), std::min<size_t>(f.size(), 256));
  if (text.size() < kFirst + kBrand || text.substr(4, 4) != "ftyp") return false;
  const size_t end = std::min<size_t>(text.size(), BWBigNumber(f));
  for (size_t at = kFirst; at + kBrand <= end; at += kBrand)
    if (at != kVersion && std::ranges::count(brands, text.substr(at, kBrand))) return true;
  return false;
}

std::unique_ptr<LXFileReader> LXOpenHEIF(const Ref<BWData>& file, Ref<BWError>* error) {
  const auto* module = LXGetHEIFModule(error);
  if (!module) return nullptr;
  auto reader = std::make_unique<Reader>(*module, file);
  if (reader->open()) return reader;
  return LXImageFail(error, kLXImageErrorDamaged, "The HEIF file is damaged.");
}
