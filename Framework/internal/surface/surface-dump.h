// The bytes of surfaces in files, for looking at them elsewhere. False when the file isn't complete; what was written
// of it stays.
#pragma once
#include "Plexa/Plexa.h"

// The first rows and pixels of every plane, one row after the other, without a header.
bool SurfaceCroppedWriteRawToFile(const Ref<Plexa>&, const char* path, double width, double height);
// A header of 48 bytes that names the size and the device's pixel format, then whole rows. Only for surfaces whose
// pixels lie together, in formats that a texture can have.
bool SurfaceCroppedWriteBqrnToFile(const Ref<Plexa>&, const char* path, double width, double height);
