#include "Work/Thread.h"

#include <pthread.h>

#include <csignal>
#include <exception>
#include <optional>
#include <thread>

#include "Work/Pool.h"
#include "Work/Precedence.h"
#include "Work/Undisturbed.h"

namespace work {

static std::optional<std::thread> start(const char* name, std::function<void()> run) {
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  std::optional<std::thread> thread;
  try {
    thread.emplace([name, run = std::move(run)] {
      pthread_setname_np(pthread_self(), name);
      const Undisturbed undisturbed;
      run();
    });
  } catch (const std::exception&) {
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return thread;
}

bool startThread(const char* name, std::function<void()> run) {
  auto thread = start(name, std::move(run));
  if (thread) thread->detach();
  return thread.has_value();
}

bool callOnThread(const char* name, const std::function<void()>& f) {
  const Undisturbed undisturbed;
  const Priority priority = currentPriority();
  std::exception_ptr thrown;
  auto thread = start(name, [&] {
    exchangePriority(priority);
    try {
      f();
    } catch (...) {
      thrown = std::current_exception();
    }
    exchangePriority(Priority::None);
  });
  if (!thread) return false;
  {
    const BlockingScope blocking;
    thread->join();
  }
  if (thrown) std::rethrow_exception(thrown);
  return true;
}

}  // namespace work
