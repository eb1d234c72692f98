// What compiled functions and the device know of each other: the layout of bound resources and of one dispatch. Read by
// the shading language too, so it includes nothing.
#pragma once

struct qrn_texture {
  unsigned char* base;
  unsigned width, height, slices, format;
  long row, slice;  // bytes from one to the next
};

// The formats that programs read and write by themselves.
enum { QRN_R_HALF = 25, QRN_RG_HALF = 65, QRN_RGBA8 = 70, QRN_BGRA8 = 80, QRN_RGBA16 = 110, QRN_RGBA_HALF = 115 };
// Bytes along a row. What the processor fetches ahead by itself stops at the end of each page.
enum { QRN_FETCH_AHEAD = 2048 };

// A sampler is these bits.
enum { QRN_LINEAR = 1, QRN_CLAMP_TO_ZERO = 2, QRN_PIXELS = 4 };

struct qrn_dispatch {
  const qrn_texture* const* textures;  // never null; an unbound one has no pixels
  const unsigned* samplers;
  unsigned char* const* buffers;
  unsigned char* const* threadgroup_arguments;
  unsigned char* threadgroup_memory;  // of the running group: its variables
  unsigned char* exchange;            // of the running group: 16 bytes for each thread
  void* frames;                       // of the running group: where its waiting threads keep their state
  unsigned threads_per_grid[3], threads_per_group[3], groups_per_grid[3];
};

// Where the first thread of a run stands: in the grid, in its group, and its group.
struct qrn_position {
  unsigned in_grid[3], in_group[3], group[3];
};

// What a compiled program tells of itself.
struct qrn_program {
  void (*run)(const qrn_dispatch*, const qrn_position*, unsigned count);  // neighbours in a row, one at least
  void* (*thread)(const qrn_dispatch*, const qrn_position*);  // instead of run, where threads wait for one another
  unsigned threadgroup_size;
  unsigned grouped;  // a run stays within a group
  unsigned ordered;  // groups run one after the other
};
enum { QRN_MAX_THREADS = 1024 };  // of a group

// Threads that run side by side call a texture function together, with their positions and colours in this.
enum { QRN_LANES = 32 };
struct alignas(64) qrn_lanes {
  float x[QRN_LANES], y[QRN_LANES];  // whole numbers for reading and writing
  float color[4][QRN_LANES];
};
// Each such call in a program has one of these, and in a loop one for each round: the texel of its next thread, if the
// last ones stood on a row of texels and the next go on like them. Otherwise it lies outside the texture.
struct qrn_guess {
  unsigned x, y;
  unsigned left, top;  // the same for threads that stood between texels: the first of those that are mixed
};
