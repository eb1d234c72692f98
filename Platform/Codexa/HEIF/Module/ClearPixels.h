// Fills in the colours of transparent pixels. Nobody sees them, but the encoder mixes them
// into the colours beside them.
#pragma once
#include <cstddef>
#include <cstdint>

// A channel of an image, with samples of one or two bytes. `pixelBytes` and `rowBytes` lead to
// the next pixel and the next row.
struct Samples {
  uint8_t* first;
  size_t pixelBytes, rowBytes;
};

// Gives transparent pixels the colours of the nearest visible ones.
void colorClearPixels(const Samples& colors, size_t channels, const Samples& alpha, size_t sampleBytes, size_t width,
                      size_t height);
