// A program in OpenCL C, and the kernel that the driver makes of it.
#pragma once
#include <mutex>
#include <span>
#include <vector>

#include "WrapCL/Driver.h"
#include "device/main-program.h"

namespace VL {

class CLModernKernel {
 public:
  CLModernKernel(const wrapcl::Device&, wrapcl::Owned<cl_kernel>);

  cl_kernel handle() const { return kernel_.get(); }
  // The first parameter is the output image. Kernels that write their pixels themselves have a second one, "out1".
  cl_uint outputs() const { return outputs_; }
  size_t group_width() const { return groupWidth_; }  // pixels of a row that one core computes at a time

  // Drivers generate a kernel's code when it first runs. A run over no pixels has them do that now. The sizes are those
  // of the program's arguments, 0 for pixels.
  void generate_code(const wrapcl::Device&, std::span<const size_t> argumentBytes) const;

  // Logs what the driver refuses.
  bool set_argument(cl_uint index, const void* value, size_t size) const;
  template <class T>
  bool set_argument(cl_uint index, const T& value) const {
    return set_argument(index, &value, sizeof value);
  }

 private:
  std::string parameter_text(cl_uint index, cl_kernel_arg_info) const;

  const wrapcl::Owned<cl_kernel> kernel_;
  cl_uint outputs_;
  size_t groupWidth_ = 1;
};

class CLMainProgram final : public MainProgram, InstanceCounted<Type::CLMainProgram> {
 public:
  static constexpr Type kType = Type::CLMainProgram;
  // Null if no source can be generated for the nodes.
  static Ref<CLMainProgram> create(Context&, const wrapcl::Device&, const ProgramRequest&, ObjectArray& arguments);
  CLMainProgram(const Context&, const wrapcl::Device&, std::string name, std::string source, KernelArguments);
  Type type() const override { return kType; }

  // Only the first call builds it, whether that succeeds or not.
  void compile(NodeIndex) override;
  void compileAsync(NodeIndex) override;

  // After compile(): the kernel, or null and the driver's error message.
  const CLModernKernel* kernel() const { return kernel_.get(); }
  const std::string& refusal() const { return refusal_; }

 private:
  std::string build();

  const wrapcl::Device& device_;
  std::vector<size_t> argumentBytes_;
  std::once_flag built_;
  std::unique_ptr<CLModernKernel> kernel_;
  std::string refusal_;
};

}  // namespace VL
