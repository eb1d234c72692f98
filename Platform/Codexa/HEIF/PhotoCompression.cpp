/*
 * Collects a picture, its options and its metadata in a session and writes them as a HEIF file
 * when the session is closed. The calls must come in order: open, add the image, then optionally
 * alpha and metadata, then close. Until the close the session only holds references, and all
 * reading of pixels happens there. Planes of Y'CbCr are passed on by address, while other formats
 * are delivered row by row through a callback.
 */
#include "Codexa/PhotoCompression.h"

#include <algorithm>
#include <cstring>

#include "Codexa/HEIF/HEIFFile.h"
#include "Codexa/ModuleAccess.h"

BW_CLASS_IMPLEMENT(ZRPhotoCompressionSession, BWObject)

namespace {

// Translates the buffer's matrix names into code points. A name that isn't listed leaves the
// input's default in place.
constexpr struct {
  const char* name;
  uint16_t matrix;  // by ISO 23091-2
} kMatrices[] = {{kDQImageBufferYCbCrMatrix_ITU_R_709_2, 1},
                 {kDQImageBufferYCbCrMatrix_ITU_R_601_4, 6},
                 {kDQImageBufferYCbCrMatrix_SMPTE_240M_1995, 7},
                 {kDQImageBufferYCbCrMatrix_ITU_R_2020, 9}};

// Keeps a surface locked for reading during a scope. It is unlocked only if locking worked, so
// that locks and unlocks stay in balance.
class Locked {
 public:
  explicit Locked(const Ref<Plexa>& surface)
      : surface_(surface), good_(PlexaLock(surface, kPlexaLockReadOnly) == kPlexaSuccess) {}
  ~Locked() {
    if (good_) PlexaUnlock(surface_, kPlexaLockReadOnly);
  }
  Locked(const Locked&) = delete;
  Locked& operator=(const Locked&) = delete;
  explicit operator bool() const { return good_; }

 private:
  // A reference of its own, so the surface still exists when the destructor unlocks it.
  const Ref<Plexa> surface_;
  const bool good_;
};

// Rows of 16-bit samples. Alpha is left out if the file doesn't get it.
class BufferRows {
 public:
  // `samples` is the number per pixel in the buffer and `kept` the number that the file gets.
  BufferRows(const Ref<Plexa>& surface, size_t samples, size_t kept)
      : next_(static_cast<const uint8_t*>(PlexaGetBaseAddress(surface))),
        rowBytes_(PlexaGetBytesPerRow(surface)),
        samples_(samples),
        kept_(kept),
        row_(PlexaGetWidth(surface) * kept) {}
  const uint8_t* next() {
    // Moves on with each call and doesn't count, so no more rows may be asked for than the surface
    // has.
    const uint8_t* from = std::exchange(next_, next_ + rowBytes_);
    if (samples_ == kept_) return from;
    // With 4 samples of which 3 are kept, pixel 2 is copied from byte 16 to index 6, 6 bytes long.
    // The same buffer serves every row, so a returned row is valid only until the next call.
    for (size_t x = 0; x < row_.size() / kept_; x++) std::memcpy(&row_[x * kept_], from + 2 * x * samples_, 2 * kept_);
    return reinterpret_cast<const uint8_t*>(row_.data());
  }

 private:
  const uint8_t* next_;
  size_t rowBytes_, samples_, kept_;
  std::vector<uint16_t> row_;
};

uint16_t lightLevel(const Ref<DQPixelBuffer>& buffer) {
  const auto data = as<BWData>(buffer->attachment(kDQImageBufferContentLightLevelInfoKey));
  // The first two bytes are a number with the high byte first: 03 E8 gives 1000. Shorter data give
  // 0, for which the encoder writes no light level.
  return data->length() >= 2 ? static_cast<uint16_t>(data->bytes()[0] << 8 | data->bytes()[1]) : 0;
}

}  // namespace

Ref<ZRPhotoCompressionSession> ZRPhotoCompressionSessionCreate() {
  return LXGetHEIFModule(nullptr) ? make<ZRPhotoCompressionSession>() : nullptr;
}

ZRStatus ZRPhotoCompressionSessionOpenEmptyContainer(const Ref<ZRPhotoCompressionSession>& s,
                                                     const Ref<BWDictionary>& options) {
  if (!s || s->open) return kZRWrongOrder;
  // The backing type may be missing, but if it is given it must be 1.
  const auto backing = (*options)[kZRPhotoCompressionContainerOption_BackingType];
  if ((*options)[kZRPhotoCompressionContainerOption_Format]->integerValue() != 0 ||
      (backing && backing->integerValue() != 1))
    return kZRUnsupported;
  s->open = true;
  return kZRSuccess;
}

ZRStatus ZRPhotoCompressionSessionAddImage(const Ref<ZRPhotoCompressionSession>& s, const Ref<BWDictionary>& options,
                                           const Ref<DQPixelBuffer>& buffer) {
  // A session takes one image. A second one is refused as a call in the wrong order.
  if (!s || !s->open || s->image) return kZRWrongOrder;
  constexpr uint32_t formats[] = {'xf20', 'L010', 'LA16', 'l64r'};
  const uint32_t format = PlexaGetPixelFormat(buffer->plexa());
  if (std::find(std::begin(formats), std::end(formats), format) == std::end(formats)) return kZRUnsupported;
  // The pixels aren't read before the container is closed, so the caller has to leave the buffer
  // unchanged until then.
  s->image = buffer;
  s->options = options;
  return kZRSuccess;
}

ZRStatus ZRPhotoCompressionSessionAddAuxiliaryImage(const Ref<ZRPhotoCompressionSession>& s, int type,
                                                    const Ref<DQPixelBuffer>& buffer) {
  if (!s || !s->image) return kZRWrongOrder;
  const uint32_t format = PlexaGetPixelFormat(buffer->plexa());
  // Alpha isn't taken from a separate picture. The caller names the main buffer again, which must
  // have a format with alpha, and so asks for that channel to be kept.
  if (type != kZRPhotoAuxiliaryAlpha || buffer != s->image || (format != 'l64r' && format != 'LA16'))
    return kZRUnsupported;
  s->alpha = buffer;
  return kZRSuccess;
}

ZRStatus ZRPhotoCompressionSessionAddMetadataFromImageProperties(const Ref<ZRPhotoCompressionSession>& s,
                                                                 const Ref<BWDictionary>& properties) {
  if (!s || !s->image) return kZRWrongOrder;
  s->properties = properties;
  return kZRSuccess;
}

Ref<BWData> ZRPhotoCompressionSessionCloseContainerAndCopyBackingData(const Ref<ZRPhotoCompressionSession>& s,
                                                                      Ref<BWError>* error) {
  if (!s || !s->image) return LXImageFail(error, kLXImageErrorNoPixels, "There is no picture to write.");
  const auto& surface = s->image->plexa();
  // Has to last until the return, because the rows are read while LXMakeHEIFFile() runs.
  const Locked locked(surface);
  if (!locked) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");

  const uint32_t format = PlexaGetPixelFormat(surface);
  const bool gray = format == 'L010' || format == 'LA16';
  codexa::HEIFInput in;
  in.width = PlexaGetWidth(surface);
  in.height = PlexaGetHeight(surface);
  // Without the request for alpha the kind has none, and BufferRows then drops that channel from
  // each pixel.
  in.kind = {LXSample::Integer16, gray, s->alpha ? LXAlpha::Straight : LXAlpha::None};
  in.lightLevel = lightLevel(s->image);
  const auto matrix = s->image->attachment(kDQImageBufferYCbCrMatrixKey)->description();
  for (auto& known : kMatrices)
    if (matrix == known.name) in.color.matrix = known.matrix;
  BufferRows rows(surface, format == 'L010' ? 1 : gray ? 2 : 4, in.kind.components());
  if (format == 'xf20') {
    in.luma = static_cast<const uint16_t*>(PlexaGetBaseAddressOfPlane(surface, 0));
    in.chroma = static_cast<const uint16_t*>(PlexaGetBaseAddressOfPlane(surface, 1));
    // The encoder counts rows in 16-bit samples, so 3840 bytes become 1920.
    in.lumaRow = PlexaGetPlane(surface, 0).bytesPerRow / 2;
    in.chromaRow = PlexaGetPlane(surface, 1).bytesPerRow / 2;
  } else {
    // Holds `rows` by reference, so the input mustn't be used after this function ends.
    in.row = [&rows] { return rows.next(); };
  }

  // Copied because values are set below, which mustn't change the dictionary that the session was
  // given.
  auto properties = s->properties ? as<BWDictionary>(s->properties->copy()) : make<BWDictionary>();
  // Set after copying, so the option takes precedence over an orientation from the metadata.
  properties->set(kLXImagePropertyOrientation, (*s->options)[kZRPhotoCompressionOption_ImageOrientation]);
  const auto quality = as<BWDictionary>((*s->options)[kZRPhotoCompressionOption_QualityControllerParameters]);
  properties->set(kLXImageDestinationLossyCompressionQuality,
                  (*quality)[kZRPhotoQualityControllerParameter_QualityValue]);
  // A colour space object attached to the buffer is preferred. The surface's property list serves
  // only if there is none.
  auto space = as<LXColorSpace>(s->image->attachment(kDQImageBufferLXColorSpaceKey));
  if (!space) space = LXColorSpaceCreateWithPropertyList(s->image->attachment(kPlexaColorSpace));
  return LXMakeHEIFFile({properties, in.width, in.height, space}, {}, in, error);
}
