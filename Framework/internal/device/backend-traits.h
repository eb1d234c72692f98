// What backends do in ways of their own, as far as others must know it. A backend states all of it: what is missing
// doesn't compile.
#pragma once
#include <array>
#include <cstdint>

namespace VL {

// A member that has no value of its own.
template <class T>
struct Stated {
  constexpr Stated(T v) : value(v) {}  // NOLINT
  constexpr operator T() const { return value; }
  T value;
};

struct BackendTraits {
  // Programs.
  Stated<int32_t> vertexArguments;     // that the vertex transform takes
  Stated<bool> namesPrograms;          // the driver's tools show the name of a program's function
  Stated<bool> limitsComplexity;       // its compiler needs too long for large programs
  Stated<bool> compilesBesideRenders;  // of the same context, on any thread
  Stated<bool> linksPrecompiled;       // makes programs of kernels that were compiled for the device before
  Stated<bool> runsNativeKernels;      // has the kernels in the processor's own code
  Stated<bool> swizzlesSamplers;       // of a general kernel, where nothing precompiled reads them
  Stated<bool> decodesBeforeMixing;    // what a program has encoded, where a kernel reads between its pixels
  // Memory.
  Stated<bool> splitsRegions;            // cuts what it renders where an intermediate would be too large
  Stated<bool> streamsWholePasses;       // one pass from memory to memory is best left in one piece
  Stated<bool> readsAlignedRowsInPlace;  // of a source's surface, a part of it too
  Stated<bool> copiesSources;            // to its own memory, from rows of any alignment
  Stated<bool> rendersFewDeepChannels;   // to textures of one or two channels with more than 8 bits
  Stated<bool> writesThreeChannels;      // to memory whose pixels are three values
  Stated<bool> writesPackedChannels;     // to memory whose pixels are one word for three values
  // Messages.
  Stated<const char*> adjective;             // before "context"
  Stated<std::array<double, 3>> debugColor;  // of its output, when a setting asks for that
};

inline constexpr BackendTraits kSoftwareTraits{
    .vertexArguments = 1,
    .namesPrograms = false,
    .limitsComplexity = false,
    .compilesBesideRenders = true,
    .linksPrecompiled = false,
    .runsNativeKernels = true,
    .swizzlesSamplers = false,
    .decodesBeforeMixing = true,
    .splitsRegions = true,
    .streamsWholePasses = false,
    .readsAlignedRowsInPlace = true,
    .copiesSources = false,
    .rendersFewDeepChannels = true,
    .writesThreeChannels = true,
    .writesPackedChannels = true,
    .adjective = "",
    .debugColor = std::array{0.0, 0.0, 0.0},
};
inline constexpr BackendTraits kDeviceTraits{
    .vertexArguments = 1,
    .namesPrograms = true,
    .limitsComplexity = false,
    .compilesBesideRenders = true,
    .linksPrecompiled = true,
    .runsNativeKernels = false,
    .swizzlesSamplers = true,
    .decodesBeforeMixing = true,
    .splitsRegions = true,
    .streamsWholePasses = true,
    .readsAlignedRowsInPlace = true,
    .copiesSources = false,
    .rendersFewDeepChannels = true,
    .writesThreeChannels = true,
    .writesPackedChannels = true,
    .adjective = "",
    .debugColor = std::array{1.0, 0.0, 0.0},
};
inline constexpr BackendTraits kOpenCLTraits{
    .vertexArguments = 2,  // the rows of the transform, one by one
    .namesPrograms = true,
    .limitsComplexity = true,
    .compilesBesideRenders = true,
    .linksPrecompiled = false,
    .runsNativeKernels = false,
    .swizzlesSamplers = true,
    .decodesBeforeMixing = false,
    .splitsRegions = false,
    .streamsWholePasses = false,
    .readsAlignedRowsInPlace = true,
    .copiesSources = false,
    .rendersFewDeepChannels = true,
    .writesThreeChannels = false,
    .writesPackedChannels = true,
    .adjective = "",
    .debugColor = std::array{0.0, 0.0, 1.0},
};
inline constexpr BackendTraits kOpenGLTraits{
    .vertexArguments = 1,
    .namesPrograms = false,
    .limitsComplexity = false,
    .compilesBesideRenders = false,
    .linksPrecompiled = false,
    .runsNativeKernels = false,
    .swizzlesSamplers = true,
    .decodesBeforeMixing = false,
    .splitsRegions = true,
    .streamsWholePasses = false,
    .readsAlignedRowsInPlace = false,
    .copiesSources = true,
    .rendersFewDeepChannels = false,
    .writesThreeChannels = false,
    .writesPackedChannels = false,
    .adjective = "GLES ",
    .debugColor = std::array{0.0, 1.0, 0.0},
};

}  // namespace VL
