/*
 * Puts the compiler behind plain functions that work on a Pool. Pool::add compiles a text and
 * keeps each new kernel without errors, together with its printed form; the functions below then
 * hand out kernels, parameters, attributes and diagnostics by an index from 0. Names and printed
 * texts are pointers into data that the pool holds, so they must not be used after destroyPool,
 * whereas a diagnostic is a copy made for the caller.
 */
#include "Quill/Pool.h"

#include <cstdlib>
#include <cstring>
#include <new>

#include "Quill/Analysis.h"
#include "Quill/Print.h"

namespace quill {

void Pool::add(std::string_view text) {
  const auto& functions = compiler_.program().functions;
  // The size before compiler_.add marks where the new functions begin: with 5 before and 8 after,
  // 5 to 7 are looked at, so kernels of earlier texts aren't added twice.
  size_t next = functions.size();
  compiler_.add(text);
  for (; next < functions.size(); ++next) {
    const Function* f = functions[next].get();
    if (!f->kernel || f->faulty) continue;
    // Printed once and kept, so that getPrintedKernel can give out a pointer. Behind its
    // unique_ptr a PoolKernel keeps its address while kernels_ grows.
    kernels_.push_back(std::make_unique<PoolKernel>(PoolKernel{f, printKernel(compiler_.program(), *f)}));
    // Kernels should either write pixels or return one.
    if (f->writes && f->result != kVoid)
      compiler_.warn(f->at, "what the kernel " + quoted(f->name) + " writes is lost, since it returns its pixel");
  }
}

namespace {
template <class Items>
auto at(const Items& items, int index) -> decltype(&items[0]) {
  // Null for an index out of range, -1 included, so callers test the pointer and not the index.
  return index >= 0 && size_t(index) < items.size() ? &items[index] : nullptr;
}
}  // namespace

}  // namespace quill

using namespace quill;

Pool* quill_filter_kernelpool_createPool() { return new Pool; }
void quill_filter_kernelpool_destroyPool(Pool* pool) { delete pool; }
void quill_filter_kernelpool_addString(Pool* pool, const char* text) { pool->add(text ? text : ""); }
void quill_filter_kernelpool_addLibrary(Pool* pool, const char* text) { pool->addLibrary(text ? text : ""); }

int quill_filter_kernelpool_getNumDiagnostics(const Pool* pool) { return int(pool->compiler().diagnostics().size()); }

quill_filter_diagnostic* quill_filter_kernelpool_getDiagnosticByIdx(const Pool* pool, int index) {
  const Diagnostic* d = at(pool->compiler().diagnostics(), index);
  if (!d) return nullptr;
  // One block holds the struct and, right behind it, the text, so a single std::free releases
  // both. A text of 5 characters takes 6 bytes there, the last for the terminating zero.
  void* block = std::malloc(sizeof(quill_filter_diagnostic) + d->text.size() + 1);
  if (!block) return nullptr;
  char* text = static_cast<char*>(block) + sizeof(quill_filter_diagnostic);
  std::memcpy(text, d->text.c_str(), d->text.size() + 1);
  return new (block) quill_filter_diagnostic{uint32_t(d->severity), d->at.line, d->at.column, d->at.offset, text};
}

int quill_filter_kernelpool_getNumKernels(const Pool* pool) { return int(pool->kernels().size()); }
const PoolKernel* quill_filter_kernelpool_getKernelByIdx(const Pool* pool, int index) {
  const auto* k = at(pool->kernels(), index);
  return k ? k->get() : nullptr;
}
const char* quill_filter_kernelpool_getKernelName(const PoolKernel* k) { return k->function->name.c_str(); }
const char* quill_filter_kernelpool_getPrintedKernel(const PoolKernel* k) { return k->printed.c_str(); }
int quill_filter_kernelpool_getKernelKind(const PoolKernel* k) { return int(kindOf(*k->function)); }
int quill_filter_kernelpool_getKernelReturnType(const PoolKernel* k) { return typeCode(k->function->result); }
bool quill_filter_kernelpool_isPositionInvariant(const PoolKernel* k) { return isPositionInvariant(*k->function); }
bool quill_filter_kernelpool_writesPixels(const PoolKernel* k) { return k->function->writes; }
bool quill_filter_kernelpool_preservesAlpha(const PoolKernel* k) { return preservedBy(*k->function).alpha; }

int quill_filter_kernelpool_getNumKernelParameters(const PoolKernel* k) { return int(k->function->parameters.size()); }
const char* quill_filter_kernelpool_getParamName(const PoolKernel* k, int index) {
  const auto* p = at(k->function->parameters, index);
  // A parameter without a name gives an empty string; null means that the index is out of range.
  return p ? (*p)->name.c_str() : nullptr;
}
int quill_filter_kernelpool_getParamType(const PoolKernel* k, int index) {
  const auto* p = at(k->function->parameters, index);
  return p ? typeCode((*p)->type) : -1;
}

int quill_filter_kernelpool_getNumKernelAttributes(const PoolKernel* k) { return int(k->function->attributes.size()); }
const char* quill_filter_kernelpool_getAttributeKeyword(const PoolKernel* k, int index) {
  const Attribute* a = at(k->function->attributes, index);
  return a ? a->keyword.c_str() : nullptr;
}
bool quill_filter_kernelpool_hasAttributeParameters(const PoolKernel* k, int index) {
  const Attribute* a = at(k->function->attributes, index);
  return a && a->hasArguments;
}
const char* quill_filter_kernelpool_getAttributeParameters(const PoolKernel* k, int index) {
  const Attribute* a = at(k->function->attributes, index);
  // Empty parentheses give an empty string. No parentheses give null, just as an index out of
  // range does.
  return a && a->hasArguments ? a->arguments.c_str() : nullptr;
}
