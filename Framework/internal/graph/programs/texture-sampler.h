// How a program samples the texture of an input: which one, by which transform, and in which modes.
#pragma once
#include "core/geometry.h"
#include "core/modes.h"
#include "core/object.h"

namespace VL {

class Context;
class Node;

class TextureSampler final : public Object, InstanceCounted<Type::TextureSampler> {
 public:
  static constexpr Type kType = Type::TextureSampler;
  TextureSampler(Ref<Node>, int32_t index);  // the node's own modes
  // Default and Point stand for the node's own.
  TextureSampler(Ref<Node>, int32_t index, const Affine&, const LXRect&, SampleMode, EdgeMode);

  Type type() const override { return kType; }
  void print(FILE*, int indent) const override;

  // The transform from working coordinates to those of the texture that holds the rectangle; all zero for an empty one.
  Affine transform(const Context&, const LXRect&) const;
  // Sets a source's own modes, and linear and clamped for all others. Without a node nothing changes.
  static void set_sampler_modes_for_texture(const Node*, SampleMode&, EdgeMode&);

  const Ref<Node> node;
  const int32_t index;
  const Affine affine;
  const LXRect rect;
  SampleMode sampleMode = SampleMode::Linear;
  EdgeMode edgeMode = EdgeMode::Clamp;
  bool decodesSRGB = false;  // for intermediates stored with the sRGB curve: it is decoded before interpolation

 private:
  ~TextureSampler() override;
};

}  // namespace VL
