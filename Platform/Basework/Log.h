// Log messages with level and category. They go to the system log. If there is none, messages from the level Default on
// go to standard error.
#pragma once
#include <functional>

#include "Basework/Format.h"

class BWLog {
 public:
  enum Level : uint8_t { Debug, Info, Default, Error, Fault };
  // Both strings must exist as long as the log.
  constexpr BWLog(const char* subsystem, const char* category) : subsystem_(subsystem), category_(category) {}

  const char* subsystem() const { return subsystem_; }
  const char* category() const { return category_; }
  bool enabled(Level) const;
  // The message is only formatted if the level is enabled.
  template <class... A>
  void log(Level level, std::string_view format, const A&... a) const {
    if (enabled(level)) write(level, bwFormat(format, a...));
  }

  // From now on, passes every message of all logs to `Sink`, on the thread that logs it. An empty function ends this.
  using Sink = std::function<void(const BWLog&, Level, const std::string&)>;
  static void setSink(Sink);

 private:
  void write(Level, const std::string&) const;
  const char* subsystem_;
  const char* category_;
};
