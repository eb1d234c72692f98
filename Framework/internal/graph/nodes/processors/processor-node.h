// Runs code that isn't a kernel: an application's or the library's own, which gets whole inputs and writes a whole
// output.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "Plexa/Plexa.h"
#include "graph/node.h"
#include "graph/nodes/processors/processor-reading.h"

class QKBUnaryImageKernel;

namespace VL {

class TileTask;

// A rectangle of pixels that a processor reads or writes.
struct ProcessorPixels {
  Ref<Plexa> surface;
  Texture texture;
  NodeContentDigest digest = 0;
  LXRect region = LXRectNull;
  ProcessorReading reading{};  // how input 0 is read
  LXRect part = LXRectNull;    // what was requested; the region may be larger
  ProcessorWriting writing{};  // how the output is written
};

struct ProcessorCall {
  std::vector<ProcessorPixels> inputs;
  ProcessorPixels output;
  int32_t roiTileIndex;
  Context& context;
  TileTask* task;  // keeps the processor's errors
};

// What a processor does, and its properties. Entries for inputs are missing if none were given.
struct Processor {
  // The rectangles of an input that are read for a rectangle of the output; without it, that same rectangle.
  using Regions = std::function<std::vector<LXRect>(int32_t input, const LXRect& output)>;
  using Callback = std::function<void(const ProcessorCall&)>;
  // The sides of parts: large ones need few passes, small ones little memory.
  static constexpr double kLargestPart = 4096, kSmallestPart = 128;

  std::string name;
  ProcessorArgumentsDigest argumentsDigest = 0;  // 0: not known, so that its results are not shared
  bool hasEffects = false;                       // each render runs it, whatever the caches hold
  Regions regions;
  Callback callback;

  std::vector<PixelFormat> inputFormats;  // Nil: any
  std::vector<bool> inputsAllowSRGB;      // may come as sRGB-encoded textures
  PixelFormat outputFormat = kVLFormatNil;
  bool outputAllowsSRGB = false;
  bool alphaOne = false;
  bool allowsCompressed = false, canOutputLossyCompressed = false;
  bool canReduceOutputChannels = false;  // writes as few channels as input 0 has
  bool allowsPartialOutputRegion = true;
  bool synchronizeInputs = false;  // inputs must be complete before it starts
  // Can process the region of input 0 in parts, one after the other, and combine the results. So a large image is never
  // in memory as a whole.
  bool joinsParts = false;
  double partSide = kLargestPart;
  // Only for the library's own processors. `readsSources`: takes input 0 in any format unless it names one, and reads
  // sources directly. `suppliesEdges`: needs no pixels from outside that input's edges.
  bool readsSources = false, suppliesEdges = false;
  ProcessorReading reading;  // how input 0 is read in a render graph
  // Returns the kernel that does all of the work, if it is only one.
  std::function<Ref<QKBUnaryImageKernel>()> bankKernel;

  PixelFormat inputFormat(size_t i) const { return i < inputFormats.size() ? inputFormats[i] : kVLFormatNil; }
  bool inputAllowsSRGB(size_t i) const { return i < inputsAllowSRGB.size() && inputsAllowSRGB[i]; }
  void add_to_hash(XXHashHelper&) const;  // all but its callbacks and the reading
  // The regions that are read of an input, and their union.
  LXRectArray regions_of(int32_t input, const LXRect& output) const;
  LXRect region_of(int32_t input, const LXRect& output) const;
  LXRectArray parts_of(int32_t input, const LXRect& output) const;  // the regions in the input's own coordinates
};

// The rendered pixels of an input. Sources have none: they are asked for the rectangle.
struct ProcessorInput {
  Ref<Plexa> surface;
  Texture texture;
  LXRect rect = LXRectNull;
};

class ProcessorNode : public NodeWithChildren, InstanceCounted<Type::ProcessorNode> {
 public:
  static constexpr Type kType = Type::ProcessorNode;
  // Removes clamps and crops right above an input if the processor reads none of the pixels that they change. Formats
  // that are not given become the working format.
  static Ref<Node> append_to_tree(std::vector<Ref<Node>> inputs, Processor, const LXRect& extent, PixelFormat working);
  ProcessorNode(std::vector<Ref<Node>> inputs, Processor, const LXRect& extent, PixelFormat working);
  // The node as a processor, convert nodes included; null when it is none.
  static const ProcessorNode* from(const Node* n) {
    return n && (n->type() == Type::ProcessorNode || n->type() == Type::ConvertNode)
               ? static_cast<const ProcessorNode*>(n)
               : nullptr;
  }
  static ProcessorNode* from(Node* n) { return const_cast<ProcessorNode*>(from(static_cast<const Node*>(n))); }

  const Processor& processor() const { return processor_; }
  bool allows_partial_output() const { return processor_.allowsPartialOutputRegion; }
  // Whether all of the extent is computed, whatever part is read.
  bool makes_whole_extent() const { return !allows_partial_output() && !LXRectIsInfinite(extent_); }
  void set_callback(Processor::Callback c) { processor_.callback = std::move(c); }
  void set_roi_callback(Processor::Regions r) { processor_.regions = std::move(r); }
  void set_part_side(double side) { processor_.partSide = side; }
  virtual bool is_flipped() const { return true; }
  // Computes a rectangle of the output, in the surface or the texture. The processor reports errors on the tile task.
  virtual void render(TileTask*, Context&, const std::vector<ProcessorInput>&, const Ref<Plexa>& surface,
                      const Texture&, const LXRect&, int32_t roiTileIndex);

  Type type() const override { return kType; }
  std::string description() const override { return processor_.name; }
  LXRect roi_of_child(const LXRect& r, int32_t i) const override { return processor_.region_of(i, r); }
  LXRectArray regions_of_child(const LXRect&, int32_t i) const override;
  void add_args_to_hash(XXHashHelper&, uint64_t frame) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  LXRect extent() const override { return extent_; }
  LXRect extent_unclamped() const override { return extent_; }
  void release_resources() override;
  bool may_be_extended_range() const override { return true; }
  bool alpha_one() const override { return processor_.alphaOne || output_is_rg() || output_is_r(); }
  bool output_is_rg() const override;
  bool output_is_r() const override;
  bool output_is_luma() const override;
  int32_t output_depth() const override;
  PixelFormat output_format() const override { return processor_.outputFormat; }

 private:
  const Node* channels_of() const;

  Processor processor_;
  const LXRect extent_;
};

}  // namespace VL
