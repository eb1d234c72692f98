/*
 * Fires the probes, once inline code in the header has found that a tracer is attached.
 */
#include "core/signpost.h"

// `sys/sdt.h` reads this when it is included, so it must be defined first.
#define _SDT_HAS_SEMAPHORES 1
#include <sys/sdt.h>

#define VL_SEMAPHORE(probe) \
  __attribute__((section(".probes"), used)) volatile unsigned short velorin_##probe##_semaphore = 0;
extern "C" {
VL_SEMAPHORE(interval_begin)
VL_SEMAPHORE(interval_end)
VL_SEMAPHORE(trace)
}

namespace VL {

void Signpost::begin(const std::string& message) const {
  DTRACE_PROBE4(velorin, interval_begin, log_.category(), name_, id_, message.c_str());
}

void Signpost::finish(const std::string& message) {
  DTRACE_PROBE4(velorin, interval_end, log_.category(), name_, id_, message.c_str());
  // The destructor calls `end` again; the zero keeps it from closing the interval twice.
  id_ = 0;
}

void emitTracePoint(uint32_t code, uint64_t a, uint64_t b, uint64_t c) { DTRACE_PROBE4(velorin, trace, code, a, b, c); }

}  // namespace VL
