// Colour management in recipes.
#pragma once
#include "Lattix/ColorSpace.h"
#include "image/image.h"

namespace VL {

// Converts between a colour space and the working space of whichever context renders it.
class ColorMatchImage final : public ImageWithChild, InstanceCounted<Type::ColorMatchImage> {
 public:
  static constexpr Type kType = Type::ColorMatchImage;
  // Converts from the working space.
  static Ref<ColorMatchImage> toSpace(Ref<Image> child, Ref<LXColorSpace> output);
  // Convert into the working space. HDR sources can be tone-mapped: to white, or to a headroom above 1.
  static Ref<ColorMatchImage> fromSpace(Ref<Image> child, Ref<LXColorSpace> source, bool toneMapToSDR = false);
  static Ref<ColorMatchImage> fromSpaceToHeadroom(Ref<Image> child, Ref<LXColorSpace> source, float headroom);
  // Tone-maps to white for an SDR output, and keeps all colours within that output's gamut.
  static Ref<ColorMatchImage> fromSpaceForOutput(Ref<Image> child, Ref<LXColorSpace> source,
                                                 const LXColorSpace& output);
  static Ref<Image> append_and_unref(Ref<Image> image, Ref<LXColorSpace> source, bool toneMapToSDR) {
    return fromSpace(std::move(image), std::move(source), toneMapToSDR);
  }

  const Ref<LXColorSpace> source, destination;  // null: the working space
  const bool toneMap;
  const float targetHeadroom;     // 0: none
  const Ref<LXColorSpace> gamut;  // the linear space to whose gamut tone-mapped colours are limited
  bool fromWorkingSpace() const { return !source; }
  bool toWorkingSpace() const { return !destination; }

  Type type() const override { return kType; }
  LXColorSpace* colorspace() const override;
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;

 private:
  ColorMatchImage(Ref<Image> child, Ref<LXColorSpace> source, Ref<LXColorSpace> destination, bool toneMap,
                  float headroom, Ref<LXColorSpace> gamut);
  void follow_light();

  float brightest_ = 0;  // the peak that tone mapping starts from; 1 is white
};

// Declares the colour space of its child, and converts nothing.
class TagColorSpaceImage final : public ImageWithChild, InstanceCounted<Type::TagColorSpaceImage> {
 public:
  static constexpr Type kType = Type::TagColorSpaceImage;
  TagColorSpaceImage(Ref<Image> child, Ref<LXColorSpace>);

  Type type() const override { return kType; }
  LXColorSpace* colorspace() const override { return space_.get(); }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const override { return child; }

 private:
  const Ref<LXColorSpace> space_;
};

}  // namespace VL
