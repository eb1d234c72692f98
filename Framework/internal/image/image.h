// An image as a recipe: an immutable graph of images, each an operation on its children or a source. Recipes can be
// shared between threads. Nothing is computed before a context renders one.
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

// Two maps by image digest. RegionMap: the region of interest in a render, which is the union of all requests.
// UseCountMap: the number of readers.
using RegionMap = std::map<ImageDigest, LXRect>;
using UseCountMap = std::map<ImageDigest, int32_t>;
using RenderGraphDigestMap = std::map<ImageIndex, ImageDigestForRenderGraphCache>;
// Images whose nodes hold resources during a render only, such as callbacks. Cached render graphs get them back from
// these.
using BorrowerMap = std::unordered_map<ImageDigestForRenderGraphCache, const Image*>;

// Whether `r` contains `other`, with a tolerance for rounding by transforms.
inline bool reaches_over(const LXRect& r, const LXRect& other) {
  return LXRectContainsRect(LXRectInset(r, -kSnap, -kSnap), other);
}

// The HDR light that an image has from HDR sources below it. For an SDR output it must be tone-mapped.
struct BrightLight {
  LXColorSpace* space = nullptr;  // the HDR sources' space, or PQ if they differ; null without HDR sources
  float most = 0;                 // the peak, as far as is known; 1 is white
};

class Image : public GraphObject {
 public:
  static constexpr TypeRole kRole = TypeRole::Image;
  Image* child(int32_t i) const override = 0;

  // Images with equal digests have equal pixels, and share one node in a render. The recipe digest leaves out the
  // contents of sources.
  ImageDigest digest() const { return digest_; }
  ImageDigest recipe_digest() const { return recipeDigest_; }
  ImageIndex index() const { return index_; }
  uint32_t depth() const { return depth_; }               // 0 for a source
  uint32_t source_count() const { return sourceCount_; }  // each source counts as often as it is read
  bool cpu_renderable() const { return cpuRenderable_; }
  bool has_reducible_source() const { return hasReducibleSource_; }  // a source that can be decoded at a reduced size
  // No step computes colours, so the source's pixels may do.
  bool source_passthrough() const { return sourcePassthrough_; }

  // The area that has pixels. With clamp-to-edge `extent` is infinite, and `extent_unclamped` is the area without the
  // repeated pixels.
  virtual LXRect extent() const = 0;
  virtual LXRect extent_unclamped() const = 0;
  // If clamp-to-edge made the image infinite: the rectangle before that. A blur also changes pixels around it. Infinite
  // for colours and patterns, and if a kernel may have moved the pixels.
  const LXRect& picture() const { return picture_; }
  virtual bool alpha_one() const = 0;
  // A lower bound of alpha within the rectangle. It also holds for images at fractional positions. Otherwise what an
  // animated image hides would be rendered in some frames only, each time with another program.
  float least_alpha(const LXRect&) const;
  // Where the extent ends between pixels: whether the outermost pixels have partial coverage, as after transforms and
  // crops. Kernels and sources fill them.
  bool fades_at_edge() const { return fadesAtEdge_; }
  // Whether a transform has rotated or skewed the edge. The outermost pixels then have partial coverage that `extent`
  // doesn't tell.
  bool slants_at_edge() const { return slantsAtEdge_; }
  // The edge to use when the image is resampled. If the outermost pixels have partial coverage, this is the extent.
  // Otherwise it is the extent rounded out to whole pixels, as also for rotated images, and for images without a pixel
  // of full coverage. The last doesn't hold for drawings without sources, which have no pixels of their own.
  LXRect edge() const {
    const LXRect e = extent();
    const bool hasWhole = !sourceCount_ || LXRectContainsRect(LXRectInset(e, -kSnap, -kSnap), pixels_within(e));
    return fadesAtEdge_ && !slantsAtEdge_ && hasWhole ? e : pixels_around(e);
  }
  // The pixels with full coverage, without those that this image's edge or an edge below made partly transparent. A
  // clamp repeats these.
  LXRect whole_pixels() const {
    return LXRectIntersection(fadesAtEdge_ ? pixels_within(extent()) : pixels_around(extent()), coveredArea_);
  }
  // The area without pixels that an edge below made partly transparent; infinite if there are none.
  const LXRect& covered_area() const { return coveredArea_; }
  virtual bool is_warp() const { return false; }
  virtual PixelFormat output_format() const { return kVLFormatNil; }
  // How many times brighter than white the image gets, at most: 1 for standard range, 0 if unknown.
  float headroom() const { return headroom_; }
  virtual LXColorSpace* colorspace() const = 0;  // null if the colour space isn't known
  // Whether its values are colours in the working space of whichever context renders it. Others are the same numbers
  // everywhere: masks, maps, and colours that were converted to another space.
  bool follows_working_space() const { return followsWorkingSpace_; }
  // The colour space of the content: an HDR space if any image below is in one, else the first one found from this
  // image down.
  LXColorSpace* baseColorspace() const;
  const BrightLight& bright_light() const { return brightLight_; }
  // Whether the image is brighter than the output space can hold, so that it must be tone-mapped first.
  bool outshines(const LXColorSpace* output) const;

  // Inherited from the source.
  virtual BWDictionary* properties() const { return described_ ? described_->properties() : nullptr; }
  virtual BWObject* rqdepthdata() const { return source_ ? source_->rqdepthdata() : nullptr; }
  virtual BWObject* rqmatte() const { return source_ ? source_->rqmatte() : nullptr; }
  virtual BWObject* ssmatte() const { return source_ ? source_->ssmatte() : nullptr; }

  // Set by the public interface right after construction.
  BWObject* url() const { return url_.get(); }
  BWObject* base_obj() const { return baseObj_.get(); }
  void set_url(Ref<BWObject>);
  void set_base_obj(Ref<BWObject>);
  // May be called at any time, while other threads use the image.
  Ref<BWObject> user_info() const;
  void set_user_info(Ref<BWObject>);

  // Whether child i is sampled at fractional positions. `roi_of_child` then leaves out the neighbours that
  // interpolation needs.
  virtual bool reads_between_pixels(int32_t i) const { return false; }
  // The rectangle of child i that a rectangle of this image needs, in whole pixels.
  virtual LXRect region_of_child(const LXRect&, int32_t i) const;
  static RegionMap BuildMapToUnionRoi(const Image* root, const LXRect&);
  LXRect union_roi(const RegionMap&) const;  // null if the image isn't read
  static UseCountMap BuildMapToUseCount(const Image* root, Context&);

  // Builds the render graph. `render_graph_early_out` is called before an image's children, and returns true if they
  // aren't needed. `add_render_graph_to_map` is called after them.
  bool render_graph_early_out(const RenderGraphDigestMap&, ImageToNodeMap&, const RegionMap&, const UseCountMap&) const;
  void add_render_graph_to_map(Context&, const RenderGraphDigestMap&, ImageToNodeMap&, const RegionMap&,
                               const UseCountMap&) const;
  bool roi_of_child_intersects_extent(const RegionMap&, int32_t i) const;
  // Both functions feed the key under which a render graph is cached. The first adds the arguments that define the
  // pixels, without the children; the second the settings that only decide how the pixels are obtained, such as
  // caching.
  virtual void add_args_to_hash(XXHashHelper&) const {}
  virtual void add_delivery_to_hash(XXHashHelper& hash) const { add_identity_to_hash(hash); }
  bool has_borrowing_node() const;
  // Gives the nodes of a cached render graph the resources that they released after their last render.
  static void restore_borrowed(const BorrowerMap&, const ImageToNodeMap&);

  // Prints the recipe as a tree, one line for each image. An image that occurs again is only numbered.
  void print(FILE*, int) const override;
  static void print_graph(const Image* root, FILE*, const RegionMap& = {});
  virtual void print_for_graph_core(FILE*, const NodeText& = {}) const;  // the operation and its arguments

 protected:
  Image();
  ~Image() override;

  // Returns the node for this image, built on the nodes that the map has for its children; an empty fill if the image
  // shows nothing.
  virtual Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t useCount) const = 0;
  // Gives the node its resources back if this image made it. Returns false if it didn't: the caller then tries the
  // nodes below.
  virtual bool restore_resources(Node&) const { return false; }
  // True when the image shows nothing where its child has no pixels.
  virtual bool is_empty_if_regions_of_children_are_empty() const { return false; }
  static bool render_graph_allow_reorder();
  // The child's node, or an empty fill if this image reads nothing of the child. A node that was made for other readers
  // may lack the crop at its edge.
  Ref<Node> node_of_child(const ImageToNodeMap&, const RegionMap&, int32_t i) const;

  // A lower bound of alpha in a rectangle: alpha is at least `anyway`, and at least `share` times the alpha of `below`.
  struct LeastAlpha {
    float anyway = 0, share = 0;
    const Image* below = nullptr;
    LXRect rect = LXRectNull;  // the rectangle in `below`
  };
  virtual LeastAlpha least_alpha_by(const LXRect& r) const { return {float(alpha_one() && reaches_over(extent(), r))}; }

  enum class Gives : bool { Nothing, Colors };
  // For constructors: takes over what is known of a child. Images store this, because walking down a long recipe for
  // each of them would take too long, and recursion could overflow the stack. Brightness comes only from children that
  // contribute colours, not from masks and guides.
  void stand_on(const Image& child, Gives = Gives::Colors);
  void be_described_like(const Image* below);            // inherits properties, depth and mattes; null for none
  void set_light_of(LXColorSpace* own, float headroom);  // for an image that is in a space of its own
  static float headroom_in(const LXColorSpace*, float headroom);
  // For a step that changes brightness: `f` returns the new brightness for an old one, both as multiples of white.
  template <class Function>
  void map_light(Function f) {
    headroom_ = headroom_ < 1 ? 0 : f(headroom_);
    brightLight_.most = f(brightLight_.most);
  }

  // For the end of a constructor. Both digests follow from the type, the children's and `add_args_to_hash`; what
  // `add_identity_to_hash` adds is missing in the recipe's.
  void make_digests();
  virtual void add_identity_to_hash(XXHashHelper&) const {}

  // `roi_of_child` with the neighbours that interpolation reads, before the child's extent limits it.
  LXRect sampled_region_of_child(const LXRect&, int32_t i) const;

  LXRect coveredArea_ = LXRectInfinite, picture_ = LXRectInfinite;

  ImageDigest digest_ = 0, recipeDigest_ = 0;
  // The images below whose properties and mattes this one inherits; null: its own.
  const Image *described_ = nullptr, *source_ = nullptr;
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

// An image with one child. What isn't overridden is inherited from the child.
class ImageWithChild : public Image {
 public:
  int32_t child_count() const override { return 1; }
  Image* child(int32_t i) const override { return i == 0 ? child_.get() : nullptr; }
  LXRect extent() const override { return childExtent_; }
  LXRect extent_unclamped() const override { return childExtentUnclamped_; }
  bool alpha_one() const override { return childAlphaOne_; }
  LXColorSpace* colorspace() const override { return nullptr; }

 protected:
  explicit ImageWithChild(Ref<Image> child);  // without a child, it gets an empty image

  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t useCount) const override;
  // Adds this image's operation to its child's node.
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

// An image with any number of children.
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
