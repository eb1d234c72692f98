// The compiler as its callers know it: plain functions over handles.
#pragma once
#include <cstdint>

namespace quill {
class Pool;
struct PoolKernel;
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
using quill_kernel = quill::PoolKernel;  // belongs to its pool, as do all texts that are answered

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
bool quill_filter_kernelpool_preservesAlpha(const quill_kernel* kernel);

int quill_filter_kernelpool_getNumKernelParameters(const quill_kernel* kernel);
const char* quill_filter_kernelpool_getParamName(const quill_kernel* kernel, int index);
int quill_filter_kernelpool_getParamType(const quill_kernel* kernel, int index);

int quill_filter_kernelpool_getNumKernelAttributes(const quill_kernel* kernel);
const char* quill_filter_kernelpool_getAttributeKeyword(const quill_kernel* kernel, int index);
bool quill_filter_kernelpool_hasAttributeParameters(const quill_kernel* kernel, int index);
const char* quill_filter_kernelpool_getAttributeParameters(const quill_kernel* kernel, int index);
