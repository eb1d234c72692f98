// What measures a picture, as a histogram does, reads all of it before anything can be made of the result. Several in
// one graph, such as the passes of a search for its main colours, would keep the picture for one another. Where memory
// is short, each is made by itself instead, in parts that fit.
#pragma once
#include "render/stored-picture.h"

namespace VL {

class ProcessorNode;

class Measurements {
 public:
  Measurements() = default;
  Measurements(const Measurements&) = delete;
  ~Measurements();  // the graph is as it was, since the context keeps it

  // Makes those below the root that would keep too much. Their results take their place in the graph.
  void make(const Ref<Context>&, Node* root, const OutputRequest&);

  // One for each; the last one may have failed.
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
