// What lies under clear pixels. Nobody sees it, but the encoder mixes it into the colours beside it.
#pragma once
#include <cstddef>
#include <cstdint>

// Samples of one or two bytes in a plane, where the next pixel's are so many bytes further.
struct Samples {
  uint8_t* first;
  size_t pixelBytes, rowBytes;
};

// Gives clear pixels the colours of the nearest visible ones.
void colorClearPixels(const Samples& colors, size_t channels, const Samples& alpha, size_t sampleBytes, size_t width,
                      size_t height);
