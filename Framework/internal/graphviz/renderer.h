// Base class of renderers that write graphs to a file. Set the file and title first, then render one or more graphs,
// and flush once at the end. All nodes must be VLPWNodes.
#pragma once
#include <string>

#include "Plotwork/Graph.h"

class VLPWRenderer : public PWRenderer {
 public:
  void setFileURL(const std::string& path) { file_ = path.empty() ? "" : path + extension_; }
  void setFileTitle(std::string title) { title_ = std::move(title); }
  virtual void flushRender() = 0;

 protected:
  explicit VLPWRenderer(const char* extension) : extension_(extension) {}

  std::string file_, title_;  // without a file, the output stays in memory

 private:
  const char* const extension_;
};
