// Random numbers: the same seed gives the same numbers on every machine.
#pragma once
#include <cstdint>
#include <cstdlib>
#include <random>
#include <ranges>
#include <string_view>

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

// Returns the seeds that a test uses. For a longer search, set VELORIN_TEST_SEEDS to their number, or to a range such
// as 300-400, which ends before 400.
inline auto seeds(uint32_t usual) {
  const char* asked = std::getenv("VELORIN_TEST_SEEDS");
  const std::string_view text = asked ? asked : "";
  const size_t dash = text.find('-');
  const auto number = [&](size_t from) { return static_cast<uint32_t>(std::atoi(asked + from)); };
  return dash != text.npos ? std::views::iota(number(0), number(dash + 1))
                           : std::views::iota(uint32_t{0}, asked ? number(0) : usual);
}
