// What makes a file of graphs whose nodes are all VLPWNodes. It gets its file and title first, then one graph or more,
// and is flushed once at the end.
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

  std::string file_, title_;  // no file: the output stays in memory

 private:
  const char* const extension_;
};
