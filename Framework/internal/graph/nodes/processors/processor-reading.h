// The library's own processors read any format, and know what lies beyond a picture's edge. So they need no program to
// copy a source for them, nor one that draws the nothing around it.
#pragma once
#include <memory>

#include "core/geometry.h"
#include "core/modes.h"
#include "graph/node.h"

namespace VL {

struct Processor;

// How the pixels of a node stand for a processor's input.
struct ProcessorReading {
  Affine placement;                   // from the node's coordinates to the input's; it moves whole pixels
  LXRect window = LXRectInfinite;     // in the input's coordinates. Beyond it the input is clear,
  bool clamped = false;               // or repeats the window's edge
  PixelFormat stored = kVLFormatNil;  // of a source that is read as it is
  bool srgb = false, opaque = false;  // its colours are to be decoded; its alpha is to be taken for 1
  bool gray = false;                  // its only channel is to be taken for all colours, and alpha for 1
  bool srgbUnderAlpha = false;        // they are to be decoded too, but divided by alpha for that
  // The input is what another processor makes of the node, in the same pass.
  std::shared_ptr<const Processor> first;

  const ProcessorReading& of_node() const;  // by whichever comes first of all
  // What is read of the node for a region of the input: at least one pixel.
  LXRect region_of_node(const LXRect&) const;
  void add_to_hash(XXHashHelper&) const;
};

// What a processor does to its result in the place of the last program, when it fills the destination itself.
struct ProcessorWriting {
  bool srgbUnderAlpha = false;  // it encodes the colours, divided by alpha for that
  bool clampsToAlpha = false;
  bool gray = false;  // it stores one channel, which is all colours
};

// Whether a pixel is red, green, blue and alpha, each of more than a byte; and whether it is one number.
bool is_deep_rgba(PixelFormat);
bool has_one_channel(PixelFormat);

// Where the node and the two below it apply the sRGB curve in that direction to premultiplied colours: the last of
// them.
Node* end_of_srgb_under_alpha(const Node&, Curve);

// How the processor reads its first input, when its result has that extent. Where it can read a source as it is, the
// node becomes that source. Where it can take in another processor, the node becomes that one's input.
ProcessorReading processor_reading(Ref<Node>& input, const Processor&, const LXRect& extent);

}  // namespace VL
