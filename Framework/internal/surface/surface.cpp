/*
 * Creates surfaces, with new memory or around a caller's, answers questions about their size and
 * layout, and moves them between volatile and non-volatile states. Creation turns the format into
 * a layout first, then makes, names, clears and tags the surface. The state functions all go
 * through `PlexaSetPurgeable`; a surface that was volatile must be made non-volatile before its
 * pixels are used again, and the result of `SurfaceSetNonVolatile` tells whether the old ones can
 * be relied on.
 */
#include "surface/surface.h"

#include <algorithm>
#include <cstring>

#include "Plexa/Layout.h"
#include "core/settings.h"
#include "format/pixel-format-type.h"
#include "surface/planes.h"

static void setMatrix(const Ref<Plexa>& surface, int32_t standard) {
  PlexaSetValue(surface, kPlexaYCbCrMatrix,
                standard == 709 ? kPlexaYCbCrMatrix_ITU_R_709_2_String : kPlexaYCbCrMatrix_ITU_R_601_4_String);
}

static void setName(const Ref<Plexa>& surface, const char* name) {
  if (VL_NAME_SURFACES()) PlexaSetValue(surface, kPlexaName, name);
}

Ref<Plexa> CreateSurface(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code, bool clear) {
  return CreateCachedSurface(width, height, rowAlignment, code, clear, {});
}

Ref<Plexa> CreateCachedSurface(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code, bool clear,
                               plexa_properties_t properties, const Ref<Plexa>& spent) {
  // Replaced before all else, so that the layout and the colour matrix are those of the
  // uncompressed format.
  code = equivalent_uncompressed_format(code);
  auto layout = PlexaLayout(width, height, rowAlignment, code);
  if (!layout) return nullptr;
  layout->protectionOptions = properties.protectionOptions;
  layout->withoutMemory = properties.withoutMemory;
  auto surface = PlexaCreateInPlaceOf(spent, std::move(*layout));
  if (!surface) return nullptr;
  setName(surface, properties.allocateFromSuperbuffer ? "VelorinPool" : "Velorin");
  if (clear) ClearSurface(surface);
  // Zero means that the format has no YCC matrix, and the surface then gets no tag.
  if (const int32_t matrix = VL::format_get_default_ycc_color_matrix(VL::format_from_PixelFormatType(code)))
    setMatrix(surface, matrix);
  return surface;
}

Ref<Plexa> CreateSurfaceWrapped(uint64_t width, uint64_t height, uint32_t code, uint64_t rowBytes, void* base) {
  // A format without a known row size gives 0 here and is refused below.
  const uint64_t minimum = min_bytes_per_row(code, width);
  if (!width || !height || !minimum || !base || rowBytes < minimum || is_biplanar(code)) return nullptr;
  // Not an error: callers have other ways to read parts of very wide images.
  if (std::max(width, height) > kPlexaMaximumWidth || rowBytes > kPlexaMaximumBytesPerRow) return nullptr;
  // The last row counts only up to its last pixel, as the caller's memory may end there. With rows
  // of 64 bytes, of which 40 are pixels, 3 rows need 40 + 2 × 64 = 168 bytes.
  auto surface = PlexaCreate({.width = width,
                              .height = height,
                              .pixelFormat = code,
                              .bytesPerRow = rowBytes,
                              .bytesPerElement = bytes_per_element(code),
                              .elementWidth = pixels_per_element(code),
                              .allocSize = minimum + (height - 1) * rowBytes,
                              .clientAddress = base});
  setName(surface, "Velorin");
  return surface;
}

uint64_t CreateSurfaceMemorySize(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code) {
  const auto layout = PlexaLayout(width, height, rowAlignment, equivalent_uncompressed_format(code));
  // Zero stands for a layout that can't be made, and for one with three planes or more.
  return layout && layout->planes.size() < 3 ? layout->allocSize : 0;
}

uint64_t SurfaceGetMemorySize(const Ref<Plexa>& surface) {
  // Plane 0 is counted outside the loop, since the plane count can be 0 for surfaces without
  // separate planes.
  uint64_t size = PlexaGetPlane(surface, 0).size;
  for (size_t i = 1; i < PlexaGetPlaneCount(surface); i++) size += PlexaGetPlane(surface, i).size;
  return size;
}

bool SurfaceIsRowBytesAligned(const Ref<Plexa>& surface, uint64_t alignment) {
  // The first test lets plane 0 be checked even if the plane count is 0. `alignment` must not be
  // zero.
  for (size_t i = 0; i == 0 || i < PlexaGetPlaneCount(surface); i++)
    if (PlexaGetPlane(surface, i).bytesPerRow % alignment) return false;
  return true;
}

// For debugging: fills surfaces with garbage when they become volatile, so that later reads of them always show.
static bool trashes() { return VL_TRASH_SURFACES_ON_SETVOLATILE() != 0; }

static void giveAway(const Ref<Plexa>& surface, uint32_t request) {
  // The garbage must be written before the state changes, since afterwards the memory may be taken
  // away.
  if (trashes())
    SurfaceApplyPlaneBlock(surface, [](uint8_t* base, size_t, uint64_t, uint64_t height, uint64_t bytesPerRow) {
      std::memset(base, 0xBF, bytesPerRow * height);
    });
  PlexaSetPurgeable(surface, request | kPlexaMayBeReusedSoon, nullptr);
}

void SurfaceSetVolatile(const Ref<Plexa>& surface, uint32_t priority) {
  // The priority is capped at 7 and put into bits 8 to 10, so that it can't spill into other
  // flags: 9 becomes 0x700.
  giveAway(surface, std::min(priority, 7u) << 8 | kPlexaVolatile);
}

void SurfaceSetVolatileEmpty(const Ref<Plexa>& surface) { giveAway(surface, kPlexaEmpty); }

bool SurfaceSetNonVolatile(const Ref<Plexa>& surface) {
  PlexaPurgeable previous;
  if (PlexaSetPurgeable(surface, kPlexaNonVolatile, &previous)) return false;
  // True only if the old pixels are still there. While surfaces are being trashed this is always
  // false, so callers must fill them again.
  return previous != kPlexaEmpty && !trashes();
}

// The previous state is not asked for, because the old pixels are to be replaced anyway.
void SurfaceSetNonVolatileForNewPixels(const Ref<Plexa>& surface) {
  PlexaSetPurgeable(surface, kPlexaNonVolatile | kPlexaForNewPixels, nullptr);
}

static PlexaPurgeable stateOf(const Ref<Plexa>& surface) {
  PlexaPurgeable state;
  // Reads the state without changing it. If that fails, the surface counts as non-volatile, so the
  // three questions below all answer false.
  return PlexaSetPurgeable(surface, kPlexaKeepCurrent, &state) ? kPlexaNonVolatile : state;
}

// Also true for an empty surface; the next two tell these cases apart.
bool SurfaceIsVolatile(const Ref<Plexa>& surface) { return stateOf(surface) != kPlexaNonVolatile; }
bool SurfaceIsVolatileEmpty(const Ref<Plexa>& surface) { return stateOf(surface) == kPlexaEmpty; }
bool SurfaceIsVolatileNonEmpty(const Ref<Plexa>& surface) { return stateOf(surface) == kPlexaVolatile; }
