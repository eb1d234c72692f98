// The recipe of a picture: an immutable graph of images, each an operation on its children or a source. Recipes are
// shared freely between threads; nothing is computed before a context renders one.
#pragma once
#include <algorithm>
#include <map>
#include <unordered_map>

#include "core/geometry.h"
#include "core/modes.h"
#include "device/render-types.h"
#include "graph/graph-object.h"

class BWDictionary;
class BWObject;
class LXColorSpace;

namespace VL {

class Context;
class Image;
class ImageToNodeMap;
class XXHashHelper;
struct NodeText;

// What a render asks of each image, by digest: the union of the rectangles, and the number of readers.
using RegionMap = std::map<ImageDigest, LXRect>;
using UseCountMap = std::map<ImageDigest, int32_t>;
using RenderGraphDigestMap = std::map<ImageIndex, ImageDigestForRenderGraphCache>;
// The images whose nodes borrow something for each render.
using BorrowerMap = std::unordered_map<ImageDigestForRenderGraphCache, const Image*>;

// Whether the first rectangle covers all of the other, but for what transforms may have rounded.
inline bool reaches_over(const LXRect& r, const LXRect& other) {
  return LXRectContainsRect(LXRectInset(r, -kSnap, -kSnap), other);
}

// What pictures of high dynamic range lend an image: displays without such a range must make room for it.
struct BrightLight {
  LXColorSpace* space = nullptr;  // theirs, or PQ where they differ; none without such pictures
  float least = 0, most = 0;      // in multiples of white, as far as is known
  LXColorSpace* codes = nullptr;  // a space whose numbers the image holds until it is back in the working space
  bool logarithmic = false;       // the image holds logarithms, in which 1 isn't white, until they are decoded

  bool is_coded() const { return codes || logarithmic; }
  float shown() const { return logarithmic ? 0 : most; }  // that displays make room for
  BrightLight up_to(float brightest) const {              // logarithms stay
    BrightLight light = *this;
    if (!logarithmic) light.least = 0, light.most = brightest;
    return light;
  }
};

class Image : public GraphObject {
 public:
  static constexpr TypeRole kRole = TypeRole::Image;
  Image* child(int32_t i) const override = 0;

  // Images of equal digest have equal pixels and share one node in a render. The recipe digest leaves out what the
  // sources hold.
  ImageDigest digest() const { return digest_; }
  ImageDigest recipe_digest() const { return recipeDigest_; }
  ImageIndex index() const { return index_; }
  uint32_t depth() const { return depth_; }               // 0 for a source
  uint32_t source_count() const { return sourceCount_; }  // each counts as often as it is read
  bool cpu_renderable() const { return cpuRenderable_; }
  bool has_reducible_source() const { return hasReducibleSource_; }  // which comes smaller, where that will do
  bool source_passthrough() const { return sourcePassthrough_; }     // may come down to its source as it is

  // Where it has pixels. An edge clamped to infinity counts in `extent` only.
  virtual LXRect extent() const = 0;
  virtual LXRect extent_unclamped() const = 0;
  // Of an endless image, the rectangle of the picture whose edge pixels go on. A blur also changes pixels around that.
  // Infinite for colours and patterns, and where a kernel may have moved the picture.
  const LXRect& picture() const { return picture_; }
  virtual bool alpha_one() const = 0;
  // The least alpha that it has anywhere in the rectangle, as far as is known. A picture that moves knows it at each
  // place, also between pixels, or what it hides would come and go.
  float least_alpha(const LXRect&) const;
  // Where its extent ends between pixels, whether those pixels show only as much as lies inside. Kernels and sources
  // fill them.
  bool fades_at_edge() const { return fadesAtEdge_; }
  // Whether a transform has turned or skewed the edge. The outermost pixels then show how much of each the picture
  // covers, which its extent doesn't tell.
  bool slants_at_edge() const { return slantsAtEdge_; }
  // Where it ends for those who read it between its pixels. Without a whole pixel, the others count as they are. A
  // drawing has none.
  LXRect edge() const {
    const LXRect e = extent();
    const bool hasWhole = !sourceCount_ || LXRectContainsRect(LXRectInset(e, -kSnap, -kSnap), pixels_within(e));
    return fadesAtEdge_ && !slantsAtEdge_ && hasWhole ? e : pixels_around(e);
  }
  // The pixels that no edge has faded, neither its own nor that of a picture it was made of. A clamp repeats those.
  LXRect whole_pixels() const {
    return LXRectIntersection(fadesAtEdge_ ? pixels_within(extent()) : pixels_around(extent()), unfaded_);
  }
  const LXRect& unfaded() const { return unfaded_; }  // by pictures below; infinite if none has
  virtual bool is_warp() const { return false; }
  virtual PixelFormat output_format() const { return kVLFormatNil; }
  // How many times brighter than white the image gets, at most: 1 for standard range, 0 where nobody knows.
  float headroom() const { return headroom_; }
  virtual LXColorSpace* colorspace() const = 0;  // null when it isn't known to be in one
  // Whether its values are colours in the working space of whichever context renders it. Others are the same numbers
  // everywhere: masks, maps, and colours that were taken into a space of their own.
  bool follows_working_space() const { return followsWorkingSpace_; }
  // That of what it was made from: an HDR space if any image below is in one, else its own or that of the first one
  // below that has one.
  LXColorSpace* baseColorspace() const;
  const BrightLight& bright_light() const { return brightLight_; }
  // Whether it has light that the output space can't hold, which is to be compressed first.
  bool outshines(const LXColorSpace* output) const;

  // Of the source, handed upwards.
  virtual BWDictionary* properties() const { return described_ ? described_->properties() : nullptr; }
  virtual BWObject* rqdepthdata() const { return source_ ? source_->rqdepthdata() : nullptr; }
  virtual BWObject* rqmatte() const { return source_ ? source_->rqmatte() : nullptr; }
  virtual BWObject* ssmatte() const { return source_ ? source_->ssmatte() : nullptr; }

  // What the image interface attaches, right after construction.
  BWObject* url() const { return url_.get(); }
  BWObject* base_obj() const { return baseObj_.get(); }
  void set_url(Ref<BWObject>);
  void set_base_obj(Ref<BWObject>);
  // At any time, while other threads use the image.
  Ref<BWObject> user_info() const;
  void set_user_info(Ref<BWObject>);

  // Whether `roi_of_child` says only where child i is read, which mixes the pixels around.
  virtual bool reads_between_pixels(int32_t i) const { return false; }
  // The rectangle of child i that a rectangle of this image needs, in whole pixels.
  virtual LXRect region_of_child(const LXRect&, int32_t i) const;
  static RegionMap BuildMapToUnionRoi(const Image* root, const LXRect&);
  LXRect union_roi(const RegionMap&) const;  // null when nothing is asked
  static UseCountMap BuildMapToUseCount(const Image* root, Context&);

  // Building the render graph, children before parents: `render_graph_early_out` before an image's children (true: they
  // are not needed), `add_render_graph_to_map` after them.
  bool render_graph_early_out(const RenderGraphDigestMap&, ImageToNodeMap&, const RegionMap&, const UseCountMap&) const;
  void add_render_graph_to_map(Context&, const RenderGraphDigestMap&, ImageToNodeMap&, const RegionMap&,
                               const UseCountMap&) const;
  bool roi_of_child_intersects_extent(const RegionMap&, int32_t i) const;
  // The key under which a render graph is cached takes both, which between them cover all that shapes the image's
  // nodes: its arguments without the children, and what decides only how the pixels are come by.
  virtual void add_args_to_hash(XXHashHelper&) const {}
  virtual void add_delivery_to_hash(XXHashHelper&) const {}
  bool has_borrowing_node() const;
  // Gives the nodes of a cached render graph back what they released after their last render.
  static void restore_borrowed(const BorrowerMap&, const ImageToNodeMap&);

  // As a tree, one line for each image. An image met again is only numbered.
  void print(FILE*, int) const override;
  static void print_graph(const Image* root, FILE*, const RegionMap& = {});
  virtual void print_for_graph_core(FILE*) const;  // the class's own words
  // The same for a box in a picture of the graph, where a long list of words is spread over lines.
  virtual void print_for_graphviz(FILE* f, const NodeText&) const { print_for_graph_core(f); }

 protected:
  Image();
  ~Image() override;

  // The node for this image, over the nodes that the map holds for its children; an empty fill where nothing shows.
  virtual Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t useCount) const = 0;
  // Restores the node when it is the one this image made; false asks to look further down.
  virtual bool restore_resources(Node&) const { return false; }
  // True when the image shows nothing where its child has no pixels.
  virtual bool is_empty_if_regions_of_children_are_empty() const { return false; }
  static bool render_graph_allow_reorder();
  // An empty one where this image reads nothing of the child: the node that others need may have no edge.
  Ref<Node> node_of_child(const ImageToNodeMap&, const RegionMap&, int32_t i) const;

  // What is known of alpha in a rectangle: no less than a share of another image's, nor than what is known anyway.
  struct LeastAlpha {
    float anyway = 0, share = 0;
    const Image* below = nullptr;
    LXRect rect = LXRectNull;  // there
  };
  virtual LeastAlpha least_alpha_by(const LXRect& r) const { return {float(alpha_one() && reaches_over(extent(), r))}; }

  // For constructors: what is known from the start of all that lies below, as no walk down a long recipe for each of
  // its images, and no call within a call, would end in time or find room on the stack. Brightness comes from those
  // that give their colours alone, not from masks and guides.
  enum class Gives : bool { Nothing, Colors };
  void stand_on(const Image& child, Gives = Gives::Colors);
  void be_described_like(const Image* below);            // with its properties, depth and mattes; null for none
  void set_light_of(LXColorSpace* own, float headroom);  // for an image that is in a space of its own
  static float headroom_in(const LXColorSpace*, float headroom);
  // For a step that changes brightness by a function of it. Both sides are multiples of white.
  template <class Function>
  void map_light(Function f) {
    headroom_ = headroom_ < 1 ? 0 : f(headroom_);
    if (!brightLight_.is_coded()) brightLight_.most = f(brightLight_.most);  // codes are no light
  }

  LXRect mixed_of_child(const LXRect&, int32_t i) const;  // with what fades beyond its edge, before its extent cuts it

  LXRect unfaded_ = LXRectInfinite, picture_ = LXRectInfinite;

  ImageDigest digest_ = 0, recipeDigest_ = 0;
  const Image *described_ = nullptr, *source_ = nullptr;  // those below that have their own; null for itself
  BrightLight brightLight_;
  float headroom_ = 0;
  uint32_t sourceCount_ = 0;
  bool cpuRenderable_ = false, sourcePassthrough_ = false, fadesAtEdge_ = false, slantsAtEdge_ = false,
       hasReducibleSource_ = false, followsWorkingSpace_ = false;

 private:
  void print_for_graph(FILE*, const RegionMap&) const;

  const ImageIndex index_;
  uint32_t depth_ = 0;
  Ref<BWObject> url_, userInfo_, baseObj_;
};

// One child. What is not overridden is the child's.
class ImageWithChild : public Image {
 public:
  int32_t child_count() const override { return 1; }
  Image* child(int32_t i) const override { return i == 0 ? child_.get() : nullptr; }
  LXRect extent() const override { return childExtent_; }
  LXRect extent_unclamped() const override { return childExtentUnclamped_; }
  bool alpha_one() const override { return childAlphaOne_; }
  LXColorSpace* colorspace() const override { return nullptr; }

 protected:
  explicit ImageWithChild(Ref<Image> child);  // no child: an empty one
  // For the end of a constructor: both digests follow from the type, the child's and add_args_to_hash.
  void make_digests();

  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t useCount) const override;
  // What the image adds to its child's node.
  virtual Ref<Node> append_node(Ref<Node> child, Context&, const RegionMap&, int32_t useCount) const = 0;
  bool is_empty_if_regions_of_children_are_empty() const override { return true; }
  LeastAlpha least_alpha_by(const LXRect& r) const override { return {0, 1, child_.get(), r}; }

  const Ref<Image> child_;
  const bool childAlphaOne_;
  const PixelFormat childFormat_;
  LXColorSpace* const childSpace_;

 private:
  const LXRect childExtent_, childExtentUnclamped_;
};

// Any number of children.
class ImageWithChildren : public Image {
 public:
  int32_t child_count() const override { return static_cast<int32_t>(children_.size()); }
  Image* child(int32_t i) const override {
    return i >= 0 && i < child_count() ? children_[static_cast<size_t>(i)].get() : nullptr;
  }
  LXColorSpace* colorspace() const override { return nullptr; }

 protected:
  explicit ImageWithChildren(std::vector<Ref<Image>> children);

  const std::vector<Ref<Image>> children_;
};

}  // namespace VL
