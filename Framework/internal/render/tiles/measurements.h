// Processors that measure an image, such as a histogram, read all of it before anything can use the result. Several in
// one graph, such as the passes of a search for the main colours, would keep the image in memory for one another. If
// memory is short, each is rendered by itself instead, in parts that fit.
#pragma once
#include "render/textures/stored-picture.h"

namespace VL {

class ProcessorNode;

class Measurements {
 public:
  Measurements() = default;
  Measurements(const Measurements&) = delete;
  ~Measurements();  // restores the graph, because the context keeps it

  // Renders the measurements below the root that would keep too much, and replaces them in the graph by their results.
  void make(const Ref<Context>&, Node* root, const OutputRequest&);

  // One task for each measurement; the last one may have failed.
  const std::vector<Ref<RenderTask>>& tasks() const { return tasks_; }
  bool failed() const { return !tasks_.empty() && !tasks_.back()->error().empty(); }

 private:
  Ref<Node> result_of(const Ref<Context>&, ProcessorNode&, OutputRequest);

  struct Place {
    Node* reader;
    int32_t input;
    Ref<Node> measurement;
  };
  std::vector<Place> places_;
  std::vector<Ref<RenderTask>> tasks_;
};

}  // namespace VL
