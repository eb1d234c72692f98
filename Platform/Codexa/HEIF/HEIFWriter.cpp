/*
 * Turns a picture and its auxiliary images into the bytes of a HEIF file. LXWriteHEIF chooses the
 * sample format and the source of the rows; LXMakeHEIFFile adds quality, colour and metadata, and
 * lists the picture first and its usable auxiliary images after it. The encoder module codes the
 * whole list in one call and returns item numbers in the same order. With these,
 * LXCompleteHEIFFile then links the images in the encoded file. The inputs refer to row sources
 * and XMP owned elsewhere, which must live until the encoder is done.
 */
#include <algorithm>
#include <cmath>
#include <thread>

#include "Codexa/AuxiliaryPicture.h"
#include "Codexa/FileFormat.h"
#include "Codexa/HEIF/DepthRange.h"
#include "Codexa/HEIF/HEIFBoxes.h"
#include "Codexa/HEIF/HEIFFile.h"
#include "Codexa/ImageRows.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/GainMapNumbers.h"
#include "Codexa/ModuleAccess.h"
#include "Lattix/Color/CodedSpaces.h"
#include "Work/Thread.h"

namespace {

constexpr int kUsualQuality = 85, kEncodersAuxiliaryQuality = 90, kThumbnailSide = 320;
constexpr uint16_t kITU601Matrix = 6;
constexpr const char* kOtherTypes = "urn:velorin:auxiliary:";

// An auxiliary image, with the objects that its HEIFInput refers to.
struct Beside {
  LXAuxiliaryPicture picture;
  Ref<BWData> xmp;
  // Has an address of its own, because the input's row callback keeps a reference to it while the
  // vector of these objects grows and moves them.
  std::unique_ptr<LXImageRows> rows;
};

// The encoder's quality at which photos are about as accurate as a JPEG file of the given quality. Measured.
int encodersQuality(int quality) {
  constexpr struct {
    int ofJPEG, ofEncoder;
  } kSame[] = {{0, 0}, {10, 13}, {30, 28}, {50, 34}, {70, 42}, {80, 48}, {90, 58}, {95, 67}, {100, 100}};
  // Starts at the second entry, so that there is one before it even for quality 0. Between two
  // entries the result is interpolated: 85 lies halfway from 80 to 90 and gives 48 + 10 * 5 / 10 =
  // 53. The quality must not be above 100, where the table ends.
  const auto* to = kSame + 1;
  while (to->ofJPEG < quality) to++;
  const auto& from = to[-1];
  return from.ofEncoder + (to->ofEncoder - from.ofEncoder) * (quality - from.ofJPEG) / (to->ofJPEG - from.ofJPEG);
}

codexa::HEIFInput inputOf(const Ref<LXImage>& image, LXImageRows& rows, const LXPixelKind& kind) {
  codexa::HEIFInput in;
  in.width = image->width();
  in.height = image->height();
  in.kind = kind;
  // Captures the rows by reference, so the caller must keep them until the last row is read.
  in.row = [&rows] { return rows.next(); };
  return in;
}

// How other programs recognise an auxiliary image. This library reads its XMP.
LXHEIFLink linkOf(std::string_view type, const Ref<LXImageMetadata>& metadata) {
  LXHEIFLink link;
  // Depth and disparity get the same type of link. This flag, written along with the range, tells
  // them apart.
  const bool inMetres = type == kLXImageAuxiliaryDataTypeDepth;
  if (inMetres || type == kLXImageAuxiliaryDataTypeDisparity) {
    const auto [black, white] = LXRangeOfAuxiliary(metadata);
    link.type = kLXHEIFDepth;
    link.more = LXWriteDepthRange({black, white, inMetres});
  } else {
    link.type = kOtherTypes + std::string(type);
  }
  // Gain maps keep the link by type that was set above and carry their numbers in addition.
  if (type == kLXImageAuxiliaryDataTypeISOGainMap) link.gainMap = LXWriteGainMapNumbers(metadata);
  return link;
}

}  // namespace

// Expects `in` to have its size, pixel kind and rows. The caller may also choose a matrix, which
// is replaced only while it has its default value.
Ref<BWData> LXMakeHEIFFile(const LXWrittenPicture& picture, std::span<const LXImageDestination::Auxiliary> auxiliaries,
                           codexa::HEIFInput in, Ref<BWError>* error) {
  const auto* module = LXGetHEIFModule(error);
  if (!module) return nullptr;
  const LXFileMetadata metadata = LXMetadataForFile(picture);
  const auto exif = metadata.tags.isEmpty() ? std::vector<uint8_t>() : LXWriteTags(metadata.tags);
  const auto xmp = metadata.xmp();
  const LXColorCode code = LXColorSpaceGetCode(picture.colorSpace);
  const codexa::ColorCode color{code.primaries, code.transfer};
  const bool isGray = LXColorSpaceGetModel(picture.colorSpace) == kLXColorSpaceModelMonochrome;
  // Gray pictures get the profile of an RGB space with the same curve.
  const auto space =
      isGray ? LXColorSpaceCreateWithCurveOf(picture.colorSpace, kLXColorSpaceModelRGB) : picture.colorSpace;
  // ICC profiles can't describe HDR curves exactly, so HDR images only get code points.
  const auto profile = LXColorSpaceIsHDR(picture.colorSpace) ? nullptr : LXColorSpaceCopyEquivalentICCData(space);
  in.quality = encodersQuality(LXQualityForFile(picture, kUsualQuality));
  if ((*picture.properties)[kLXImageDestinationEmbedThumbnail]->boolValue()) in.thumbnailSide = kThumbnailSide;
  in.color.primaries = color.primaries;
  in.color.transfer = color.transfer;
  if (in.color.matrix == codexa::ColorCode().matrix) in.color.matrix = kITU601Matrix;
  in.exif = exif;
  if (profile) in.profile = *profile;
  if (xmp) in.xmp = *xmp;

  // The picture must be the first input, because the first item number is taken as the master of
  // all links.
  std::vector<codexa::HEIFInput> inputs{in};
  std::vector<Beside> others;
  std::vector<LXHEIFLink> links;
  for (auto& auxiliary : auxiliaries) {
    const auto beside = LXAuxiliaryPictureWithInfo(auxiliary.type, auxiliary.info, 10);
    // Skipped before anything is added, so that the three lists stay in step: the link at index i
    // belongs to the input at i + 1.
    if (!beside) continue;
    const LXPixelKind kind = LXPixelKindOf(beside->image);
    others.push_back(
        {*beside, LXImageMetadataCreateXMPData(beside->metadata), std::make_unique<LXImageRows>(beside->image, kind)});
    inputs.push_back(inputOf(beside->image, *others.back().rows, kind));
    // Already on the encoder's own scale, so it isn't converted like the picture's quality.
    inputs.back().quality = kEncodersAuxiliaryQuality;
    if (others.back().xmp) inputs.back().xmp = *others.back().xmp;
    links.push_back(linkOf(auxiliary.type, beside->metadata));
  }

  // Covers the auxiliary images too: a single one that is too long on either side makes the whole
  // file fail.
  if (std::ranges::any_of(inputs, [](auto& p) { return std::max(p.width, p.height) > codexa::kLongestHEIFSide; }))
    return LXImageFail(error, kLXImageErrorUnsupported, "The picture doesn't fit into a HEIF file.");

  std::vector<uint8_t> file;
  std::vector<uint32_t> items;
  // Asked before the encoder starts, so that a lack of threads is reported as such and not as a
  // problem with the pixels.
  if (!work::canStartThreads(std::thread::hardware_concurrency() + 8))
    return LXImageFail(error, kLXImageErrorNoMemory, "HEIF files need threads, and the system gives no more.");
  if (!module->encode(inputs, file, items))
    return LXImageFail(error, kLXImageErrorNoPixels,
                       "The picture's pixels can't be had, or don't fit into a HEIF file.");
  for (size_t i = 0; i < links.size(); i++) {
    // Skips the picture's own number: the first link gets the second item.
    links[i].item = items[i + 1];
    links[i].master = items[0];
  }
  if (!LXCompleteHEIFFile(file, {items[0], LXOrientationOf(*picture.properties), in.width, in.height, color}, links))
    return LXImageFail(error, kLXImageErrorUnsupported, "The HEIF file could not be completed.");
  return LXDataWithVector(std::move(file));
}

Ref<BWData> LXWriteHEIF(const LXImageDestination& d, Ref<BWError>* error) {
  LXPixelKind kind = LXPixelKindOf(d.image);
  if (kind.sample != LXSample::Integer8) kind.sample = LXSample::Integer16;  // the encoder keeps 10 of the 16 bits
  // Premultiplied colours are divided by their alpha, because the encoder is given straight alpha
  // only.
  if (kind.alpha != LXAlpha::None) kind.alpha = LXAlpha::Straight;
  LXImageRows rows(d.image, kind);
  codexa::HEIFInput in = inputOf(d.image, rows, kind);
  in.lightLevel = static_cast<uint16_t>(std::lround(LXLightLevelForFile(d.image).brightest));
  return LXMakeHEIFFile(LXPictureOf(d), d.auxiliaries, in, error);
}
