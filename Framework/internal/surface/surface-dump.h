// Surfaces in files, for looking at them elsewhere.
#pragma once
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"

// Its first rows and pixels as an image file: JPEG or PNG when the path says so, else TIFF. No space: the surface's
// own.
bool SurfaceCroppedWriteToFile(const Ref<Plexa>&, const Ref<LXColorSpace>&, const std::string& path, double width,
                               double height);
bool WriteLXImageToFile(const Ref<LXImage>&, const std::string& path);

// The bytes. False, and no file, when not all of them can be written.

// The first rows and pixels of every plane, one row after the other, without a header.
bool SurfaceCroppedWriteRawToFile(const Ref<Plexa>&, const char* path, double width, double height);
// A header of 48 bytes that names the size and the device's pixel format, then whole rows. Only for surfaces whose
// pixels lie together, in formats that a texture can have.
bool SurfaceCroppedWriteBqrnToFile(const Ref<Plexa>&, const char* path, double width, double height);
