// Every kernel has a form for single pixels and one for rows. Both must return the same bits, whatever its code looks
// like.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <random>

#include "kernel/kernel.h"
#include "software/kernel-math.h"
#include "software/pixel-sampler.h"
#include "software/processor.h"
#include "software/software-dag.h"
#include "test-software/forms.vlkl.h"

namespace VL {
namespace {

constexpr int kCount = kRowLength;

// One row of colours, stored as four separate arrays for x, y, z and w. all() hands out pointers
// into this object, so it has to outlive the row call; at() gathers one pixel again.
struct Planes {
  float values[4][kCount];
  RowPlanes all() { return {{values[0], values[1], values[2], values[3]}}; }
  vec4 at(int i) const { return {values[0][i], values[1][i], values[2][i], values[3][i]}; }
};

// A picture with random opaque colours. The fixed seed gives the same picture in each run, so a
// failure can be repeated.
struct Picture {
  Picture() {
    std::mt19937 random(2);
    for (int y = 0; y < 64; y++)
      for (int x = 0; x < 256; x++)
        sampler.write({x, y},
                      {float(random() % 256) / 255, float(random() % 256) / 255, float(random() % 256) / 255, 1});
  }
  // Has to stay above the sampler: members are initialised in this order, and the sampler takes
  // the address of this memory. A row is 256 pixels of four halves, or 256 * 8 bytes.
  std::vector<uint16_t> halves = std::vector<uint16_t>(256 * 64 * 4);
  PixelSampler sampler{halves.data(), 256, 64, 256 * 8, kVLFormatRGBAh};
};

// Calls one kernel for single pixels and for a row, with the same random arguments. A program passes arguments in the
// same way.
struct Call {
  Call(const Kernel& kernel, const Picture& picture, uint32_t seed) : kernel(kernel) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> value(0.0f, 1.0f);
    const int n = kernel.num_apply_arguments();
    // For n arguments, planes 0 to n - 1 belong to the arguments, plane n holds the destination
    // coordinates and plane n + 1 receives the result of the row. With two arguments that makes
    // four. The array starts as zeros.
    planes = std::make_unique<Planes[]>(n + 2);
    arguments.resize(n + 1);
    samplers.resize(n + 1);
    node.function = kernel.software();
    for (int i = 0; i <= n; i++) {
      SWRow::Input in;
      const KernelArgumentType type = kernel.argument_type(i);
      // The destination coordinates follow the last argument and are passed like a colour,
      // whatever argument_type() says for that index.
      if (type == kArgument_sample || i == n) {
        for (auto& plane : planes[i].values)
          for (float& v : plane) v = value(random) * 1.2f - 0.1f;
        in.planes = planes[i].all();
        node.inputs.push_back({uint64_t(i), SWRendererFunctionInputNode::kOutput});
      } else if (type == kArgument_sampler) {
        // The offset grows by 0.3 pixels with the index of the argument, so a kernel with several
        // samplers reads a different place through each.
        samplers[i] = {&picture.sampler, {1, 0, float(i) * 0.3f, 0, 1, 0, 0, 0, 1, 0}, {0, 0, 256, 64}};
        in.sampler = &samplers[i];
        node.inputs.push_back({uint64_t(i), SWRendererFunctionInputNode::kBuilderOutput});
      } else {
        if (type == kArgument_sampler2D)
          arguments[i].set(&picture.sampler);
        else
          arguments[i].set(vec4{value(random), value(random), value(random), value(random)});
        // Points into the arguments, which were resized before the loop. Growing them later would
        // leave this pointer dangling.
        in.slot = arguments[i].bytes;
        node.inputs.push_back({uint64_t(i), SWRendererFunctionInputNode::kBuffer});
      }
      inputs.push_back(in);
    }
    // Replaces the random numbers in x and y with the centres of adjacent pixels: 20.5, 21.5 and
    // so on, in the row at 30.5.
    for (int i = 0; i < kCount; i++) planes[n].values[0][i] = 20.5f + float(i), planes[n].values[1][i] = 30.5f;
    node.setsDestCoord = true;
  }

  // Builds the outputs that the nodes of a program would have left for pixel i: one for each
  // input, taken from the same planes that the row form reads, and a last one for the result.
  // Entries of samplers and constants are filled as well, to keep the indices the same.
  vec4 pixel(int i) {
    std::vector<SWRendererFunctionOutput> outputs(inputs.size() + 1);
    for (size_t k = 0; k < inputs.size(); k++) outputs[k].value = planes[k].at(i);
    kernel.software().adapter(node, arguments.data(), outputs.data(), samplers.data(), nullptr, {i, 0}, inputs.size());
    return outputs.back().value;
  }
  // Writes its result to the plane behind the inputs, so it must run before rowAt() is asked.
  // inputs.size() is n + 1 here: the last input is the place and the plane after it is the result.
  bool row() {
    const Planes& place = planes[inputs.size() - 1];
    return kernel.software().row(
        {inputs.data(), planes[inputs.size()].all(), place.values[0], place.values[1], kCount});
  }
  vec4 rowAt(int i) const { return planes[inputs.size()].at(i); }

  const Kernel& kernel;
  std::unique_ptr<Planes[]> planes;
  std::vector<SWRendererFunctionArgument> arguments;
  std::vector<SamplerObj> samplers;
  std::vector<SWRow::Input> inputs;
  SWRendererFunctionNode node;
};

TEST(KernelForms, RowsReturnTheSameBitsAsSinglePixels) {
  const Picture picture;
  int kernels = 0;
  for (bool wide : {false, true}) {
    // Wide rows need a processor that supports them; elsewhere just the narrow form is compared.
    if (wide && !processor_is_wide()) continue;
    use_wide_rows() = wide;
    for (const Kernel* kernel : builtin_kernels()) {
      kernels++;
      for (uint32_t seed = 1; seed < 4; seed++) {
        Call call(*kernel, picture, seed);
        ASSERT_TRUE(call.row()) << kernel->name();
        // A kernel that returns a vec2 defines two components, so the other two are left out of
        // the comparison.
        const size_t bytes = kernel->returnType() == KernelReturnType::Float2 ? sizeof(vec2) : sizeof(vec4);
        for (int i = 0; i < kCount; i++) {
          const vec4 pixel = call.pixel(i), row = call.rowAt(i);
          for (size_t c = 0; c < bytes / sizeof(float); c++) {
            const float p = (&pixel.x)[c], r = (&row.x)[c];
            // Comparing bits tells 0 from -0, which == would not. Two NaNs count as the same
            // whatever their bits are; p != p holds for NaN alone.
            ASSERT_TRUE(std::memcmp(&p, &r, sizeof p) == 0 || (p != p && r != r))
                << kernel->name() << " at " << i << " component " << c << ": " << p << " and " << r << " wide " << wide;
          }
        }
      }
    }
  }
  // The switch is shared by the whole process, so it is set back to what the processor supports
  // for the tests that follow.
  use_wide_rows() = processor_is_wide();
  // Without a lower limit, an empty list of kernels would pass the loops above.
  EXPECT_GE(kernels, 96);
}

TEST(KernelForms, AtanAndNormalizeTakeZeroAndInfinity) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  for (const float y : {0.0f, -0.0f, 1.0f, -1.0f, kInfinity, -kInfinity})
    for (const float x : {0.0f, -0.0f, 1.0f, -1.0f, kInfinity, -kInfinity}) {
      const float angle = vlk::atan(y, x);
      EXPECT_NEAR(angle, std::atan2(y, x), 1e-6) << y << " " << x;
      // EXPECT_NEAR takes 0 and -0 for the same number, so the sign is checked on its own. For y =
      // -0 and x = 1 the angle has to be -0.
      EXPECT_EQ(std::signbit(angle), std::signbit(y)) << y << " " << x;
    }
  // A vector without length has no direction, and dividing by its length would give NaN.
  EXPECT_EQ(vlk::normalize(vec3{}), vec3{});
}

TEST(KernelForms, AttributesReachTheKernelObject) {
  EXPECT_EQ(_test_average.outputFormat(), kVLFormatRGBAh);
  EXPECT_EQ(_test_average.extentType(), ColorKernel::kExtentIntersection);
  EXPECT_EQ(_test_average.blendBehavior(), 12u);
  EXPECT_TRUE(_test_half.half_color_inputs() && !_test_average.half_color_inputs());
}

}  // namespace
}  // namespace VL
