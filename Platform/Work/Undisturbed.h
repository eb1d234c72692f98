#pragma once
#include <pthread.h>

#include <cfenv>

namespace work {

// Meanwhile it doesn't matter what a host has set for its threads, which those that they start take over: numbers are
// rounded as usual, dividing by zero is no fault, and whoever cancels the thread waits until this is over.
class Undisturbed {
 public:
  Undisturbed() {
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancelable_);
    std::fegetenv(&arithmetic_);
    std::fesetenv(FE_DFL_ENV);
  }
  ~Undisturbed() {
    std::fesetenv(&arithmetic_);
    pthread_setcancelstate(cancelable_, nullptr);
  }
  Undisturbed(const Undisturbed&) = delete;
  Undisturbed& operator=(const Undisturbed&) = delete;

 private:
  int cancelable_ = 0;
  std::fenv_t arithmetic_;
};

}  // namespace work
