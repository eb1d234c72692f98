// Sources that applications supply: images of the 2-D graphics layer, surfaces, and callbacks that provide pixels on
// demand.
#pragma once
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"
#include "graph/nodes/sources/provider-node.h"
#include "image/raster-image.h"

namespace VL {

class LXImageLeaf final : public RasterImage, InstanceCounted<Type::LXImage> {
 public:
  static constexpr Type kType = Type::LXImage;
  // A headroom of 0 is the image's own.
  LXImageLeaf(Ref<LXImage>, float headroom, ImageLeafContentDigest, Ref<BWDictionary> properties, const SourceModes&);

  const Ref<LXImage>& image() const { return image_; }
  bool tileable() const { return static_cast<bool>(image_->imageProvider()); }
  Ref<LXImage> smaller(const Halvings&) const;  // averaged in linear light; nil if it can't be reduced

  Type type() const override { return kType; }
  bool alpha_one() const override { return modes_.alpha == AlphaMode::Opaque || modes_.alpha == AlphaMode::Ignored; }
  Halvings halvings(int32_t most) const;  // the reduction that the image offers, with at most that many
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  ~LXImageLeaf() override;  // its surfaces leave the cache, unless the application keeps the image
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t) const override;
  bool restore_resources(Node&) const override;
  void add_identity_to_hash(XXHashHelper&) const override;

 private:
  // Each size is another content. 0 if the content has no digest.
  ImageLeafContentDigest digest_of_smaller(const Halvings& h) const {
    return contentDigest_ ? contentDigest_ + h.count : 0;
  }

  const Ref<LXImage> image_;
  const Queue fillQueue_;
};

class ProviderImage final : public RasterImage, InstanceCounted<Type::ProviderImage> {
 public:
  static constexpr Type kType = Type::ProviderImage;
  // A Y'CbCr matrix of 0 is the format's usual one.
  ProviderImage(Provider, ImageLeafContentDigest, float headroom, int32_t yccMatrix, Ref<BWDictionary> properties,
                const SourceModes&);

  const PixelMemory& memory() const { return provider_.memory; }

  Type type() const override { return kType; }
  void add_delivery_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  ~ProviderImage() override;  // its surfaces leave the cache
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t) const override;
  bool restore_resources(Node&) const override;

 private:
  Provider provider_;
  const int32_t givenMatrix_;
};

class SurfaceImage final : public RasterImage, InstanceCounted<Type::SurfaceImage> {
 public:
  static constexpr Type kType = Type::SurfaceImage;
  // Headroom and matrix are the surface's own where they are 0.
  SurfaceImage(Ref<Plexa>, ImageLeafContentDigest, PixelFormat, float headroom, int32_t yccMatrix,
               Ref<BWDictionary> properties, const SourceModes&);

  const Ref<Plexa>& surface() const { return surface_; }
  void set_owner(Ref<BWObject> o) { owner_ = std::move(o); }  // kept as long as the image

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t) const override;
  bool restore_resources(Node&) const override;

 private:
  const Ref<Plexa> surface_;
  Ref<BWObject> owner_;
};

}  // namespace VL
