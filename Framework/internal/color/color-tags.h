// The colour spaces of surfaces and video buffers. Most of them have video tags (primaries, transfer function, matrix)
// instead of a colour space. The tags of a pixel buffer are those of its surface.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Lattix/ColorSpace.h"

// The colour space that the surface names, or that its tags describe. Otherwise the usual one for its format, so it is
// never nil for a surface.
Ref<LXColorSpace> CopySurfaceColorSpace(const Ref<Plexa>&);

// The surface's Y'CbCr matrix: 709, 601, 240 or 2020. 0 if it isn't tagged.
int32_t SurfaceGetYCCMatrix(const Ref<Plexa>&);

// The colour space for values of kDQImageBuffer… tags. Nil without primaries or transfer function.
Ref<LXColorSpace> CreateColorSpaceFromInfo(const Ref<BWObject>& primaries, const Ref<BWObject>& transferFunction,
                                           const Ref<BWObject>& yCbCrMatrix, const Ref<BWObject>& gammaLevel);

// The tags that describe a space. Primaries, transfer function and gamma are left out if there is no tag for them. Nil
// if tags can't describe the space at all: if it has tables, or different curves for its channels.
Ref<BWDictionary> CreateColorAttributesForColorSpace(const Ref<LXColorSpace>&);
