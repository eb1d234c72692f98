/*
 * Holds one optional colour, where null makes the image empty, and leaves its conversion to the
 * node, which gets the working space of the context that renders it.
 */
#include "image/fill-image.h"

#include "core/hash.h"
#include "device/context.h"
#include "graph/nodes/fill-node.h"
#include "kernel/kernel.h"
#include "values/argument-digest.h"

namespace VL {

FillImage::FillImage(Ref<Color> color) : color_(std::move(color)) {
  cpuRenderable_ = true;
  // A colour with the same values in all spaces gives the same result in each context.
  followsWorkingSpace_ = color_ && !color_->isSameInAllSpaces();
  make_digests();
}
FillImage::FillImage() : FillImage(Ref<Color>()) {}
FillImage::FillImage(const Ref<LXColor>& color) : FillImage(make<Color>(color)) {}
// Four zeros give a null colour, so the extent is null instead of infinite.
FillImage::FillImage(float r, float g, float b, float a)
    : FillImage(r != 0 || g != 0 || b != 0 || a != 0 ? make<Color>(r, g, b, a) : nullptr) {}

void FillImage::add_args_to_hash(XXHashHelper& hash) const {
  if (color_) add_argument_to_digest(hash, color_.get());
}

void FillImage::print_for_graph_core(FILE* f, const NodeText&) const { print_fill(f, color_.get()); }

Ref<Node> FillImage::render_graph_core(Context& context, const ImageToNodeMap&, const RegionMap&, int32_t) const {
  return make<FillNode>(color_, context.workingColorSpace().get());
}

}  // namespace VL
