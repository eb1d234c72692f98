// An operation on one image that is wholly described by one value.
#pragma once
#include "core/hash.h"
#include "image/image.h"

namespace VL {

template <Type N, class V>
class ValueImage : public ImageWithChild, InstanceCounted<N> {
  static_assert(role_of(N) == TypeRole::Image, "The table of types must call this an image.");

 public:
  static constexpr Type kType = N;
  Type type() const final { return N; }
  void add_args_to_hash(XXHashHelper& hash) const final { hash.add(value_); }

 protected:
  // `maySourcePass`: whether the source's pixels may be used as they are. Never for images that compute colours.
  ValueImage(Ref<Image> child, const V& value, bool maySourcePass) : ImageWithChild(std::move(child)), value_(value) {
    sourcePassthrough_ &= maySourcePass;
    make_digests();
  }

  const V value_;
};

// An operation that keeps the colours and their space.
template <Type N, class V>
class SameColorsImage : public ValueImage<N, V> {
 public:
  LXColorSpace* colorspace() const override { return this->childSpace_; }

 protected:
  using ValueImage<N, V>::ValueImage;
};

}  // namespace VL
