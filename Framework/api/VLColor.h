#pragma once
#include <mutex>

#include "Lattix/Color.h"

// An immutable colour in a colour space of its own. Without a space, components are sRGB.
class VLColor : public BWObject {
  BW_CLASS(VLColor)
  VLColor();  // transparent
  static Ref<VLColor> colorWithLXColor(const Ref<LXColor>&);
  static Ref<VLColor> colorWithRed(double r, double g, double b, double a = 1);
  // Nil if the space is not an RGB space.
  static Ref<VLColor> colorWithRed(double r, double g, double b, double a, const Ref<LXColorSpace>&);
  static Ref<VLColor> colorWithRed(double r, double g, double b, const Ref<LXColorSpace>& space) {
    return colorWithRed(r, g, b, 1, space);
  }
  // Reads a text such as "1 0 0 0.5", also with a bracket before it. Three numbers are an opaque colour, two a gray and
  // alpha, one a gray.
  static Ref<VLColor> colorWithString(std::string_view text);

  static const Ref<VLColor>& blackColor();
  static const Ref<VLColor>& whiteColor();
  static const Ref<VLColor>& grayColor();
  static const Ref<VLColor>& redColor();
  static const Ref<VLColor>& greenColor();
  static const Ref<VLColor>& blueColor();
  static const Ref<VLColor>& cyanColor();
  static const Ref<VLColor>& magentaColor();
  static const Ref<VLColor>& yellowColor();
  static const Ref<VLColor>& clearColor();

  const Ref<LXColor>& lxColor() const { return color_; }
  Ref<LXColorSpace> colorSpace() const { return color_->colorSpace(); }
  size_t numberOfComponents() const { return color_->components().size(); }  // including alpha
  const double* components() const { return color_->components().data(); }
  // The colour itself if its space is an RGB space, or else the same colour in sRGB.
  const Ref<LXColor>& rgbColor() const;
  double red() const { return component(0); }
  double green() const { return component(1); }
  double blue() const { return component(2); }
  double alpha() const { return LXColorGetAlpha(color_); }
  std::string stringRepresentation() const;  // red, green, blue and alpha

  std::string description() const override;
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;  // stores sRGB components as floats
  bool initWithCoder(BWCoder&) override;

 private:
  explicit VLColor(Ref<LXColor> c) : color_(std::move(c)) {}
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  double component(size_t i) const;
  Ref<LXColor> color_;
  mutable std::once_flag converted_;
  mutable Ref<LXColor> rgb_;
};
