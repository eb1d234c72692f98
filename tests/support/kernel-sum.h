// Adds many kernels up in one program, because a driver takes long to compile each program.
#pragma once
#include <string>

#include "Quill/Compiler.h"
#include "Quill/quill.h"
#include "kernel/kernel.h"

namespace VL {

// Builds a graph whose root adds up the results of the added kernels, so that one generated
// program contains them all. The root begins as a plain colour, and each added kernel wraps the
// current root in another addition. Kernels share the nodes for colour and textures, but each
// uniform argument gets its own. Call add for the kernels first, then text.
class KernelSum {
 public:
  ~KernelSum() { quill_filter_destroyGraph(graph_); }

  void add(const Kernel& kernel) {
    quill_node* both = quill_filter_createKernel(graph_, "vec4 _both(vec4 a, vec4 b) { return a + b; }");
    quill_filter_addChild(graph_, both, root_);
    quill_filter_addChild(graph_, both, applied(kernel));
    root_ = both;
  }

  std::string text(int type) {
    quill_filter_assignRoot(graph_, root_);
    quill_filter_setKernelWritesDestination(graph_);
    quill_filter_addLibraryFunction(graph_, std::string(quill::Compiler::standardLibrary()).c_str());
    quill_filter_parseNodesInGraph(graph_);
    quill_filter_setMainEntryPointName(graph_, "sum");
    quill_filter_synthesizeMainInGraphOfType(graph_, type);
    const char* text = quill_filter_getStringForGraphWithOptions(graph_, 5);
    // The string is a copy that outlives the graph. Null is replaced, because a std::string can't
    // be made from it.
    return text ? text : "the kernels don't fit together";
  }

 private:
  quill_node* applied(const Kernel& kernel) {
    const bool warp = kernel.returnType() == KernelReturnType::Float2;
    quill_node* node =
        (warp ? quill_filter_createCoordinateTransform : quill_filter_createKernel)(graph_, kernel.source());
    for (int32_t i = 0; i < kernel.num_arguments(); ++i) {
      const KernelArgumentType type = kernel.argument_type(i);
      if (is_texture(type) || is_uniform(type)) quill_filter_addChild(graph_, node, argument(type));
    }
    if (!warp) return node;
    // A warp returns a position, which can't be added to colours, so the colour node continues
    // from this position.
    quill_node* update = quill_filter_createPositionUpdate(graph_);
    quill_filter_setPositionUpdatePosition(update, node);
    quill_filter_setPositionUpdateContinuation(update, color_);
    return update;
  }

  quill_node* argument(KernelArgumentType type) {
    if (type == kArgument_sample) return color_;
    if (type == kArgument_sampler2D) return table_;
    // The counter runs on across kernels: after one with uniforms 0 to 2, the next begins at 3.
    return is_texture(type) ? sampler_ : quill_filter_createUniform(graph_, uniforms_++, 0);
  }

  // Must stay the first field, because the initializers below use it in the order of declaration.
  quill_graph* const graph_ = quill_filter_createGraph();
  quill_node* const color_ = quill_filter_createKernel(graph_, "vec4 _place() { return destCoord().xyxy; }");
  quill_node* const sampler_ = quill_filter_createSampler(graph_, 0, false);
  quill_node* const table_ = quill_filter_createImage(graph_, 1, false);
  quill_node* root_ = color_;
  int uniforms_ = 0;
};

// Returns one of several programs that together contain all built-in kernels: in GLSL for type 0, in OpenCL C for 1.
inline std::string sumOfBuiltinKernels(size_t program, size_t programs, int type) {
  KernelSum sum;
  // Program 1 of 3 takes kernels 1, 4, 7 and so on. The step must be at least 1, or the loop never
  // advances.
  for (size_t i = program; i < builtin_kernels().size(); i += programs) sum.add(*builtin_kernels()[i]);
  return sum.text(type);
}

}  // namespace VL
