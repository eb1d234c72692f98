/*
 * Turns generated OpenCL C into a kernel that is ready to run. create() has the source and
 * argument types generated, and the constructor notes how many bytes each argument takes. The
 * first compile() that gets past its checks builds the program, one at a time in the whole
 * process, and keeps either the kernel or the reason for its absence. Other callers wait for that
 * build and share its result, so kernel() and refusal() may be read only after compile() has
 * returned.
 */
#include "opencl/cl-program.h"

#include <array>

#include "Quill/OpenCLPixels.h"
#include "Work/OutOfMemory.h"
#include "Work/Pool.h"
#include "Work/Stack.h"
#include "WrapCL/Image.h"
#include "core/clock.h"
#include "core/log.h"
#include "core/timer.h"
#include "device/context.h"
#include "graph/programs/program-node.h"
#include "kernel-library/shader-builder.h"

namespace VL {

using wrapcl::cl;

namespace {

// No fast-math options: with them NaN equals itself, and pixels differ from those of the other backends.
constexpr const char* kBuildOptions = "-cl-kernel-arg-info -w";

// The driver names files after kernels, so long names of programs are cut.
std::string kernel_name(const std::string& program) { return program.substr(0, 64); }

// Makes text that replaces half_recip in a program. Nonzero divisors closer to zero than 1e-5 are
// moved out to it with their sign kept: -1e-7 becomes -1e-5, and the result is about -100000
// instead of -10000000.
std::string safe_division() {
  std::string text;
  for (const char* type : {"float", "float2", "float3", "float4"})
    text += bwFormat(
        "__attribute__((overloadable)) static inline %s safeHalfRecip(%s x) {\n"
        "  return half_recip(sign(x) * fmax(fabs(x), 1e-5f));\n}\n",
        type, type);
  // The macro must follow the functions. Defined before them, it would turn the half_recip in
  // their bodies into a call of themselves.
  return text + "#undef half_recip\n#define half_recip(a) safeHalfRecip((a))\n";
}

std::string build_log(cl_program program, cl_device_id device) {
  size_t size = 0;
  cl.GetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, 0, nullptr, &size);
  // The extra byte guarantees a terminator. Returning c_str() then cuts the text at the first
  // null, and a failed size query gives an empty text.
  std::string text(size + 1, '\0');
  cl.GetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, size, text.data(), nullptr);
  return text.c_str();
}

}  // namespace

// The second parameter's name decides the number of outputs, so names must be available, which is
// what -cl-kernel-arg-info in the build options is for. If the driver gives none, one output is
// assumed.
CLModernKernel::CLModernKernel(const wrapcl::Device& device, wrapcl::Owned<cl_kernel> kernel)
    : kernel_(std::move(kernel)), outputs_(parameter_text(1, CL_KERNEL_ARG_NAME) == "out1" ? 2 : 1) {
  constexpr size_t kWidest = 256;  // wider groups only cost small pictures time
  cl.GetKernelWorkGroupInfo(handle(), device.id, CL_KERNEL_WORK_GROUP_SIZE, sizeof groupWidth_, &groupWidth_, nullptr);
  // If the query failed, the width is still 1 and stays so.
  groupWidth_ = std::min({groupWidth_, device.groupWidth, kWidest});
}

std::string CLModernKernel::parameter_text(cl_uint index, cl_kernel_arg_info what) const {
  // The buffer starts empty and the driver is told of one byte less, so the text is terminated
  // even if the query is refused.
  char text[64] = "";
  cl.GetKernelArgInfo(handle(), index, what, sizeof text - 1, text, nullptr);
  return text;
}

bool CLModernKernel::set_argument(cl_uint index, const void* value, size_t size) const {
  const cl_int error = cl.SetKernelArg(handle(), index, size, value);
  if (error)
    vl_logger_render().log(BWLog::Error, "Unable to set kernel arg %d (%{public}s of type %{public}s), error = %d\n",
                           index, parameter_text(index, CL_KERNEL_ARG_NAME),
                           parameter_text(index, CL_KERNEL_ARG_TYPE_NAME), error);
  return !error;
}

// Sets the parameters in the same order as CLModernContext::bind_arguments(): outputs, rectangle,
// then the arguments. The two must be changed together.
void CLModernKernel::generate_code(const wrapcl::Device& device, std::span<const size_t> argumentBytes) const {
  cl_int error = CL_SUCCESS;
  const wrapcl::Owned<cl_command_queue> queue(cl.CreateCommandQueue(device.context, device.id, 0, &error));
  const wrapcl::Image output(device, {.width = 1, .height = 1, .format = {CL_RGBA, CL_FLOAT}}, CL_MEM_WRITE_ONLY);
  constexpr std::array<float, 16> kNothing{};
  cl_uint parameter = 0;
  while (parameter < outputs()) set_argument(parameter++, output.handle());
  set_argument(parameter++, kNothing.data(), sizeof(cl_float4));  // the rectangle that the kernel may write
  for (const size_t bytes : argumentBytes) {
    // A size of 0 stands for pixels, which take two parameters: an image, here null, and a way to
    // read it, here all zeros.
    if (!bytes) set_argument(parameter++, nullptr, sizeof(cl_mem));
    set_argument(parameter++, kNothing.data(), bytes ? bytes : sizeof(quill::OpenCLPixels));
  }
  constexpr size_t kOne[] = {1, 1};
  // Waits for the run, since the queue and the output image are released on return.
  if (queue && !cl.EnqueueNDRangeKernel(queue.get(), handle(), 2, nullptr, kOne, kOne, 0, nullptr, nullptr))
    cl.Finish(queue.get());
}

Ref<CLMainProgram> CLMainProgram::create(Context& context, const wrapcl::Device& device, const ProgramRequest& request,
                                         ObjectArray& arguments) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), request.program.index(),
                                   "create_main_program_quill", 0);
  ProgramRequest shortened = request;
  // Shortened just as in build(), which looks the kernel up by this name. The program itself keeps
  // the full name.
  shortened.name = kernel_name(request.name);
  GeneratedProgram generated = generate_program(context, shortened, arguments);
  if (generated.source.empty()) return nullptr;
  // Put before all other source, so that the replaced half_recip applies to the whole program.
  if (VL_SAFE_DIVIDE()) generated.source.insert(0, safe_division());
  return make<CLMainProgram>(context, device, request.name, std::move(generated.source),
                             std::move(generated.arguments));
}

CLMainProgram::CLMainProgram(const Context& context, const wrapcl::Device& device, std::string name, std::string source,
                             KernelArguments arguments)
    : MainProgram(std::move(name), std::move(source), std::move(arguments)), device_(device) {
  contextIndex = context.index();
  for (int32_t i = 0; i < num_arguments(); ++i)
    argumentBytes_.push_back(is_texture(argument_type(i)) ? 0 : context.kernel_argument_size(argument_type(i)));
}

void CLMainProgram::compile(NodeIndex node) {
  const wrapcl::DriverGuard guard;
  // No room on the disk; a later call tries again.
  if (!guard || (!compileTime && !wrapcl::hasRoomForPrograms())) return;
  // The checks above stay outside, because a return from in here would count as the one build and
  // no later call could try again.
  std::call_once(built_, [&] {
    // The driver compiles one program at a time. If its own threads waited for that, they could run no
    // kernels meanwhile.
    static std::mutex driver;
    const std::lock_guard turn(driver);
    const VerboseSignpostTimer timer(vl_signpost_log_compile(), contextIndex, node, "compile_cl", 27);
    const double start = now();
    refusal_ = build();
    // Set after a failed build too: start() takes zero to mean that nothing was built.
    compileTime = now() - start;
    if (!kernel_) vl_logger_compile().log(BWLog::Error, "%{public}s", refusal_);
  });
}

void CLMainProgram::compileAsync(NodeIndex node) {
  // The reference keeps the program alive until the task has run.
  work::async([self = Ref<CLMainProgram>(this), node] {
    work::tryAllocating([&] { self->compile(node); });  // if memory is short, the render tries again
  });
}

// Returns why there is no kernel, or an empty text.
std::string CLMainProgram::build() {
  constexpr int32_t kPrintBuilt = 4;
  if (VL_PRINT_PROGRAM() & kPrintBuilt) x_log("programs (cpu context %p) = \n%s\n", this, source());
  cl_int error = CL_SUCCESS;
  const char* text = source().c_str();
  const wrapcl::Owned<cl_program> program(cl.CreateProgramWithSource(device_.context, 1, &text, nullptr, &error));
  if (!program) return bwFormat("Unable to compile OpenCL kernel (err = %d)\n", error);

  // Needs a large stack: the driver's compiler recurses as deep as the source is nested.
  const auto compile = [&](const char* options) {
    constexpr size_t kStack = 4 << 20;
    // `error` is captured by reference, so after a second attempt it holds the result of that one.
    work::callWithStack(kStack,
                        [&] { error = cl.BuildProgram(program.get(), 1, &device_.id, options, nullptr, nullptr); });
  };
  compile(kBuildOptions);
  if (error == CL_INVALID_BUILD_OPTIONS) {
    compile(nullptr);
    vl_logger_compile().log(BWLog::Default,
                            "Velorin warning: just compiled a CL program without any build options\n which probably "
                            "means something is wrong with the run-time environment. \n");
  }
  if (error) {
    const std::string log = build_log(program.get(), device_.id);
    return log.empty() ? "Unable to get error log from OpenCL for failed build program.\n"
                       : "Native OpenCL program build failed:\n" + log;
  }
  // The kernel holds on to its program inside OpenCL, so `program` may be released at the end of
  // this function.
  wrapcl::Owned<cl_kernel> kernel(cl.CreateKernel(program.get(), kernel_name(name()).c_str(), &error));
  if (!kernel)
    return bwFormat("Unable to create OpenCL kernel. CL error = %d\nKernel source code =\n%s\n", error, text);
  kernel_ = std::make_unique<CLModernKernel>(device_, std::move(kernel));
  // Done here so that the time counts as compile time and the first render doesn't have to pay it.
  kernel_->generate_code(device_, argumentBytes_);
  return {};
}

}  // namespace VL
