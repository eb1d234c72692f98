// The C library's random(), as after srandom(seed), but with its own state: the application's generator
// isn't disturbed.
#pragma once
#include <cstdint>
#include <cstdlib>

namespace VL {

class SeededRandom {
 public:
  explicit SeededRandom(unsigned seed) { initstate_r(seed, state_, sizeof state_, &data_); }
  SeededRandom(const SeededRandom&) = delete;  // `data_` has pointers to `state_`
  SeededRandom& operator=(const SeededRandom&) = delete;

  int32_t next() {  // 31 bits
    int32_t number = 0;
    random_r(&data_, &number);
    return number;
  }

 private:
  random_data data_{};
  alignas(int32_t) char state_[128]{};
};

}  // namespace VL
