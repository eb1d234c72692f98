// Access to the pixels of surfaces. The surface is locked while a block runs; use the memory only there.
#pragma once
#include <functional>

#include "Plexa/Plexa.h"
#include "core/geometry.h"

using SurfacePlaneBlock =
    std::function<void(uint8_t* base, size_t plane, uint64_t width, uint64_t height, uint64_t bytesPerRow)>;
// Calls the block with each plane in order. Does nothing for surfaces with more than three planes.
PlexaStatus SurfaceApplyPlaneBlock(const Ref<Plexa>&, const SurfacePlaneBlock&);
PlexaStatus SurfaceApplyPlaneReadOnlyBlock(const Ref<Plexa>&, const SurfacePlaneBlock&);

// Fills the surface with black of its format, with the padding of its rows.
void ClearSurface(const Ref<Plexa>&);
// Fills rows of one plane with black. `code` is the format of the surface.
void ClearRows(uint8_t* first, uint64_t height, uint64_t bytesPerRow, uint32_t code, size_t plane);

// Copies a rectangle to one of the same size in another surface of the same format. Rows count from the top. Both must
// begin at the edge of a group of pixels that are stored together.
void CopySurfacePart(const Ref<Plexa>& from, const IRect& part, const Ref<Plexa>& to, const IRect& place);

// Splits an image with Y', Cb, Cr and a fourth channel in each pixel into the planes of a two-plane surface, with its
// corner at (x, y). Pixels that share a chroma sample are averaged. Pixels outside the destination are left out, and so
// is luma outside `shown`. Returns kPlexaBadArgument if the samples have different types.
PlexaStatus CopyYCC444ToPlanes(const Ref<Plexa>& source, const Ref<Plexa>& destination, int64_t x, int64_t y,
                               const IRect& shown = IRectInfinite);
