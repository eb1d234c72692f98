// Runs application code that provides pixels. If it throws an exception, the render fails, and the next one calls it
// again.
#pragma once
#include <functional>
#include <stdexcept>

#include "Lattix/ImageProvider.h"
#include "device/surface-cache.h"
#include "values/bitmap.h"

namespace VL {

// Says why a source has no pixels, and ends the render.
struct SourceFailure : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Runs an application's code. Its exceptions become a SourceFailure with the given name.
bool run_client(const std::string& name, const std::function<bool()>&);
// Calls GetSurfaceFromCacheAndFill with an application's block. The block's exceptions become a SourceFailure.
SurfaceUse GetSurfaceFromClient(const std::string& name, const SurfaceContent&, const Queue&, const SurfaceFillBlock&);

inline constexpr const char* kLXImageCode = "the provider of an LXImage";
// Returns an LXImage's bytes, which an application may compute on demand. A bitmap without pixels if there are none.
Ref<Bitmap> bitmap_from_client(const Ref<LXImage>&);

// Throws a SourceFailure if the provider says why it returned no pixels, such as for a damaged file.
void fail_if_unreadable(const Ref<LXImageProvider>&);

}  // namespace VL
