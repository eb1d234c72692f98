// The sources of recipes: images whose pixels exist, and how each becomes a node that a context can read.
#pragma once
#include <functional>

#include "graph/nodes/sources/leaf-node.h"
#include "image/image.h"

namespace VL {

class RasterImage : public Image {
 public:
  static constexpr TypeRole kRole = TypeRole::Source;
  int32_t child_count() const final { return 0; }
  Image* child(int32_t) const final { return nullptr; }
  LXRect extent() const final { return modes_.edge == EdgeMode::Black ? extent_unclamped() : LXRectInfinite; }
  LXRect extent_unclamped() const final;
  const SourceModes& modes() const { return modes_; }
  bool alpha_one() const override { return modes_.alpha == AlphaMode::Opaque; }
  PixelFormat output_format() const override { return format_; }
  ISize size() const { return size_; }
  LXColorSpace* colorspace() const override { return nullptr; }
  BWDictionary* properties() const final { return properties_.get(); }

  // Depth data and mattes, which the public interface sets right after construction.
  BWObject* rqdepthdata() const final { return depthData_.get(); }
  BWObject* rqmatte() const final { return portraitMatte_.get(); }
  BWObject* ssmatte() const final { return segmentationMatte_.get(); }
  void set_rqdepthdata(Ref<BWObject> o) { depthData_ = std::move(o); }
  void set_rqmatte(Ref<BWObject> o) { portraitMatte_ = std::move(o); }
  void set_ssmatte(Ref<BWObject> o) { segmentationMatte_ = std::move(o); }
  // Whether the recipe applies the file's orientation to this source. Its pixels are as stored, but its properties no
  // longer tell the orientation.
  bool is_turned_upright() const { return isTurnedUpright_; }
  void set_turned_upright(bool is) { isTurnedUpright_ = is; }

  // A source without a content digest is equal to no other.
  void add_args_to_hash(XXHashHelper&) const override;
  void add_delivery_to_hash(XXHashHelper&) const override;

 protected:
  RasterImage(ImageLeafContentDigest, ISize, PixelFormat, const SourceModes&, float headroom, Ref<BWDictionary>);
  ~RasterImage() override;
  // What tells sources without a content digest apart.
  void add_identity_to_hash(XXHashHelper& hash) const override;

  using MakeLeaf = std::function<Ref<Node>(PixelFormat requested, const SourceModes&)>;
  // Returns the nodes that read the source in the given format: the leaf, and if needed conversion, swizzle, an
  // intermediate for linear sampling, alpha, Y'CbCr conversion and a crop. `leaf` creates the leaf node; it gets the
  // format of its surfaces and how they are read. If the context can't read the format, logs that and returns an empty
  // node.
  Ref<Node> read_with(Context&, const RegionMap&, PixelFormat, const MakeLeaf& leaf) const;
  // Whether the leaf's edge must be cut off, and the leaf's own edge mode.
  bool must_crop(const Context&, const RegionMap&, bool transparentOutside, EdgeMode&) const;

  static float headroom_or_default(float headroom, PixelFormat);  // 1 for formats without values above 1

  const ImageLeafContentDigest contentDigest_;
  const ISize size_;
  const PixelFormat format_;
  const SourceModes modes_;
  int32_t yccMatrix_ = 0;  // 601, 709, 240 or 2020; 0 if the source isn't Y'CbCr

 private:
  const Ref<BWDictionary> properties_;
  Ref<BWObject> depthData_, portraitMatte_, segmentationMatte_;
  bool isTurnedUpright_ = false;
};

}  // namespace VL
