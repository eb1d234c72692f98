/*
 * Works out how far each source may be reduced while it is decoded. BuildMapToHalvings looks at
 * the children of the images in a recipe, and add_reader follows each chain of transforms from
 * there to its leaf. The map keeps the smallest reduction among a leaf's readers. When the graph
 * is built, the leaf asks ImageToNodeMap::halvings_of for its entry; a missing map or entry means
 * full size.
 */
#include "image/smaller-sources.h"

#include <algorithm>

#include "color/color-conversion.h"
#include "core/settings.h"
#include "device/context.h"
#include "graph/nodes/reduction.h"
#include "image/color-match-image.h"
#include "image/geometric-images.h"
#include "image/image-to-node-map.h"
#include "image/source-images.h"

namespace VL {

static const Image* below_tags(const Image* image) {
  while (image && (image->type() == Type::SetPropsImage || image->type() == Type::TagColorSpaceImage))
    image = image->child(0);
  return image;
}

bool has_colors_of_source(const Image& image) {
  const auto* match = object_cast<ColorMatchImage>(below_tags(&image));
  return match && match->toWorkingSpace() && !match->toneMap &&
         is_raster_TypeImage(below_tags(match->child(0))->type());
}

// Skips transforms that only move whole pixels: translations, quarter turns and mirroring. Null if there is another
// transform.
static const Image* below_exact_transforms(const Image* image) {
  image = below_tags(image);
  for (const auto* affine = object_cast<AffineImage>(image); affine; affine = object_cast<AffineImage>(image)) {
    if (!affine->transform().isOrientationWithIntegralTranslation()) return nullptr;
    image = below_tags(affine->child(0));
  }
  return image;
}

bool comes_smaller(const Image& image) {
  const Image* source = below_exact_transforms(&image);
  return source && has_colors_of_source(*source);
}

const Image* below_clamp_of_source(const Image& image) {
  const auto* clamp = object_cast<ClampImage>(below_tags(&image));
  // With equal extents the clamp cuts nothing off its child, so the pixels it repeats are the
  // source's own edge. A clamp to a smaller rectangle would repeat inner pixels.
  if (!clamp || !LXRectEqualToRect(clamp->extent_unclamped(), clamp->child(0)->extent())) return nullptr;
  return comes_smaller(*clamp->child(0)) ? clamp->child(0) : nullptr;
}

// Whether the context averages pixels in linear light, as reduced sources do.
static bool resamples_light(const Context& context) {
  double gamma = 0;
  CMatrix matrix;
  return get_colorspace_gamma_and_matrix(context.workingColorSpace().get(), gamma, matrix) && gamma == kCurveLinear;
}

// Records the reduction that suffices for one reader: consecutive transforms over a source's colours, which may be
// clamped to their edge.
static void add_reader(const Image* image, const Context& context, HalvingsMap& halvings) {
  image = below_tags(image);
  if (!image) return;
  Affine placement;
  const AffineImage* last = nullptr;  // the topmost that resamples; its quality counts
  bool picks = false;
  for (;;) {
    if (const Image* source = below_clamp_of_source(*image)) image = below_tags(source);
    const auto* affine = object_cast<AffineImage>(image);
    if (!affine) break;
    if (!last && !affine->transform().isOrientationWithIntegralTranslation()) last = affine;
    // Whole-pixel moves above the first resampling transform are left out, while those below it
    // count. For a translation over a scale by 0.25 over a quarter turn, placement holds the scale
    // and the turn.
    if (last) placement = affine->transform() * placement;
    picks |= affine->quality() == AffineImage::Quality::Pixels;
    image = below_tags(affine->child(0));
  }
  const auto* match = object_cast<ColorMatchImage>(image);
  // This has to be known before the loop below strips the conversions. The leaf is looked up even
  // if it can't be reduced, since this reader must then still be recorded.
  const bool isWhole = has_colors_of_source(*image);
  while (image->type() == Type::ColorMatchImage) image = below_tags(image->child(0));
  const auto* leaf = object_cast<LXImageLeaf>(image);
  if (!leaf || !leaf->has_reducible_source()) return;
  const bool reduces =
      isWhole && match->source == leaf->image()->colorSpace() && last && !picks && last->is_high_quality(context);
  const Halvings own = reduces ? leaf->halvings(halvings_before(placement)) : Halvings{};
  const auto [entry, added] = halvings.try_emplace(leaf->digest(), own);
  // A reader that needs full size enters zero halvings, which no later reader can raise: readers
  // that allow 2, 0 and 3 leave 0.
  if (!added) entry->second = std::min(entry->second, own);
}

HalvingsMap BuildMapToHalvings(const Image* root, const Context& context) {
  HalvingsMap halvings;
  if (!root->has_reducible_source() || !resamples_light(context) || VL_DISABLE_MERGING()) return halvings;
  // No image reads the root, so the traversal, which looks at children only, wouldn't record it.
  add_reader(root, context, halvings);
  GraphObject::traverse_unique(root, [&](const Image* image, int32_t) {
    // Transforms, and the colour conversions below them, are handled with the image that reads them.
    if (below_tags(image) != image || image->type() == Type::AffineImage || below_clamp_of_source(*image)) return;
    for (int32_t i = 0; i < image->child_count(); i++) {
      const Image* child = below_tags(image->child(i));
      // A conversion directly over a leaf is followed from its own reader. One over a transform
      // starts a new chain, because add_reader stops at a transform below a conversion.
      if (child && (image->type() != Type::ColorMatchImage || child->type() == Type::AffineImage))
        add_reader(child, context, halvings);
    }
  });
  return halvings;
}

Halvings ImageToNodeMap::halvings_of(const Image& image) const {
  if (!halvings_) return {};
  const auto found = halvings_->find(image.digest());
  return found == halvings_->end() ? Halvings{} : found->second;
}

}  // namespace VL
