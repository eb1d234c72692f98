/*
 * Turns an image recipe into an optimized render graph, or takes a matching one from the context's
 * cache. The recipe is digested and combined with the request into a key. On a miss, the image is
 * converted for its output, its nodes are built and optimized, and the graph is stored unless
 * something refused it. On a hit, the kept nodes get the resources of the present images back.
 * Both ways end with new node digests for this frame. traverse_releasing_resources() is the
 * counterpart that strips the nodes again.
 */
#include "render/prepare.h"

#include <algorithm>

#include "core/hash.h"
#include "core/timer.h"
#include "device/context-caches.h"
#include "device/context.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "image/image-to-node-map.h"
#include "image/switch-image.h"
#include "render/crop-pruning.h"
#include "render/output-image.h"
#include "render/printing/graph-print.h"
#include "render/srgb-pruning.h"
#include "render/tiles/many-pictures.h"

namespace VL {

namespace {

// A render graph in the context's cache, with the nodes of its images, which get their resources back for each render.
class OptimizedGraph final : public NodeWithChildren, InstanceCounted<Type::OptimizedRenderGraph> {
 public:
  static constexpr Type kType = Type::OptimizedRenderGraph;
  // The single child is the root of the optimized nodes. It stays null until the graph goes into
  // the cache.
  OptimizedGraph() : NodeWithChildren({nullptr}) {}
  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override {}
  bool may_be_extended_range() const override { return false; }

  void note_reads(const RegionMap&, const BorrowerMap&);
  // Whether the graph has all nodes that this recipe needs, which has the same structure. An application's kernel or
  // processor may request other regions than before, even with equal arguments, for example where a mask is empty.
  // Images that weren't requested got no nodes.
  bool has_all_read_by(const BorrowerMap&) const;

  ImageToNodeMap nodes;
  // Optimizing may change the request's texture descriptor, so the result is kept to be handed out
  // again on a hit.
  TextureDescriptor texture;

 private:
  // What an image asked of one child when the graph was built. The same question is put to a later
  // recipe's image, and the answers are compared.
  struct Read {
    ImageDigestForRenderGraphCache reader;
    int32_t child;
    LXRect asked, region;
  };
  std::vector<Read> reads_;
};

void OptimizedGraph::note_reads(const RegionMap& regions, const BorrowerMap& images) {
  for (const auto& [digest, node] : nodes.borrowing()) {
    // Nodes are matched to images by the digest that gather_digests() gave them, which a later
    // recipe of equal structure yields again.
    const auto image = images.find(digest);
    if (image == images.end()) continue;
    const LXRect asked = image->second->union_roi(regions);
    for (int32_t i = 0; i < image->second->child_count(); ++i)
      reads_.push_back({digest, i, asked, image->second->roi_of_child(asked, i)});
  }
}

bool OptimizedGraph::has_all_read_by(const BorrowerMap& images) const {
  return std::ranges::all_of(reads_, [&](const Read& r) {
    const auto image = images.find(r.reader);
    // If a child was read for x from 0 to 100 and would now be read up to 120, the graph doesn't
    // fit. A smaller region is fine.
    return image == images.end() || LXRectContainsRect(r.region, image->second->roi_of_child(r.asked, r.child));
  });
}

// Digests what decides the structure of the graph: the images with their arguments, but not the contents of sources.
void gather_digests(Context& context, const Image* root, WholeRecipe& recipe) {
  const SignpostTimer timer(vl_signpost_log_render(), context.index(), 0, "traverse_gathering_digests", 34);
  RenderGraphDigestMap& digests = recipe.digests;
  std::map<ImageDigest, int32_t> numbers;  // images of equal pixels share one node, so they count as one
  GraphObject::traverse_unique(root, [&](const Image* image, int32_t number) {
    XXHashHelper hash;
    hash.add(static_cast<uint8_t>(image->type()));
    hash.add(image->extent());
    hash.add(image->child_count());
    // The number of the first image with the same pixels is hashed, not the pixels themselves. So
    // a picture blended with an equal one differs from a blend of two unlike pictures, while new
    // contents in the same arrangement find the old graph.
    hash.add(numbers.try_emplace(image->digest(), number).first->second);
    image->add_args_to_hash(hash);
    image->add_delivery_to_hash(hash);
    // The choice depends on the context, and another one leads to other nodes.
    if (const auto* images = object_cast<SwitchImage>(image)) hash.add(images->choice(context));
    // This relies on children being visited before their parents.
    for (int32_t i = 0; i < image->child_count(); ++i) hash.add(digests[image->child(i)->index()]);
    digests[image->index()] = hash.digest();
    if (image->has_borrowing_node()) recipe.borrowers.emplace(hash.digest(), image);
  });
}

uint64_t request_key(const Context& context, ImageDigestForRenderGraphCache image, const OutputRequest& request) {
  XXHashHelper hash;
  hash.add(image);
  hash.add(request.rect);
  hash.add(request.colorSpace.get());
  hash.add(request.format);
  hash.add(static_cast<uint32_t>(request.swizzle.kind));
  hash.add(request.transform);
  // Only its presence counts, as output_image() asks for no more. Another destination of the same
  // kind can share the graph.
  hash.add(static_cast<uint32_t>(request.destination != nullptr));
  hash.add(context.workingColorSpace().get());
  hash.add(context.outputColorSpace().get());
  hash.add(context.HLGOpticalScale());
  hash.add(static_cast<uint32_t>(context.downsampleQuality()));
  hash.add(static_cast<uint32_t>(context.allowClampToAlpha()));
  return hash.digest();
}

// Each node's digest covers what is below it. Sources of unknown content add the frame number.
void digest_nodes(const Context& context, Node* root) {
  GraphObject::traverse_unique(root, [&](Node* node, int32_t) {
    XXHashHelper hash;
    hash.add(static_cast<uint8_t>(node->type()));
    hash.add(node->extent());
    node->add_args_to_hash(hash, context.frameNumber);
    // The children's digests must be set by now, so this too goes from the bottom up.
    for (int32_t i = 0; i < node->child_count(); ++i) hash.add(node->child(i)->digest());
    node->set_digest(hash.digest());
  });
}

// Creates the render nodes of a recipe, children before parents.
void build_nodes(Context& context, const Image* image, const OutputRequest& request, WholeRecipe& recipe,
                 OptimizedGraph& graph) {
  ImageToNodeMap& nodes = graph.nodes;
  std::vector<Shortcuts::Taken> taken;
  const Shortcuts none;
  const Shortcuts& shortcuts = request.shortcuts ? *request.shortcuts : none;
  // The request's rectangle is in output coordinates. Under a transform that doubles the size, 200
  // pixels there are 100 of the image.
  const RegionMap regions = shortcuts.union_roi(*image, request.transform.inverse().applyToRect(request.rect), taken);
  print_initial_graph(context, image, regions, request);
  // A recipe may serve several requests. Counting uses and halvings walks the whole image, so it
  // is done once for each output image.
  if (!recipe.uses.contains(image->digest())) {
    recipe.uses = Image::BuildMapToUseCount(image, context);
    recipe.halvings = BuildMapToHalvings(image, context);
  }
  nodes.set_halvings(&recipe.halvings);
  const auto build = [&](const Image* root) {
    GraphObject::traverse_stoppable(
        root,
        [&](const Image* i, const Image*, int32_t, int32_t) {
          return i->render_graph_early_out(recipe.digests, nodes, regions, recipe.uses);
        },
        [&](const Image* i, const Image*, int32_t, int32_t) {
          i->add_render_graph_to_map(context, recipe.digests, nodes, regions, recipe.uses);
        });
  };
  // The image below a shortcut is built first, and its node is also entered for the image where
  // the shortcut starts. The build from the top then finds that entry and needs no nodes for the
  // layers between.
  for (const auto& [start, end] : taken) {
    build(end);
    nodes.add_ImageDigest_to_node(start->digest(), nodes.node_of(*end));
  }
  build(image);
  // The halvings belong to the recipe, which may be gone while the cached graph still holds these
  // nodes.
  nodes.set_halvings(nullptr);
  graph.note_reads(regions, recipe.borrowers);
}

Ref<Node> optimized(Context& context, Ref<Node> root, const Image& image, const OutputRequest& request) {
  root = AffineNode::resample(std::move(root), request.transform, {.edge = image.edge(), .asked = request.rect}, false);
  root = prune_crops(std::move(root), request.rect);
  const bool sourcesDecode = context.supports_sRGB_texture_for_format(kVLFormatRGBA8, Context::kSRGBRead) ||
                             context.supports_sRGB_texture_for_format(kVLFormatBGRA8, Context::kSRGBRead);
  if (VL_INPUT_SRGB_TEXTURES() == 2 && sourcesDecode) prune_input_srgb(context, root.get());
  if (request.texture && VL_OUTPUT_SRGB_TEXTURES())
    root = prune_output_srgb(context, std::move(root), *request.texture);
  constexpr uint32_t kManySources = 8;
  // Nine sources or more are taken for a sheet of pictures.
  if (image.source_count() > kManySources) edit_pictures_apart(root.get());

  // A source or a processor at the top needs a program that copies its pixels.
  const Node* top = root.get();
  while (top->is_identity() || top->type() == Type::NoopNode) top = top->child(0);
  if (is_image_type(top->type()) || top->type() == Type::ProcessorNode || top->type() == Type::ConvertNode)
    root = SampleModeNode::append_to_tree(std::move(root), SampleMode::Point);
  return root;
}

}  // namespace

GraphWithDepth prepare_initial_graph(Context& context, const Ref<Image>& image, const OutputRequest& request) {
  const bool cached = VL_CACHE_PROGRAM_GRAPH();
  // A refusal noted while the graph is made keeps it out of the cache, so one from an earlier
  // render must not linger.
  context.refusal.clear();
  auto& cache = context.caches().renderGraphs;
  WholeRecipe own;
  // With a recipe from the caller, the digests gathered for one request are used again for the
  // next.
  WholeRecipe& recipe = request.recipe ? *request.recipe : own;
  uint64_t key = 0;
  if (cached) {
    if (recipe.digests.empty()) gather_digests(context, image.get(), recipe);
    key = request_key(context, recipe.digests[image->index()], request);
    // Graphs with the same key but other regions lie at the keys that follow. If those at k and k
    // + 1 don't fit and k + 2 is free, the search ends there, and the new graph is stored at k +
    // 2.
    for (Ref<Object> entry; (entry = cache.find(key)); ++key) {
      auto& graph = static_cast<OptimizedGraph&>(*entry);
      if (!graph.has_all_read_by(recipe.borrowers)) continue;
      if (request.texture) *request.texture = graph.texture;
      // The resources must be back before the nodes are digested and printed.
      Image::restore_borrowed(recipe.borrowers, graph.nodes);
      digest_nodes(context, graph.child(0));
      print_optimized_graph(context, graph.child(0), request, "_cacheHit");
      return {Ref<Node>(graph.child(0)), image->depth()};
    }
  }

  const SignpostTimer timer(vl_signpost_log_render(), context.index(), 0, "prepare_initial_graph", 1);
  const Ref<Image> output = output_image(context, image, request);
  const auto graph = make<OptimizedGraph>();
  build_nodes(context, output.get(), request, recipe, *graph);
  Ref<Node> root = graph->nodes.node_of(*output);
  // Back in image coordinates, what is asked for is limited to where the output has pixels.
  const LXRect asked = request.transform.inverse().applyToRect(request.rect);
  root =
      optimized(context, reaching_over(std::move(root), LXRectIntersection(asked, output->extent())), *output, request);
  if (cached && context.refusal.empty()) {
    graph->set_child(root, 0);
    // This has to follow optimized(), which may have changed the descriptor.
    if (request.texture) graph->texture = *request.texture;
    cache.insert(key, graph, output->depth());
  }
  digest_nodes(context, root.get());
  print_optimized_graph(context, root.get(), request, "");
  return {root, output->depth()};
}

void traverse_releasing_resources(Node* root) {
  // Only cached graphs outlive their render and would hold on to the resources. Call this when the
  // render no longer needs them.
  if (VL_CACHE_PROGRAM_GRAPH())
    GraphObject::traverse_unique(root, [](Node* node, int32_t) { node->release_resources(); });
}

}  // namespace VL
