/*
 * Images that a colour kernel computes from its arguments. The constructor derives what is known
 * about the result from the kernel, the caller's promises and the children. least_alpha_by() and
 * shows_background_alone() use that to answer questions about a region without rendering it.
 * render_graph_core() makes the kernel's node, applies the promises to it and decides whether the
 * pass ends there.
 */
#include <algorithm>

#include "core/settings.h"
#include "device/context.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/noop-node.h"
#include "image/kernel-images.h"

namespace VL {

ColorKernelImage::ColorKernelImage(const Kernel& kernel, ObjectArray arguments, const LXRect& extent, RoiCallback roi,
                                   const KnownPixels& known)
    : KernelImage(kernel, std::move(arguments), extent, std::move(roi), known),
      extentUnclamped_(clamped_part(*this)),
      leastAlpha_(alphaOne_ ? 1 : known.leastAlpha),
      isOpaque_(alphaOne_ || (kernel.preserves_alpha() && child(0) && child(0)->alpha_one())) {
  end_colors_at(known.headroom);
  // One image that fades at its edge is enough to make the result fade. The picture comes from the
  // first child that has a finite one.
  for (int32_t i = 0; i < child_count(); ++i) {
    fadesAtEdge_ |= child_type_is_image(i) && child(i)->fades_at_edge();
    if (LXRectIsInfinite(picture_)) picture_ = child(i)->picture();
  }
  if (leastAlpha_ >= 1) coveredArea_ = LXRectInfinite;
  make_digests();
}

Image::LeastAlpha ColorKernelImage::least_alpha_by(const LXRect& r) const {
  // Nothing is promised for a region that goes beyond what is drawn.
  if (!reaches_over(drawn_, r)) return {};
  return {leastAlpha_, 1, kernel_->preserves_alpha() ? child(0) : nullptr, r};
}

bool ColorKernelImage::shows_background_alone(const LXRect& r) const {
  // The context may refuse an application's kernel, so that can't be skipped.
  const int32_t over = image_over_background(*kernel_);
  // Only a plain composite of images qualifies. With a region callback or an output format of its
  // own, the result might differ from the bare background.
  if (over < 0 || child_count() != kernel_->num_image_arguments() || !kernel_->is_builtin() || roi_ ||
      format_ != kVLFormatNil)
    return false;
  const LXRect layer = child(over)->extent(), background = child(1)->extent();
  if (LXRectIsEmpty(layer) || LXRectIsEmpty(LXRectIntersection(background, r))) return false;
  const LXRect nearby = LXRectInset(pixels_around(layer), -1, -1);  // interpolation may read a pixel beyond the edge
  // The region must miss the enlarged layer, and the kernel must read just this region of the
  // background. If the pixels around the layer end at x = 100, a region from 101 on passes, and
  // one from 100 on doesn't.
  return LXRectIsEmpty(LXRectIntersection(nearby, r)) && LXRectEqualToRect(region_of_child(r, 1), r);
}

Ref<Node> ColorKernelImage::render_graph_core(Context& context, const ImageToNodeMap& nodes, const RegionMap& regions,
                                              int32_t useCount) const {
  // A kernel that this context can't run is replaced by a default fill, and its arguments aren't
  // rendered.
  if (kernel_needs_other_context(*kernel_, context)) return make<FillNode>();
  int32_t pictures = 0;
  // Images with an empty extent don't count, so a kernel with one real picture isn't marked as
  // having several.
  for (int32_t i = 0; i < child_count(); ++i) pictures += child_type_is_image(i) && !LXRectIsEmpty(child(i)->extent());
  Ref<Node> node = ColorKernelNode::append_to_tree(*kernel_, node_arguments(context, nodes, regions), drawn_, roi_,
                                                   render_graph_allow_reorder(), {alphaOne_, format_, pictures > 1});
  node = as_promised(std::move(node), *kernel_, format_, drawn_, union_roi(regions));
  const char forced = VL_FORCE_INSERT_NOOPS();
  // A setting decides alone: 'Y' ends the pass at each such image, and another character prevents
  // it. Without one, the pass ends if the result has two or more uses.
  const bool endsPass = forced ? forced == 'Y' : useCount >= 2;
  return endsPass ? NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::MultiUse) : node;
}

}  // namespace VL
