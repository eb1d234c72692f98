/*
 * Checks that the OpenCL C code which reads pixels from a plain buffer gives exactly the values
 * that the driver gives for an image. Both views lie on the same host memory, and two kernels, own
 * and theirs, read them at the same positions. The test goes through the channel types and orders
 * that the device can read, with nearest and linear filtering and with both ways to treat
 * positions outside.
 */
#include <cmath>
#include <cstring>
#include <random>

#include "Quill/OpenCLPixels.h"
#include "support/opencl.h"

namespace {

using Pixels = quill::OpenCLPixels;

// The sides differ, so taking one for the other changes the results.
constexpr int kWidth = 13, kHeight = 7;

// In the library text, @ stands for the attributes of a function. The replacement contains no @,
// so the search can go on from the same index and still ends.
std::string program() {
  std::string text = quill::kReadOpenCLPixels;
  for (size_t i = 0; (i = text.find('@', i)) != text.npos;)
    text.replace(i, 1, "__attribute__((overloadable)) static inline ");
  // Fused multiply-adds round once instead of twice. They are turned off because the results are
  // compared bit for bit.
  return "#pragma OPENCL FP_CONTRACT OFF\n" + text + R"(
kernel void own(global float4* to, global const float2* at, global const uchar* i, int4 s) {
  to[get_global_id(0)] = _read(i, s, at[get_global_id(0)]);
}
kernel void theirs(global float4* to, global const float2* at, read_only image2d_t i, sampler_t s) {
  to[get_global_id(0)] = read_imagef(i, s, at[get_global_id(0)]);
})";
}

// Returns positions in and around the image: pixel centres, edges, and others.
std::vector<cl_float2> samplePositions() {
  // The seed is fixed, so a failure comes back in the next run.
  std::mt19937 dice(7);
  std::uniform_real_distribution<float> x(-3, kWidth + 3), y(-3, kHeight + 3);
  std::vector<cl_float2> all = {{{1e6f, 1.5f}}, {{-1e6f, 1.5f}}};
  for (int i = 0; i < 4000; i++) {
    cl_float2 at{{x(dice), y(dice)}};
    // About a third of the coordinates are moved to an edge or a centre: 4.3 becomes 4.0 or 4.5,
    // and -2.3 becomes -3.0 or -2.5.
    for (float& f : at.s)
      if (dice() % 3 == 0) f = std::floor(f) + float(dice() % 2) * 0.5f;
    all.push_back(at);
  }
  return all;
}

}  // namespace

TEST(OpenCLPixels, AreReadAsTheDriverReadsImages) {
  const wrapcl::Device* device = wrapcl::cpuDevice();
  ASSERT_TRUE(device);
  const OpenCLProgram kernels(program());
  std::vector<cl_float2> at = samplePositions();
  // The buffer uses the caller's memory, so at and words have to outlive the OpenCL objects and
  // keep their size.
  const auto buffer = [&](void* first, size_t bytes) {
    return wrapcl::Owned<cl_mem>(
        clCreateBuffer(device->context, CL_MEM_READ_ONLY | CL_MEM_USE_HOST_PTR, bytes, first, nullptr));
  };
  const auto positions = buffer(at.data(), at.size() * sizeof at[0]);

  constexpr struct {
    cl_channel_type type;
    Pixels::Channel channel;
    int bytes;
  } kChannels[] = {{CL_UNORM_INT8, Pixels::Channel::Byte, 1},
                   {CL_UNORM_INT16, Pixels::Channel::Word, 2},
                   {CL_HALF_FLOAT, Pixels::Channel::Half, 2},
                   {CL_FLOAT, Pixels::Channel::Float, 4}};
  constexpr struct {
    cl_channel_order name;
    Pixels::Order order;
    int count;
  } kOrders[] = {{CL_RGBA, Pixels::Order::RGBA, 4},
                 {CL_BGRA, Pixels::Order::BGRA, 4},
                 {CL_R, Pixels::Order::R, 1},
                 {CL_A, Pixels::Order::A, 1}};
  std::mt19937 dice(1);
  // Four words a pixel are enough for the largest format, four channels of 4 bytes. Smaller
  // formats use only the front.
  std::vector<uint32_t> words(kWidth * kHeight * 4);
  int compared = 0;
  for (const auto& [type, channel, bytes] : kChannels)
    for (const auto& [name, order, count] : kOrders) {
      if (!device->readable.contains({name, type})) continue;
      compared++;
      // Floats go from 0.125 (0x3e000000) to just below 1. In the other types, the masks clear the
      // top two bits of each 16 and set bit 11, so as halves the values are normal, positive and
      // below 2.
      for (uint32_t& w : words)  // without NaNs
        w = type == CL_FLOAT ? 0x3e000000u + dice() % 0x1800000 : (dice() & 0x3fff3fffu) | 0x08000800u;
      const int rowBytes = kWidth * bytes * count;
      const auto pixels = buffer(words.data(), size_t(rowBytes * kHeight));
      const cl_image_format format{name, type};
      const cl_image_desc shape{.image_type = CL_MEM_OBJECT_IMAGE2D,
                                .image_width = kWidth,
                                .image_height = kHeight,
                                .image_row_pitch = size_t(rowBytes)};
      const wrapcl::Owned<cl_mem> image(clCreateImage(device->context, CL_MEM_READ_ONLY | CL_MEM_USE_HOST_PTR, &format,
                                                      &shape, words.data(), nullptr));
      for (const bool linear : {false, true})
        for (const bool clamped : {false, true}) {
          SCOPED_TRACE(testing::Message() << std::hex << name << " " << type << " " << linear << clamped);
          // Three sizes and one word of packed options have the layout of the int4 that the kernel
          // own takes.
          const Pixels way{kWidth, kHeight, rowBytes,
                           int(channel) | int(order) * Pixels::kOrder | (linear ? Pixels::kLinear : 0) |
                               (clamped ? Pixels::kClamped : 0)};
          // The coordinates are in pixels, not normalized. Without clamping to the edge, positions
          // outside give the border colour.
          cl_sampler sampler =
              clCreateSampler(device->context, false, clamped ? CL_ADDRESS_CLAMP_TO_EDGE : CL_ADDRESS_CLAMP,
                              linear ? CL_FILTER_LINEAR : CL_FILTER_NEAREST, nullptr);
          const auto own = kernels.results("own", at.size(), positions.get(), pixels.get(), way);
          const auto theirs = kernels.results("theirs", at.size(), positions.get(), image.get(), sampler);
          clReleaseSampler(sampler);
          for (size_t i = 0; i < at.size(); i++)
            for (int c = 0; c < 4; c++)
              ASSERT_EQ(own[i].s[c], theirs[i].s[c]) << at[i].s[0] << " " << at[i].s[1] << " channel " << c;
        }
    }
  // Formats that the device can't read are skipped, so this makes sure that at least half of the
  // 16 combinations were compared.
  EXPECT_GE(compared, 8);
}
