/*
 * Runs application code and turns its exceptions into a SourceFailure that names the source, also
 * when the code is called from within a cache fill.
 */
#include "graph/nodes/sources/source-failure.h"

namespace VL {

// The order of the handlers matters: the first two types derive from std::exception too, and would
// otherwise be renamed as the client's failure.
bool run_client(const std::string& name, const std::function<bool()>& code) {
  try {
    return code();
  } catch (const std::bad_alloc&) {
    throw;
  } catch (const SourceFailure&) {  // thrown by a source that this one reads
    throw;
  } catch (const std::exception& e) {
    throw SourceFailure(bwFormat("%s threw an exception: %s", name, e.what()));
  } catch (...) {
    throw SourceFailure(name + " threw an exception");
  }
}

SurfaceUse GetSurfaceFromClient(const std::string& name, const SurfaceContent& content, const Queue& queue,
                                const SurfaceFillBlock& block) {
  // A SourceFailure isn't thrown through the cache's code: the block notes the reason and reports
  // a failed fill, and the exception is thrown again once the cache has returned.
  std::string reason;
  // The block runs before the call returns.
  SurfaceUse surface = GetSurfaceFromCacheAndFill(content, queue, [&](const Ref<Plexa>& s) {
    try {
      return run_client(name, [&] { return block(s); });
    } catch (const SourceFailure& failure) {
      reason = failure.what();
      return false;
    }
  });
  if (!reason.empty()) throw SourceFailure(reason);
  return surface;
}

Ref<Bitmap> bitmap_from_client(const Ref<LXImage>& image) {
  const auto bitmap = make<Bitmap>();
  run_client(kLXImageCode, [&] { return bitmap->init(image); });
  return bitmap;
}

void fail_if_unreadable(const Ref<LXImageProvider>& provider) {
  const auto error = LXImageProviderGetError(provider);
  if (!error) return;
  std::string reason = error->localizedDescription();
  if (reason.ends_with('.')) reason.pop_back();  // the reason becomes a part of another sentence
  throw SourceFailure("an image can't be read: " + reason);
}

}  // namespace VL
