// Chance that every machine repeats: the same seed gives the same throws.
#pragma once
#include <cstdint>
#include <cstdlib>
#include <random>

class Dice {
 public:
  explicit Dice(uint32_t seed) : engine_(seed) {}
  int between(int least, int most) {
    return least + static_cast<int>(engine_() % static_cast<uint32_t>(most - least + 1));
  }
  bool oneIn(int n) { return between(1, n) == 1; }

 private:
  std::mt19937 engine_;
};

// How many seeds a test tries. For a longer search, VELORIN_TEST_SEEDS says how many.
inline uint32_t seedCount(uint32_t usual) {
  const char* asked = std::getenv("VELORIN_TEST_SEEDS");
  return asked ? static_cast<uint32_t>(std::atoi(asked)) : usual;
}
