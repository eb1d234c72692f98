// One program: a tree of render nodes fused into one pass. Its children are its inputs: other programs, or sources that
// are read directly.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/geometry.h"
#include "core/queue.h"
#include "graph/node.h"
#include "graph/programs/node-map.h"

namespace VL {

class Kernel;
class KernelNode;
class MainProgram;

// Options for computing the regions of a program's inputs.
struct RegionUse {
  bool record = false;       // records the regions on the nodes in between, too
  bool wholeExtent = false;  // the whole input is read
};

class ProgramNode final : public Node, InstanceCounted<Type::ProgramNode> {
 public:
  static constexpr Type kType = Type::ProgramNode;

  struct Input {
    Ref<Node> node;
    NodePath path;                // from the program's root
    const char* stopReason = "";  // why the program ends here
  };
  ProgramNode(Node& root, std::vector<Input>);

  // Returns the program for a node, with as many nodes below fused into it as the rules allow; or the node itself if it
  // computes nothing, such as a source. `output`: the program writes the destination.
  static Ref<Node> build_program_graph(Node&, Context&, NodeToNodeMap&, bool output);

  Node* root() const { return root_.get(); }
  const std::vector<Input>& inputs() const { return inputs_; }
  IntermediateDescriptor descriptor;  // how the result is stored

  // The result is stored in the rectangle `place`, perhaps upside down. `part_of` returns the part of it that holds a
  // piece, and `from_pixels_of` the transform from its pixels to the program's coordinates.
  LXRect part_of(const LXRect& place, const LXRect& piece) const;
  Affine from_pixels_of(const LXRect& place) const;
  const Affine& vertex() const { return vertex_; }  // from the root's coordinates to the program's

  void add_roi(uint64_t bytesLimit, uint64_t maxSize, const LXRect&, const parentROI&) override;
  // The regions of input i that the program reads to compute a rectangle.
  LXRectArray compute_regions_of_child(const LXRect&, int32_t i, uint64_t maxSize, RegionUse = {});
  // The recorded regions of input i that this tile of the program reads, and the rectangle around them. A tile is
  // needed, because tiles of different regions may have the same rectangle.
  roiKeyVec roiKeys_of_child(const parentROI& tile, int32_t i) const;
  LXRect region_of_child(const parentROI& tile, int32_t i) const;
  using Node::region_of_child;

  // Takes the compiled program from the context's cache, or has it compiled: on a queue of the node's own, unless
  // "VL_ASYNC_KERNEL_COMPILE" is 0. Then fills the arguments, beginning with the vertex transform. `name` is used
  // unless a longer one is wanted for debugging.
  void create_program_and_arguments(Context&, const std::string& name);
  void release_program_and_arguments();
  struct Waited {
    MainProgram* program;  // null when none could be made
    double seconds;
  };
  Waited mainProgram() const;  // waits until the program is compiled
  // Valid after mainProgram() has returned.
  const ObjectArray& arguments() const { return arguments_; }  // the vertex transform is only a placeholder
  // Whether the program was made here, not found in the cache.
  bool created_here() const { return createdHere_; }

  std::string make_function_name() const;
  uint32_t compute_kernel_attributes(Context&) const;  // the bits of ProgramRequest::attributes
  ProgramDigest compute_kernel_digest(const Context&) const;
  NodeContentDigest digest() const override;

  std::vector<const Kernel*> clients_kernels() const;
  // The topmost node that computes colours, below the warps that move them; null if that is an input.
  const Node* colors() const;
  // The application's kernel that writes to the destination itself, at any position; null if there is none.
  const Kernel* writer() const;

  // How input i is read.
  bool child_can_sample_nearest(int32_t i) const;  // whether it is only read at the centres of its pixels
  bool child_type_is_image(int32_t i) const override;
  int32_t input_at(NodePathView) const;  // the input at that path, or -1

  // Identifies the value of a node at a path in the tree; `warps` is the id of the warps above it. Equal values are
  // computed only once.
  uint64_t id_of(const Node&, uint64_t warps, NodePathView) const;

  // Walks the tree, inputs included, with the input's index or -1. The block returns true to go no deeper.
  struct TreeVisit {
    Node* node;
    Node* parent;
    int32_t depth, index, input;
    NodePathView path;  // from the program's root
  };
  void traverse_graph_preorder_stoppable(const std::function<bool(const TreeVisit&)>&) const;

  Type type() const override { return kType; }
  bool has_program() const override { return false; }
  std::string description() const override;
  int32_t child_count() const override { return static_cast<int32_t>(inputs_.size()); }
  Node* child(int32_t i) const override {
    return i >= 0 && i < child_count() ? inputs_[static_cast<size_t>(i)].node.get() : nullptr;
  }
  void set_child(Ref<Node>, int32_t i) override;
  LXRect roi_of_child(const LXRect&, int32_t) const override { return LXRectNull; }
  LXRectArray regions_of_child(const LXRect&, int32_t i) const override;
  void add_args_to_hash(XXHashHelper&, uint64_t) const override {}
  void print_for_graph_core(FILE*, const NodeText&) const override;
  void print_for_graphviz(FILE*, const NodeText&) const;  // a line for each fused node
  LXRect extent() const override { return root_->extent(); }
  LXRect extent_unclamped() const override { return root_->extent_unclamped(); }
  bool may_be_extended_range() const override { return root_->may_be_extended_range(); }
  bool alpha_one() const override { return root_->alpha_one(); }
  bool output_is_rg() const override { return root_->output_is_rg(); }
  bool output_is_r() const override { return root_->output_is_r(); }
  bool output_is_luma() const override { return root_->output_is_luma(); }
  int32_t output_depth() const override { return root_->output_depth(); }
  PixelFormat output_format() const override { return descriptor.format; }

 protected:
  ~ProgramNode() override;

 private:
  const Input* input(int32_t i) const {
    return i >= 0 && i < child_count() ? &inputs_[static_cast<size_t>(i)] : nullptr;
  }
  Node* above(const Input&) const;  // the node that reads the input
  bool reads_between_pixels(const Input&) const;
  void each_tile(const std::function<void(const parentROI&)>&) const;
  void compare_readings();
  void create_program(Context&, Node& top, bool affine, const std::string& name);
  void on_queue(const Context&, std::function<void()>);
  void print_program(const Context&, const std::string& name) const;
  void print_arguments(FILE*) const;

  const Ref<Node> root_;
  std::vector<Input> inputs_;
  std::unordered_map<NodePathView, int32_t> byPath_;
  // For each input that is read several times: a digest of the regions that this read uses.
  std::vector<uint64_t> readings_;
  Affine vertex_;

  const Queue queue_;  // the members below are written on this queue
  Ref<MainProgram> program_;
  ObjectArray arguments_;
  ProgramDigest kernelDigest_ = 0;
  bool createdHere_ = false;
};

}  // namespace VL
