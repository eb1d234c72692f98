// A colour with its colour space, for kernels that get it converted to the context's working space.
#pragma once
#include "core/object.h"
#include "values/vector.h"

class LXColor;
class LXColorSpace;

namespace VL {

class Color final : public Object, InstanceCounted<Type::Color> {
 public:
  static constexpr Type kType = Type::Color;
  Color(float red, float green, float blue, float alpha);  // sRGB
  explicit Color(const Ref<LXColor>&);                     // keeps gray and RGB spaces; others are converted to sRGB

  Type type() const override { return kType; }
  std::string description() const override;
  void print(FILE*, int indent) const override;

  bool isEmpty() const { return r == 0 && g == 0 && b == 0 && a == 0; }
  bool isExtended() const;
  bool isSameInAllSpaces() const;  // true for black, white and transparent
  // The premultiplied colour in a context's working space.
  Ref<Vector> vector_in_workingspace(const LXColorSpace* workingSpace) const;

  float r = 0, g = 0, b = 0, a = 0;  // not premultiplied
  Ref<LXColorSpace> colorSpace;      // nil: sRGB

 private:
  ~Color() override;
};

}  // namespace VL
