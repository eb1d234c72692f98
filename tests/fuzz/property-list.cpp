// Property lists, and the archives and colour spaces that are stored in them.
#include <cstdlib>

#include "Basework/Basework.h"
#include "Lattix/ColorSpace.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Ref<BWError> error;
  const auto tree = bwPropertyListFromData({data, size}, &error);
  if (!tree == !error) std::abort();
  // Equal trees give equal bytes.
  if (const auto written = bwDataFromPropertyList(tree))
    if (!bwEqual(bwDataFromPropertyList(bwPropertyListFromData(*written)).get(), written.get())) std::abort();
  LXColorSpaceCreateWithPropertyList(tree);
  bwUnarchivedObject({&BWObject::class_}, {data, size});
  return 0;
}
