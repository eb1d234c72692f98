#include "Work/Thread.h"

#include <pthread.h>

#include <csignal>
#include <exception>
#include <thread>

#include "Work/Undisturbed.h"

bool work::startThread(const char* name, std::function<void()> run) {
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  bool started = true;
  try {
    std::thread([name, run = std::move(run)] {
      pthread_setname_np(pthread_self(), name);
      const Undisturbed undisturbed;
      run();
    }).detach();
  } catch (const std::exception&) {
    started = false;
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return started;
}
