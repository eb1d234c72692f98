// Pictures for kernels. The device is the processor, so it reads and writes the memory of others where it is.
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
  // Whether there can be one over such pixels: in a format of the device's, or in one with red or red and green only.
  static bool canShow(const Device&, Format, cl_mem_flags access);

  Image() = default;
  // In memory of its own where the pixels have no address. Otherwise they must stay until no kernel uses the image.
  Image(const Device&, const Pixels&, cl_mem_flags access);

  // What kernels write, or the pixels where they only read; null when it could not be made.
  cl_mem handle() const { return error_ ? nullptr : image_ ? image_.get() : memory_.get(); }
  cl_mem memory() const { return memory_.get(); }  // the pixels themselves, for kernels that read them
  cl_int error() const { return error_; }
  const Pixels& pixels() const { return pixels_; }

  // Where the device lacks the pixels' format, or they are not aligned as it needs them, kernels write a copy, perhaps
  // widened to (r, g, 0, 1). These two bring rows from one to the other while no kernel runs; else they do nothing.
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
