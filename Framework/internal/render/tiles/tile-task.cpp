/*
 * Collects the errors and costs of one tile while several threads report them. Each access goes
 * through queue_->sync, so that a report and a reading don't overlap, and readers get copies.
 * Costs are kept by node index, rendered regions by program, and totals are worked out on request.
 */
#include "render/tiles/tile-task.h"

#include <cmath>

#include "device/context.h"
#include "render/printing/overdraw.h"

namespace VL {

// The number is read at construction, so Tiling::render raises the context's counter before it
// calls render_tile.
TileTask::TileTask(const Context& context, Ref<ProgramNode> p, const LXRect& tile)
    : number(context.tileCounter),
      program(std::move(p)),
      rect(tile),
      queue_(work::Queue::create("VL::TileTaskQueue")) {}

void TileTask::setTaskError(std::string message) {
  queue_->sync([&] {
    if (taskError_.empty()) taskError_ = std::move(message);
  });
}

std::string TileTask::taskError() const {
  return queue_->sync([&] { return taskError_; });
}

void TileTask::setCommandBufferError(Ref<BWError> error) {
  queue_->sync([&] {
    if (!commandBufferError_) commandBufferError_ = std::move(error);
  });
}

Ref<BWError> TileTask::commandBufferError() const {
  return queue_->sync([&] { return commandBufferError_; });
}

template <class T>
void TileTask::update(const Node& node, T Stats::* field, T value, bool add) {
  // A zero returns before stats_ is touched, so it neither creates an entry nor resets a compile
  // time.
  if (value == T()) return;
  queue_->sync([&] {
    Stats& stats = stats_[node.index()];
    // Reports of 0.5 s and 0.25 s give 0.75 s with `add`; without it the later one replaces the
    // earlier.
    stats.*field = add ? stats.*field + value : value;
    stats.valid = true;
  });
}

void TileTask::incrementTimeForNode(const Node& n, double s) { update(n, &Stats::time, s); }
void TileTask::setCompileTimeForNode(const Node& n, double s) { update(n, &Stats::compile, s, false); }
void TileTask::incrementCompileWaitTimeForNode(const Node& n, double s) { update(n, &Stats::compileWait, s); }
void TileTask::incrementCyclesForNode(const Node& n, uint64_t v) { update(n, &Stats::cycles, v); }
void TileTask::incrementFillTimeForNode(const Node& n, double s) { update(n, &Stats::fill, s); }
void TileTask::incrementFillPixelsForNode(const Node& n, uint64_t v) { update(n, &Stats::fillPixels, v); }

void TileTask::addROIForNode(const ProgramNode& node, const LXRect& region) {
  queue_->sync([&] { regions_[&node].push_back(region); });
}

template <class T>
T TileTask::total(T Stats::* field) const {
  return queue_->sync([&] {
    T sum{};
    for (auto& [node, stats] : stats_) sum += stats.*field;
    return sum;
  });
}

// The sum over all nodes; 0 if one has no value, because a total without it would mislead.
template <class T>
T TileTask::totalOfAll(T Stats::* field) const {
  return queue_->sync([&] {
    T sum{};
    for (auto& [node, stats] : stats_) {
      // An entry exists once any cost was reported, so a node with only a compile time turns the
      // total of the cycles into 0.
      if (stats.*field == T()) return T();
      sum += stats.*field;
    }
    return sum;
  });
}

double TileTask::executionTime() const { return total(&Stats::time); }
double TileTask::compileTime() const { return total(&Stats::compile); }
double TileTask::compileWaitTime() const { return total(&Stats::compileWait); }
uint64_t TileTask::executionCycles() const { return totalOfAll(&Stats::cycles); }

Node::StatsMap TileTask::stats() const {
  return queue_->sync([&] { return stats_; });
}

uint64_t TileTask::passes() const {
  return queue_->sync([&] {
    uint64_t count = 0;
    for (auto& [node, regions] : regions_) count += regions.size();
    return count;
  });
}

uint64_t TileTask::pixelsProcessed() const {
  return queue_->sync([&] {
    uint64_t pixels = 0;
    for (auto& [node, regions] : regions_)
      for (auto& r : regions)
        pixels += static_cast<uint64_t>(std::ceil(r.width)) * static_cast<uint64_t>(std::ceil(r.height));
    return pixels;
  });
}

uint64_t TileTask::pixelsOverdrawn() const {
  // Overlap counts within one program only: two regions of 100 x 100 in the same place give 20000
  // - 10000 = 10000. A region added between the two sums is only in `covered`, so the comparison
  // keeps the unsigned difference from wrapping.
  const uint64_t processed = pixelsProcessed();
  const uint64_t covered = queue_->sync([&] {
    uint64_t pixels = 0;
    for (auto& [node, regions] : regions_) pixels += unionArea(regions);
    return pixels;
  });
  return processed > covered ? processed - covered : 0;
}

}  // namespace VL
