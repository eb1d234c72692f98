// Differences between the backends that other layers have to know. Each backend states a value for every member: one
// that is missing doesn't compile.
#pragma once
#include <array>
#include <cstdint>

namespace VL {

// A member without a default value, so that leaving it out is an error.
template <class T>
struct Stated {
  constexpr Stated(T v) : value(v) {}  // NOLINT
  constexpr operator T() const { return value; }
  T value;
};

struct BackendTraits {
  // How the backend compiles and runs programs.
  Stated<int32_t> vertexArguments;     // kernel arguments that the vertex transform takes
  Stated<bool> namesPrograms;          // the driver's tools show the name of a program's function
  Stated<bool> limitsComplexity;       // its compiler needs too long for large programs
  Stated<bool> compilesBesideRenders;  // can compile while the same context renders, on any thread
  Stated<bool> linksPrecompiled;       // links kernels that were compiled for the device ahead of time
  Stated<bool> runsNativeKernels;      // has kernels that are compiled to CPU code
  Stated<bool> swizzlesSamplers;       // general kernels, unless precompiled, may read through a swizzle
  Stated<bool> decodesBeforeMixing;    // interpolates decoded texels where a program encoded them as sRGB
  // How the backend reads and writes memory.
  Stated<bool> splitsRegions;            // renders in pieces where an intermediate would be too large
  Stated<bool> streamsWholePasses;       // a single pass from memory to memory is fastest in one piece
  Stated<bool> readsAlignedRowsInPlace;  // reads any part of a source surface without a copy
  Stated<bool> copiesSources;            // copies sources to its own memory; their rows may have any alignment
  Stated<bool> rendersFewDeepChannels;   // can render to textures of one or two channels with more than 8 bits each
  Stated<bool> writesThreeChannels;      // can write to memory with three values for each pixel
  Stated<bool> writesPackedChannels;     // can write to memory where one word holds all channels of a pixel
  // For messages and debugging.
  Stated<const char*> adjective;             // stands before "context" in messages
  Stated<std::array<double, 3>> debugColor;  // tints the output if a debug setting asks for that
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
