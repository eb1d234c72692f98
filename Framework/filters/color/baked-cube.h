#pragma once
#include "Velorin/VLFilter.h"

// All that a filter does to colours as one look-up in a cube, which serves every image until another input changes.
// For filters with "inputImage", "inputUseCube" and "inputUseCubeColorSpace".
class BakedCube {
 public:
  // The entries along an edge for an "inputUseCube" and the setting that can stand in for it; 0 for no cube.
  static int dimension(int asked, int setting);

  void inputChanged(std::string_view key);
  Ref<VLImage> outputOf(const VLFilter&, int dimension);

 private:
  Ref<VLFilter> lookUp_;
  Ref<VLImage> image_;
};
