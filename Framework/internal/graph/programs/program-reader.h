// Walks the tree of a program for those who write it in a language: what stands at a place, and what each parameter of
// a kernel gets.
#pragma once
#include <string>
#include <utility>

#include "device/main-program.h"
#include "graph/nodes/kernel-node.h"
#include "graph/programs/program-node.h"
#include "graph/programs/texture-sampler.h"

namespace VL {

struct KernelParameter {
  enum class Gets : uint8_t {
    Value,    // a number, a vector, data: the object
    Color,    // what a node gives at the pixel
    Sampler,  // an input, to be sampled anywhere
    Table,    // an input, to be read by its own pixels
    Place,    // what the system tells of the pixel and the destination
  };
  Gets gets;
  KernelArgumentType type;
  int32_t index;                            // among the kernel's arguments
  Ref<Object> value = nullptr;              // of Value
  Node* node = nullptr;                     // of Color
  Ref<TextureSampler> texture = nullptr;    // of Sampler and Table
  SwizzleType swizzle = kSwizzle_identity;  // of Sampler: what is done to the channels
};

class ProgramReader {
 public:
  // The root's transform is the vertex transform, and no part of the tree.
  ProgramReader(const ProgramRequest& request, Context& context)
      : program_(request.program),
        context_(context),
        path_(request.affine ? 1 : 0, 0),
        coordinates_(program_.coordinates()) {}

  // The input whose pixels are read at this place, or -1 where the tree goes on.
  int32_t input() const { return program_.input_at(path_); }
  // Of the colour at this place; the digest is that of the warps above. Equal ones are computed once.
  uint64_t id(const Node& node, uint64_t warps) const { return program_.id_of(node, warps, path_); }
  // The kernel that computes the colour at this place; none, and the program can't be written, for nodes without one.
  Ref<const KernelNode> kernel(Node&);
  // The input at this place, to be read pixel by pixel.
  Ref<TextureSampler> texture(int32_t input) const;

  // What a kernel needs, in order. While a colour is taken the reader stands at its node.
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
        // What a warp moves is no parameter.
        if (kernel.type() != Type::WarpKernelNode || p.type != kArgument_sample)
          below(child, [&] {
            if (find_child(kernel, child, p)) take(p);
          });
        ++child;
      }
    }
  }

  // Runs the block at the node's child.
  template <class Block>
  void below(int32_t child, Block&& block) {
    path_.push_back(static_cast<char32_t>(child));
    block();
    path_.pop_back();
  }

  // The same at what a warp moves.
  template <class Block>
  void beyond(const Node& warp, Block&& block) {
    const Coordinates above = std::exchange(coordinates_, moved_by(warp));
    below(0, std::forward<Block>(block));
    coordinates_ = above;
  }

  bool failed() const { return failed_; }  // something has no kernel, or an argument leads to no input

 private:
  Coordinates moved_by(const Node& warp) const;
  bool find_child(const KernelNode&, int32_t child, KernelParameter&);
  void find_sampler(const KernelNode&, int32_t child, KernelParameter&) const;

  const ProgramNode& program_;
  Context& context_;
  NodePath path_;  // as the program's inputs have it
  Coordinates coordinates_;
  bool failed_ = false;
};

}  // namespace VL
