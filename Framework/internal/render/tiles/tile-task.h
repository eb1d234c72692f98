// One tile of a render: its progress, its errors and its cost. The render's thread creates it; the backend reports to
// it from threads of its own.
#pragma once
#include <map>
#include <string>
#include <unordered_map>

#include "Basework/Error.h"
#include "Work/Group.h"
#include "core/queue.h"
#include "graph/nodes/processors/processor-reading.h"
#include "graph/programs/program-node.h"

namespace VL {

class Context;

// The error of a render that the application has aborted.
inline constexpr const char* kRenderAborted = "Render aborted";

class TileTask final : public Object {
 public:
  static constexpr Type kType = Type::TileTask;
  TileTask(const Context&, Ref<ProgramNode>, const LXRect& tile);
  Type type() const override { return kType; }
  void print(FILE*, int) const override {}

  const uint64_t number;  // of the tile within its request
  const Ref<ProgramNode> program;
  const LXRect rect;

  // Entered for each pass of the root program. Left when the pass was submitted to the device, and when it is done.
  work::Group scheduled, completed;
  std::atomic<double> completionTime{0};  // on the clock of work::now(); 0 until the backend is done

  // The processor that fills the destination instead of the root program, and how; null if there is none.
  const Node* directProcessor = nullptr;
  ProcessorWriting directWriting;

  // The first error of each kind stays.
  void setTaskError(std::string message);
  std::string taskError() const;
  void setCommandBufferError(Ref<BWError>);
  Ref<BWError> commandBufferError() const;

  // The costs of a node. Values of 0 change nothing.
  using Stats = Node::NodeStats;
  void incrementTimeForNode(const Node&, double seconds);
  void setCompileTimeForNode(const Node&, double seconds);
  void incrementCompileWaitTimeForNode(const Node&, double seconds);
  void incrementCyclesForNode(const Node&, uint64_t);
  void incrementFillTimeForNode(const Node&, double seconds);
  void incrementFillPixelsForNode(const Node&, uint64_t);
  void addROIForNode(const ProgramNode&, const LXRect&);  // adds a region that the program has rendered

  double executionTime() const;
  double compileTime() const;
  double compileWaitTime() const;
  uint64_t executionCycles() const;  // 0 if a node hasn't reported its cycles
  uint64_t passes() const;           // regions rendered
  uint64_t pixelsProcessed() const;
  uint64_t pixelsOverdrawn() const;  // pixels that were computed more than once
  Node::StatsMap stats() const;

 private:
  template <class T>
  void update(const Node&, T Stats::* field, T value, bool add = true);
  template <class T>
  T total(T Stats::* field) const;
  template <class T>
  T totalOfAll(T Stats::* field) const;

  const Queue queue_;  // the members below are only used on this queue
  Node::StatsMap stats_;
  std::map<const ProgramNode*, LXRectArray> regions_;
  Ref<BWError> commandBufferError_;
  std::string taskError_;
};

}  // namespace VL
