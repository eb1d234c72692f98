/*
 * Links the running timers of a thread into a chain through `outer_`, starting at `innermost`. The
 * constructor puts a timer at its head; the destructor takes it off, prints its report and adds
 * its time to the outer one. Timers must therefore end in reverse order, on the thread where they
 * began, as scopes do. Trace points don't depend on whether times are printed.
 */
#include "core/timer.h"

#include "Work/Queue.h"
#include "core/clock.h"

namespace VL {

static thread_local constinit TimerBase* innermost = nullptr;

static void trace(bool end, uint32_t code, uint32_t first, uint32_t second) {
  const uint32_t point = end ? 4 : 0;
  if (code == 0) return;
  if (code == 29 || code == 30)
    tracePoint(0x2b420024 + point, first, second);
  else if (code == 6)
    tracePoint(0x2b42002c + point, first, second);
  else if (code >= 25 && code <= 28)
    tracePoint(0x2b42000c + point, first, second);
  else
    tracePoint(0x2b42001c + point, code, first, second);
}

TimerBase::TimerBase(uint32_t first, uint32_t second, const char* name, uint32_t traceCode)
    : first_(first), second_(second), name_(name), traceCode_(VL_KDEBUG() ? traceCode : 0) {
  trace(false, traceCode_, first_, second_);
  if (VL_PRINT_TIME() == 0) return;
  queue_ = work::Queue::current();
  // Timers of another queue around this one don't count as outer ones.
  level_ = innermost && innermost->queue_ == queue_ ? innermost->level_ + 1 : 1;
  outer_ = std::exchange(innermost, this);
  start_ = now();
}

TimerBase::~TimerBase() {
  trace(true, traceCode_, first_, second_);
  if (level_ == 0) return;
  const double elapsed = now() - start_;
  // A timer too short to print still counts towards the `inside_` of its outer one.
  if (elapsed >= 5e-6 && level_ < VL_PRINT_TIME()) {
    std::string label = queue_ ? queue_->label() : "";
    if (!label.starts_with("VL::")) label.clear();
    x_log_text(TimerReport{name_, label, first_, second_, level_, elapsed, inside_}.text());
  }
  // At level 1, `outer_` is null or a timer of another queue, which gets no share of this time.
  if (level_ > 1) outer_->inside_ += elapsed;
  innermost = outer_;
}

std::string TimerReport::text() const {
  const auto line = [&](int indent, double seconds, const std::string& what) {
    indent += 2 * level + (label.empty() ? 0 : 16);
    std::string dots;
    while (static_cast<int>(dots.size()) < std::min(indent, 146)) dots += " .";
    const bool isLong = seconds > 1.5;
    return bwFormat("VL_PRINT_TIME %9.3f%s %s %s %s\n", isLong ? seconds : seconds * 1000, isLong ? "s " : "ms", dots,
                    what, label);
  };
  std::string out;
  // With 10 ms elapsed and 7 ms inside, the other 3 ms are reported as 30.0%, on a line before the
  // timer's own and indented like its inner timers.
  const double unaccounted = elapsed - inside, percent = 100 * unaccounted / elapsed;
  if (inside > 0 && unaccounted >= 1e-6 && percent >= 10 && percent <= 90)
    out = line(2, unaccounted, bwFormat("unaccounted(%.1f%%)", percent));
  const std::string numbers = second ? bwFormat("(c:%u, n:%u)", first, second) : first ? bwFormat("(c:%u)", first) : "";
  return out + line(0, elapsed, name + numbers + " ");
}

}  // namespace VL
