// The binary interface between compiled programs and the device: the layout of bound resources and of one dispatch. The
// shading language includes this file, so it includes nothing.
#pragma once

struct qrn_texture {
  unsigned char* base;
  unsigned width, height, slices, format;
  long row, slice;  // distance in bytes from one row or slice to the next
};

// The formats that programs read and write by inline instructions.
enum { QRN_R_HALF = 25, QRN_RG_HALF = 65, QRN_RGBA8 = 70, QRN_BGRA8 = 80, QRN_RGBA16 = 110, QRN_RGBA_HALF = 115 };
// How far along a row to prefetch, in bytes. The CPU's own prefetching stops at the end of each page.
enum { QRN_FETCH_AHEAD = 2048 };

// The bits of a sampler.
enum { QRN_LINEAR = 1, QRN_CLAMP_TO_ZERO = 2, QRN_PIXELS = 4 };

struct qrn_dispatch {
  const qrn_texture* const* textures;  // no pointer is null: an unbound texture has no pixels
  const unsigned* samplers;
  unsigned char* const* buffers;
  unsigned char* const* threadgroup_arguments;
  unsigned char* threadgroup_memory;  // variables of the running group
  unsigned char* exchange;  // 16 bytes for each thread of the running group
  void* frames;  // where waiting threads of the running group keep their state
  unsigned threads_per_grid[3], threads_per_group[3], groups_per_grid[3];
};

// The position of a run's first thread in the grid and in its group, and the position of the group.
struct qrn_position {
  unsigned in_grid[3], in_group[3], group[3];
};

// The entry points and properties of a compiled program.
struct qrn_program {
  // Runs `count` neighbouring threads of a row, at least one.
  void (*run)(const qrn_dispatch*, const qrn_position*, unsigned count);
  // Starts one thread. Programs with barriers have this instead of run.
  void* (*thread)(const qrn_dispatch*, const qrn_position*);
  unsigned threadgroup_size;
  unsigned grouped;  // whether all threads of a run must be in the same group
  unsigned ordered;  // whether groups must run one after the other
};
enum { QRN_MAX_THREADS = 1024 };  // largest number of threads in a group

// Arguments and results of texture functions that are called for a vector of threads.
enum { QRN_LANES = 32 };
struct alignas(64) qrn_lanes {
  float x[QRN_LANES], y[QRN_LANES];  // whole numbers for reading and writing
  float color[4][QRN_LANES];
};
// Predicts the texel of a call's next thread: if the last threads were on consecutive texels of a row, it is the one
// after them, otherwise one outside the texture. Each texture call in a program has one guess, or in a loop one for
// each iteration.
struct qrn_guess {
  unsigned x, y;
  unsigned left, top;  // for positions between texels: the first texel that is interpolated
};
