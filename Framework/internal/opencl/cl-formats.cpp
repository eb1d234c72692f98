/*
 * Translates between the renderer's pixel formats and those of OpenCL. One table gives each
 * format's channel order and type; from these, cl_reading() packs what a kernel must know to read
 * an image. The same table, together with the device's answer, decides in which format an
 * intermediate is stored.
 */
#include "opencl/cl-formats.h"

#include "core/log.h"

namespace VL {

// Formats with 10 or 12 bits in 16-bit words are left out. OpenCL would read them as 16-bit values, which is a little
// too dark, and set their unused bits when it writes.
wrapcl::Format cl_image_format_for_format(PixelFormat f) {
  // These are the columns of kOrders. kVLFormatRG16 stands second in its row, so it gives CL_RG
  // with CL_UNORM_INT16.
  static constexpr cl_channel_type kTypes[] = {CL_UNORM_INT8, CL_UNORM_INT16, CL_HALF_FLOAT, CL_FLOAT};
  constexpr struct {
    cl_channel_order order;
    PixelFormat formats[std::size(kTypes)];
  } kOrders[] = {
      {CL_A, {kVLFormatA8, kVLFormatA16, kVLFormatAh, kVLFormatAf}},
      {CL_INTENSITY, {kVLFormatI8, kVLFormatI16, kVLFormatIh, kVLFormatIf}},
      {CL_LUMINANCE, {kVLFormatL8, kVLFormatL16, kVLFormatLh, kVLFormatLf}},
      {CL_R, {kVLFormatR8, kVLFormatR16, kVLFormatRh, kVLFormatRf}},
      {CL_RG, {kVLFormatRG8, kVLFormatRG16, kVLFormatRGh, kVLFormatRGf}},
      {CL_RGBA, {kVLFormatRGBA8, kVLFormatRGBA16, kVLFormatRGBAh, kVLFormatRGBAf}},
      {CL_BGRA, {kVLFormatBGRA8}},
  };
  // The BGRA row names one format and the rest of it is zero-filled. The test for kVLFormatNil
  // keeps a nil format from matching such entries.
  for (const auto& row : kOrders)
    for (size_t i = 0; i < std::size(kTypes); ++i)
      if (f != kVLFormatNil && row.formats[i] == f) return {row.order, kTypes[i]};
  return {};
}

quill::OpenCLPixels cl_reading(const wrapcl::Pixels& p, bool linear, bool clamped) {
  using P = quill::OpenCLPixels;
  const P::Channel channel = p.format.type == CL_HALF_FLOAT   ? P::Channel::Half
                             : p.format.type == CL_FLOAT      ? P::Channel::Float
                             : p.format.type == CL_UNORM_INT8 ? P::Channel::Byte
                                                              : P::Channel::Word;
  // Alpha, intensity and luminance images all end in the last case and are read as a single
  // channel A.
  const P::Order order = p.format.order == CL_RGBA   ? P::Order::RGBA
                         : p.format.order == CL_BGRA ? P::Order::BGRA
                         : p.format.order == CL_R    ? P::Order::R
                         : p.format.order == CL_RG   ? P::Order::RG
                                                     : P::Order::A;
  // Sizes must fit in 32 signed bits. The last number holds the channel type at the bottom, the
  // order above it as a multiple of kOrder, and one bit each for linear and clamped.
  return {static_cast<int32_t>(p.width), static_cast<int32_t>(p.height), static_cast<int32_t>(p.rowBytes),
          static_cast<int32_t>(channel) | static_cast<int32_t>(order) * P::kOrder | (linear ? P::kLinear : 0) |
              (clamped ? P::kClamped : 0)};
}

PixelFormat cl_intermediate_format(const wrapcl::Device& device, PixelFormat wanted) {
  const auto works = [&](PixelFormat f) {
    const wrapcl::Format format = cl_image_format_for_format(f);
    return format && device.actualFormat(format, CL_MEM_READ_WRITE);
  };
  if (works(wanted)) return wanted;
  // One or two channels are first tried as full floats with the same number of channels, then as
  // four channels. For kVLFormatR8 that means kVLFormatRf, then kVLFormatRGBA8.
  const PixelFormat floats = format_is_r(wanted) ? kVLFormatRf : format_is_rg(wanted) ? kVLFormatRGf : kVLFormatNil;
  const PixelFormat four = format_is_full_float(wanted) ? kVLFormatRGBAf
                           : format_is_deep(wanted)     ? kVLFormatRGBAh
                                                        : kVLFormatRGBA8;
  for (const PixelFormat f : {floats, four}) {
    // Also skips `floats` when it is nil, as a nil format has no OpenCL form.
    if (!works(f)) continue;
    vl_logger_render().log(BWLog::Info,
                           "Velorin software renderer using %{public}s as workaround format for %{public}s.\n",
                           name_for_format(f), name_for_format(wanted));
    return f;
  }
  vl_logger_render().log(BWLog::Error, "No suitable workaround format for %{public}s.\n", name_for_format(wanted));
  return wanted;
}

}  // namespace VL
