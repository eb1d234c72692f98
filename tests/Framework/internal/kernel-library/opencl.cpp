// Kernels that are compiled by the OpenCL driver. Its compiler must work in one process with that of the device.
#include "support/opencl.h"

#include "Platform/Quarn/device.h"
#include "Quill/Compiler.h"
#include "Quill/quill.h"
#include "support/kernel-language.h"

namespace {

// Turns one kernel into a complete OpenCL program and returns the color of a single pixel. The
// uniform is the kernel's only argument, and its value is supplied when the program runs, as
// kGivenColor.
std::array<float, 4> colorByOpenCL(const char* kernel) {
  quill_graph* g = quill_filter_createGraph();
  quill_filter_addLibraryFunction(g, std::string(quill::Compiler::standardLibrary()).c_str());
  quill_node* root = quill_filter_createKernel(g, kernel);
  quill_filter_addChild(g, root, quill_filter_createUniform(g, 0, 3));
  quill_filter_assignRoot(g, root);
  quill_filter_parseNodesInGraph(g);
  quill_filter_setMainEntryPointName(g, "vl_test");
  quill_filter_synthesizeMainInGraphOfType(g, 1);
  // The text comes from the graph, so the program is made from it before the graph is destroyed.
  const char* text = quill_filter_getStringForGraphWithOptions(g, 5);
  const OpenCLProgram program(text ? text : "no text");
  quill_filter_destroyGraph(g);
  return program.pixel("vl_test", {kGivenColor});
}

// The number is part of the source, so each number needs a compilation of its own. Only alpha is
// compared: 2 gives 2.0 if the given alpha is 1.
bool openCLWorks(int number) {
  return colorByOpenCL(("vec4 f(vec4 s) { return s * " + std::to_string(number) + ".0; }").c_str())[3] == float(number);
}
// The buffer starts at 0, so with numbers from 1 on, a kernel that never ran can't pass.
bool deviceWorks(int number) {
  const auto out = buffer(std::vector<int>(1));
  run([&](QRNComputeCommandEncoder& e) {
    e.setComputePipelineState(pipeline("kernel void f(device int* o) { *o = " + std::to_string(number) + "; }", "f"));
    e.setBuffer(out, 0, 0);
    e.dispatchThreads({1, 1, 1}, {1, 1, 1});
  });
  return values<int>(out)[0] == number;
}

}  // namespace

TEST(OpenCL, RunsTheGeneratedSourceOfKernels) {
  for (const LanguageCase& c : kLanguageCases) EXPECT_EQ(colorByOpenCL(c.text), c.color) << c.text;
}

TEST(OpenCL, WorksBeforeAndAfterTheDevice) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // each order in a process of its own
  const auto inTurns = [](bool (*first)(int), bool (*second)(int)) {
    setenv("POCL_KERNEL_CACHE", "0", true);
    // Four different numbers make each turn compile anew, and the first failure ends the chain
    // with exit code 1.
    std::_Exit(first(1) && second(2) && first(3) && second(4) ? 0 : 1);
  };
  EXPECT_EXIT(inTurns(openCLWorks, deviceWorks), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(inTurns(deviceWorks, openCLWorks), testing::ExitedWithCode(0), "");
}
