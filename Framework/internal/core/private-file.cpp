#include "core/private-file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

void VL::writePrivately(std::string_view bytes, const std::string& path) {
  if (bytes.empty()) return;
  std::string unfinished = path + ".XXXXXX";
  const int file = mkostemp(unfinished.data(), O_CLOEXEC);
  if (file < 0) return;
  for (ssize_t n; !bytes.empty() && (n = write(file, bytes.data(), bytes.size())) > 0;) bytes.remove_prefix(size_t(n));
  if (close(file) != 0 || !bytes.empty() || std::rename(unfinished.c_str(), path.c_str()) != 0)
    unlink(unfinished.c_str());
}
