// The colours of surfaces and video buffers, which carry tags of video more often than a colour space. The tags of a
// pixel buffer are its surface's.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Lattix/ColorSpace.h"

// The space that the surface names or describes; else the usual one for its format, so never nil for a surface.
Ref<LXColorSpace> CopySurfaceColorSpace(const Ref<Plexa>&);

// 709, 601, 240 or 2020 as the surface says, or 0.
int32_t SurfaceGetYCCMatrix(const Ref<Plexa>&);

// The space for texts and a number as kDQImageBuffer… names them. Nil without primaries or transfer function.
Ref<LXColorSpace> CreateColorSpaceFromInfo(const Ref<BWObject>& primaries, const Ref<BWObject>& transferFunction,
                                           const Ref<BWObject>& yCbCrMatrix, const Ref<BWObject>& gammaLevel);

// The tags that describe a space: those of its primaries, transfer function and gamma that have one. Nil for a space
// that tags can't describe: one with tables, or with different curves for its channels.
Ref<BWDictionary> CreateColorAttributesForColorSpace(const Ref<LXColorSpace>&);
