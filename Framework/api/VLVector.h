#pragma once
#include <initializer_list>
#include <memory>

#include "Basework/AffineTransform.h"
#include "Lattix/Geometry.h"

// An immutable list of up to 1024 numbers: a position, a rectangle, a row of a matrix. Points and rectangles convert
// implicitly where a Ref<VLVector> is expected.
class VLVector : public BWObject {
  BW_CLASS(VLVector)
  VLVector() = default;
  static Ref<VLVector> vectorWithValues(const double* values, size_t count);  // nil for more than 1024 values
  static Ref<VLVector> vectorWithValues(std::initializer_list<double> values);
  static Ref<VLVector> vectorWithX(double x) { return vectorWithValues({x}); }
  static Ref<VLVector> vectorWithX(double x, double y) { return vectorWithValues({x, y}); }
  static Ref<VLVector> vectorWithX(double x, double y, double z) { return vectorWithValues({x, y, z}); }
  static Ref<VLVector> vectorWithX(double x, double y, double z, double w) { return vectorWithValues({x, y, z, w}); }
  static Ref<VLVector> vectorWithLXPoint(LXPoint);
  static Ref<VLVector> vectorWithLXRect(const LXRect&);
  static Ref<VLVector> vectorWithLXAffineTransform(const LXAffineTransform&);
  // Reads the numbers at the start of a text such as "[1 2.5 3]".
  static Ref<VLVector> vectorWithString(std::string_view text);
  static Ref<VLVector> box(LXPoint p) { return vectorWithLXPoint(p); }
  static Ref<VLVector> box(const LXRect& r) { return vectorWithLXRect(r); }

  size_t count() const { return count_; }
  double valueAtIndex(size_t i) const { return i < count_ ? _values()[i] : 0; }  // 0 past the end
  double X() const { return valueAtIndex(0); }
  double Y() const { return valueAtIndex(1); }
  double Z() const { return valueAtIndex(2); }
  double W() const { return valueAtIndex(3); }
  LXPoint LXPointValue() const { return {X(), Y()}; }
  LXRect LXRectValue() const { return {X(), Y(), Z(), W()}; }
  LXAffineTransform LXAffineTransformValue() const { return {X(), Y(), Z(), W(), valueAtIndex(4), valueAtIndex(5)}; }
  const double* _values() const { return more_ ? more_.get() : few_; }
  std::string stringRepresentation() const { return description(); }

  std::string description() const override;
  bool isEqual(const BWObject& other) const override;  // compares bit for bit: 0 and -0 differ
  uint64_t hash() const override;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;  // stores the numbers as floats
  bool initWithCoder(BWCoder&) override;

 private:
  static constexpr size_t kMost = 1024, kInline = 4;
  bool setValues(const double* values, size_t count);
  size_t count_ = 0;
  double few_[kInline]{};
  std::unique_ptr<double[]> more_;  // holds all values if there are too many for few_
};

// Implicit conversions where any object is expected: {{"inputRectangle", LXRect{0, 0, 5, 5}}}. A transform becomes a
// BWAffineTransform.
inline Ref<BWObject> bwBox(const LXPoint& p) { return VLVector::box(p); }
inline Ref<BWObject> bwBox(const LXRect& r) { return VLVector::box(r); }
inline Ref<BWObject> bwBox(const LXAffineTransform& m) { return BWAffineTransform::box(m); }
