// The program of one pass over the pixels as a graph of kernels, and its text in the language of a GPU.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "Quill/Compiler.h"
#include "Quill/Prelude.h"

namespace quill {

struct GraphNode {
  enum class Kind {
    Kernel,           // a kernel; children: its arguments
    Coordinate,       // a function that returns a position; children: its arguments
    SampleTransform,  // a function that reads images; children: its arguments
    Uniform,
    Matrix,
    Sampler,
    Image,           // Uniform, Matrix, Sampler and Image are inputs of the program
    Position,        // the position at which the pixel is computed
    PositionUpdate,  // children: the new position, and what is computed there
  };
  Kind kind;
  std::string text;  // the text of a function
  int index = 0;     // the number in the name of a program's input
  Type type;
  std::vector<GraphNode*> children;
  const Function* function = nullptr;
};

class Graph {
 public:
  GraphNode* add(GraphNode node);
  void addLibrary(std::string text) { libraries_.push_back(std::move(text)); }

  // Compiles the texts of all nodes. False, with messages on the standard error stream, when one is wrong.
  bool parse();
  // Returns the program's text, which is empty if the graph can't be a program. Its inputs come in the order in which
  // their nodes were made.
  std::string print(Target target, bool inlineFunctions);

  void describe(const GraphNode* node, int indent, std::string& out) const;

  GraphNode* root = nullptr;
  std::string entryPoint = "vlKernelMain";
  SampledColor sampled;
  // The root's kernel writes the destination itself, two planes if it likes, and its result is not used.
  bool writesDestination = false;
  // OpenGL: images and their transforms are elements of the samplers' arrays.
  bool imagesInArrays = false;

  const Compiler& compiler() const { return compiler_; }
  const std::vector<std::unique_ptr<GraphNode>>& nodes() const { return nodes_; }

 private:
  std::vector<std::unique_ptr<GraphNode>> nodes_;
  std::vector<std::string> libraries_;
  Compiler compiler_;
};

}  // namespace quill
