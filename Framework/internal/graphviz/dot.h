// The last graph in the DOT language, for Graphviz to lay out.
#pragma once
#include <fstream>

#include "graphviz/renderer.h"

class DOTRenderer final : public VLPWRenderer {
 public:
  DOTRenderer() : VLPWRenderer(".dot") { needsLayout = false; }
  bool setCanvas(uint32_t, uint32_t) override;  // false when the file can't be opened
  void drawNode(const PWNode&) override;
  void drawEdge(const PWEdge&, std::span<const LXPoint>) override;
  void flushRender() override;

 private:
  std::ofstream stream_;
};
