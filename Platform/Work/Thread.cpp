/*
 * Starts threads that block signals and take over the process's ordinary scheduling instead of
 * their starter's. start() does this for the three public functions and returns an empty optional
 * if the thread is refused. callOnThread() lends the caller's priority to the new thread and
 * passes an exception back through a promise, while canStartThreads() keeps trial threads alive
 * together to test the limit.
 */
#include "Work/Thread.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <exception>
#include <future>
#include <optional>
#include <thread>
#include <vector>

#include "Work/DefaultFPEnvironment.h"
#include "Work/Limits.h"
#include "Work/Pool.h"
#include "Work/PriorityCounts.h"
#include "Work/ProcessAffinity.h"

namespace work {

// Gives this thread the priority of the process's first thread. It would otherwise inherit that of the thread that
// started it, which the application may have changed for work of its own. Real-time priorities aren't taken over. Some
// sandboxes end a process that sets a value which it has already.
static void takePriorityOfProcess() {
  const pid_t process = getpid();
  // On Linux the process ID names the first thread here, while 0 further down means the calling
  // one.
  const int policy = sched_getscheduler(process), usual = getpriority(PRIO_PROCESS, process);
  if (policy != SCHED_OTHER && policy != SCHED_BATCH && policy != SCHED_IDLE) return;
  const sched_param none{};
  if (sched_getscheduler(0) != policy) sched_setscheduler(0, policy, &none);
  if (getpriority(PRIO_PROCESS, 0) != usual) setpriority(PRIO_PROCESS, 0, usual);
}

static std::optional<std::thread> start(const char* name, std::function<void()> run) {
  sigset_t all, before;
  sigfillset(&all);
  // A new thread inherits the signal mask. Blocking signals inside it would leave a moment in
  // which one could arrive. The caller's mask returns even if the start fails.
  pthread_sigmask(SIG_SETMASK, &all, &before);
  std::optional<std::thread> thread;
  try {
    thread.emplace([name, run = std::move(run)] {
      pthread_setname_np(pthread_self(), name);
      takePriorityOfProcess();
      const ProcessAffinity affinity;
      const DefaultFPEnvironment fpEnvironment;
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

bool callOnThread(const char* name, const std::function<void()>& f, const std::function<void()>& meanwhile) {
  const DefaultFPEnvironment fpEnvironment;
  const Priority priority = currentPriority();
  std::promise<void> promise;
  auto end = promise.get_future();
  auto thread = start(name, [&] {
    // A new thread is counted nowhere until this call. It must go back to None on both ways out,
    // because a thread's end doesn't lower the counts.
    exchangePriority(priority);
    try {
      f();
      exchangePriority(Priority::None);
      promise.set_value();
    } catch (...) {
      exchangePriority(Priority::None);
      promise.set_exception(std::current_exception());
    }
  });
  if (!thread) return false;
  {
    const BlockingScope blocking;
    while (meanwhile && end.wait_for(std::chrono::milliseconds(100)) != std::future_status::ready) meanwhile();
    // The promise is fulfilled before the thread has ended, and its closure refers to variables of
    // this function. Without `meanwhile` this is the whole wait.
    thread->join();
  }
  end.get();
  return true;
}

bool canStartThreads(size_t count) {
  constexpr uint64_t kStack = 8 << 20;
  // Turns down hopeless counts before any thread starts. Dividing avoids the overflow that
  // multiplying by a huge count could cause.
  if (addressSpaceLeft() / (kThreadHeap + kStack) < count) return false;
  std::atomic<bool> isOver = false;
  std::vector<std::thread> trial;
  while (trial.size() < count) {
    // Each thread waits, as threads that ended at once would never add up to `count`.
    auto thread = start("work-trial", [&] { isOver.wait(false); });
    if (!thread) break;
    trial.push_back(std::move(*thread));
  }
  // Set before the notification, so that a thread that gets to its wait later doesn't sleep. This
  // also frees the threads after a refusal.
  isOver = true;
  isOver.notify_all();
  for (std::thread& thread : trial) thread.join();
  return trial.size() == count;
}

}  // namespace work
