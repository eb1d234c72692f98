// Helpers for tests of contexts on the device: textures, options for exact results, and a queue that can be blocked.
#pragma once
#include <gtest/gtest.h>

#include <future>

#include "Basework/Null.h"
#include "Quarn/Quarn.h"
#include "Velorin/VLContext.h"
#include "support/pictures.h"
#include "support/pixels.h"

inline const Ref<QRNDevice>& device() { return QRNCreateSystemDefaultDevice(); }

inline Ref<QRNTexture> newTexture(uint64_t width, uint64_t height, uint32_t format = QRNPixelFormatRGBA32Float,
                                  uint32_t usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite) {
  return device()->newTextureWithDescriptor({.pixelFormat = format, .width = width, .height = height, .usage = usage});
}

// Options for rendering in floats, without colour matching.
inline Ref<BWDictionary> exactOptions(const Ref<BWDictionary>& more = nullptr) {
  Ref<BWDictionary> options = {{kVLContextWorkingFormat, ::kVLFormatRGBAf},
                               {kVLContextWorkingColorSpace, Ref<BWObject>(BWNull::null())}};
  options->addEntriesFrom(*more);
  return options;
}

// Blocks a queue: commands that are committed later run once the gate is opened or destroyed.
class Gate {
 public:
  explicit Gate(const Ref<QRNCommandQueue>& queue) {
    const auto commands = queue->commandBuffer();
    commands->addHostCommand([opened = open_.get_future().share()] { opened.wait(); });
    commands->commit();
  }
  // Opens the gate after 30 ms. By then, a caller that fails to wait for the queue has continued.
  void openSoon() {
    opener_ = std::async(std::launch::async, [this] {
      std::this_thread::sleep_for(std::chrono::milliseconds(30));
      open_.set_value();
    });
  }

 private:
  std::promise<void> open_;
  std::future<void> opener_;
};

// Compares RGBA floats with the expected colours. The first row in memory is y = 0, or the top row.
inline void expectFloats(const void* memory, size_t rowBytes, int width, int height, bool topFirst,
                         const VL::Colors& expected) {
  int wrong = 0;
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++) {
      const auto* got = reinterpret_cast<const float*>(static_cast<const uint8_t*>(memory) +
                                                       size_t(topFirst ? height - 1 - y : y) * rowBytes) +
                        4 * x;
      const vec4 want = expected(x, y);
      const auto near = [](float a, float b) { return std::fabs(a - b) < 1e-4f; };
      if (near(got[0], want.x) && near(got[1], want.y) && near(got[2], want.z) && near(got[3], want.w)) continue;
      if (!wrong++)
        ADD_FAILURE() << "(" << x << ", " << y << ") is " << got[0] << " " << got[1] << " " << got[2] << " " << got[3]
                      << ", not " << want.x << " " << want.y << " " << want.z << " " << want.w;
    }
  EXPECT_EQ(wrong, 0);
}

inline void expectTexture(const Ref<QRNTexture>& t, const VL::Colors& expected, bool topFirst = false) {
  Pixels p(t->width(), t->height(), ::kVLFormatRGBAf);
  t->getBytes(p.bytes.data(), p.rowBytes, {{}, {t->width(), t->height(), 1}});
  expectFloats(p.bytes.data(), p.rowBytes, int(p.width), int(p.height), topFirst, expected);
}

inline void expectRendered(const Ref<VLContext>& context, const Ref<VLImage>& image, int width, int height,
                           const VL::Colors& expected) {
  Pixels p(size_t(width), size_t(height), ::kVLFormatRGBAf);
  expectFloats(p.render(context, image).bytes.data(), p.rowBytes, width, height, true, expected);
}
