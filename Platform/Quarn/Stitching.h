// Graphs of function calls that become one function.
#pragma once
#include "Quarn/Library.h"

// A node of a graph: an input of a call, or a call. Calls refer to other calls by their nodes.
class QRNFunctionStitchingNode : public BWObject {
  BW_CLASS(QRNFunctionStitchingNode)
  enum Kind : uint8_t {
    Texture,
    Sampler,
    BufferAddress,  // the bytes at an offset, or their address where the function takes a pointer
    ThreadPositionInGrid,
    ThreadPositionInThreadgroup,
    Imageblock,
    Function,
    EarlyReturn,  // ends the thread when the call's result is true
  };
  using Nodes = std::vector<Ref<QRNFunctionStitchingNode>>;
  QRNFunctionStitchingNode() = default;

  static Ref<QRNFunctionStitchingNode> texture(uint64_t bindIndex) { return input(Texture, bindIndex); }
  static Ref<QRNFunctionStitchingNode> sampler(uint64_t bindIndex) { return input(Sampler, bindIndex); }
  static Ref<QRNFunctionStitchingNode> bufferAddress(uint64_t bindIndex, uint64_t byteOffset, bool dereferenced);
  static Ref<QRNFunctionStitchingNode> threadPositionInGrid() { return input(ThreadPositionInGrid, 0); }
  static Ref<QRNFunctionStitchingNode> threadPositionInThreadgroup() { return input(ThreadPositionInThreadgroup, 0); }
  static Ref<QRNFunctionStitchingNode> imageblock() { return input(Imageblock, 0); }
  static Ref<QRNFunctionStitchingNode> function(std::string name, Nodes arguments, Nodes controlDependencies = {});
  static Ref<QRNFunctionStitchingNode> earlyReturn(Ref<QRNFunctionStitchingNode> condition);

  Kind kind() const { return kind_; }
  uint64_t bindIndex() const { return bindIndex_; }
  uint64_t byteOffset() const { return byteOffset_; }
  bool dereferenced() const { return dereferenced_; }
  const std::string& name() const { return name_; }  // name of the function
  const Nodes& arguments() const { return arguments_; }
  const Nodes& controlDependencies() const { return controlDependencies_; }

 private:
  static Ref<QRNFunctionStitchingNode> input(Kind, uint64_t bindIndex);
  Kind kind_ = Texture;
  bool dereferenced_ = false;
  uint64_t bindIndex_ = 0, byteOffset_ = 0;
  std::string name_;
  Nodes arguments_, controlDependencies_;
};

// Every node that is a call, in the order in which they run.
struct QRNFunctionStitchingGraph {
  std::string functionName;
  QRNFunctionStitchingNode::Nodes nodes;
};

struct QRNStitchedLibraryDescriptor {
  std::vector<QRNFunctionStitchingGraph> functionGraphs;
  std::vector<Ref<QRNFunction>> functions;  // the functions that the nodes refer to by name
  std::vector<Ref<QRNBinaryArchive>> binaryArchives;
  uint32_t options = 0;
};

// The older form of graphs: one record for each call, in order, with one record for each argument.
struct QRNImageFilterArgumentInfo {
  enum Kind : uint64_t {
    Texture2D = 0,
    Texture2DWrite = 1,
    Sampler = 2,
    Buffer = 3,
    ThreadPositionInGrid = 4,
    FunctionOutput = 5,  // the output of the call with that index
    ThreadPositionInThreadgroup = 6,
    Imageblock = 7,
  };
  uint64_t kind = 0, index = 0, offset = 0;
};
struct QRNImageFilterFunctionInfo {
  uint8_t earlyOut = 0;  // the thread ends when the result is true
  uint64_t argumentCount = 0;
  const QRNImageFilterArgumentInfo* arguments = nullptr;
};
