// Timers, watches of files, and memory pressure. Handlers run on the pool.
#pragma once
#include <functional>
#include <string>

namespace work {

void after(double seconds, std::function<void()>);

// Calls the handler soon after a file was written, in place or by a new file moved over it, until the watch is
// destroyed. A call that has begun may outlast the watch, so the handler must own what it uses.
class FileWatch {
 public:
  FileWatch(const std::string& path, std::function<void()> handler);
  ~FileWatch();
  FileWatch(const FileWatch&) = delete;
  FileWatch& operator=(const FileWatch&) = delete;
  explicit operator bool() const { return id_ != 0; }  // false when the file's folder can't be watched

 private:
  const int id_;
};

// Calls the handler whenever memory runs short, for the life of the process.
void onMemoryPressure(std::function<void()> handler);
// Calls the handlers for memory pressure on the pool, as if memory were short.
void reportMemoryPressure();
// Calls the handlers for memory pressure on this thread. Do that when an allocation has failed, before you try it
// again.
void relieveMemoryPressure();

}  // namespace work
