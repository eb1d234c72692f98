// Images for OpenCL kernels. The device is the CPU, so kernels can read and write existing memory in place.
#pragma once
#include <cstdint>
#include <cstdlib>

#include "WrapCL/Driver.h"

namespace wrapcl {

struct Pixels {
  void* first = nullptr;
  size_t width = 0, height = 0, rowBytes = 0;
  Format format;
};

class Image {
 public:
  // Whether an image can be made of such pixels. Formats with one or two channels can be converted to RGBA.
  static bool canShow(const Device&, Format, cl_mem_flags access);

  Image() = default;
  // Allocates memory if the pixels have no address. Otherwise they must stay valid until no kernel uses the image.
  Image(const Device&, const Pixels&, cl_mem_flags access);

  // The image that kernels write to, or a buffer with the pixels if they only read them. Null after an error.
  cl_mem handle() const { return error_ ? nullptr : image_ ? image_.get() : memory_.get(); }
  cl_mem memory() const { return memory_.get(); }  // the pixels themselves, for kernels that read them
  cl_int error() const { return error_; }
  const Pixels& pixels() const { return pixels_; }

  // If the device doesn't support the pixels' format or their alignment, kernels write to a copy, which may be widened
  // to (r, g, 0, 1). load() and store() copy rows to and from it, while no kernel runs. Without a copy they do nothing.
  bool isCopy() const { return static_cast<bool>(copy_); }
  void load() const;
  void store(size_t firstRow, size_t rows) const;

 private:
  struct Free {
    void operator()(uint8_t* p) const { std::free(p); }
  };

  Pixels pixels_;
  std::unique_ptr<uint8_t, Free> own_, copy_;
  size_t copyPixelBytes_ = 0;
  Owned<cl_mem> image_, memory_;
  cl_int error_ = CL_SUCCESS;
};

size_t bytesPerPixel(Format);

}  // namespace wrapcl
