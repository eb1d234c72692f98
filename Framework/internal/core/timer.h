// Measures where the time of a render goes. Timers nest. If "VL_PRINT_TIME" is set to a depth, each timer down to that
// depth prints its time, and how much of it its inner timers don't explain.
#pragma once
#include <string>

#include "core/settings.h"
#include "core/signpost.h"

namespace work {
class Queue;
}

namespace VL {

// The lines that one timer prints. `inside` is the time of its inner timers.
struct TimerReport {
  std::string name, label;  // `label` is that of the timer's queue
  uint32_t first = 0, second = 0;
  int32_t level = 1;
  double elapsed = 0, inside = 0;
  std::string text() const;
};

// Times a scope. The two numbers are printed with the name; usually they are the indices of a context and a node. The
// trace code is passed to tracers; 0 passes nothing.
class TimerBase {
 public:
  TimerBase(uint32_t first, uint32_t second, const char* name, uint32_t traceCode);
  ~TimerBase();
  TimerBase(const TimerBase&) = delete;
  TimerBase& operator=(const TimerBase&) = delete;

 private:
  const uint32_t first_, second_;
  const char* const name_;
  const uint32_t traceCode_;
  int32_t level_ = 0;  // 0 if nothing is printed
  const work::Queue* queue_ = nullptr;
  TimerBase* outer_ = nullptr;
  double start_ = 0, inside_ = 0;
};

// A signpost interval and a timer with the same name, for a context and a node (or 0). The verbose kind only records
// the interval if "VL_VERBOSE_SIGNPOSTS" is on.
template <bool verbose>
class BasicSignpostTimer {
 public:
  template <class... A>
  BasicSignpostTimer(const BWLog& log, uint32_t context, uint32_t node, const char* name, uint32_t traceCode,
                     std::string_view format = "", const A&... a)
      : signpost_(log, !verbose || VL_VERBOSE_SIGNPOSTS() ? signpostID(context, node) : 0, name, format, a...),
        timer_(context, node, name, traceCode) {}

 private:
  Signpost signpost_;
  TimerBase timer_;
};
using SignpostTimer = BasicSignpostTimer<false>;
using VerboseSignpostTimer = BasicSignpostTimer<true>;

}  // namespace VL
