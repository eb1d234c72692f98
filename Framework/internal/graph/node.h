// A node of the render graph: one operation on the pixels of its children. A graph belongs to one render at a time and
// is built, rewritten and read on that render's thread.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/geometry.h"
#include "device/render-types.h"
#include "graph/graph-object.h"
#include "graph/region-list.h"

namespace VL {

class Context;
class LeafNode;
class NodeToNodeMap;
class TextureManager;
class XXHashHelper;

// How the words of a node are written: on one line, or spread for a drawing, in which inputs have numbers.
struct NodeText {
  bool compact = true;
  const std::map<const GraphObject*, int64_t>* numbers = nullptr;
};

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

  // Structure.
  Node* child(int32_t i) const override = 0;
  virtual void set_child(Ref<Node>, int32_t i) = 0;  // nothing when there is no child i
  virtual bool child_type_is_image(int32_t i) const = 0;
  // Read by several parents. Nothing may be pushed below such a node, since the others would see it.
  virtual bool isMultiUse() const { return multiUse_; }
  virtual void setMultiUse() { multiUse_ = true; }

  // Where it has pixels. An edge clamped to infinity counts in `extent` only.
  virtual LXRect extent() const { return LXRectNull; }
  virtual LXRect extent_unclamped() const { return LXRectNull; }

  // The part in which the node may be computed between its pixels too, and gives what lies between them: without an
  // edge that only whole pixels hide, as between the pieces of a picture, and without colours that must not be mixed.
  virtual LXRect seamless() const { return LXRectInfinite; }
  // Whether clear pixels have no colour either, so that multiplying by alpha changes none.
  virtual bool clear_is_colorless() const { return true; }
  // Whether it may be read between its last pixels and clear ones beyond them, as a source whose texture ends so.
  virtual bool ends_in_clear() const { return false; }
  // Whether the colours are those of a source that wait to be multiplied by alpha.
  virtual bool is_straight() const { return false; }

  // What it does with them.
  virtual bool is_identity() const { return false; }
  virtual bool is_warp() const { return false; }
  virtual bool is_rgb_invariant(int32_t channels) const { return is_identity() || is_warp(); }
  virtual bool is_color_general() const { return false; }
  virtual int32_t code_complexity() const { return 1; }
  // Each pixel that comes out is made of exactly one pixel of that child.
  virtual bool keeps_pixels(int32_t child) const { return false; }
  // The way from each to that one; none also where some of the child's are repeated.
  virtual std::optional<Affine> way_to_pixel(int32_t child) const {
    return keeps_pixels(child) ? std::optional(Affine()) : std::nullopt;
  }
  // Each value that comes out is one of its only child's, perhaps from elsewhere, or it is 0 or 1.
  virtual bool keeps_values() const { return is_identity(); }

  // What comes out.
  virtual bool may_be_extended_range() const = 0;
  virtual bool alpha_one() const { return false; }
  virtual bool output_is_rg() const { return false; }
  virtual bool output_is_r() const { return false; }
  virtual bool output_is_luma() const { return false; }
  virtual int32_t output_depth() const { return 0; }  // 1 needs more than 8 bits, -1 does not, 0 no claim
  virtual PixelFormat output_format() const { return kVLFormatNil; }
  // The working format, or one that keeps all digits where values are only copied that have more.
  PixelFormat format_without_loss(PixelFormat working) const;

  // Of leaves.
  // Whose values these are, up to sums of channels and a division by alpha. Under a curve they must not be mixed.
  virtual const LeafNode* raw_source() const { return nullptr; }
  virtual ImageIndex imageIndex() const { return 0; }
  virtual int32_t plane_count() const { return 1; }
  virtual TextureDescriptor* texture_bindable() { return nullptr; }  // how it is bound, when it can be a texture

  // What the node borrowed for one render, such as a client's blocks. Cached graphs get it back from their images.
  virtual void release_resources() {}

  // Identity. The digest covers the node and all below it; the render driver sets it. Leaves without a content of known
  // identity feed the frame number instead.
  virtual void add_args_to_hash(XXHashHelper&, uint64_t frame) const = 0;
  virtual void add_to_kernel_hash(XXHashHelper&) const;  // what decides the program's code
  virtual NodeContentDigest digest() const { return digest_; }
  void set_digest(NodeContentDigest d) { digest_ = d; }

  // Programs are made of operations. Sources are read as they are, and what only marks a place stands for itself.
  virtual bool has_program() const { return true; }
  // Nodes that have no kernel form answer none.
  virtual Ref<Node> convert_to_kernel_node(Context&) { return nullptr; }
  virtual Ref<Node> program_graph(Context&, NodeToNodeMap&, bool output);

  // Regions. A request is merged with earlier ones where one larger rectangle costs little more.
  virtual void add_roi(uint64_t bytesLimit, uint64_t maxSize, const LXRect&, const parentROI&);
  virtual LXRect find_matching_roi(const LXRect&) const;  // the smallest that holds it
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

  // As a tree, one line for each node. A node met again is only numbered.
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

// One child, which is always there: what shows nothing has an empty fill.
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
  bool is_straight() const override { return child_->is_straight(); }
  bool may_be_extended_range() const override { return child_->may_be_extended_range(); }
  bool alpha_one() const override { return child_->alpha_one(); }
  bool output_is_rg() const override { return child_->output_is_rg(); }
  bool output_is_r() const override { return child_->output_is_r(); }
  bool output_is_luma() const override { return child_->output_is_luma(); }
  int32_t output_depth() const override { return child_->output_depth(); }

 protected:
  explicit NodeWithChild(Ref<Node> child) : child_(std::move(child)) {}
  // A child's claim to need more than 8 bits holds; its claim to do with 8 does not, after colours were computed.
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

// The way from one node down to another: the index of a child for each step.
using NodePath = std::u32string;
using NodePathView = std::u32string_view;

}  // namespace VL
