// Helpers for fuzz tests whose formats random bytes would never match. They start from valid samples, and can render
// the result.
#pragma once
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <span>

#include "Basework/Log.h"
#include "support/software-context.h"

// Each fuzz test defines this function.
std::vector<Ref<BWData>> samples();

// Writes the samples into the folder for findings, which is the first argument that isn't an option.
extern "C" int LLVMFuzzerInitialize(int* count, char*** words) {
  BWLog::setSink([](const BWLog&, BWLog::Level, const std::string&) {});
  const auto arguments = std::span(*words, size_t(*count)).subspan(1);
  const auto folder = std::ranges::find_if(arguments, [](const char* word) { return *word != '-'; });
  if (folder == arguments.end() || !std::filesystem::is_directory(*folder)) return 0;
  for (int number = 0; const auto& sample : samples())
    std::ofstream(bwFormat("%s/sample-%d", *folder, number++), std::ios::binary)
        .write(reinterpret_cast<const char*>(sample->bytes()), std::streamsize(sample->length()));
  return 0;
}

// Renders with the software renderer, because it doesn't compile programs.
inline void renderSmall(const Ref<VLImage>& image, const LXRect& rect) {
  static const auto& context = *new Ref<VLContext>(softwareContext({{kVLContextCacheIntermediates, false}}));
  std::vector<uint8_t> pixels(4 * size_t(rect.width * rect.height));
  if (image) context->render(image, pixels.data(), ptrdiff_t(4 * rect.width), rect, kVLFormatRGBA8, nullptr);
}
