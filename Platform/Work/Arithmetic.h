#pragma once
#include <cfenv>

namespace work {

// Meanwhile this thread rounds as usual, and dividing by zero is no fault. Hosts may have set it otherwise for their
// own numbers, and threads take that over from whoever starts them.
class UsualArithmetic {
 public:
  UsualArithmetic() {
    std::fegetenv(&hosts_);
    std::fesetenv(FE_DFL_ENV);
  }
  ~UsualArithmetic() { std::fesetenv(&hosts_); }
  UsualArithmetic(const UsualArithmetic&) = delete;
  UsualArithmetic& operator=(const UsualArithmetic&) = delete;

 private:
  std::fenv_t hosts_;
};

}  // namespace work
