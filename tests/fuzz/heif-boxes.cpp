// The boxes of HEIF files, read and rewritten.
#include <cstdlib>

#include "Codexa/HEIF/HEIFBoxes.h"

// Runs the HEIF readers and rewriters over one buffer, so that each call works on what the earlier
// ones left.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::vector<uint8_t> original(data, data + size);
  std::vector<uint8_t> file = original;
  const LXHEIFLink link{2, 1, "urn:x"};
  // A completion that fails must leave the bytes unchanged.
  if (!LXCompleteHEIFFile(file, {1, 5, 8, 8, {}}, {&link, 1}) && file != original) std::abort();
  LXDescribeHEIFItem(file, 0);
  LXDescribeHEIFTiles(file, 1);
  LXHEIFItemsFitTheFile(file);
  LXFindHEIFGainMap(file);
  LXGiveHEIFItemsOneMaster(file);
  LXRemoveHEIFOrientations(file);
  if (LXDescribeHEIFItem(file, 1).orientation > 1) std::abort();
  return 0;
}
