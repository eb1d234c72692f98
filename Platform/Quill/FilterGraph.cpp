// The functions of quill.h that turn a graph into a program.
#include <cstdio>

#include "Quill/Graph.h"
#include "Quill/quill.h"

using quill::GraphNode;
using Kind = GraphNode::Kind;

// The text is kept here so that the string handed out by
// quill_filter_getStringForGraphWithOptions() stays valid until the next such call or the end of
// the graph.
struct quill::FilterGraph {
  Graph graph;
  Target target = Target::GLSL;
  bool good = false;
  std::string text;
};

quill_graph* quill_filter_createGraph() { return new quill::FilterGraph; }
void quill_filter_destroyGraph(quill_graph* g) { delete g; }

// The graph owns its nodes: the pointers returned here and below are valid until it is destroyed,
// and callers don't free them.
quill_node* quill_filter_createKernel(quill_graph* g, const char* text) { return g->graph.add({Kind::Kernel, text}); }
quill_node* quill_filter_createCoordinateTransform(quill_graph* g, const char* text) {
  return g->graph.add({Kind::Coordinate, text});
}
quill_node* quill_filter_createSampleTransform(quill_graph* g, const char* text) {
  return g->graph.add({Kind::SampleTransform, text});
}
quill_node* quill_filter_createUniform(quill_graph* g, int index, int typeCode) {
  return g->graph.add({Kind::Uniform, "", index, quill::typeWithCode(typeCode).plain()});
}
quill_node* quill_filter_createTransformMatrix(quill_graph* g, int index) {
  return g->graph.add({Kind::Matrix, "", index, quill::matrixOf(quill::Base::Float, 3)});
}
quill_node* quill_filter_createSampler(quill_graph* g, int index, bool half) {
  return g->graph.add({Kind::Sampler, "", index, {half ? quill::Base::HalfSampler : quill::Base::Sampler}});
}
quill_node* quill_filter_createImage(quill_graph* g, int index, bool half) {
  return g->graph.add({Kind::Image, "", index, {half ? quill::Base::HalfSampler2D : quill::Base::Sampler2D}});
}
quill_node* quill_filter_createUsePosition(quill_graph* g) { return g->graph.add({Kind::Position}); }
quill_node* quill_filter_createPositionUpdate(quill_graph* g) {
  // Both slots exist from the start, as null, so the two setters below can be called in either
  // order.
  return g->graph.add({Kind::PositionUpdate, "", 0, {}, {nullptr, nullptr}});
}
void quill_filter_setPositionUpdatePosition(quill_node* update, quill_node* position) {
  update->children[0] = position;
}
void quill_filter_setPositionUpdateContinuation(quill_node* update, quill_node* next) { update->children[1] = next; }

// For a node with a function, the order of the calls is the order of its arguments. A null parent
// or child is skipped.
void quill_filter_addChild(quill_graph*, quill_node* parent, quill_node* child) {
  if (parent && child) parent->children.push_back(child);
}
void quill_filter_assignRoot(quill_graph* g, quill_node* root) { g->graph.root = root; }
void quill_filter_addLibraryFunction(quill_graph* g, const char* text) { g->graph.addLibrary(text); }

void quill_filter_setSamplerNeedsSRGBToLinear(quill_graph* g) { g->graph.sampled.srgbToLinear = true; }
// Puts the mask after 's', so '.bgra' gives 's.bgra'. The macro below sets the same field, so the
// later call wins.
void quill_filter_setSamplerSwizzleMask(quill_graph* g, const char* mask) {
  g->graph.sampled.expression = std::string("s") + mask;
}
void quill_filter_setSamplerSwizzleMacro(quill_graph* g, const char* macro) { g->graph.sampled.expression = macro; }
void quill_filter_setKernelWritesDestination(quill_graph* g) { g->graph.writesDestination = true; }
void quill_filter_setImagesInArrays(quill_graph* g) { g->graph.imagesInArrays = true; }
void quill_filter_setMainEntryPointName(quill_graph* g, const char* name) { g->graph.entryPoint = name; }

// Has to run before the text is asked for: good is false until then, and no text comes out.
void quill_filter_parseNodesInGraph(quill_graph* g) { g->good = g->graph.parse(); }
void quill_filter_synthesizeMainInGraphOfType(quill_graph* g, int type) {
  static constexpr quill::Target kTargets[] = {quill::Target::GLSL, quill::Target::OpenCL, quill::Target::Quarn};
  // 0 is GLSL, 1 OpenCL and 2 Quarn; another number leaves the target as it was, which is GLSL at
  // first.
  if (type >= 0 && type < 3) g->target = kTargets[type];
}

void quill_filter_dumpGraph(const quill_graph* g) {
  std::string text;
  g->graph.describe(g->graph.root, 0, text);
  std::fputs(text.c_str(), stderr);
}
void quill_filter_printGraph(const quill_graph* g) { quill_filter_dumpGraph(g); }

const char* quill_filter_getStringForGraphWithOptions(quill_graph* g, uint32_t options) {
  // Bit 0 of the options becomes inlineFunctions and the other bits are ignored. The caller gets
  // null when parsing failed or hasn't run, or when the graph can't be a program.
  g->text = g->good ? g->graph.print(g->target, options & 1) : "";
  return g->text.empty() ? nullptr : g->text.c_str();
}
