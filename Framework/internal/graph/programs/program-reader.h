// Walks the tree of a program for the code generators of backends. Tells what is at each path, and what each parameter
// of a kernel gets.
#pragma once
#include <string>

#include "device/main-program.h"
#include "graph/nodes/kernel-node.h"
#include "graph/programs/program-node.h"
#include "graph/programs/texture-sampler.h"

namespace VL {

struct KernelParameter {
  enum class Gets : uint8_t {
    Value,    // an object that holds a number, a vector or data
    Color,    // the colour of a node at the pixel
    Sampler,  // an input, to be sampled anywhere
    Table,    // an input, to be read by its own pixels
    Place,    // the pixel's position, or something about the destination
  };
  Gets gets;
  KernelArgumentType type;
  int32_t index;                            // the parameter's index among the kernel's arguments
  Ref<Object> value = nullptr;              // set for Value
  Node* node = nullptr;                     // set for Color
  Ref<TextureSampler> texture = nullptr;    // set for Sampler and Table
  SwizzleType swizzle = kSwizzle_identity;  // set for Sampler: the order of the channels
};

class ProgramReader {
 public:
  // The root's transform is the vertex transform, and no part of the tree.
  ProgramReader(const ProgramRequest& request, Context& context)
      : program_(request.program), context_(context), path_(request.affine ? 1 : 0, 0) {}

  // The input at the current path, or -1 if that is a node of the program.
  int32_t input() const { return program_.input_at(path_); }
  // Identifies the value of the current node, see ProgramNode::id_of. Equal values are computed only once.
  uint64_t id(const Node& node, uint64_t warps) const { return program_.id_of(node, warps, path_); }
  // Returns the kernel that computes the current node. If there is none, returns null, and `failed` is set.
  Ref<const KernelNode> kernel(Node&);
  // The input at the current path, read pixel by pixel.
  Ref<TextureSampler> texture(int32_t input) const;

  // Calls `take` for each parameter of a kernel, in order. For a colour, the current path is then that of its node.
  template <class Take>
  void parameters(const KernelNode& kernel, Take&& take) {
    for (int32_t i = 0, child = 0; i < kernel.kernel().num_arguments(); ++i) {
      KernelParameter p{KernelParameter::Gets::Place, kernel.kernel().argument_type(i), i};
      if (p.type >= kArgument_dest_coord) {
        take(p);
      } else if (kernel.argument_of_child(child) != i) {
        p.gets = KernelParameter::Gets::Value;
        p.value = Ref<Object>(const_cast<Object*>(kernel.get_argument(i)));
        take(p);
      } else {
        // The image that a warp moves isn't a parameter.
        if (kernel.type() != Type::WarpKernelNode || p.type != kArgument_sample)
          below(child, [&] {
            if (find_child(kernel, child, p)) take(p);
          });
        ++child;
      }
    }
  }

  // Runs the block with the node's child as the current path.
  template <class Block>
  void below(int32_t child, Block&& block) {
    path_.push_back(static_cast<char32_t>(child));
    block();
    path_.pop_back();
  }

  bool failed() const { return failed_; }  // something has no kernel, or an argument leads to no input

 private:
  bool find_child(const KernelNode&, int32_t child, KernelParameter&);
  void find_sampler(const KernelNode&, int32_t child, KernelParameter&) const;

  const ProgramNode& program_;
  Context& context_;
  NodePath path_;  // as the program's inputs have it
  bool failed_ = false;
};

}  // namespace VL
