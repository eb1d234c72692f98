// How settings are read and cached. Only for the files that define settings.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "Basework/Object.h"
#include "core/settings.h"

namespace VL::setting {

std::optional<std::string> environmentText(const char* name);
std::optional<std::string> text(const char* name);  // from the environment, or else from the user's defaults
Ref<BWObject> userDefault(const char* name);
int32_t leadingInteger(std::string_view text);  // 0 when there is none

// Incremented when a test overrides a setting, so that all are read again.
extern std::atomic<uint32_t> generation;
std::recursive_mutex& lock();
struct Turn {  // locks the settings for one thread
  const std::lock_guard<std::recursive_mutex> guard{lock()};
};

// Keeps a value until the process ends, since callers keep pointers to it. The lock must be held.
template <class T>
const T& forever(std::unique_ptr<T> value) {
  static auto& all = *new std::vector<std::unique_ptr<T>>;
  return *all.emplace_back(std::move(value));
}

// A cached value, with the generation in which it was read.
template <class T>
class Kept {
 public:
  template <class Read>
  T get(Read read) {
    if (readAt_.load(std::memory_order_acquire) != generation.load(std::memory_order_relaxed)) [[unlikely]] {
      const Turn turn;
      const uint32_t now = generation;
      if (readAt_ != now) {
        value_ = read();
        readAt_.store(now, std::memory_order_release);
      }
    }
    return value_.load(std::memory_order_relaxed);
  }

 private:
  std::atomic<uint32_t> readAt_{0};
  std::atomic<T> value_{};
};

}  // namespace VL::setting
