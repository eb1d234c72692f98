/*
 * Lets the OpenEXR library read from and write to memory through callbacks, which find their
 * object by user_data. An object is opened once, either to read bytes that it only borrows or to
 * write into its own buffer, which close() hands over.
 */
#include "Codexa/EXR/EXRContext.h"

#include <algorithm>
#include <cstring>

#include "Codexa/EXR/EXRHeader.h"

// Failures reach the callers as results; the library's default handler would print them.
static void ignore(exr_const_context_t, int, const char*) {}

LXEXRContext::~LXEXRContext() {
  if (context_) exr_finish(&context_);
}

bool LXEXRContext::openToRead(std::span<const uint8_t> bytes) {
  if (!LXEXRHeadersAreShort(bytes)) return false;
  // The bytes aren't copied and must outlive the context.
  input_ = bytes;
  exr_context_initializer_t setup = EXR_DEFAULT_CONTEXT_INITIALIZER;
  setup.user_data = this;
  setup.error_handler_fn = &ignore;
  setup.size_fn = [](exr_const_context_t, void* self) {
    return static_cast<int64_t>(static_cast<LXEXRContext*>(self)->input_.size());
  };
  setup.read_fn = [](exr_const_context_t, void* self, void* to, uint64_t count, uint64_t at,
                     exr_stream_error_func_ptr_t) {
    const auto from = static_cast<LXEXRContext*>(self)->input_;
    // A read across the end is cut short: 20 bytes at 90 of 100 give 10.
    const uint64_t there = at < from.size() ? std::min<uint64_t>(count, from.size() - at) : 0;
    if (there) std::memcpy(to, from.data() + at, there);
    return static_cast<int64_t>(there);
  };
  return exr_start_read(&context_, "image", &setup) == EXR_ERR_SUCCESS;
}

bool LXEXRContext::openToWrite() {
  exr_context_initializer_t setup = EXR_DEFAULT_CONTEXT_INITIALIZER;
  setup.user_data = this;
  setup.error_handler_fn = &ignore;
  setup.write_fn = [](exr_const_context_t, void* self, const void* from, uint64_t count, uint64_t at,
                      exr_stream_error_func_ptr_t) {
    auto& out = static_cast<LXEXRContext*>(self)->output_;
    // The library also goes back to fill in earlier parts, so the buffer only ever grows.
    if (out.size() < at + count) out.resize(at + count);
    std::memcpy(out.data() + at, from, count);
    return static_cast<int64_t>(count);
  };
  return exr_start_write(&context_, "image", EXR_WRITE_FILE_DIRECTLY, &setup) == EXR_ERR_SUCCESS;
}

std::vector<uint8_t> LXEXRContext::close() {
  const bool good = exr_finish(&context_) == EXR_ERR_SUCCESS;
  context_ = nullptr;
  return good ? std::move(output_) : std::vector<uint8_t>();
}
