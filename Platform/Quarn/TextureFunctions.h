// The texture functions that compiled programs call. There is one set for each processor level; programs are bound to
// one of them when they are loaded.
#pragma once
#include <cstdint>

#include "Quarn/Language/abi.h"

enum { QRN_RUN = 128 };  // pixels that code outside of programs converts at a time

struct QuarnTextureFunctions {
  struct Entry {
    const char* name;  // the name by which compiled programs call the function
    void (*function)();
  };
  const Entry* entries;
  int count;
  // For code outside of programs: read and write pixels of a row, as planes of red, green, blue and alpha that are
  // `stride` numbers apart.
  void (*loadRow)(const qrn_texture&, uint32_t slice, uint32_t x, uint32_t y, uint32_t count, float* planes,
                  long stride);
  void (*storeRow)(const qrn_texture&, uint32_t slice, uint32_t x, uint32_t y, uint32_t count, const float* planes,
                   long stride);
};
extern const QuarnTextureFunctions kQuarnTextureFunctionsV3, kQuarnTextureFunctionsV4;

// Memory for numbers of the calling thread, which keep their values until the thread asks for a larger count.
float* quarnWorkerMemory(uint64_t count);

// 3 or 4 for CPUs of the level x86-64-v3 or -v4, 0 for older ones. With "QRN_NARROW_VECTORS" in the environment at most
// 3, so that both can be tried on one machine.
int quarnProcessorLevel();
const QuarnTextureFunctions& quarnTextureFunctions();  // the functions for this CPU
