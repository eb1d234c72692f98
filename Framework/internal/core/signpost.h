// What the library tells a tracer that attaches to the process (perf, bpftrace): intervals by name, and numbered trace
// points. Without a tracer each costs one read of a counter.
#pragma once
#include "core/log.h"

extern "C" {
// The tracer counts itself here.
extern volatile unsigned short velorin_interval_begin_semaphore;
extern volatile unsigned short velorin_trace_semaphore;
}

namespace VL {

// The identity of an interval of a node's work for a context.
constexpr uint64_t signpostID(uint32_t context, uint32_t node) { return uint64_t{context} << 32 | node; }

// One interval, from construction to the end of the scope. The identities 0 and all ones mark none.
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

  // Before the end of the scope, with what has come of the work.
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
