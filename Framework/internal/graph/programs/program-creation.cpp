// From a program node to a compiled program and its arguments.
#include "Work/OutOfMemory.h"
#include "core/clock.h"
#include "core/hash.h"
#include "core/print.h"
#include "core/settings.h"
#include "core/timer.h"
#include "device/context.h"
#include "device/main-program.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/programs/program-node.h"
#include "values/vector.h"

namespace VL {

// The key of the program cache: the tree, and which values in it are shared (common subexpressions). Nodes are numbered
// in the order of the tree, so that equal trees of other renders get the same key. Each read of an input has a binding
// of its own. So small images in another arrangement still find their program.
ProgramDigest ProgramNode::compute_kernel_digest(const Context& context) const {
  XXHashHelper hash(XXHashHelper::Kind::Lasting);
  std::unordered_map<uint64_t, uint64_t> numbers;
  std::vector<uint64_t> warps{0};  // the ids of the warps above the nodes of each level
  traverse_graph_preorder_stoppable([&](const TreeVisit& v) {
    const auto level = static_cast<size_t>(v.depth);
    const uint64_t id = id_of(*v.node, warps[level], v.path);
    // Numbers start at 1, and a repeated id gets its first number back. A root with two childless
    // children adds the numbers 1, 2, 2 if they share an id, and 1, 2, 3 if not.
    const auto [number, isNew] = numbers.try_emplace(id, numbers.size() + 1);
    hash.add(number->second);
    if (!isNew) return true;
    if (v.input < 0) {
      v.node->add_to_kernel_hash(hash);
      hash.add(v.node->child_count());
      // Cutting the list to this level drops what an earlier sibling's subtree left, so the entry
      // pushed next is the one that this node's children read. A general kernel passes on the id
      // from above instead of its own.
      warps.resize(level + 1);
      const bool moves = v.node->is_warp() && v.node->type() != Type::GeneralKernelNode;
      warps.push_back(moves ? id : warps[level]);
      return false;
    }
    // An input adds nothing about its contents, only whether its program encodes the curve and how
    // many planes it has. An input that isn't a program counts as not encoded.
    const auto* program = object_cast<ProgramNode>(child(v.input));
    const bool planes = v.node->type() == Type::SurfaceNode || v.node->type() == Type::ProviderNode;
    hash.add(static_cast<uint32_t>(program ? program->descriptor.srgb & kSRGBEncode : 0));
    hash.add(planes ? v.node->plane_count() : 1);
    return true;
  });
  hash.add(static_cast<uint32_t>(descriptor.srgb & kSRGBEncode));
  hash.add(context.program_variant(descriptor));
  return hash.digest();
}

// Covers the root and how the result is stored. The volatility is left out, so programs that
// differ only in it get equal digests.
NodeContentDigest ProgramNode::digest() const {
  XXHashHelper hash;
  hash.add(root_->digest());
  for (const bool flag :
       {descriptor.readByProcessor, descriptor.writtenByProcessor, descriptor.compressedAllowed, descriptor.flipped})
    hash.add(static_cast<uint32_t>(flag));
  hash.add(descriptor.srgb);
  hash.add(descriptor.format);
  return hash.digest();
}

// Packs three facts into bits: 1 if all kernels are position invariant, 2 if all preserve alpha, 4
// if one writes an image plane. A program without kernels gets 1 + 2 = 3.
uint32_t ProgramNode::compute_kernel_attributes(Context& context) const {
  bool invariant = true, preservesAlpha = true, writesPlane = false;
  traverse_graph_preorder_stoppable([&](const TreeVisit& v) {
    if (v.input >= 0) return true;
    // Null means that the node is used as it is. The reference must last until the end of the
    // visit, because the kernel is read through the converted node.
    const Ref<Node> converted = v.node->convert_to_kernel_node(context);
    const Node* node = converted ? converted.get() : v.node;
    if (!is_kernel_node(node->type())) return false;
    const Kernel& kernel = static_cast<const KernelNode*>(node)->kernel();
    invariant &= kernel.position_invariant();
    preservesAlpha &= kernel.preserves_alpha();
    writesPlane |= kernel.writes_image_plane();
    return false;
  });
  return invariant + 2u * preservesAlpha + 4u * writesPlane;
}

std::string ProgramNode::make_function_name() const {
  std::string name = "vl";
  traverse_graph_preorder_stoppable([&](const TreeVisit& v) {
    if (v.input >= 0) return true;
    const std::string part = v.node->short_name();
    // Parts such as "a" and "_b" give "vl_a_b", without a doubled underscore.
    if (!part.starts_with('_')) name += '_';
    name += part;
    return false;
  });
  return name;
}

// Runs the work at once or on the node's queue. Queued work holds only a bare pointer to this
// node, so the node must outlive it.
void ProgramNode::on_queue(const Context& context, std::function<void()> work) {
  if (VL_ASYNC_KERNEL_COMPILE() == 0 || context.renderMode == Context::RenderMode::PrepareOnly)
    work();
  else
    queue_->async([this, work = std::move(work)] {
      if (work::tryAllocating(work)) return;
      program_ = nullptr;  // without a program, the render fails
      vl_logger_compile().log(BWLog::Error, "There is no memory for a program.");
    });
}

void ProgramNode::create_program_and_arguments(Context& context, const std::string& name) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), index(), "create_program_and_arguments",
                                   0);
  release_program_and_arguments();
  const auto* affine = object_cast<AffineNode>(root_.get());
  Node& top = affine ? *affine->child(0) : *root_;
  // A transform at the root isn't part of the program's top. Its inverse, which leads from output
  // positions back to the child's, goes into the vertex arguments instead.
  vertex_ = affine ? affine->transform().inverse() : Affine();
  for (int32_t i = 0; i < context.traits().vertexArguments; ++i) arguments_.push_back(make<Vector>(vertex_));
  compare_readings();
  kernelDigest_ = compute_kernel_digest(context);
  program_ = context.findCachedMainProgram(kernelDigest_);
  // Provisional if nothing was found: create_program clears it again if the cache turns out to
  // hold another render's program.
  createdHere_ = !program_;
  if (program_)
    context.createArguments(*program_, {*this, top, program_->name(), affine != nullptr, 0}, arguments_);
  else
    on_queue(context, [this, context = Ref<Context>(&context), top = Ref<Node>(&top), isAffine = affine != nullptr,
                       name] { create_program(*context, *top, isAffine, name); });
}

void ProgramNode::create_program(Context& context, Node& top, bool affine, const std::string& shortName) {
  constexpr int32_t kFullNames = 0x100;
  const bool fullName = context.traits().namesPrograms || (VL_PRINT_TIME() & kFullNames);
  const std::string name = fullName ? make_function_name() : shortName;
  const double start = now();
  const ProgramRequest request{*this, top, name, affine, compute_kernel_attributes(context)};
  program_ = context.createMainProgram(request, arguments_);
  // program_ stays null here, and mainProgram() then returns null.
  if (!program_) return;
  program_->creationTime = now() - start;
  program_->digest = kernelDigest_;
  if (VL_ENABLE_KERNEL_CACHE()) {
    context.cacheMainProgram(kernelDigest_, program_);
    // Another render may have cached the same program first.
    if (Ref<MainProgram> cached = context.findCachedMainProgram(kernelDigest_)) {
      // Compare before the move, which empties `cached`. If another program won, this one is
      // dropped and the node shares the cached one.
      createdHere_ = cached == program_;
      program_ = std::move(cached);
    }
  }
  if (VL_PRINT_PROGRAM() &&
      VL_PRINT_PROGRAM_context(static_cast<int32_t>(context.index()), context.clientName().c_str()))
    print_program(context, name);
  // A mismatch is only logged; the program is kept and creation goes on.
  if (program_->num_arguments() != static_cast<int32_t>(arguments_.size()))
    stream_to_file(VL_LOG_FILE(), [&](FILE* f) {
      fprintf(f, "Argument count mismatch for program (%s) <%016llx> (%d != %d).\n\n", name, kernelDigest_,
              program_->num_arguments(), arguments_.size());
      fprintf(f, "[argument types]\n");
      program_->print_argument_types(f);
      fprintf(f, "\n[argument names]\n");
      program_->print_argument_names(f);
      fprintf(f, "\n[argument objects]\n");
      print_arguments(f);
      fprintf(f, "\n");
    });
  constexpr int32_t kCompileAtOnce = 2;
  if (VL_ASYNC_KERNEL_COMPILE() >= kCompileAtOnce) program_->compileAsync(index());
}

// The empty block returns once earlier queued work is done, so program_ is settled when it is
// read. The second value is the time spent waiting, near zero if nothing was queued.
ProgramNode::Waited ProgramNode::mainProgram() const {
  const double start = now();
  queue_->sync([] {});
  return {program_.get(), now() - start};
}

void ProgramNode::release_program_and_arguments() {
  // Queued creation writes both program_ and arguments_, so it must finish before they are
  // cleared.
  queue_->sync([] {});
  program_ = nullptr;
  arguments_.clear();
}

}  // namespace VL
