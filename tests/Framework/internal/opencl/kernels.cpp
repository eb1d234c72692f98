// The OpenCL driver must compile every built-in kernel.
#include <gtest/gtest.h>

#include "opencl/cl-program.h"
#include "support/graph-context.h"
#include "support/kernel-sum.h"

namespace VL {
namespace {

// One sixteenth of the kernels goes into each program, so a test case compiles only its own share,
// chosen by its index from 0 to 15.
constexpr size_t kPrograms = 16;
using BuiltinKernels = testing::TestWithParam<size_t>;
INSTANTIATE_TEST_SUITE_P(, BuiltinKernels, testing::Range<size_t>(0, kPrograms));

TEST_P(BuiltinKernels, AreCompiledByTheDriver) {
  ASSERT_TRUE(wrapcl::cpuDevice());
  // With an empty or shortened list the programs would still compile, and the test would prove
  // little.
  ASSERT_GT(builtin_kernels().size(), 300u);
  const std::string text = sumOfBuiltinKernels(GetParam(), kPrograms, 1);
  const auto program = make<CLMainProgram>(GraphContext(), *wrapcl::cpuDevice(), "sum", text, KernelArguments());
  program->compile(0);
  EXPECT_TRUE(program->kernel()) << program->refusal();
}

}  // namespace
}  // namespace VL
