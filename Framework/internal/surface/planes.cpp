/*
 * Runs a block on the planes of a locked surface, and builds on that to fill surfaces with black.
 * Clearing looks up a four-byte pattern from the format and the plane, then repeats it along each
 * row.
 */
#include "surface/planes.h"

#include <algorithm>
#include <cstring>

#include "Plexa/Layout.h"

static PlexaStatus applyPlaneBlock(const Ref<Plexa>& surface, const SurfacePlaneBlock& block, uint32_t options) {
  if (!surface || !block) return kPlexaBadArgument;
  // Surfaces without separate planes can report a count of 0, but their pixels are still reached
  // as plane 0.
  const size_t count = std::max<size_t>(PlexaGetPlaneCount(surface), 1);
  if (count > 3) return kPlexaSuccess;
  if (const PlexaStatus status = PlexaLock(surface, options)) return status;
  for (size_t i = 0; i < count; i++) {
    const PlexaPlane& p = PlexaGetPlane(surface, i);
    auto* base = static_cast<uint8_t*>(PlexaGetBaseAddressOfPlane(surface, i));
    // Planes without memory or size are skipped, but the others keep their index, so a block can
    // rely on it to tell luma from chroma.
    if (base && p.width && p.height && p.bytesPerRow) block(base, i, p.width, p.height, p.bytesPerRow);
  }
  return PlexaUnlock(surface, options);
}

PlexaStatus SurfaceApplyPlaneBlock(const Ref<Plexa>& surface, const SurfacePlaneBlock& block) {
  return applyPlaneBlock(surface, block, 0);
}

PlexaStatus SurfaceApplyPlaneReadOnlyBlock(const Ref<Plexa>& surface, const SurfacePlaneBlock& block) {
  return applyPlaneBlock(surface, block, kPlexaLockReadOnly);
}

// Black of a plane: four bytes as a little-endian word.
static uint32_t blackOf(uint32_t code, size_t plane) {
  switch (code) {
    case '2vuy': return 0x10801080;
    case '2vuf': return 0x00800080;
    case 'yuvs': return 0x80108010;
    case 'yuvf': return 0x80008000;
    case 'y408': return 0x80801000;
  }
  const auto format = biplanar_format(code);
  if (!format || format->luma == '1C0h') return 0;
  if (plane == 0 && !format->videoRange) return 0;
  switch (format->luma) {
    case '1C08': return plane ? 0x80808080 : 0x10101010;
    case '1c10': return plane ? 0x20080200 : 0x04010040;
    default: return plane ? 0x80008000 : 0x10001000;
  }
}

void ClearRows(uint8_t* row, uint64_t height, uint64_t bytesPerRow, uint32_t code, size_t plane) {
  const uint32_t black = blackOf(code, plane);
  if (!black) return void(std::memset(row, 0, bytesPerRow * height));
  // The pattern starts anew in each row, and its last copy is cut: a row of 10 bytes gets 4, 4 and
  // 2.
  for (; height; height--, row += bytesPerRow)
    for (uint64_t i = 0; i < bytesPerRow; i += 4) std::memcpy(row + i, &black, std::min<uint64_t>(4, bytesPerRow - i));
}

void ClearSurface(const Ref<Plexa>& surface) {
  SurfaceApplyPlaneBlock(surface, [&](uint8_t* row, size_t plane, uint64_t, uint64_t height, uint64_t bytesPerRow) {
    ClearRows(row, height, bytesPerRow, PlexaGetPixelFormat(surface), plane);
  });
}
