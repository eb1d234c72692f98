// Access to the pixels of surfaces. Memory is touched only inside the blocks, which hold the surface locked.
#pragma once
#include <functional>

#include "Plexa/Plexa.h"
#include "core/geometry.h"

using SurfacePlaneBlock =
    std::function<void(uint8_t* base, size_t plane, uint64_t width, uint64_t height, uint64_t bytesPerRow)>;
// Calls the block with each plane in order. Surfaces of more than three planes are left alone.
PlexaStatus SurfaceApplyPlaneBlock(const Ref<Plexa>&, const SurfacePlaneBlock&);
PlexaStatus SurfaceApplyPlaneReadOnlyBlock(const Ref<Plexa>&, const SurfacePlaneBlock&);

// Fills the surface, the ends of its rows included, with the black of its format.
void ClearSurface(const Ref<Plexa>&);
void ClearRows(uint8_t* first, uint64_t height, uint64_t bytesPerRow, uint32_t code,
               size_t plane);  // of such a surface

// Copies a rectangle of one surface to a place of the same size in another of the same format. Rows count from the top,
// and both start at the edge of a group of pixels that are stored together.
void CopySurfacePart(const Ref<Plexa>& from, const IRect& part, const Ref<Plexa>& to, const IRect& place);

// Splits a picture that has Y', Cb, Cr and a fourth channel in each pixel into the planes of a two-plane surface, its
// corner at (x, y). Those of its pixels that share a chroma sample are averaged. What falls outside the destination is
// left out, and luma outside `shown` too. Answers kPlexaBadArgument when the samples of the two are not of one kind.
PlexaStatus CopyYCC444ToPlanes(const Ref<Plexa>& source, const Ref<Plexa>& destination, int64_t x, int64_t y,
                               const IRect& shown = IRectInfinite);
