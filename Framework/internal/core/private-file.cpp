/*
 * Fills a temporary file beside the target and renames it into place, so that a reader of the path
 * finds the old content or all of the new.
 */
#include "core/private-file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

bool VL::writePrivately(std::string_view bytes, const std::string& path) {
  if (bytes.empty()) return false;
  std::string unfinished = path + ".XXXXXX";
  const int file = mkostemp(unfinished.data(), O_CLOEXEC);
  if (file < 0) return false;
  // One write may take only part of the bytes; any left over count as failure below.
  for (ssize_t n; !bytes.empty() && (n = write(file, bytes.data(), bytes.size())) > 0;) bytes.remove_prefix(size_t(n));
  const bool written = close(file) == 0 && bytes.empty() && std::rename(unfinished.c_str(), path.c_str()) == 0;
  if (!written) unlink(unfinished.c_str());
  return written;
}
