#pragma once
#include <pthread.h>

#include <cfenv>

namespace work {

// Gives this thread the default floating-point environment until the end of the scope: round to nearest, no traps. The
// application may have set another, and threads inherit it. pthread_cancel() takes effect after the scope.
class DefaultFPEnvironment {
 public:
  DefaultFPEnvironment() {
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancelState_);
    std::fegetenv(&environment_);
    std::fesetenv(FE_DFL_ENV);
  }
  ~DefaultFPEnvironment() {
    std::fesetenv(&environment_);
    pthread_setcancelstate(cancelState_, nullptr);
  }
  DefaultFPEnvironment(const DefaultFPEnvironment&) = delete;
  DefaultFPEnvironment& operator=(const DefaultFPEnvironment&) = delete;

 private:
  int cancelState_ = 0;
  std::fenv_t environment_;
};

}  // namespace work
