#pragma once
#include "Basework/Object.h"

// An affine transform as an object: (x, y) becomes (m11·x + m21·y + tX, m12·x + m22·y + tY).
class BWAffineTransform : public BWObject {
  BW_CLASS(BWAffineTransform)
  struct Struct {
    double m11 = 1, m12 = 0, m21 = 0, m22 = 1, tX = 0, tY = 0;
    bool operator==(const Struct&) const = default;
  };
  BWAffineTransform() = default;
  explicit BWAffineTransform(const Struct& m) : m_(m) {}
  // Converts from and to the graphics layer's structure, or any other with the same members.
  template <class T>
    requires requires(T t) { t.a, t.b, t.c, t.d, t.tx, t.ty; }
  static Ref<BWAffineTransform> box(const T& t) {
    return make<BWAffineTransform>(Struct{t.a, t.b, t.c, t.d, t.tx, t.ty});
  }
  template <class T>
    requires requires(T t) { t.a, t.b, t.c, t.d, t.tx, t.ty; }
  T transform() const {
    return {m_.m11, m_.m12, m_.m21, m_.m22, m_.tX, m_.tY};
  }
  const Struct& transformStruct() const { return m_; }
  // Reads a BWAffineTransform, a transform in a BWValue, or an array of six numbers; nil is the identity. False, with
  // nothing written, for anything else.
  static bool fromObject(const BWObject*, Struct&);

  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override { return std::hash<double>{}(m_.m11 + 3 * m_.tX); }
  std::string description() const override;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  Struct m_;
};
