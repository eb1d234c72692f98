#pragma once

// Around all that uses libheif. The process may end on any thread meanwhile, and libheif's static objects, such as the
// list of its decoders, end with it. So an exit waits for those who use them, and who comes later throws
// codexa::ProcessEnds.
class LibraryUse {
 public:
  LibraryUse();
  ~LibraryUse();
  LibraryUse(const LibraryUse&) = delete;
  LibraryUse& operator=(const LibraryUse&) = delete;
};
