// Creates surfaces, and lets the system reclaim the memory of those that aren't in use.
#pragma once
#include "Plexa/Plexa.h"

// How a surface is allocated.
struct plexa_properties_t {
  uint64_t protectionOptions = 0;        // must be 0, or no surface is created
  uint64_t allocateFromSuperbuffer = 0;  // not 0: the surface belongs to a pool, which its name then says
  bool withoutMemory = false;            // the pixels are in a texture, whose memory is counted as the surface's
  bool operator==(const plexa_properties_t&) const = default;
};

// Rows are multiples of `rowAlignment`; 0 stands for 32. Compressed formats get the layout of their uncompressed
// pixels. New surfaces are tagged with the usual Y'CbCr matrix of their format, and are black if `clear` is set. Nil
// for an empty size and for formats that can't be allocated.
Ref<Plexa> CreateSurface(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code, bool clear);
// Creates a surface for the surface cache. It takes over the memory of `spent`, if that is given.
Ref<Plexa> CreateCachedSurface(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code, bool clear,
                               plexa_properties_t, const Ref<Plexa>& spent = nullptr);
// A surface over memory that the caller keeps alive. Nil for formats with several planes, and if rows are too short.
Ref<Plexa> CreateSurfaceWrapped(uint64_t width, uint64_t height, uint32_t code, uint64_t rowBytes, void* base);

// The size in bytes of a surface that CreateSurface() would create; 0 if it can't create one, and for three planes.
uint64_t CreateSurfaceMemorySize(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code);
uint64_t SurfaceGetMemorySize(const Ref<Plexa>&);
bool SurfaceIsRowBytesAligned(const Ref<Plexa>&, uint64_t alignment);  // checks the rows of every plane

// The system may reclaim the pixels of a volatile surface. The priority, from 0 to 7, has no effect so far: Linux takes
// such memory in an order of its own.
void SurfaceSetVolatile(const Ref<Plexa>&, uint32_t priority);
void SurfaceSetVolatileEmpty(const Ref<Plexa>&);            // drops the pixels
bool SurfaceSetNonVolatile(const Ref<Plexa>&);              // returns whether the pixels are still there
void SurfaceSetNonVolatileForNewPixels(const Ref<Plexa>&);  // the old pixels may be lost, which makes this cheap
bool SurfaceIsVolatile(const Ref<Plexa>&);                  // also true if it is empty
bool SurfaceIsVolatileEmpty(const Ref<Plexa>&);
bool SurfaceIsVolatileNonEmpty(const Ref<Plexa>&);
