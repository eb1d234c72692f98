#pragma once
#include "Velorin/VLFilter.h"

// Applies a chain of colour adjustments, or instead a lookup table (a cube) that is computed from the chain. The cube
// is used until an input other than the image changes. Such filters have "inputImage", "inputUseCube" and
// "inputUseCubeColorSpace".
class ChainOrCube : public VLFilter {
 public:
  void setValue(Any value, std::string_view key) final;
  Ref<VLImage> output() final;

 protected:
  virtual Ref<VLImage> chain() const = 0;
  virtual int cubeSetting() const = 0;  // replaces "inputUseCube", unless one of the two is negative

 private:
  int dimension() const;  // the number of entries along an edge of the cube; 0 if none is used

  Ref<VLFilter> lookUp_;
  Ref<VLImage> image_;
};
