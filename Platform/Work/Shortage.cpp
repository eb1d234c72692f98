/*
 * Opens and closes one descriptor as a probe; failure becomes std::bad_alloc.
 */
#include "Work/Shortage.h"

#include <fcntl.h>
#include <unistd.h>

void work::requireDescriptor() {
  const int any = open("/", O_PATH | O_CLOEXEC);
  if (any < 0) throw std::bad_alloc();
  close(any);
}
