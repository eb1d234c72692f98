// Sources whose pixels a client's code makes. What that throws ends the render, and the next one asks again.
#pragma once
#include <functional>
#include <stdexcept>

#include "device/surface-cache.h"
#include "values/bitmap.h"

namespace VL {

// Why a source has no pixels. It travels up to the tile.
struct SourceFailure : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Runs a client's code. What it throws becomes such a failure, with the code's name.
bool run_client(const std::string& name, const std::function<bool()>&);
// The same in GetSurfaceFromCacheAndFill, whose block runs where nothing may be thrown.
SurfaceUse GetSurfaceFromClient(const std::string& name, const SurfaceContent&, const Queue&, const SurfaceFillBlock&);

// An LXImage's bytes, which a client may make on demand. A bitmap without pixels when it gives none.
inline constexpr const char* kLXImageCode = "the provider of an LXImage";
Ref<Bitmap> bitmap_from_client(const Ref<LXImage>&);

}  // namespace VL
