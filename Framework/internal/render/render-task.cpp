/*
 * Gathers the tiles of one render request, waits for the device to finish them and sums what they
 * report. Tiles are added first, and an error on the task stops further ones from joining. Waiting
 * for completion then goes through the tiles in order, fixes the totals and only after that looks
 * for device errors, so `totals()` holds zeroes until that wait has run.
 */
#include "render/render-task.h"

#include "core/clock.h"
#include "core/timer.h"
#include "render/render-destination.h"

namespace VL {

// `context` in the initializers is the member, filled from `c` before `frameNumber` reads it, so
// the context must not be null. A nonzero `f` wins over the destination's format.
RenderTask::RenderTask(const char* name, Ref<Context> c, Ref<Node> root, const LXRect& r, PixelFormat f,
                       const RenderDestination* destination)
    : label(name),
      context(std::move(c)),
      node(std::move(root)),
      frameNumber(context->frameNumber),
      rect(r),
      format(f || !destination ? f : destination->format),
      destinationLabel(destination ? destination->label : ""),
      destinationPointer(destination ? destination->pointer() : nullptr),
      destWidth(destination ? destination->width() : 0),
      destHeight(destination ? destination->height() : 0),
      start_(now()) {}

void RenderTask::addTileTask(Ref<TileTask> tile) {
  if (error_.empty()) tiles_.push_back(std::move(tile));
}

void RenderTask::add(const RenderTask& other) {
  if (!error_.empty()) return;
  tiles_.insert(tiles_.end(), other.tiles_.begin(), other.tiles_.end());
  prepared.insert(prepared.end(), other.prepared.begin(), other.prepared.end());
}

void RenderTask::waitUntilScheduled() const {
  for (auto& tile : tiles_) tile->scheduled.wait();
}

Ref<BWError> RenderTask::waitUntilCompleted() {
  if (tiles_.empty()) return nullptr;
  const SignpostTimer timer(vl_signpost_log_render(), context->index(), 0, "wait", 19);
  for (auto& tile : tiles_) tile->completed.wait();
  std::call_once(totaled_, [&] { totals_ = totalsSoFar(); });  // several threads may wait
  for (auto& tile : tiles_)
    if (auto error = tile->commandBufferError()) return error;
  return nullptr;
}

RenderTask::Totals RenderTask::totalsSoFar() const {
  Totals sum;
  for (auto& tile : tiles_) {
    // Tiles behind a failed one are left out too, even if they succeeded.
    if (tile->commandBufferError()) break;
    sum.execution += tile->executionTime();
    sum.compile += tile->compileTime();
    sum.compileWait += tile->compileWaitTime();
    sum.cycles += tile->executionCycles();
    sum.passes += tile->passes();
    sum.pixelsProcessed += tile->pixelsProcessed();
    sum.pixelsOverdrawn += tile->pixelsOverdrawn();
  }
  return sum;
}

double RenderTask::completionTime() const {
  if (tiles_.empty()) return 0;
  double end = 0;
  for (auto& tile : tiles_) end = std::max(end, tile->completionTime.load());
  // The latest end counts, not the last tile's; zero means that no tile has a time stamp.
  if (end > 0) return end - start_;
  vl_logger_render().log(BWLog::Debug, "Bad timestamp in RenderTask::completionTime()");
  return 0;
}

}  // namespace VL
