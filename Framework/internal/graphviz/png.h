// The last graph as a bitmap, with two pixels to a point unless it is very large.
#pragma once
#include "Lattix/Image.h"
#include "graphviz/drawing.h"

class PNGRenderer final : public LXRenderer {
 public:
  PNGRenderer() : LXRenderer(".png") {}
  void flushRender() override;
  Ref<LXImage> lximage() const;  // nil before the first graph
};
