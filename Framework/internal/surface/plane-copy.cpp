/*
 * Converts a packed 4:4:4 image into the luma and chroma planes of a two-plane surface, and copies
 * rectangles between surfaces of one format. For the conversion, the two pixel formats select a
 * set of `copy` instances, each joining a reader of source pixels with a writer of plane samples.
 * The reader returns plain numbers, the loop adds up those that share a sample, and the writer
 * divides, rounds and packs. The source stays locked around the locking of the destination. A pair
 * of formats without an entry is refused before either is locked.
 */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "Pixway/Half.h"
#include "Plexa/Layout.h"
#include "Plexa/SurfaceLock.h"
#include "surface/planes.h"

namespace {

// Pixel types of a 4:4:4 image: channel 0 is Y', 1 is Cb, 2 is Cr.
struct Bytes {
  using Pixel = uint8_t[4];
  static uint32_t read(const Pixel& p, int channel) { return p[channel]; }
};
struct Shorts {
  using Pixel = uint16_t[4];
  static uint32_t read(const Pixel& p, int channel) { return p[channel]; }
};
struct Halves {
  using Pixel = uint16_t[4];
  static float read(const Pixel& p, int channel) { return PixwayFloatFromHalf(p[channel]); }
};
struct A2BGR10 {
  using Pixel = uint32_t;
  // Channel 0 is in the lowest ten bits. The mask drops the channels above and the two highest
  // bits.
  static uint32_t read(Pixel p, int channel) { return p >> 10 * channel & 1023; }
};
struct A2RGB10 {
  using Pixel = uint32_t;
  // Here channel 0 is shifted by 20 and channel 2 by 0.
  static uint32_t read(Pixel p, int channel) { return p >> 10 * (2 - channel) & 1023; }
};

// Ways to store a sample of a plane: the average of `count` samples with this sum.
template <class T>
struct Plain {
  static void write(uint8_t* row, uint64_t i, uint32_t sum, uint32_t count) {
    // Adding half the count rounds to the nearest value, halves upwards: a sum of 10 from 4 pixels
    // gives (10 + 2) / 4 = 3.
    reinterpret_cast<T*>(row)[i] = static_cast<T>((sum + count / 2) / count);
  }
};
// Ten bits at the top of 16-bit words. The lower six bits keep the fraction of the average.
struct TenInSixteen {
  static void write(uint8_t* row, uint64_t i, uint32_t sum, uint32_t count) {
    // Shifting before dividing is what saves the fraction: a sum of 10 from 4 pixels gives 640 / 4
    // = 160, which is 2.5 × 64.
    reinterpret_cast<uint16_t*>(row)[i] = static_cast<uint16_t>((sum << 6) / count);
  }
};
// The top bits of 16-bit words, rounded from 16-bit samples.
template <uint32_t bits>
struct TopOfSixteen {
  static void write(uint8_t* row, uint64_t i, uint32_t sum, uint32_t count) {
    // `most` is the largest sum that `count` samples can have, so it maps to the largest code.
    // With ten bits, a single 32768 gives the code 512.
    const uint64_t most = uint64_t{65535} * count, code = (sum * ((uint64_t{1} << bits) - 1) + most / 2) / most;
    reinterpret_cast<uint16_t*>(row)[i] = static_cast<uint16_t>(code << (16 - bits));
  }
};
// Half floats. Both the sum and the average are rounded to halves.
struct Half {
  static void write(uint8_t* row, uint64_t i, float sum, uint32_t count) {
    const float rounded = PixwayFloatFromHalf(PixwayHalfFromFloat(sum)) / static_cast<float>(count);
    reinterpret_cast<uint16_t*>(row)[i] = PixwayHalfFromFloat(rounded);
  }
};
// Three samples in a 32-bit word. Writing one keeps the other two, and the two highest bits.
struct Packed {
  static void write(uint8_t* row, uint64_t i, uint32_t sum, uint32_t count) {
    uint32_t& word = reinterpret_cast<uint32_t*>(row)[i / 3];
    // Sample 4, for example, is in word 1 at bit 10.
    const uint32_t shift = 10 * (i % 3);
    word = (word & ~(1023u << shift)) | ((sum + count / 2) / count) << shift;
  }
};
struct PackedFromShorts {
  static void write(uint8_t* row, uint64_t i, uint32_t sum, uint32_t count) {
    // The average becomes a whole 16-bit number before it is scaled to ten bits. The count of 1
    // makes `Packed` store the result as it is.
    const auto value = static_cast<float>((sum + count / 2) / count);
    Packed::write(row, i, static_cast<uint32_t>(std::lround(value * 1023.0f / 65535.0f)), 1);
  }
};

struct Picture {
  const uint8_t* base;
  uint64_t width, height, bytesPerRow;
};
struct Plane {
  uint8_t* base;
  int64_t left, top, right, bottom;  // the samples that may be written
  uint64_t bytesPerRow;
  int64_t x, y;  // pixel of the surface at which the image's corner lies
};

// Writes `Count` channels from `First` on, interleaved. Each sample is the average of DivX × DivY pixels. Where some of
// these are outside the image, its nearest ones are used instead.
template <class Source, class Store, int First, int Count, int DivX, int DivY>
void copy(const Picture& from, const Plane& to) {
  const auto width = static_cast<int64_t>(from.width), height = static_cast<int64_t>(from.height);
  // The start is rounded down and the end up, so that a sample which the image covers only in part
  // is written too. With x = 3, a width of 4 and DivX = 2, these are the columns 1 to 3.
  const int64_t left = std::max(std::max<int64_t>(to.x, 0) / DivX, to.left);
  const int64_t top = std::max(std::max<int64_t>(to.y, 0) / DivY, to.top);
  const int64_t right = std::min((to.x + width + DivX - 1) / DivX, to.right);
  const int64_t bottom = std::min((to.y + height + DivY - 1) / DivY, to.bottom);
  for (int64_t r = top; r < bottom; r++) {
    uint8_t* const row = to.base + static_cast<uint64_t>(r) * to.bytesPerRow;
    const typename Source::Pixel* rows[DivY];
    for (int j = 0; j < DivY; j++) {
      const auto y = static_cast<uint64_t>(std::clamp<int64_t>(r * DivY + j - to.y, 0, height - 1));
      rows[j] = reinterpret_cast<const typename Source::Pixel*>(from.base + y * from.bytesPerRow);
    }
    for (int64_t c = left; c < right; c++) {
      // With x = 1 and DivX = 2, sample 0 covers the pixels -1 and 0; the first is raised to 0, so
      // pixel 0 counts twice. The bounds of `c` make one limit enough for each. If DivX is 1, the
      // second entry is not used.
      const int64_t columns[] = {std::max<int64_t>(c * DivX - to.x, 0), std::min(c * DivX + 1 - to.x, width - 1)};
      for (int channel = 0; channel < Count; channel++) {
        auto sum = Source::read(rows[0][columns[0]], First + channel);
        // Goes through the block row by row: with 2 × 2 pixels, k = 3 is row 1, column 1.
        for (int k = 1; k < DivX * DivY; k++) sum += Source::read(rows[k / DivX][columns[k % DivX]], First + channel);
        Store::write(row, static_cast<uint64_t>(c) * Count + channel, sum, DivX * DivY);
      }
    }
  }
}

using Copy = void (*)(const Picture&, const Plane&);
struct Copies {
  Copy luma, chroma420, chroma422, chroma444;
};
template <class Source, class Store>
constexpr Copies copies{copy<Source, Store, 0, 1, 1, 1>, copy<Source, Store, 1, 2, 2, 2>,
                        copy<Source, Store, 1, 2, 2, 1>, copy<Source, Store, 1, 2, 1, 1>};

// Null if the pair can't be converted. Only 16-bit sources can go to several depths; the others
// need a destination of their own depth.
const Copies* copiesBetween(uint32_t source, uint32_t luma) {
  const bool packed = luma == '1c10';
  switch (source) {
    case 'RGBA': return luma == '1C08' ? &copies<Bytes, Plain<uint8_t>> : nullptr;
    case 'RGhA': return luma == '1C0h' ? &copies<Halves, Half> : nullptr;
    case 'l64r':
      return packed           ? &copies<Shorts, PackedFromShorts>
             : luma == '1C10' ? &copies<Shorts, TopOfSixteen<10>>
             : luma == '1C12' ? &copies<Shorts, TopOfSixteen<12>>
             : luma == '1C16' ? &copies<Shorts, Plain<uint16_t>>
                              : nullptr;
    case 'vl10': return packed ? &copies<A2BGR10, Packed> : luma == '1C10' ? &copies<A2BGR10, TenInSixteen> : nullptr;
    case 'l10r': return packed ? &copies<A2RGB10, Packed> : luma == '1C10' ? &copies<A2RGB10, TenInSixteen> : nullptr;
  }
  return nullptr;
}

}  // namespace

void CopySurfacePart(const Ref<Plexa>& from, const IRect& part, const Ref<Plexa>& to, const IRect& place) {
  SurfaceApplyPlaneBlock(to, [&](uint8_t* out, size_t plane, uint64_t width, uint64_t height, uint64_t outRow) {
    const PlexaPlane& p = PlexaGetPlane(from, plane);
    // Pixels per stored element in this plane. A plane narrower than the surface is taken as
    // subsampled by two, which doubles the step.
    const uint64_t xStep = (width < PlexaGetWidth(to) ? 2 : 1) * p.elementWidth;
    const uint64_t yStep = height < PlexaGetHeight(to) ? 2 : 1;
    const auto offset = [&](const IRect& r, uint64_t rowBytes) {
      return static_cast<uint64_t>(r.y) / yStep * rowBytes + static_cast<uint64_t>(r.x) / xStep * p.bytesPerElement;
    };
    const SurfaceLock reading(from, kPlexaLockReadOnly);
    // Each surface has its own row length, so the offsets are computed separately, though the
    // steps are the same.
    const auto* in = static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(from, plane)) + offset(part, p.bytesPerRow);
    out += offset(place, outRow);
    // Rounded up, so that an odd size still includes the last shared chroma sample: 5 rows of
    // pixels are 3 rows of 4:2:0 chroma.
    for (uint64_t y = 0; y < (part.height + yStep - 1) / yStep; ++y)
      std::memcpy(out + y * outRow, in + y * p.bytesPerRow, (part.width + xStep - 1) / xStep * p.bytesPerElement);
  });
}

PlexaStatus CopyYCC444ToPlanes(const Ref<Plexa>& source, const Ref<Plexa>& destination, int64_t x, int64_t y,
                               const IRect& shown) {
  const auto format = biplanar_format(PlexaGetPixelFormat(destination));
  const Copies* chosen = format ? copiesBetween(PlexaGetPixelFormat(source), format->luma) : nullptr;
  if (!chosen) return kPlexaBadArgument;
  // The vertical divisor is tested first, since 4:2:0 also halves the width and would otherwise be
  // taken for 4:2:2.
  const Copy chroma = format->chromaDivY == 2   ? chosen->chroma420
                      : format->chromaDivX == 2 ? chosen->chroma422
                                                : chosen->chroma444;
  const auto write = [&](const Picture& picture) {
    return SurfaceApplyPlaneBlock(
        destination, [&](uint8_t* base, size_t plane, uint64_t width, uint64_t height, uint64_t bytesPerRow) {
          Plane to{base, 0, 0, static_cast<int64_t>(width), static_cast<int64_t>(height), bytesPerRow, x, y};
          // Only luma is cut to `shown`. Chroma keeps the bounds of its plane, which are in
          // samples and not in pixels.
          if (!plane) {
            to.left = std::max<int64_t>(shown.x, 0), to.top = std::max<int64_t>(shown.y, 0);
            to.right = std::min(to.right, shown.x + static_cast<int64_t>(shown.width));
            to.bottom = std::min(to.bottom, shown.y + static_cast<int64_t>(shown.height));
          }
          (plane ? chroma : chosen->luma)(picture, to);
        });
  };
  // Remains the result if the source is locked but has no plane to pass to the block.
  PlexaStatus written = kPlexaError;
  const PlexaStatus read = SurfaceApplyPlaneReadOnlyBlock(
      source, [&](const uint8_t* base, size_t, uint64_t width, uint64_t height, uint64_t bytesPerRow) {
        written = write({base, width, height, bytesPerRow});
      });
  return read ? read : written;
}
