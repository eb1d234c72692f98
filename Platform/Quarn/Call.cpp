/*
 * Runs a compiled program once, on the calling thread, by describing the caller's memory as
 * textures and buffers in arrays on the stack and passing them to the program's code as one
 * threadgroup.
 */
#include "Quarn/Call.h"

#include "Quarn/Program.h"

using namespace quarn;

// Compiled programs lack the type information that -fsanitize=function expects before each function.
__attribute__((no_sanitize("function"))) bool QRNCall(const QRNComputePipelineState& pipeline,
                                                      std::span<const QRNCallTexture> from,
                                                      std::span<void* const> memory, uint32_t threads) {
  constexpr size_t kMost = 32;
  static constexpr qrn_texture kNone{};
  const auto& program = pipeline.program();
  const qrn_program* code = program ? &program->code->program() : nullptr;
  if (!code || code->thread || from.size() > kMost || memory.size() > kMost || threads > kQRNCallThreads) return false;

  qrn_texture textures[kMost];
  const qrn_texture* bound[kMost];
  unsigned samplers[kMost] = {};
  for (size_t i = 0; i < kMost; i++) {
    // Every slot points to a texture, if only an empty one, so a program that looks at a slot
    // beyond the caller's list doesn't follow an uninitialised pointer.
    bound[i] = &kNone;
    if (i >= from.size()) continue;
    const QRNCallTexture& t = from[i];
    textures[i] = {static_cast<unsigned char*>(const_cast<void*>(t.pixels)),
                   static_cast<unsigned>(t.width),
                   static_cast<unsigned>(t.height),
                   1,
                   t.pixelFormat,
                   static_cast<long>(t.bytesPerRow),
                   0};
    bound[i] = &textures[i];
    samplers[i] = QRN_PIXELS | (t.linear ? QRN_LINEAR : 0);
  }
  unsigned char* buffers[kMost] = {};
  for (size_t i = 0; i < memory.size(); i++) buffers[i] = static_cast<unsigned char*>(memory[i]);
  // Grid and group have the same size, so that one group holds the whole row: 100 threads make a
  // group of {100, 1, 1}.
  const qrn_dispatch dispatch{.textures = bound,
                              .samplers = samplers,
                              .buffers = buffers,
                              .threads_per_grid = {threads, 1, 1},
                              .threads_per_group = {threads, 1, 1},
                              .groups_per_grid = {1, 1, 1}};
  const qrn_position first{};
  // With no threads the call still succeeds, but runs nothing.
  if (threads) code->run(&dispatch, &first, threads);
  return true;
}
