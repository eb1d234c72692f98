// The library's own processors read any format, and know what lies beyond an image's edge. So no program has to copy a
// source for them, or to draw its transparent surroundings.
#pragma once
#include <memory>

#include "core/geometry.h"
#include "core/modes.h"
#include "graph/node.h"

namespace VL {

struct Processor;

// How a processor gets its input from the pixels of a node.
struct ProcessorReading {
  Affine placement;                   // from the node's coordinates to the input's; it moves whole pixels
  LXRect window = LXRectInfinite;     // in the input's coordinates; beyond it the input is transparent
  bool clamped = false;               // beyond the window, its edge is repeated instead
  PixelFormat stored = kVLFormatNil;  // the format of a source that is read directly
  bool srgb = false, opaque = false;  // colours must be decoded; alpha counts as 1
  bool gray = false;                  // the only channel stands for all colours, and alpha counts as 1
  bool srgbUnderAlpha = false;        // colours must be unpremultiplied and decoded
  // Another processor that runs on the node first, in the same pass.
  std::shared_ptr<const Processor> first;

  const ProcessorReading& of_node() const;  // the reading of the first processor in the chain, which reads the node
  // The region of the node that is read for a region of the input; at least one pixel.
  LXRect region_of_node(const LXRect&) const;
  void add_to_hash(XXHashHelper&) const;
};

// The last steps of a processor that fills the destination itself, without a program after it.
struct ProcessorWriting {
  bool srgbUnderAlpha = false;  // encodes the colours, which are unpremultiplied for that
  bool clampsToAlpha = false;
  bool gray = false;  // stores one channel, which stands for all colours
};

// Whether the format has four channels of more than 8 bits; and whether it has only one channel.
bool is_deep_rgba(PixelFormat);
bool has_one_channel(PixelFormat);

// If the node and the two below it unpremultiply, apply the sRGB curve in that direction and premultiply again: the
// lowest of them. Otherwise null.
Node* end_of_srgb_under_alpha(const Node&, Curve);

// How the processor reads its first input, when its result has that extent. If it can read a source directly, `input`
// becomes that source. If it can run another processor in the same pass, `input` becomes that one's input.
ProcessorReading processor_reading(Ref<Node>& input, const Processor&, const LXRect& extent);

}  // namespace VL
