// Images that change no pixels, but tell the render how to treat them.
#pragma once
#include "Basework/Dictionary.h"
#include "core/modes.h"
#include "image/value-image.h"

namespace VL {

// Sets how the image is sampled.
class SampleModeImage final : public SameColorsImage<Type::SampleModeImage, SampleMode> {
 public:
  SampleModeImage(Ref<Image> child, SampleMode);
  static Ref<Image> append_and_unref(Ref<Image> image, SampleMode mode) {
    return make<SampleModeImage>(std::move(image), mode);
  }
  SampleMode mode() const { return value_; }

  LXRect roi_of_child(const LXRect&, int32_t) const override;
  LXRect extent() const override;
  LXRect extent_unclamped() const override;
  bool alpha_one() const override { return false; }
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
  LeastAlpha least_alpha_by(const LXRect&) const override { return {}; }
};

// Replaces the image's properties, or what is known of its brightness. The pixels stay as they are.
class SetPropsImage final : public ImageWithChild, InstanceCounted<Type::SetPropsImage> {
 public:
  static constexpr Type kType = Type::SetPropsImage;
  SetPropsImage(Ref<Image> child, Ref<BWDictionary> properties)
      : ImageWithChild(std::move(child)), properties_(std::move(properties)) {
    described_ = nullptr;
    make_digests();
  }
  SetPropsImage(Ref<Image> child, const BrightLight& light, float headroom) : ImageWithChild(std::move(child)) {
    brightLight_ = light;
    headroom_ = headroom;
    make_digests();
  }

  Type type() const override { return kType; }
  PixelFormat output_format() const override { return childFormat_; }
  BWDictionary* properties() const override { return described_ ? Image::properties() : properties_.get(); }
  LXColorSpace* colorspace() const override { return childSpace_; }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const override { return child; }

 private:
  const Ref<BWDictionary> properties_;
};

// Stores its child in an intermediate.
class NoopImage final : public ImageWithChild, InstanceCounted<Type::NoopImage> {
 public:
  static constexpr Type kType = Type::NoopImage;
  // `cached`: whether the intermediate is kept for later renders; Unknown leaves that to the cache. `whole`: stores the
  // whole extent, whatever region is requested.
  NoopImage(Ref<Image> child, Trilean cached, bool whole);
  ~NoopImage() override;

  Type type() const override { return kType; }
  PixelFormat output_format() const override { return childFormat_; }
  LXColorSpace* colorspace() const override { return childSpace_; }
  LXRect region_of_child(const LXRect&, int32_t) const override;
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
  bool restore_resources(Node&) const override;

 private:
  const Trilean cached_ = Trilean::Unknown;
  const bool whole_ = false;
};

}  // namespace VL
