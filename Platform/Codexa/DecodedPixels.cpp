/*
 * Reserves memory for a picture's pixels, as a surface where one can be made and as plain data
 * otherwise, and hands it to an image. A caller constructs the object, tests it, writes the rows,
 * corrects them with makeOpaque(), fillUnused() or makeFinite(), and calls image() last. The
 * image's callbacks hold copies of the object or of its surface, which keep the memory alive.
 */
#include "Codexa/DecodedPixels.h"

#include <atomic>
#include <bit>
#include <cstring>

#include "Codexa/ImageSource.h"
#include "Pixway/Half.h"
#include "Plexa/Keeping.h"
#include "Plexa/Layout.h"
#include "Work/Limits.h"

static uint32_t surfaceCode(const LXPixelKind& kind) {
  // The rows are gray, gray with alpha, and colour; the columns follow LXSample. Gray half floats
  // with alpha are at row 1, column 2: 'LA0h'.
  static constexpr uint32_t codes[3][4] = {
      {'L008', 'L016', 'L00h', 'L00f'}, {'LA08', 'LA16', 'LA0h', 'LA0f'}, {'RGBA', 'l64r', 'RGhA', 'RGfA'}};
  return codes[!kind.gray ? 2 : kind.alpha != LXAlpha::None][static_cast<int>(kind.sample)];
}

LXDecodedPixels::LXDecodedPixels(size_t width, size_t height, const LXPixelKind& kind)
    : width_(width), height_(height), kind_(kind) {
  // Dividing keeps the test itself from overflowing; 16 bytes are the largest pixel, four 32-bit
  // floats. Zero must be ruled out first because height is a divisor. After this return base_ is
  // still null, so the object converts to false.
  if (!width || !height || width >= SIZE_MAX / 16 / height || !work::mayTakeMemory(width * height * kind.bytes()))
    return;
  if (const auto layout = PlexaLayout(width, height, 16, surfaceCode(kind))) surface_ = PlexaCreate(*layout);
  if (surface_) {
    // A surface may pad its rows, so pixels must be reached through row() and not by width alone.
    rowBytes_ = PlexaGetBytesPerRow(surface_);
    base_ = static_cast<uint8_t*>(PlexaGetBaseAddress(surface_));
  } else {
    rowBytes_ = width * kind.bytes();
    data_ = BWData::withLength(rowBytes_ * height, &base_);
  }
}

void LXDecodedPixels::makeOpaque() const {
  // The last sample of such a pixel is the gray value itself and would be overwritten.
  if (kind_.gray && kind_.alpha == LXAlpha::None) return;
  constexpr uint32_t ones[] = {0xff, 0xffff, kPixwayHalfOne, std::bit_cast<uint32_t>(1.0f)};
  // x counts from 1, so x * pixel - sample is the last sample of a pixel: with four 16-bit samples
  // the first one written is at byte 8 - 2 = 6.
  const size_t sample = kind_.sampleBytes(), pixel = kind_.bytes();
  for (size_t y = 0; y < height_; y++)
    for (size_t x = 1; x <= width_; x++)
      std::memcpy(row(y) + x * pixel - sample, &ones[static_cast<int>(kind_.sample)], sample);
}

void LXDecodedPixels::fillUnused() const {
  if (kind_.alpha == LXAlpha::None) makeOpaque();
}

template <class Bits>
static void makeRowFinite(uint8_t* row, size_t samples, Bits infinity, Bits most) {
  constexpr Bits kSign = Bits(1) << (8 * sizeof(Bits) - 1), kValue = kSign - 1;
  auto* bits = reinterpret_cast<Bits*>(row);
  for (size_t i = 0; i < samples; i++) {
    // Without the sign, the bits of floats sort like integers: finite values, then infinity, then
    // NaN. The half float 0xfc00 becomes 0xfbff, which is -65504, and 0x7e00 becomes 0.
    const Bits value = bits[i] & kValue;
    bits[i] = value < infinity ? bits[i] : value > infinity ? 0 : (bits[i] & kSign) | most;
  }
}

void LXDecodedPixels::makeFinite() const {
  const size_t samples = width_ * kind_.components();
  // Integer pixels end the loop before its first row. Finite 32-bit values above 65504 stay as
  // they are.
  for (size_t y = 0; y < height_ && kind_.isFloat(); y++)
    if (kind_.sample == LXSample::Float16)
      makeRowFinite<uint16_t>(row(y), samples, 0x7c00, 0x7bff);
    else
      makeRowFinite<uint32_t>(row(y), samples, 0x7f800000, std::bit_cast<uint32_t>(65504.f));
}

Ref<LXColorSpace> LXUntaggedColorSpace(bool gray) {
  return LXColorSpaceCreateWithName(gray ? kLXColorSpaceGenericGrayGamma2_2 : kLXColorSpaceSRGB);
}

static Ref<LXColorSpace> spaceFor(const LXPixelKind& kind, const Ref<LXColorSpace>& tagged) {
  const auto model = kind.gray ? kLXColorSpaceModelMonochrome : kLXColorSpaceModelRGB;
  return LXColorSpaceGetModel(tagged) == model ? tagged : LXUntaggedColorSpace(kind.gray);
}

Ref<LXImage> LXImageWithPixels(size_t width, size_t height, const LXPixelKind& kind, const Ref<LXColorSpace>& tagged,
                               LXImageProviderCallbacks callbacks) {
  static constexpr LXImageComponentType types[] = {LXImageComponentType::Integer8, LXImageComponentType::Integer16,
                                                   LXImageComponentType::Float16, LXImageComponentType::Float32};
  // Colour pixels have a fourth component even without alpha, and this key tells how to take it.
  const char* alpha = kind.alpha == LXAlpha::Straight        ? kLXImageProviderAlphaIsNotPremultiplied
                      : kind.alpha == LXAlpha::Premultiplied ? kLXImageProviderAlphaIsPremultiplied
                                                             : kLXImageProviderAlphaIsOne;
  // Gray pixels without alpha have a single component, so the provider needs no key for alpha.
  const bool said = !kind.gray || kind.alpha != LXAlpha::None;
  const LXSize size{static_cast<double>(width), static_cast<double>(height)};
  return LXImageCreateWithImageProvider(LXImageProviderCreate(size, types[static_cast<int>(kind.sample)],
                                                              spaceFor(kind, tagged), std::move(callbacks),
                                                              said ? BWDictionary::of({{alpha, true}}) : nullptr));
}

// Counts only surfaces that became images, not pixels in plain data. Atomic, since threads may
// make and release pictures at the same time.
static std::atomic<uint64_t> bytesOfPictures = 0;
uint64_t LXImageSourceGetBytesInUse() { return bytesOfPictures; }

Ref<LXImage> LXDecodedPixels::image(const Ref<LXColorSpace>& tagged) const {
  LXImageProviderCallbacks callbacks;
  callbacks.copyImageBlockSet = [pixels = *this](LXImageProvider&, const LXRect& rect,
                                                 const Ref<BWDictionary>& options) -> Ref<LXImageBlockSet> {
    // Blocks point straight at the stored pixels, so a request for another format or space is
    // declined.
    if ((*options)[kLXImageBlockFormatRequest] || (*options)[kLXImageBlockColorSpaceRequest]) return nullptr;
    const uint8_t* first = pixels.row(static_cast<size_t>(rect.y)) + static_cast<size_t>(rect.x) * pixels.kind_.bytes();
    const auto block = make<LXImageBlock>(rect, first, pixels.rowBytes_, [kept = pixels] {});
    return make<LXImageBlockSet>(rect, std::vector{block});
  };
  if (surface_) {
    PlexaSetValue(surface_, kPlexaColorSpace, LXColorSpaceCopyPropertyList(spaceFor(kind_, tagged)));
    if (kind_.alpha == LXAlpha::None) PlexaSetValue(surface_, kPlexaAlphaIsOpaque, true);
    const uint64_t bytes = rowBytes_ * height_;
    bytesOfPictures += bytes;
    // A shared_ptr runs its deleter even for a null pointer, so the bytes are subtracted when the
    // last reference to it goes.
    PlexaKeep(surface_, std::shared_ptr<void>(nullptr, [bytes](void*) { bytesOfPictures -= bytes; }));
    callbacks.copyPlexa = [surface = surface_](LXImageProvider&, const Ref<BWDictionary>& options) -> Ref<Plexa> {
      const auto wanted = (*options)[kLXImageSurfaceFormatRequest];
      return wanted && wanted->integerValue() != PlexaGetPixelFormat(surface) ? nullptr : surface;
    };
  }
  return LXImageWithPixels(width_, height_, kind_, tagged, std::move(callbacks));
}
