/*
 * Presents pixels in host memory to OpenCL kernels, in place where the device allows it. The
 * constructor picks a format that the device supports, then wraps the pixels in a buffer for
 * reading and in an image for writing. If format or alignment rules that out, the image lies on a
 * tightly packed copy, which load() fills and store() writes back. An error in the constructor
 * stays in error_, and handle() is then null.
 */
#include "WrapCL/Image.h"

#include <bit>
#include <cstring>

#include "Pixway/Half.h"

namespace wrapcl {
namespace {

size_t bytesPerChannel(Format f) { return f.type == CL_UNORM_INT8 ? 1 : f.type == CL_FLOAT ? 4 : 2; }

// The image format for such pixels. Formats with one or two channels may become RGBA.
Format shownAs(const Device& device, Format f, cl_mem_flags access) {
  if (const Format same = device.actualFormat(f, access)) return same;
  // Tried last, as only this changes the size of a pixel and so needs a copy.
  return f.order == CL_R || f.order == CL_RG ? device.actualFormat({CL_RGBA, f.type}, access) : Format{};
}

uint32_t bitsOfOne(Format f) {
  return f.type == CL_FLOAT ? std::bit_cast<uint32_t>(1.f) : f.type == CL_HALF_FLOAT ? kPixwayHalfOne : 0xffff;
}

// Copies the first kBytes of each pixel of a row.
template <size_t kBytes>
void copyChannels(const uint8_t* from, size_t fromStep, uint8_t* to, size_t toStep, size_t count) {
  for (size_t i = 0; i < count; ++i) std::memcpy(to + i * toStep, from + i * fromStep, kBytes);
}
void copyRow(const uint8_t* from, size_t fromStep, uint8_t* to, size_t toStep, size_t count) {
  if (fromStep == toStep) return void(std::memcpy(to, from, count * toStep));
  // The smaller step selects the loop: from 4 bytes to 16, countr_zero(4) = 2 gives
  // copyChannels<4>. This needs steps that are powers of two.
  constexpr decltype(&copyChannels<1>) kLoops[] = {copyChannels<1>, copyChannels<2>, copyChannels<4>, copyChannels<8>};
  kLoops[std::countr_zero(std::min(fromStep, toStep))](from, fromStep, to, toStep, count);
}

}  // namespace

size_t bytesPerPixel(Format f) {
  const bool two = f.order == CL_RG || f.order == CL_RGx, four = f.order == CL_RGBA || f.order == CL_BGRA;
  return bytesPerChannel(f) * (four ? 4 : two ? 2 : 1);
}

bool Image::canShow(const Device& device, Format f, cl_mem_flags access) { return f && shownAs(device, f, access); }

Image::Image(const Device& device, const Pixels& p, cl_mem_flags access) : pixels_(p) {
  const Format shown = p.format ? shownAs(device, p.format, access) : Format{};
  if (!shown || !p.width || !p.height) {
    error_ = shown ? CL_INVALID_IMAGE_SIZE : CL_IMAGE_FORMAT_NOT_SUPPORTED;
    return;
  }
  const auto allocated = [&](std::unique_ptr<uint8_t, Free>& owner, size_t pixelBytes) {
    owner.reset(static_cast<uint8_t*>(std::calloc(p.width * p.height, pixelBytes)));
    if (!owner) error_ = CL_OUT_OF_HOST_MEMORY;
    return owner.get();
  };
  const size_t given = bytesPerPixel(p.format), pixel = bytesPerPixel(shown);
  if (!pixels_.first) {  // allocate now, so that a lack of memory is known before a kernel runs
    pixels_.first = allocated(own_, given);
    pixels_.rowBytes = p.width * given;
  }
  // The buffer ends with the last row's pixels, as the memory may end there too: 3 rows of 50
  // pixels with 4 bytes, 256 bytes apart, take 2 * 256 + 200 = 712.
  if (!error_ && access != CL_MEM_WRITE_ONLY)
    memory_.reset(cl.CreateBuffer(device.context, access | CL_MEM_USE_HOST_PTR,
                                  (p.height - 1) * pixels_.rowBytes + p.width * given, pixels_.first, &error_));
  if (error_ || access == CL_MEM_READ_ONLY) return;

  void* shownPixels = pixels_.first;
  size_t rowBytes = pixels_.rowBytes;
  // The OR is divisible by the pixel size, a power of two, only if address and row distance both
  // are. Rows 100 bytes apart with 8-byte pixels leave 4, which calls for a copy.
  if (pixel != given || (reinterpret_cast<uintptr_t>(shownPixels) | rowBytes) % pixel) {
    shownPixels = allocated(copy_, copyPixelBytes_ = pixel);
    rowBytes = p.width * pixel;
    if (error_) return;
  }
  const cl_image_format format{shown.order, shown.type};
  const cl_image_desc shape{.image_type = CL_MEM_OBJECT_IMAGE2D,
                            .image_width = p.width,
                            .image_height = p.height,
                            .image_row_pitch = rowBytes};
  image_.reset(cl.CreateImage(device.context, access | CL_MEM_USE_HOST_PTR, &format, &shape, shownPixels, &error_));
}

void Image::load() const {
  if (!copy_) return;
  const size_t given = bytesPerPixel(pixels_.format), channel = bytesPerChannel(pixels_.format);
  const uint32_t one = bitsOfOne(pixels_.format);
  for (size_t y = 0; y < pixels_.height; ++y) {
    uint8_t* row = copy_.get() + y * pixels_.width * copyPixelBytes_;
    if (given != copyPixelBytes_) {
      // This must precede copyRow(), which overwrites only the leading channels. The source step
      // of 0 repeats each byte of `one` along the row, so RG8 (10, 20) becomes (10, 20, 0, 255).
      std::memset(row, 0, pixels_.width * copyPixelBytes_);
      const auto* alpha = reinterpret_cast<const uint8_t*>(&one);
      for (size_t i = 0; i < channel; ++i)
        copyChannels<1>(alpha + i, 0, row + 3 * channel + i, copyPixelBytes_, pixels_.width);
    }
    copyRow(static_cast<const uint8_t*>(pixels_.first) + y * pixels_.rowBytes, given, row, copyPixelBytes_,
            pixels_.width);
  }
}

// Writes back whole rows, so pixels that no kernel has written get what the copy held: zeros,
// unless load() ran before. Rows past the end are left out.
void Image::store(size_t firstRow, size_t rows) const {
  for (size_t y = firstRow; copy_ && y < std::min(firstRow + rows, pixels_.height); ++y)
    copyRow(copy_.get() + y * pixels_.width * copyPixelBytes_, copyPixelBytes_,
            static_cast<uint8_t*>(pixels_.first) + y * pixels_.rowBytes, bytesPerPixel(pixels_.format), pixels_.width);
}

}  // namespace wrapcl
