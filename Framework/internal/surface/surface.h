// Making surfaces, and letting the system have their memory back for a while.
#pragma once
#include "Plexa/Plexa.h"

// How a surface is allocated.
struct plexa_properties_t {
  uint64_t protectionOptions = 0;        // no surface is made for anything but 0
  uint64_t allocateFromSuperbuffer = 0;  // not 0: the surface belongs to a pool, and is named so
  bool withoutMemory = false;            // its pixels are in a texture, and are counted as if they were here
  bool operator==(const plexa_properties_t&) const = default;
};

// Rows are multiples of the alignment, 32 for 0. A compressed format gives the layout it would hold. New surfaces carry
// the Y'CbCr matrix that is usual for their format, and the pixels are black where `clear` is set. Nil for an empty
// size and for formats that can't be allocated.
Ref<Plexa> CreateSurface(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code, bool clear);
Ref<Plexa> CreateCachedSurface(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code, bool clear,
                               plexa_properties_t, const Ref<Plexa>& spent = nullptr);  // its memory will do
// A surface over memory that the caller keeps alive. Nil for formats in planes and for rows too short.
Ref<Plexa> CreateSurfaceWrapped(uint64_t width, uint64_t height, uint32_t code, uint64_t rowBytes, void* base);

// The bytes that CreateSurface would take; 0 for what it can't make, and for three planes.
uint64_t CreateSurfaceMemorySize(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code);
uint64_t SurfaceGetMemorySize(const Ref<Plexa>&);
bool SurfaceIsRowBytesAligned(const Ref<Plexa>&, uint64_t alignment);  // the rows of every plane

// While a surface is volatile its pixels may be lost. Priorities go up to 7.
void SurfaceSetVolatile(const Ref<Plexa>&, uint32_t priority);
void SurfaceSetVolatileEmpty(const Ref<Plexa>&);            // gives the pixels up
bool SurfaceSetNonVolatile(const Ref<Plexa>&);              // whether the pixels are still there
void SurfaceSetNonVolatileForNewPixels(const Ref<Plexa>&);  // costs nothing, where the memory is still there
bool SurfaceIsVolatile(const Ref<Plexa>&);                  // or empty
bool SurfaceIsVolatileEmpty(const Ref<Plexa>&);
bool SurfaceIsVolatileNonEmpty(const Ref<Plexa>&);
