/*
 * Gathers what an image has to know of the recipe below it. Constructors take it over from the
 * children, `stand_on` adding up and `be_described_like` linking, and `make_digests` comes last
 * because it hashes the finished arguments. Later queries mostly read these stored values;
 * `baseColorspace` and `least_alpha` walk down in loops instead of recursing. User info has a lock
 * because it may change while other threads use the image.
 */
#include "image/image.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "Basework/Object.h"
#include "Lattix/Color/FilmLight.h"
#include "color/color-space.h"
#include "core/hash.h"
#include "core/settings.h"
#include "image/color-match-image.h"
#include "image/fill-image.h"
#include "image/image-to-node-map.h"

namespace VL {

static std::atomic<ImageIndex> lastImage{0};

Image::Image() : index_(++lastImage) {}
Image::~Image() = default;

void Image::stand_on(const Image& child, Gives gives) {
  depth_ = std::max(depth_, child.depth_ + 1);
  // A child that is read twice counts twice, so a chain of such steps doubles the number each time
  // and would overflow 32 bits after 32 steps. Two capped counts add up to 2^31 at most, which
  // still fits.
  sourceCount_ = std::min(sourceCount_ + child.sourceCount_, 1U << 30);
  hasReducibleSource_ |= child.hasReducibleSource_;
  followsWorkingSpace_ |= child.followsWorkingSpace_;
  if (gives == Gives::Nothing) return;
  BrightLight& all = brightLight_;
  const BrightLight& light = child.brightLight_;
  if (!all.space)
    all.space = light.space;
  else if (light.space && !bwEqual(all.space, light.space))
    all.space = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ).get();  // PQ holds the range of all other spaces
  all.most = std::max(all.most, light.most);
}

// A virtual call in a constructor gets no further than the class being built. So the constructor
// of the class that adds the last arguments has to call this, after setting them.
void Image::make_digests() {
  for (const bool recipe : {false, true}) {
    XXHashHelper hash(recipe ? XXHashHelper::Kind::Lasting : XXHashHelper::Kind::Secret);
    hash.add(type());
    for (int32_t i = 0; i < child_count(); ++i) hash.add(recipe ? child(i)->recipeDigest_ : child(i)->digest_);
    add_args_to_hash(hash);
    if (!recipe) add_identity_to_hash(hash);
    (recipe ? recipeDigest_ : digest_) = hash.digest();
  }
}

// Links straight to the image that the one below links to, so a lookup takes one step however long
// the recipe is. The pointers don't own their images; the children do.
void Image::be_described_like(const Image* below) {
  described_ = below && below->described_ ? below->described_ : below;
  source_ = below && below->source_ ? below->source_ : below;
}

// Each step gives a bound of its own, and the best one wins. If a step passes on half of the alpha
// (`share` 0.5) and the image below has at least 1 (`anyway`), the result is 0.5.
float Image::least_alpha(const LXRect& r) const {
  float least = 0, share = 1;
  LeastAlpha known{.below = this, .rect = r};
  while (known.below) {
    known = known.below->least_alpha_by(known.rect);
    least = std::max(least, share * known.anyway);
    share *= known.share;
  }
  return least;
}

// HDR content without a headroom of its own gets that of HLG.
float Image::headroom_in(const LXColorSpace* space, float headroom) {
  constexpr float kUsual = kLXHLGPeak / kLXFilmWhite;
  return headroom <= 1 && ColorSpace_is_HDR(space) ? kUsual : headroom;
}

// Replaces the light that `stand_on` gathered, so it has to be called after it. A space that isn't
// HDR leaves no light at all.
void Image::set_light_of(LXColorSpace* own, float headroom) {
  brightLight_ = {};
  if (ColorSpace_is_HDR(own)) brightLight_ = {.space = own, .most = headroom_in(own, headroom)};
}

LXColorSpace* Image::baseColorspace() const {
  if (brightLight_.space) return brightLight_.space;
  for (const Image* image = this; image; image = image->child(0)) {
    const auto* match = object_cast<ColorMatchImage>(image);
    // After tone mapping, neither the source's HDR range nor the space that the image reports applies.
    if (match && match->toneMap) return nullptr;
    LXColorSpace* space = image->colorspace();
    // A space that the child reports too is looked for further down. That way a tone mapping below
    // is met before its space is returned.
    const bool isChilds = image->child(0) && image->child(0)->colorspace() == space;
    if (space && !isChilds) return ColorSpace_is_HDR(space) ? nullptr : space;
  }
  return nullptr;
}

bool Image::outshines(const LXColorSpace* output) const {
  if (!output || ColorSpace_is_HDR(output) || LXColorSpaceUsesExtendedRange(const_cast<LXColorSpace*>(output)))
    return false;
  return brightLight_.space && brightLight_.most > 1;
}

void Image::set_url(Ref<BWObject> o) { url_ = std::move(o); }
void Image::set_base_obj(Ref<BWObject> o) { baseObj_ = std::move(o); }

// One lock for all images, as few of them have user info.
static std::mutex& user_info_lock() {
  static constinit std::mutex lock;
  return lock;
}
// The reference is taken under the lock. Otherwise another thread could replace and free the
// object before it is counted.
Ref<BWObject> Image::user_info() const {
  const std::lock_guard guard(user_info_lock());
  return userInfo_;
}
void Image::set_user_info(Ref<BWObject> o) {
  const std::lock_guard guard(user_info_lock());
  std::swap(userInfo_, o);  // the old object is released with the argument, after the lock
}

bool Image::render_graph_allow_reorder() { return VL_GRAPH_ALLOW_REORDER(); }

// The empty fill lets the constructor below use its child without checks for null.
static Ref<Image> orEmpty(Ref<Image> child) { return child ? std::move(child) : make<FillImage>(); }

// The child's answers are stored, so that asking the top of a long recipe doesn't call down
// through all of it. `child_` has to stay declared before the members that are initialized from
// it.
ImageWithChild::ImageWithChild(Ref<Image> child)
    : child_(orEmpty(std::move(child))),
      childAlphaOne_(child_->alpha_one()),
      childFormat_(child_->output_format()),
      childSpace_(child_->colorspace()),
      childExtent_(child_->extent()),
      childExtentUnclamped_(child_->extent_unclamped()) {
  stand_on(*child_);
  be_described_like(child_.get());
  headroom_ = child_->headroom();
  cpuRenderable_ = child_->cpu_renderable();
  sourcePassthrough_ = child_->source_passthrough();
  fadesAtEdge_ = child_->fades_at_edge();
  slantsAtEdge_ = child_->slants_at_edge();
  coveredArea_ = child_->covered_area();
  picture_ = child_->picture();
}

Ref<Node> ImageWithChild::render_graph_core(Context& context, const ImageToNodeMap& nodes, const RegionMap& regions,
                                            int32_t useCount) const {
  return append_node(node_of_child(nodes, regions, 0), context, regions, useCount);
}

// Null entries keep their index but contribute nothing. If the first is null, the image inherits
// no properties.
ImageWithChildren::ImageWithChildren(std::vector<Ref<Image>> children) : children_(std::move(children)) {
  for (const Ref<Image>& child : children_)
    if (child) stand_on(*child);
  be_described_like(child(0));
}

}  // namespace VL
