// One call of a program over a grid of threads.
#pragma once
#include "Quarn/Image.h"
#include "Quarn/Program.h"
#include "Quarn/Resource.h"

namespace quarn {

struct BoundBuffer {
  Ref<QRNBuffer> buffer;
  uint64_t offset = 0;
  std::shared_ptr<Storage> bytes;  // a copy of the data that the caller passed instead of a buffer
  uint8_t* address() const;
};

struct Dispatch {
  std::shared_ptr<const Program> program;
  std::vector<Ref<QRNTexture>> textures;
  std::vector<uint32_t> samplers;
  std::vector<BoundBuffer> buffers;
  std::vector<uint64_t> threadgroupMemory;  // length of each threadgroup buffer in bytes
  QRNSize groups, threadsPerGroup;
  QRNSize threads;  // size of the grid if the last groups may be incomplete, otherwise 0
  bool readsAcrossRows = false;
  BoundBuffer indirect;  // contains the number of groups, which is read when the dispatch runs

  // Returns when all threads are done. False when there is no memory for them.
  bool run() const;
};

}  // namespace quarn
