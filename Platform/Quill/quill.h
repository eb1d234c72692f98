// The compiler as its callers know it: plain functions over handles.
#pragma once
#include <cstdint>

namespace quill {
class Pool;
struct PoolKernel;
struct FilterGraph;
struct GraphNode;
}  // namespace quill

// One message of the compiler. The caller frees the record with free(); the text lies in the same block.
struct quill_filter_diagnostic {
  uint32_t kind;    // 0 note, 1 remark, 2 warning, 4 error, 8 fatal error
  uint32_t line;    // counted from 1
  uint32_t column;  // counted from 1
  uint32_t offset;
  const char* text;
};

using quill_kernelpool = quill::Pool;
using quill_kernel = quill::PoolKernel;  // belongs to its pool, as do all texts that are returned

quill_kernelpool* quill_filter_kernelpool_createPool();
void quill_filter_kernelpool_destroyPool(quill_kernelpool* pool);
// Compile a text into the pool; a library's functions are not kernels and are left out of printed kernels.
void quill_filter_kernelpool_addString(quill_kernelpool* pool, const char* text);
void quill_filter_kernelpool_addLibrary(quill_kernelpool* pool, const char* text);

int quill_filter_kernelpool_getNumDiagnostics(const quill_kernelpool* pool);
quill_filter_diagnostic* quill_filter_kernelpool_getDiagnosticByIdx(const quill_kernelpool* pool, int index);

// Kernels without errors, in the order of their texts.
int quill_filter_kernelpool_getNumKernels(const quill_kernelpool* pool);
const quill_kernel* quill_filter_kernelpool_getKernelByIdx(const quill_kernelpool* pool, int index);
const char* quill_filter_kernelpool_getKernelName(const quill_kernel* kernel);
const char* quill_filter_kernelpool_getPrintedKernel(const quill_kernel* kernel);
int quill_filter_kernelpool_getKernelKind(const quill_kernel* kernel);  // 0 general, 1 warp, 2 colour
int quill_filter_kernelpool_getKernelReturnType(const quill_kernel* kernel);
bool quill_filter_kernelpool_isPositionInvariant(const quill_kernel* kernel);
// Whether the kernel writes pixels by itself, besides the one that it may return.
bool quill_filter_kernelpool_writesPixels(const quill_kernel* kernel);
bool quill_filter_kernelpool_preservesAlpha(const quill_kernel* kernel);

int quill_filter_kernelpool_getNumKernelParameters(const quill_kernel* kernel);
const char* quill_filter_kernelpool_getParamName(const quill_kernel* kernel, int index);
int quill_filter_kernelpool_getParamType(const quill_kernel* kernel, int index);

int quill_filter_kernelpool_getNumKernelAttributes(const quill_kernel* kernel);
const char* quill_filter_kernelpool_getAttributeKeyword(const quill_kernel* kernel, int index);
bool quill_filter_kernelpool_hasAttributeParameters(const quill_kernel* kernel, int index);
const char* quill_filter_kernelpool_getAttributeParameters(const quill_kernel* kernel, int index);

// The program of one pass as a graph of kernels. Nodes and texts belong to the graph.
using quill_graph = quill::FilterGraph;
using quill_node = quill::GraphNode;

quill_graph* quill_filter_createGraph();
void quill_filter_destroyGraph(quill_graph* graph);

// Create a node that calls a function: the last one of the text, which is in the kernel language.
quill_node* quill_filter_createKernel(quill_graph* graph, const char* text);
quill_node* quill_filter_createCoordinateTransform(quill_graph* graph, const char* text);
quill_node* quill_filter_createSampleTransform(quill_graph* graph, const char* text);
// The inputs of the program, in the order in which they are created.
quill_node* quill_filter_createUniform(quill_graph* graph, int index, int typeCode);
quill_node* quill_filter_createTransformMatrix(quill_graph* graph, int index);
quill_node* quill_filter_createSampler(quill_graph* graph, int index, bool half);
quill_node* quill_filter_createImage(quill_graph* graph, int index, bool half);
// The position of the pixel, and a change of it: what continues from there is computed at the new position.
quill_node* quill_filter_createUsePosition(quill_graph* graph);
quill_node* quill_filter_createPositionUpdate(quill_graph* graph);
void quill_filter_setPositionUpdatePosition(quill_node* update, quill_node* position);
void quill_filter_setPositionUpdateContinuation(quill_node* update, quill_node* continuation);

void quill_filter_addChild(quill_graph* graph, quill_node* parent, quill_node* child);
void quill_filter_assignRoot(quill_graph* graph, quill_node* root);
void quill_filter_addLibraryFunction(quill_graph* graph, const char* text);

void quill_filter_setSamplerNeedsSRGBToLinear(quill_graph* graph);
// A swizzle such as ".bgra", which is appended to the colour.
void quill_filter_setSamplerSwizzleMask(quill_graph* graph, const char* mask);
void quill_filter_setSamplerSwizzleMacro(quill_graph* graph, const char* macro);  // an expression of the colour `s`
// The root's kernel writes the destination by the functions of the standard library, and its result isn't used.
void quill_filter_setKernelWritesDestination(quill_graph* graph);
// OpenGL: images and their transforms are elements of the samplers' arrays.
void quill_filter_setImagesInArrays(quill_graph* graph);
void quill_filter_setMainEntryPointName(quill_graph* graph, const char* name);

void quill_filter_parseNodesInGraph(quill_graph* graph);
void quill_filter_synthesizeMainInGraphOfType(quill_graph* graph, int type);  // 0 OpenGL, 1 OpenCL, 2 Quarn
void quill_filter_dumpGraph(const quill_graph* graph);
void quill_filter_printGraph(const quill_graph* graph);
// The program's text, or null when a node's text is wrong or the nodes do not fit together. Bit 0 of the options
// declares its functions inline.
const char* quill_filter_getStringForGraphWithOptions(quill_graph* graph, uint32_t options);
