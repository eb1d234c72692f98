#pragma once
#include "Velorin/VLFilter.h"

// A chain of steps on colours, or one look-up in a cube that stands in for them and serves every image until another
// input changes. Such filters have "inputImage", "inputUseCube" and "inputUseCubeColorSpace".
class ChainOrCube : public VLFilter {
 public:
  void setValue(Any value, std::string_view key) final;
  Ref<VLImage> output() final;

 protected:
  virtual Ref<VLImage> chain() const = 0;
  virtual int cubeSetting() const = 0;  // can stand in for "inputUseCube"; below 0 it doesn't

 private:
  int dimension() const;  // the entries along an edge; 0 for no cube

  Ref<VLFilter> lookUp_;
  Ref<VLImage> image_;
};
