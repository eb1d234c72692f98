// A node of the render graph: one operation on the pixels of its children. A graph belongs to one render at a time and
// is built, rewritten and read on that render's thread.
#pragma once
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/geometry.h"
#include "device/render-types.h"
#include "graph/graph-object.h"
#include "graph/region-list.h"

namespace VL {

class Context;
class NodeToNodeMap;
class TextureManager;
class XXHashHelper;

class Node : public GraphObject {
 public:
  struct NodeStats {
    double time = 0, compile = 0, compileWait = 0, fill = 0;  // seconds
    uint64_t fillPixels = 0, cycles = 0;
    bool valid = false;
  };
  using StatsMap = std::map<NodeIndex, NodeStats>;
  using UseCountMap = std::unordered_map<const Node*, useCountDepth>;

  static constexpr TypeRole kRole = TypeRole::Node;
  Type type() const override { return Type::Node; }
  NodeIndex index() const { return index_; }

  Node* child(int32_t i) const override = 0;
  virtual void set_child(Ref<Node>, int32_t i) = 0;  // does nothing if there is no child i
  virtual bool child_type_is_image(int32_t i) const = 0;
  // Whether several parents read the node. None of them may then move an operation below it, because the others would
  // see that.
  virtual bool isMultiUse() const { return multiUse_; }
  virtual void setMultiUse() { multiUse_ = true; }

  // The area that has pixels. With clamp-to-edge `extent` is infinite, and `extent_unclamped` is the area without the
  // repeated pixels.
  virtual LXRect extent() const { return LXRectNull; }
  virtual LXRect extent_unclamped() const { return LXRectNull; }

  // The area in which a node that resamples may evaluate this one at fractional positions. Elsewhere the pixels must be
  // stored first and then interpolated. That is so for nonlinear operations, which must come before interpolation, and
  // at edges that only whole pixels hide, such as those between the pieces of an image.
  virtual LXRect seamless() const { return LXRectInfinite; }
  // Whether transparent pixels have no colour, so that premultiplying changes none of them.
  virtual bool clear_is_colorless() const { return true; }
  // Whether interpolation may mix the outermost pixels with transparent ones beyond them, as in a source whose texture
  // has a transparent border.
  virtual bool has_transparent_border() const { return false; }

  // What the operation does.
  virtual bool is_identity() const { return false; }
  virtual bool is_warp() const { return false; }
  virtual bool is_rgb_invariant(int32_t channels) const { return is_identity() || is_warp(); }
  virtual bool is_color_general() const { return false; }
  virtual int32_t code_complexity() const { return 1; }
  // Whether each output pixel is computed from exactly one pixel of that child.
  virtual bool keeps_pixels(int32_t child) const { return false; }
  // Whether the node only copies values of its single child, perhaps from another position, or sets them to 0 or 1.
  virtual bool keeps_values() const { return is_identity(); }

  // What is known of the output.
  virtual bool may_be_extended_range() const = 0;
  virtual bool alpha_one() const { return false; }
  virtual bool output_is_rg() const { return false; }
  virtual bool output_is_r() const { return false; }
  virtual bool output_is_luma() const { return false; }
  virtual int32_t output_depth() const { return 0; }  // 1: needs more than 8 bits, -1: doesn't, 0: not known
  virtual PixelFormat output_format() const { return kVLFormatNil; }
  // The working format, or a more precise one if the node only copies values of a source that has more bits.
  PixelFormat format_without_loss(PixelFormat working) const;

  virtual ImageIndex imageIndex() const { return 0; }
  virtual int32_t plane_count() const { return 1; }
  // How a source is bound as a texture; null for other nodes.
  virtual TextureDescriptor* texture_bindable() { return nullptr; }

  // Releases what the node holds during a render only, such as an application's callbacks. The nodes of cached graphs
  // get it back from their images.
  virtual void release_resources() {}

  // The digest covers the node and all below it; the render driver sets it. Sources without a content digest add the
  // frame number to it.
  virtual void add_args_to_hash(XXHashHelper&, uint64_t frame) const = 0;
  virtual void add_to_kernel_hash(XXHashHelper&) const;  // all that the program's code depends on
  virtual NodeContentDigest digest() const { return digest_; }
  void set_digest(NodeContentDigest d) { digest_ = d; }

  // Whether the node computes something, so that a program can begin with it. Sources are read directly, and markers
  // such as NoopNode compute nothing.
  virtual bool has_program() const { return true; }
  // Returns a kernel node that does the same; null if there is none.
  virtual Ref<Node> convert_to_kernel_node(Context&) { return nullptr; }
  virtual Ref<Node> program_graph(Context&, NodeToNodeMap&, bool output);

  // A request for a region is merged with earlier ones where one larger rectangle costs little more.
  virtual void add_roi(uint64_t bytesLimit, uint64_t maxSize, const LXRect&, const parentROI&);
  virtual LXRect find_matching_roi(const LXRect&) const;  // the smallest request that contains the rectangle
  virtual ISize roiAlignment() const { return {}; }
  virtual LXRectArray regions_of_child(const LXRect&, int32_t i) const;
  LXRect region_of_child(const LXRect&, int32_t i) const;
  SerialRectArray& rois() { return rois_; }
  const SerialRectArray& rois() const { return rois_; }
  int32_t rois_count() const { return rois_.count(); }
  LXRect roi(int32_t i) const { return rois_[i].rect; }
  LXRect roi() const { return rois_.unionRect(); }
  void set_rois(const SerialRectArray& r) { rois_ = r; }
  void clear_rois() { rois_.clear(); }

  static UseCountMap BuildMapToUseCount(const Node* root);

  // Prints the graph as a tree, one line for each node. A node that occurs again is only numbered.
  void print(FILE*, int) const override;
  static void print_graph(const Node* root, FILE*, const StatsMap& = {});
  virtual std::string short_name() const;
  virtual void print_for_graph_short(FILE*) const;
  virtual void print_for_graph_core(FILE*, const NodeText& = {}) const;

 protected:
  Node();
  ~Node() override = default;

 private:
  void print_for_graph(FILE*, const NodeStats&) const;

  SerialRectArray rois_;
  NodeContentDigest digest_ = 0;
  bool multiUse_ = false;
  const NodeIndex index_;
};

// A node with one child, which is never null: an empty FillNode stands for no pixels.
class NodeWithChild : public Node {
 public:
  int32_t child_count() const override { return 1; }
  Node* child(int32_t i) const override { return i == 0 ? child_.get() : nullptr; }
  void set_child(Ref<Node> c, int32_t i) override {
    if (i == 0) child_ = std::move(c);
  }
  bool child_type_is_image(int32_t i) const override { return i == 0; }
  LXRect extent() const override { return child_->extent(); }
  LXRect extent_unclamped() const override { return child_->extent_unclamped(); }
  bool keeps_pixels(int32_t) const override { return !is_warp(); }
  LXRect seamless() const override { return child_->seamless(); }
  bool clear_is_colorless() const override { return child_->clear_is_colorless(); }
  bool may_be_extended_range() const override { return child_->may_be_extended_range(); }
  bool alpha_one() const override { return child_->alpha_one(); }
  bool output_is_rg() const override { return child_->output_is_rg(); }
  bool output_is_r() const override { return child_->output_is_r(); }
  bool output_is_luma() const override { return child_->output_is_luma(); }
  int32_t output_depth() const override { return child_->output_depth(); }

 protected:
  explicit NodeWithChild(Ref<Node> child) : child_(std::move(child)) {}
  // The `output_depth` of a node that computes colours. If its child needs more than 8 bits, so does the node; if 8 are
  // enough for the child, that says nothing.
  int32_t deep_if_child_is() const { return std::max(child_->output_depth(), 0); }

  Ref<Node> child_;
};

class NodeWithChildren : public Node {
 public:
  int32_t child_count() const override { return static_cast<int32_t>(children_.size()); }
  Node* child(int32_t i) const override {
    return i >= 0 && i < child_count() ? children_[static_cast<size_t>(i)].get() : nullptr;
  }
  void set_child(Ref<Node> c, int32_t i) override {
    if (i >= 0 && i < child_count()) children_[static_cast<size_t>(i)] = std::move(c);
  }
  bool child_type_is_image(int32_t) const override { return true; }

 protected:
  explicit NodeWithChildren(std::vector<Ref<Node>> children) : children_(std::move(children)) {}

  std::vector<Ref<Node>> children_;
};

// The path from one node down to another: the index of a child for each step.
using NodePath = std::u32string;
using NodePathView = std::u32string_view;

}  // namespace VL
