/*
 * Checks kernels in the forms in which they exist: built-in constants looked up by swizzle type,
 * the same swizzles called as C++ functions, and kernels assembled at run time from their parts.
 * Built-in kernels are shared objects, so attempts to change them must have no effect. The digest
 * tests establish which part of a kernel identifies it.
 */
#include "kernel/kernel.h"

#include <gtest/gtest.h>

#include "core/hash.h"
#include "kernel/swizzles.vlkl.h"
#include "software/software-dag.h"
#include "support/log-capture.h"

namespace vlkernel {
// Declared here so that the tests can call them. The parameter types must match the definitions,
// or the test won't link.
vec4 _vl_to_r16_as_rg8(vec4), _vl_rg_to_rr1(vec4), _vl_swizzle_rgba8_to_a2rgb10(vec4), _vl_to_YCbYCr_as_rg8(vec4);
vec4 _vl_to_rgb10wide(vec4), _vl_rgb10wide(vec4), _vl_combine_420(vec4, vec4, vec4, vec4);
}  // namespace vlkernel

namespace VL {
namespace {

uint64_t digestOf(const Ref<const Kernel>& k) {
  XXHashHelper hash;
  k->add_to_digest(hash);
  return hash.digest();
}
uint64_t digestOf(const char* text) {
  XXHashHelper hash;
  hash.addstr(text);
  return hash.digest();
}

TEST(Kernel, BuiltInOnesAreConstant) {
  const Kernel* k = Kernel::builtin(kSwizzle_bgra);
  EXPECT_EQ(k, &_vl_bgra);
  EXPECT_STREQ(k->name(), "_vl_bgra");
  EXPECT_NE(std::string(k->source()).find("return s.bgra;"), std::string::npos);
  // The second argument is not in the kernel's text: it has no name and isn't counted among the
  // arguments to apply.
  EXPECT_EQ(k->num_arguments(), 2);
  EXPECT_EQ(k->num_apply_arguments(), 1);
  EXPECT_EQ(k->num_sample_arguments(), 1);
  EXPECT_EQ(k->index_of_first_image_argument(), 0);
  EXPECT_EQ(k->index_of_nth_image_argument(1), -1);
  EXPECT_STREQ(k->argument_name(0), "s");
  EXPECT_EQ(k->argument_name(1), nullptr);
  EXPECT_EQ(k->argument_type(-1), kArgument_nil);
  EXPECT_EQ(k->argument_type(2), kArgument_nil);
  EXPECT_TRUE(k->preserves_alpha() && k->position_invariant());
  // Its result depends on the column of the pixel, as the swizzle test below shows.
  EXPECT_FALSE(_vl_to_YCbYCr_as_rg8.position_invariant());

  // The setters can be reached through a cast, but on a built-in kernel they must do nothing,
  // since a change would reach everyone who uses it.
  auto* changed = const_cast<ColorKernel*>(&_vl_bgra);
  changed->set_blendBehavior(ColorKernel::BlendKernelBehaviorBit(3), true);
  changed->set_preserves_alpha(false);
  EXPECT_EQ(_vl_bgra.blendBehavior(), 0u);
  EXPECT_TRUE(_vl_bgra.preserves_alpha());
}

TEST(Kernel, EverySwizzleHasItsKernel) {
  for (uint32_t type = 1; type < kSwizzleCount; type++) ASSERT_NE(Kernel::builtin(SwizzleType(type)), nullptr) << type;
  EXPECT_EQ(Kernel::builtin(kSwizzle_writeSIMD_420), Kernel::builtin(kSwizzle_writeSIMD_422));
  LogCapture log;
  EXPECT_EQ(Kernel::builtin(SwizzleType(0)), nullptr);
  EXPECT_EQ(Kernel::builtin(SwizzleType(89)), nullptr);
  EXPECT_TRUE(log.has("don't know how to create builtin kernel for type 0"));
  EXPECT_TRUE(log.has("don't know how to create builtin kernel for type 89"));
}

// The tolerance is below one step of 8 bits (0.0039) and of 10 bits (0.00098), so being off by one
// step fails.
void expectNear(vec4 a, vec4 b) {
  EXPECT_NEAR(a.x, b.x, 1e-4);
  EXPECT_NEAR(a.y, b.y, 1e-4);
  EXPECT_NEAR(a.z, b.z, 1e-4);
  EXPECT_NEAR(a.w, b.w, 1e-4);
}

TEST(Swizzles, PackAndUnpack) {
  namespace cpu = vlkernel;
  // Half of 65535 is 32767.5, which is 127 * 256 + 255.5. The low byte goes to red and the high
  // byte to green.
  expectNear(cpu::_vl_to_r16_as_rg8({0.5, 0, 0, 1}), {255.5f / 255, 127 / 255.0f, 0, 1 / 255.0f});
  expectNear(cpu::_vl_rg_to_rr1({18 / 255.0f, 52 / 255.0f, 0, 1}), {(52 * 256 + 18) / 65535.0f, 0, 0, 1});
  // Blue in the lowest bits, alpha in the highest.
  expectNear(cpu::_vl_swizzle_rgba8_to_a2rgb10({1, 3 / 255.0f, 0, 0x7f / 255.0f}), {1008 / 1023.0f, 0, 1, 1 / 3.0f});
  // Values are sRGB encoded with their sign kept, then stored as 384 + 510 * v out of 1023. For
  // -0.2 that is 384 - 510 * 0.4845, about 137, or 0.1338. Alpha becomes 1.
  expectNear(cpu::_vl_to_rgb10wide({0, 1, -0.2f, 0.5}), {384 / 1023.0f, 894 / 1023.0f, 0.1338f, 1});
  expectNear(cpu::_vl_rgb10wide(cpu::_vl_to_rgb10wide({0.3f, 2.5f, -0.4f, 1})), {0.3f, 2.5f, -0.4f, 1});
  // Sets the position that the next calls see. Column 0 stores the second component beside the
  // first, column 1 the third.
  setDC(vec2{0.5, 0.5});
  EXPECT_EQ(cpu::_vl_to_YCbYCr_as_rg8({0.1f, 0.2f, 0.3f, 1}), (vec4{0.1f, 0.2f, 0, 1}));
  setDC(vec2{1.5, 0.5});
  EXPECT_EQ(cpu::_vl_to_YCbYCr_as_rg8({0.1f, 0.2f, 0.3f, 1}), (vec4{0.1f, 0.3f, 0, 1}));
  EXPECT_EQ(cpu::_vl_combine_420({1, 2, 3, 4}, {}, {}, {}), (vec4{1, 2, 3, 4}));
}

TEST(Kernel, BuiltAtRunTime) {
  auto color = make<ColorKernel>(KernelParts{.name = "mine",
                                             .source = "vec4 mine()",
                                             .arguments = {{kArgument_sampler, kArgument_float}, {"image", "amount"}},
                                             .flags = kKernelPreservesAlpha,
                                             .usesSamplers = true});
  EXPECT_EQ(color->num_arguments(), 3);
  // The destination's coordinate is added after the two arguments given, without a name.
  EXPECT_EQ(color->argument_type(2), kArgument_dest_coord);
  EXPECT_EQ(color->argument_name(2), nullptr);
  EXPECT_STREQ(color->argument_name(1), "amount");
  EXPECT_TRUE(color->preserves_alpha() && color->uses_samplers());
  color->set_roi_selector("regionOf:");
  EXPECT_STREQ(color->roi_selector(), "regionOf:");

  auto warp = make<WarpKernel>(KernelParts{.name = "w", .returnType = KernelReturnType::Float2});
  // Neither flag was given: warp kernels have both properties by themselves.
  EXPECT_TRUE(warp->preserves_range() && warp->preserves_colorspace());
}

TEST(Kernel, DigestsTellKernelsApart) {
  const auto kernel = [](const char* name, const char* source, const char* library) {
    return Ref<const Kernel>(make<GeneralKernel>(KernelParts{.name = name, .source = source, .quarnSource = library}));
  };
  // With a source, the digest is that of the source alone; name and library don't enter it.
  // Without one, the name must count, because many kernels can share a library.
  EXPECT_EQ(digestOf(kernel("a", "text", "library")), digestOf("text"));
  EXPECT_EQ(digestOf(kernel("a", nullptr, nullptr)), digestOf("a"));
  EXPECT_NE(digestOf(kernel("a", nullptr, "library")), digestOf(kernel("b", nullptr, "library")));
}

}  // namespace
}  // namespace VL
