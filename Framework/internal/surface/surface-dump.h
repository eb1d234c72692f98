// Writes surfaces to files, for debugging.
#pragma once
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"

// Writes the top left part as an image file: JPEG or PNG if the path says so, else TIFF. If the colour space is nil,
// the surface's own is used.
bool SurfaceCroppedWriteToFile(const Ref<Plexa>&, const Ref<LXColorSpace>&, const std::string& path, double width,
                               double height);
bool WriteLXImageToFile(const Ref<LXImage>&, const std::string& path);

// These write raw bytes. They return false, and leave no file, if not everything could be written.

// The top left part of every plane: rows without padding or header.
bool SurfaceCroppedWriteRawToFile(const Ref<Plexa>&, const char* path, double width, double height);
// A header of 48 bytes with the size and the device's pixel format, then whole rows. Only for surfaces with one plane,
// in formats that textures can have.
bool SurfaceCroppedWriteBqrnToFile(const Ref<Plexa>&, const char* path, double width, double height);
