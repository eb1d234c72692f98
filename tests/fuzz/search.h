// For searches whose inputs no chance would find: they begin with sound samples, and render what they have read.
#pragma once
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <span>

#include "Basework/Log.h"
#include "support/software-context.h"

// Each search defines it.
std::vector<Ref<BWData>> samples();

// The samples go into the folder for findings, the first argument that is no option.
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

// By the software renderer, which has nothing to compile.
inline void renderSmall(const Ref<VLImage>& image, const LXRect& rect) {
  static const auto& context = *new Ref<VLContext>(softwareContext({{kVLContextCacheIntermediates, false}}));
  std::vector<uint8_t> pixels(4 * size_t(rect.width * rect.height));
  if (image) context->render(image, pixels.data(), ptrdiff_t(4 * rect.width), rect, kVLFormatRGBA8, nullptr);
}
