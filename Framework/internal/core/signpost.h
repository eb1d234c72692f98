// Probes for tracers that attach to the process (perf, bpftrace): named intervals and numbered trace points. Without a
// tracer, each costs one read of a counter.
#pragma once
#include "core/log.h"

extern "C" {
// Incremented by tracers while they are attached.
extern volatile unsigned short velorin_interval_begin_semaphore;
extern volatile unsigned short velorin_trace_semaphore;
}

namespace VL {

// Identifies the work on a node for a context.
constexpr uint64_t signpostID(uint32_t context, uint32_t node) { return uint64_t{context} << 32 | node; }

// An interval from construction to the end of the scope. With the id 0 or all ones, nothing is recorded.
class Signpost {
 public:
  template <class... A>
  Signpost(const BWLog& log, uint64_t id, const char* name, std::string_view format = "", const A&... a)
      : log_(log), name_(name), id_(velorin_interval_begin_semaphore && id + 1 > 1 ? id : 0) {
    if (id_) [[unlikely]]
      begin(bwFormat(format, a...));
  }
  Signpost(const Signpost&) = delete;
  Signpost& operator=(const Signpost&) = delete;
  ~Signpost() { end(""); }

  // Ends the interval before the scope does, with a message about the result.
  template <class... A>
  void end(std::string_view format, const A&... a) {
    if (id_) [[unlikely]]
      finish(bwFormat(format, a...));
  }

 private:
  void begin(const std::string& message) const;
  void finish(const std::string& message);
  const BWLog& log_;
  const char* name_;
  uint64_t id_;
};

void emitTracePoint(uint32_t code, uint64_t a, uint64_t b, uint64_t c);
inline void tracePoint(uint32_t code, uint64_t a = 0, uint64_t b = 0, uint64_t c = 0) {
  if (velorin_trace_semaphore) [[unlikely]]
    emitTracePoint(code, a, b, c);
}

}  // namespace VL
