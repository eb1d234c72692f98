/*
 * Converts auxiliary pictures in both directions between the dictionaries of AuxiliaryData.h and
 * images with metadata. On the way to a file, float samples are squeezed into integers, and tags
 * under kPrefix record the type, the float format and the lowest and highest value. On the way
 * back, LXAuxiliaryInfo reads these tags and copyPixels stretches the integers over the recorded
 * range. Both directions look up pixel formats in kForms, and the tag names that one writes must
 * match those that the other reads.
 */
#include "Codexa/AuxiliaryPicture.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageRows.h"
#include "Dequel/PixelBuffer.h"

namespace {

constexpr const char* kSpace = "http://ns.velorin.org/auxiliary/1.0/";
constexpr const char* kPrefix = "VLAuxiliary";

struct Form {
  uint32_t code;
  LXPixelKind kind;
  bool scaled;  // floats of any range, which files store as integers
};
constexpr LXPixelKind kGray8{LXSample::Integer8, true}, kRGB8{LXSample::Integer8, false},
    kGray16F{LXSample::Float16, true}, kGray32F{LXSample::Float32, true};
// Several codes share a sample layout, so the layout alone can't tell which code a picture had. A
// code that isn't listed here is refused in both directions.
constexpr Form kForms[] = {
    {'L008', kGray8, false},  {'RGBA', kRGB8, false},   {'hdep', kGray16F, true}, {'hdis', kGray16F, true},
    {'L00h', kGray16F, true}, {'fdep', kGray32F, true}, {'fdis', kGray32F, true}, {'L00f', kGray32F, true},
};

Ref<LXColorSpace> spaceFor(const LXPixelKind& kind) {
  return kind.gray ? LXColorSpaceCreateDeviceGray() : LXColorSpaceCreateDeviceRGB();
}

// A missing tag counts as 0, which LXAuxiliaryInfo takes as "no format stored" or, for both ends
// of the range, as "no range".
double numberAt(const Ref<LXImageMetadata>& metadata, const char* name) {
  const auto tag = LXImageMetadataCopyTagWithPath(metadata, bwFormat("%s:%s", kPrefix, name));
  return tag ? bwDoubleFromText(tag->text()) : 0;
}

// Calls `f(x, y, value)` for every pixel of a gray image.
template <class F>
void forEachValue(const Ref<LXImage>& image, F f) {
  // The rows are requested as 32-bit floats whatever the image holds. A row that can't be had is
  // skipped, and `f` isn't called for it.
  LXImageRows rows(image, kGray32F);
  for (size_t y = 0; y < image->height(); y++)
    if (const auto* row = reinterpret_cast<const float*>(rows.next()))
      for (size_t x = 0; x < image->width(); x++) f(x, y, row[x]);
}

// Goes through the image twice: first to find the range, then to map it onto the integers. `bits`
// must not exceed 16, the width of the largest sample written here.
Ref<LXImage> scaledToIntegers(const Ref<LXImage>& image, int bits, float& lowest, float& highest) {
  lowest = INFINITY;
  highest = -INFINITY;
  forEachValue(image, [&](size_t, size_t, float v) {
    // One infinite sample would otherwise make the range infinite and flatten all finite ones.
    if (!std::isfinite(v)) return;
    lowest = std::min(lowest, v);
    highest = std::max(highest, v);
  });
  // Still the wrong way round if no sample was finite; the range is then 0 to 0.
  if (!(lowest <= highest)) lowest = highest = 0;
  const bool bytes = bits <= 8;
  const LXDecodedPixels pixels(image->width(), image->height(),
                               {bytes ? LXSample::Integer8 : LXSample::Integer16, true, LXAlpha::None});
  if (!pixels) return nullptr;
  // A flat image has no range, so it is divided by 1 rather than 0, and its samples become 0.
  const float largest = static_cast<float>((1 << bits) - 1), range = highest > lowest ? highest - lowest : 1;
  forEachValue(image, [&](size_t x, size_t y, float v) {
    // NaN becomes 0, because clamp would let it through and converting it to an integer is
    // undefined. Infinities land on the ends of the range.
    const float part = std::isnan(v) ? 0 : std::clamp((v - lowest) / range, 0.0f, 1.0f);
    // Rounds to the nearest code. With a range of 1 to 3, the value 2 gives 0.5: at 8 bits that is
    // 128, at 10 bits 512, which is then shifted left by 6 to 32768 so that the significant bits
    // are on top.
    const auto code = static_cast<uint16_t>(part * largest + 0.5f);
    if (bytes)
      pixels.row(y)[x] = static_cast<uint8_t>(code);
    else
      reinterpret_cast<uint16_t*>(pixels.row(y))[x] = static_cast<uint16_t>(code << (16 - bits));
  });
  return pixels.image(LXColorSpaceCreateDeviceGray());
}

Ref<LXImageMetadata> withOthers(const std::vector<std::pair<std::string, std::string>>& values,
                                const Ref<LXImageMetadata>& others) {
  LXImageMetadataTag::Children tags = LXImageMetadataCreateWithValues(kSpace, kPrefix, values)->tags();
  // Drops earlier tags of this namespace, so that an old type or range can't stand beside the new
  // one.
  for (auto& tag : others->tags())
    if (tag->space() != kSpace) tags.push_back(tag);
  return make<LXImageMetadata>(std::move(tags));
}

}  // namespace

std::optional<LXAuxiliaryPicture> LXAuxiliaryPictureWithInfo(std::string_view type, const Ref<BWDictionary>& info,
                                                             int bits) {
  const auto data = as<BWData>((*info)[kLXImageAuxiliaryDataInfoData]);
  const auto description = as<BWDictionary>((*info)[kLXImageAuxiliaryDataInfoDataDescription]);
  const auto number = [&](const char* key) { return static_cast<size_t>((*description)[key]->integerValue()); };
  const auto* form = std::find_if(std::begin(kForms), std::end(kForms),
                                  [&](auto& f) { return f.code == static_cast<uint32_t>(number("PixelFormat")); });
  if (form == std::end(kForms)) return {};
  LXImageDescription d = LXImageDescriptionOf(form->kind, number("Width"), number("Height"), spaceFor(form->kind));
  d.bytesPerRow = number("BytesPerRow");
  auto image = LXImageCreate(d, LXDataProviderCreateWithData(data));
  if (!image) return {};
  std::vector<std::pair<std::string, std::string>> values = {{"Type", std::string(type)}};
  if (form->scaled) {
    float lowest, highest;
    image = scaledToIntegers(image, bits, lowest, highest);
    if (!image) return {};
    // Nine significant digits bring a float back exactly. The format is stored as a decimal
    // number, since the integers don't show whether the samples had 16 or 32 bits.
    values.insert(values.end(), {{"PixelFormat", bwFormat("%u", form->code)},
                                 {"Minimum", bwFormat("%.9g", lowest)},
                                 {"Maximum", bwFormat("%.9g", highest)}});
  }
  return LXAuxiliaryPicture{image, withOthers(values, as<LXImageMetadata>((*info)[kLXImageAuxiliaryDataInfoMetadata]))};
}

Ref<LXImageMetadata> LXAuxiliaryMetadata(std::string_view type, double black, double white,
                                         const Ref<LXImageMetadata>& others) {
  // Writes no PixelFormat, so LXAuxiliaryInfo chooses the format by type and components.
  return withOthers(
      {{"Type", std::string(type)}, {"Minimum", bwFormat("%.9g", black)}, {"Maximum", bwFormat("%.9g", white)}},
      others);
}

std::pair<double, double> LXRangeOfAuxiliary(const Ref<LXImageMetadata>& metadata) {
  return {numberAt(metadata, "Minimum"), numberAt(metadata, "Maximum")};
}

std::string LXAuxiliaryTypeOf(const Ref<LXImageMetadata>& metadata) {
  const auto tag = LXImageMetadataCopyTagWithPath(metadata, bwFormat("%s:Type", kPrefix));
  return tag ? tag->text() : "";
}

// Copies the pixels without padding between the rows; floats get back their range from `lowest` to `highest`.
static Ref<BWData> copyPixels(const Ref<LXImage>& image, const LXPixelKind& kind, double lowest, double highest) {
  const size_t rowBytes = image->width() * kind.bytes();
  uint8_t* bytes;
  const auto data = BWData::withLength(rowBytes * image->height(), &bytes);
  if (!data) return nullptr;
  // Integer samples are copied as they are; the range applies to floats only.
  if (!kind.isFloat()) {
    LXImageRows rows(image, kind);
    for (size_t y = 0; y < image->height(); y++)
      if (const uint8_t* row = rows.next()) std::memcpy(bytes + y * rowBytes, row, rowBytes);
    return data;
  }
  // One pixel is written at a time, so only the sample format of this description matters, not its
  // size.
  const LXPixelLayout layout = *LXPixelLayout::of(LXImageDescriptionOf(kind, 1, 1, LXColorSpaceCreateDeviceGray()));
  forEachValue(image, [&](size_t x, size_t y, float v) {
    // Black and white arrive as 0 and 1: with a range of 0.5 to 2.5, the value 0.25 becomes 1.
    const float value[4] = {static_cast<float>(lowest + v * (highest - lowest))};
    layout.write(value, 1, bytes + y * rowBytes + x * kind.bytes());
  });
  return data;
}

static Ref<DQPixelBuffer> pixelBuffer(const Ref<BWData>& data, size_t width, size_t height, uint32_t code,
                                      size_t rowBytes) {
  const auto buffer = DQPixelBufferCreate(width, height, code);
  if (!buffer) return nullptr;
  PlexaLock(buffer->plexa(), 0);
  auto* base = static_cast<uint8_t*>(PlexaGetBaseAddress(buffer->plexa()));
  // Copies row by row, because the buffer's rows may be longer than the unpadded ones in `data`.
  for (size_t y = 0; y < height; y++)
    std::memcpy(base + y * PlexaGetBytesPerRow(buffer->plexa()), data->bytes() + y * rowBytes, rowBytes);
  PlexaUnlock(buffer->plexa(), 0);
  buffer->setAttachment(kDQImageBufferTransferFunctionKey, kDQImageBufferTransferFunction_Linear);
  buffer->setAttachment(kDQImageBufferColorPrimariesKey, kDQImageBufferColorPrimaries_ITU_R_709_2);
  return buffer;
}

Ref<BWDictionary> LXAuxiliaryInfo(std::string_view type, const Ref<LXImage>& image,
                                  const Ref<LXImageMetadata>& metadata) {
  if (!image) return nullptr;
  const bool isDepth = type == kLXImageAuxiliaryDataTypeDepth || type == kLXImageAuxiliaryDataTypeDisparity;
  const bool gray = LXPixelKindOf(image).gray;
  // Each later choice overrides the one before: first by components, then by depth type, last the
  // code stored in the metadata.
  uint32_t code = gray ? 'L008' : 'RGBA';
  if (isDepth) code = type == kLXImageAuxiliaryDataTypeDepth ? 'hdep' : 'hdis';
  if (const auto stored = static_cast<uint32_t>(numberAt(metadata, "PixelFormat"))) code = stored;
  const auto* form = std::find_if(std::begin(kForms), std::end(kForms), [&](auto& f) { return f.code == code; });
  // A gray format for a colour image, or the reverse, is refused, as the stored code comes from
  // the metadata and needn't fit the image.
  if (form == std::end(kForms) || form->kind.gray != gray) return nullptr;
  const double lowest = numberAt(metadata, "Minimum"), highest = numberAt(metadata, "Maximum");
  // Without a usable range, depth types span 1 from the lowest value, so with no tags the samples
  // stay between 0 and 1. Other types get the lowest value throughout if their format is a float.
  const auto data = copyPixels(image, form->kind, lowest, highest > lowest ? highest : lowest + isDepth);
  if (!data) return nullptr;
  const size_t rowBytes = image->width() * form->kind.bytes();
  const Ref<BWDictionary> info = {
      {kLXImageAuxiliaryDataInfoData, data},
      {kLXImageAuxiliaryDataInfoDataDescription,
       BWDictionary::of(
           {{"Width", image->width()}, {"Height", image->height()}, {"BytesPerRow", rowBytes}, {"PixelFormat", code}})},
      {kLXImageAuxiliaryDataInfoMetadata, metadata}};
  if (type == kLXImageAuxiliaryDataTypeISOGainMap)
    info->set(kLXImageAuxiliaryDataInfoPixelBuffer, pixelBuffer(data, image->width(), image->height(), code, rowBytes));
  return info;
}
