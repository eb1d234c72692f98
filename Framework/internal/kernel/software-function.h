// The CPU form of a kernel.
#pragma once

struct IPoint;
struct SamplerObj;

namespace VL {

struct SWRendererFunctionNode;
struct SWRendererFunctionArgument;
struct SWRendererFunctionOutput;
struct SWRow;

// Fetches a function's arguments for one pixel, calls it, and stores the result as output number `index`.
using SWAdapter = void (*)(const SWRendererFunctionNode&, const SWRendererFunctionArgument*, SWRendererFunctionOutput*,
                           SamplerObj*, void* destination, const IPoint&, unsigned long index);
// Calls the function for a run of pixels. Returns false if it doesn't support the form in which the row has its inputs.
using SWRowFunction = bool (*)(const SWRow&);

struct SWFunction {
  void* function = nullptr;  // of the type that the adapter casts it to
  SWAdapter adapter = nullptr;
  const char* name = nullptr;
  SWRowFunction row = nullptr;  // without it, rows go through the adapter pixel by pixel
};

}  // namespace VL
