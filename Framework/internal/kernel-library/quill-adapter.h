// Converts a program's tree to a graph for the kernel-language compiler, and lists the program's arguments: type, name
// and object of every texture, transform and number.
#pragma once
#include <map>
#include <string>

#include "Quill/quill.h"
#include "graph/programs/program-reader.h"

namespace VL {

class LeafNode;

// The general kernel around which the program was built, or null.
const GeneralKernelNode* general_kernel_of(const ProgramNode&);

class QuillAdapter {
 public:
  // Appends to the arguments and their objects. `argumentsOnly`: the program exists already, so nothing is compiled.
  QuillAdapter(Context&, const ProgramRequest&, KernelArguments&, ObjectArray&, bool argumentsOnly);
  ~QuillAdapter();
  QuillAdapter(const QuillAdapter&) = delete;
  QuillAdapter& operator=(const QuillAdapter&) = delete;

  void convertTree(Node& top);
  // The root's kernel writes the destination itself.
  void setWritesDestination() { quill_filter_setKernelWritesDestination(graph_); }
  // Returns the source in the context's language. Empty if the program can't be expressed.
  std::string constructShader(const std::string& entryPoint, uint32_t options);

 private:
  // Who reads a node's colour, and where. `reader` is a kernel, or null for the program's output. `warpDigest` stands
  // for the warps that lead to the position.
  struct Place {
    const Kernel* reader;
    uint64_t warpDigest;
  };

  quill_node* color(Node&, const Place&);
  quill_node* kernel(const KernelNode&, const Place&);
  quill_node* warped(Node&, const KernelNode& warp, const Place&, uint64_t id);
  void parameters(quill_node* function, const KernelNode&, const Place&);
  quill_node* cast(quill_node*, bool isHalf, const Kernel* reader) const;
  quill_node* wrap(quill_node*, const char* text) const;

  quill_node* read_pixel(int32_t input, const Kernel* reader);
  quill_node* sampler(const KernelParameter&, bool half);

  quill_node* image(const Ref<TextureSampler>&, KernelArgumentType, bool half);
  quill_node* transform(const Ref<TextureSampler>&);
  quill_node* chroma_scale(const LeafNode& leaf);
  quill_node* uniform(KernelArgumentType, Ref<Object>);

  void argument(KernelArgumentType, std::string name, Ref<Object>);
  // Makes a node of the compiler's graph, or nothing when only the arguments are wanted.
  template <class Create, class... A>
  quill_node* make_node(Create create, A... a) const {
    return graph_ ? create(graph_, a...) : nullptr;
  }
  void add(quill_node* parent, quill_node* child) const {
    if (graph_) quill_filter_addChild(graph_, parent, child);
  }

  Context& context_;
  const ProgramNode& program_;
  ProgramReader reader_;
  KernelArguments& arguments_;
  ObjectArray& objects_;
  quill_graph* const graph_;

  // By the value's id, and whether it is read in half precision.
  std::map<std::pair<uint64_t, bool>, quill_node*> converted_;
  int32_t uniformCount_ = 0, imageCount_ = 0;
  SwizzleType swizzle_ = kSwizzle_identity;
  std::vector<int32_t> encoded_;  // inputs of samplers that must decode sRGB
  int32_t samplers_ = 0;
  const bool arrayNames_;  // images are elements of the samplers' arrays
};

}  // namespace VL
