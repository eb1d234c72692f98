// Writes a graph in the DOT language, for Graphviz to lay out. Of several graphs only the last is written.
#pragma once
#include <sstream>

#include "graphviz/renderer.h"

class DOTRenderer final : public VLPWRenderer {
 public:
  DOTRenderer() : VLPWRenderer(".dot") { needsLayout = false; }
  bool setCanvas(uint32_t, uint32_t) override;  // false if no file is set
  void drawNode(const PWNode&) override;
  void drawEdge(const PWEdge&, std::span<const LXPoint>) override;
  void flushRender() override;

 private:
  std::ostringstream stream_;
};
