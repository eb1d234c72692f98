// Cuts a render graph into programs: which nodes are fused into one, and where and why a program ends.
#include <algorithm>

#include "Basework/Dictionary.h"
#include "core/settings.h"
#include "core/stack.h"
#include "device/context.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/srgb-node.h"
#include "graph/nodes/swizzle-node.h"
#include "graph/programs/output-descriptor.h"
#include "graph/programs/program-node.h"

namespace VL {

Ref<Node> Node::program_graph(Context& context, NodeToNodeMap& map, bool output) {
  if (Ref<Node> known = map.findAndRef(this)) return known;
  Ref<Node> program;
  with_stack_room([&] { program = ProgramNode::build_program_graph(*this, context, map, output); });
  map.add(this, program);
  return program;
}

namespace {

const Kernel* kernel_of(const Node& node) {
  return is_kernel_node(node.type()) ? &static_cast<const KernelNode&>(node).kernel() : nullptr;
}

class Builder {
 public:
  Builder(Node& root, Context& context, const NodeToNodeMap& map)
      : root_(root),
        context_(context),
        map_(map),
        maxInputs_(static_cast<int64_t>(std::min<uint64_t>(context.max_texture_image_units(),
                                                           static_cast<uint64_t>(VL_MAX_PROGRAM_INPUT_TEXTURES())))) {}

  // Returns null if the node is fused into the program; otherwise why the program ends above it.
  const char* visit(const Node& node, const Node* parent, int32_t depth, int32_t index) {
    if (context_.traits().limitsComplexity) complexity_ += node.code_complexity();
    int32_t planes = 0;
    for (int32_t i = 0; i < node.child_count(); ++i) planes += node.child(i)->plane_count();
    inputs_ += planes;
    if (general_ && parent == general_) belowSampler_ = general_->child_is_ArgumentTypeSampler(index);
    const Kernel* kernel = kernel_of(node);
    const uint8_t links = kernel ? links_ & context_.kernel_links(*kernel) : links_;
    step_down(parent, depth, index);
    if (parent)
      if (const char* reason = stop(node, kernel, links, depth)) {
        inputs_ -= planes;
        return reason;
      }
    absorb(node, kernel, links, depth);
    return nullptr;
  }

 private:
  const char* stop(const Node& node, const Kernel* kernel, uint8_t links, int32_t depth) const;
  const char* stop_for_size(const Node&, int32_t depth) const;
  const char* stop_between_pixels(const Node&, int32_t depth) const;
  const char* stop_below_sampler(const Node&) const;
  void step_down(const Node* parent, int32_t depth, int32_t index);
  void absorb(const Node&, const Kernel*, uint8_t links, int32_t depth);
  bool conflicts(const Kernel*) const;

  const Node& root_;
  Context& context_;
  const NodeToNodeMap& map_;
  const int64_t maxInputs_;
  int64_t inputs_ = 0;  // textures that the program would read if nothing more was fused
  int64_t complexity_ = 0;
  const GeneralKernelNode* general_ = nullptr;
  std::vector<bool> between_;     // for each node down to this one: whether it is read at fractional positions
  bool belowSampler_ = false;     // whether the node is below a sampler argument of the general kernel
  bool samplerSwizzled_ = false;  // whether a sampler has a swizzle already; it can have only one
  bool generalMayFollow_ = true;  // all fused nodes read whole pixels only
  uint8_t links_ = Context::kLinkAny;
  Ref<BWDictionary> constants_;
};

bool reads_between_pixels(const Node& node, int32_t child) { return node.is_warp() && !node.keeps_pixels(child); }

// Fusing a node that resamples also fuses what it resamples, because the program isn't cut there, however many inputs
// it has. Returns how many more input textures that takes.
int32_t extra_textures(const Node& node) {
  if (node.child_count() != 1 || !reads_between_pixels(node, 0) || is_nearest(&node)) return 0;
  const Node* below = node.child(0);
  while (below->has_program() && below->child_count() == 1 && !is_nearest(below)) below = below->child(0);
  return std::max(below->plane_count(), below->child_count()) - node.child(0)->plane_count();
}

const char* noop_stop(NoopReason reason) {
  switch (reason) {
    case NoopReason::FullIntermediate: return "child is a Noop full_intermediate";
    case NoopReason::IntermediateUncached: return "child is a Noop intermediate_uncached";
    case NoopReason::IntermediateCached: return "child is a Noop intermediate_cached";
    case NoopReason::Affine: return "child is a Noop affine";
    case NoopReason::MultiUse: return "child is a Noop multiuse";
    case NoopReason::SampleMode: return "child is a Noop samplemode";
    case NoopReason::DisableMerging: return "child is a Noop disablemerging";
    default: return "child is a Noop intermediate";
  }
}

const char* link_stop(uint8_t links) {
  if (links & Context::kLinkExtern)
    return "program with non-Quarn-extern kernels can't be linked with a Quarn-extern kernels";
  if (links & Context::kLinkStitchable)
    return "program with non-Quarn-stitchable kernels can't be linked with a Quarn-stitchable kernels";
  if (links & Context::kLinkSource) return "program with non-VLKL kernels can't be linked with a VLKL kernel";
  return "program can't be linked with the child's kernel";
}

bool Builder::conflicts(const Kernel* kernel) const {
  const BWDictionary* constants = kernel ? kernel->quarnConstants() : nullptr;
  return constants && constants_ && std::any_of(constants->begin(), constants->end(), [&](const auto& entry) {
           const Ref<BWObject> known = (*constants_)[entry.first];
           return known && !bwEqual(known.get(), entry.second.get());
         });
}

const char* Builder::stop_for_size(const Node& node, int32_t depth) const {
  constexpr int32_t kDepthForFewChannels = 1024;
  const int32_t deepest = node.output_is_r() || node.output_is_rg()
                              ? std::max(VL_MAX_PROGRAM_DEPTH(), kDepthForFewChannels)
                              : VL_MAX_PROGRAM_DEPTH();
  if (node.type() != Type::SampleModeNode && depth > deepest) return "beyond VL_MAX_PROGRAM_DEPTH";
  if (context_.traits().limitsComplexity && complexity_ > VL_MAX_CL_COMPLEXITY() && !node.is_warp())
    return "beyond VL_MAX_CL_COMPLEXITY";
  return inputs_ + extra_textures(node) > maxInputs_ ? "beyond max_texture_units" : nullptr;
}

// The rule below a node that resamples. An intermediate would change the result, because its pixels would be
// interpolated instead of being computed where they are read. So only chains of warps that take a compiler too long are
// cut, and never between a warp and its clamp or sample mode.
const char* Builder::stop_between_pixels(const Node& node, int32_t depth) const {
  constexpr int32_t kDeepest = 128, kMostComplex = 100;
  if (!node.is_warp() || node.type() == Type::ClampNode || node.type() == Type::SampleModeNode) return nullptr;
  if (depth > std::max(VL_MAX_PROGRAM_DEPTH(), kDeepest)) return "beyond VL_MAX_PROGRAM_DEPTH";
  const bool isComplex = complexity_ > std::max(VL_MAX_CL_COMPLEXITY(), kMostComplex);
  return context_.traits().limitsComplexity && isComplex ? "beyond VL_MAX_CL_COMPLEXITY" : nullptr;
}

// Returns why the program must end above the node, or null. The rules are in the order in which they apply.
const char* Builder::stop(const Node& node, const Kernel* kernel, uint8_t links, int32_t depth) const {
  const Type t = node.type();
  if (root_.type() == Type::ProcessorNode) return "this is a Processor";
  if (root_.type() == Type::ConvertNode) return "this is a Convert";
  const auto* general = object_cast<GeneralKernelNode>(&node);
  if (general && general_) return "program can only contain one General Kernel node";
  if (general && general->groups.any()) return "child sets threadgroup dimensions";
  if (conflicts(kernel)) return "child contains conflicting kernel constants";
  if (t == Type::ProcessorNode) return "child is a Processor";
  if (t == Type::ConvertNode) return "child is a Convert";
  if (const auto* noop = object_cast<NoopNode>(&node)) return noop_stop(noop->reason());
  if (is_image_type(t)) return "child is a raster leaf";
  // Cheap steps over a source are recomputed for each reader, which is faster than storing them.
  const bool overLeaf =
      (t == Type::SwizzleNode || t == Type::ColorMatrixNode) && node.child(0) && is_image_type(node.child(0)->type());
  // If a node is stored for another reader anyway, it is read from there, unless it is read at fractional positions.
  if (!overLeaf && !between_.back() && map_.findAndRef(&node)) return "child is a previously seen program";
  if (const char* reason = between_.back() ? stop_between_pixels(node, depth) : stop_for_size(node, depth))
    return reason;
  if (kernel && kernel->returnType() == KernelReturnType::None)
    return depth == 1 && is_exact_affine(&root_) ? nullptr : "child is a kernel with ReturnTypeNone";
  if (!links) return link_stop(links_);
  if (general_ && belowSampler_) return stop_below_sampler(node);
  if (!general) return nullptr;
  if (VL_DISABLE_MERGING_POST_GENERAL()) return "VL_DISABLE_MERGING_POST_GENERAL";
  return generalMayFollow_ ? nullptr : "child is a GeneralKernel";
}

const char* Builder::stop_below_sampler(const Node& node) const {
  if (VL_DISABLE_MERGING_PRE_GENERAL()) return "VL_DISABLE_MERGING_PRE_GENERAL";
  switch (node.type()) {
    case Type::AffineNode:
      return is_exact_affine(&node) ? nullptr : "descendent of GeneralKernel is a resampling Affine";
    case Type::ClampNode: return "descendent of GeneralKernel is a Clamp";
    case Type::SampleModeNode: return nullptr;
    case Type::SwizzleNode: {
      if (!static_cast<const SwizzleNode&>(node).isSimple())
        return "descendent of GeneralKernel is non-trivial Swizzle";
      if (samplerSwizzled_) return "descendent of GeneralKernel is a second Swizzle";
      if (general_->child_count() >= 2) return "descendent of multi-child GeneralKernel is a Swizzle";
      if (!context_.traits().swizzlesSamplers) return "descendent of SW GeneralKernel is a Swizzle";
      constexpr uint8_t precompiled = Context::kLinkStitchable | Context::kLinkExtern;
      if (VL_ENABLE_QUARN_DAG() && context_.traits().linksPrecompiled &&
          (context_.kernel_links(general_->kernel()) & precompiled))
        return "descendent of precompiled GeneralKernel is a Swizzle";
      return nullptr;
    }
    default: return "this program contains a GeneralKernel";
  }
}

void Builder::step_down(const Node* parent, int32_t depth, int32_t index) {
  between_.resize(static_cast<size_t>(depth));
  between_.push_back(parent && !is_nearest(parent) && (between_.back() || reads_between_pixels(*parent, index)));
}

void Builder::absorb(const Node& node, const Kernel* kernel, uint8_t links, int32_t depth) {
  inputs_ -= node.plane_count();
  links_ = links;
  if (const BWDictionary* constants = kernel ? kernel->quarnConstants() : nullptr) {
    if (!constants_) constants_ = make<BWDictionary>();
    constants_->addEntriesFrom(*constants);
  }
  samplerSwizzled_ |= belowSampler_ && node.type() == Type::SwizzleNode;
  if (const auto* general = object_cast<GeneralKernelNode>(&node)) general_ = general;
  if (general_ || !generalMayFollow_) return;
  if (depth == 0 && node.type() == Type::AffineNode)
    generalMayFollow_ = is_exact_affine(&node);
  else if (node.is_warp())
    generalMayFollow_ = node.type() == Type::ClampNode && node.keeps_pixels(0);
  else {
    const auto* color = object_cast<ColorKernel>(kernel);
    generalMayFollow_ = node.child_count() == 1 && !(color && color->uses_samplers());
  }
}

}  // namespace

Ref<Node> ProgramNode::build_program_graph(Node& root, Context& context, NodeToNodeMap& map, bool output) {
  if (const auto* srgb = object_cast<SRGBNode>(&root); srgb && srgb->is_as_child())
    return root.child(0)->program_graph(context, map, output);
  if (!root.has_program()) return &root;
  Builder builder(root, context, map);
  std::vector<Input> inputs;
  NodePath path;
  traverse_preorder_stoppable(&root, [&](Node* node, Node* parent, int32_t depth, int32_t index) {
    if (parent) {
      path.resize(static_cast<size_t>(depth - 1));
      path.push_back(static_cast<char32_t>(index));
    }
    const char* reason = builder.visit(*node, parent, depth, index);
    if (reason) inputs.push_back({node->program_graph(context, map, false), path, reason});
    return reason != nullptr;
  });
  auto program = make<ProgramNode>(root, std::move(inputs));
  describe_output(*program, context, output);
  return program;
}

}  // namespace VL
