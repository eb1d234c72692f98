// The inner loops of the kernel bank, over rows of numbers. There is one set for each processor level.
#pragma once
#include <cstdint>

struct QuarnBankFunctions {
  // out[x] is the sum of width times height numbers from (x, 0) on, each times its weight.
  void (*weigh)(const float* in, long row, uint32_t count, const float* weights, uint32_t width, uint32_t height,
                float* out);
  void (*median)(const float* in, long row, uint32_t count, uint32_t diameter, float* out);
  // out[x] of a[x] and b[x]; out may be either.
  enum Join { Sum, Minimum, Maximum };
  void (*join)(Join, const float* a, const float* b, uint32_t count, float* out);
  void (*threshold)(const float* in, uint32_t count, float threshold, float above, float below, float* out);
  void (*measure)(const float* in, uint32_t count, float& least, float& most, double& sum);
  void (*bin)(const float* in, uint32_t count, float low, float high, uint32_t bins, uint32_t* counts);
};
extern const QuarnBankFunctions kQuarnBankFunctionsV3, kQuarnBankFunctionsV4;
