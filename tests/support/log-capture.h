// Collects all log messages while it exists: `LogCapture log; ... EXPECT_TRUE(log.has("not a number"));`
#pragma once
#include <mutex>
#include <string>

#include "Basework/Log.h"

class LogCapture {
 public:
  explicit LogCapture(BWLog::Level least = BWLog::Debug) {
    BWLog::setSink([this, least](const BWLog& log, BWLog::Level level, const std::string& text) {
      if (level < least) return;
      std::lock_guard guard(lock_);
      text_ += std::string(log.category()) + ": " + text + "\n";
    });
  }
  ~LogCapture() { BWLog::setSink(nullptr); }
  // Each message as a line "category: text".
  std::string text() const {
    std::lock_guard guard(lock_);
    return text_;
  }
  bool has(std::string_view part) const { return text().find(part) != std::string::npos; }

 private:
  mutable std::mutex lock_;
  std::string text_;
};
