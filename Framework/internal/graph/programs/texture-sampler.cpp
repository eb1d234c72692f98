/*
 * Gathers what a program needs to read one input. The constructors take the modes from the node
 * first and let explicit arguments override them. transform() puts the stored affine together with
 * the context's mapping for a rectangle, mirroring it for flipped programs, and print() writes the
 * same state for graph dumps.
 */
#include "graph/programs/texture-sampler.h"

#include "core/print.h"
#include "device/context.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/programs/program-node.h"

namespace VL {
namespace {

const LeafNode* leaf(const Node* node) { return dynamic_cast<const LeafNode*>(node); }

const char* name(EdgeMode m) {
  return m == EdgeMode::Black ? "edge_black" : m == EdgeMode::Clamp ? "edge_clamp" : "edge_unknown";
}

}  // namespace

TextureSampler::TextureSampler(Ref<Node> n, int32_t i)
    : TextureSampler(std::move(n), i, {}, {}, SampleMode::Point, EdgeMode::Default) {}

TextureSampler::TextureSampler(Ref<Node> n, int32_t i, const Affine& m, const LXRect& r, SampleMode sample,
                               EdgeMode edge)
    : node(std::move(n)), index(i), affine(m), rect(r) {
  // Reads the member, as `n` has been moved from by now. Without a node the defaults from the
  // class, linear and clamped, stay. The overrides must come after this call, or it would
  // overwrite them.
  set_sampler_modes_for_texture(node.get(), sampleMode, edgeMode);
  if (sample != SampleMode::Point) sampleMode = sample;
  if (edge != EdgeMode::Default) edgeMode = edge;
}

TextureSampler::~TextureSampler() = default;

void TextureSampler::set_sampler_modes_for_texture(const Node* node, SampleMode& sample, EdgeMode& edge) {
  if (!node) return;
  const LeafNode* source = leaf(node);
  sample = source && source->modes().nearest ? SampleMode::Nearest : SampleMode::Linear;
  edge = source ? source->modes().edge : EdgeMode::Clamp;
}

Affine TextureSampler::transform(const Context& context, const LXRect& r) const {
  if (LXRectIsEmpty(r)) return {0, 0, 0, 0, 0, 0};
  Affine toTexture = context.sampler_transform_for_extent(r);
  const auto* program = object_cast<ProgramNode>(node.get());
  // The matrix maps y to 2 * mid - y: for a rectangle from y = 10 to 30 the middle is 20, so 10
  // becomes 30 and x stays.
  if (program && program->descriptor.flipped) toTexture = Affine(1, 0, 0, -1, 0, 2 * LXRectGetMidY(r)) * toTexture;
  return affine * toTexture;
}

void TextureSampler::print(FILE* f, int) const {
  fprintf(f, "node%d", node ? node->index() : 0);
  const LeafNode* source = leaf(node.get());
  if (source && source->texture().format) fprintf(f, " %s", name_for_format(source->texture().format));
  fprintf(f, " %s %s transform:", name(edgeMode), SampleModeNode::name_for_sample_mode(sampleMode));
  if (affine == Affine())
    fprintf(f, "identity");
  else
    fprintf(f, "[%g %g %g %g %g %g]", affine.a, affine.b, affine.c, affine.d, affine.tx, affine.ty);
}

}  // namespace VL
