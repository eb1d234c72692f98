// Draws the last graph as a bitmap, with two pixels for each point unless that is too large.
#pragma once
#include "Lattix/Image.h"
#include "graphviz/drawing.h"

class PNGRenderer final : public LXRenderer {
 public:
  PNGRenderer() : LXRenderer(".png") {}
  void flushRender() override;
  Ref<LXImage> lximage() const;  // nil before the first graph
};
