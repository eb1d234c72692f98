// One render request: its tiles, their sums, and why it failed if it did.
#pragma once
#include <mutex>
#include <string>
#include <vector>

#include "device/context.h"
#include "device/main-program.h"
#include "render/tiles/tile-task.h"

namespace VL {

class RenderDestination;

class RenderTask final : public Object {
 public:
  static constexpr Type kType = Type::RenderTask;
  // `label` names the request in logs and lives as long as the process.
  RenderTask(const char* label, Ref<Context>, Ref<Node> root, const LXRect&, PixelFormat, const RenderDestination*);
  // A request that could not start.
  explicit RenderTask(std::string error) : error_(std::move(error)) {}
  template <class... A>
  static Ref<RenderTask> failed(std::string_view format, const A&... a) {
    return make<RenderTask>(bwFormat(format, a...));
  }
  Type type() const override { return kType; }
  void print(FILE*, int) const override {}

  const char* const label = "";
  const Ref<Context> context;
  const Ref<Node> node;  // the root of the render graph
  const uint64_t frameNumber = 0;
  const LXRect rect = LXRectNull;
  const PixelFormat format = kVLFormatNil;
  // Properties of the destination.
  const std::string destinationLabel;
  const void* const destinationPointer = nullptr;
  const uint64_t destWidth = 0, destHeight = 0;

  // For requests that only prepare: a program that is still to be compiled, and its first run if the backend needs one.
  struct Prepared {
    Ref<MainProgram> program;
    std::function<void()> firstRun;
  };
  std::vector<Prepared> prepared;

  // The render failed before it changed anything, because even a few pixels read more at once than textures or memory
  // hold.
  bool isIndivisible = false;

  void raise(std::string error) { error_ = std::move(error); }
  const std::string& error() const { return error_; }
  // addTileTask() and add() do nothing once there is an error.
  void addTileTask(Ref<TileTask>);
  void add(const RenderTask& other);  // adds the other task's tiles, and the programs that it has prepared
  const std::vector<Ref<TileTask>>& tiles() const { return tiles_; }

  // The functions that wait return at once if nothing was issued.
  void waitUntilScheduled() const;
  Ref<BWError> waitUntilCompleted();  // the first error of the device
  double completionTime() const;      // seconds from the start to the end of the last tile

  // Sums over the tiles, once the render is complete.
  struct Totals {
    double execution = 0, compile = 0, compileWait = 0;  // seconds
    uint64_t cycles = 0, passes = 0, pixelsProcessed = 0, pixelsOverdrawn = 0;
  };
  const Totals& totals() const { return totals_; }
  Totals totalsSoFar() const;  // without waiting; up to the first tile that the device has failed in

 private:
  const double start_ = 0;
  std::string error_;
  std::vector<Ref<TileTask>> tiles_;
  std::once_flag totaled_;
  Totals totals_;
};

}  // namespace VL
