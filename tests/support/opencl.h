// Generated OpenCL C, built and run by the machine's driver.
#pragma once
#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "WrapCL/Driver.h"

// Builds a program from source text in the constructor, then runs its kernels by name and returns
// what they wrote. Both ways of running create an output object as the kernel's first argument,
// set the other arguments, enqueue the kernel and read the output back before they release it. All
// programs share one context and queue. Failed builds and failed enqueues are reported as test
// failures, not thrown.
class OpenCLProgram {
 public:
  // Errors of the driver's compiler fail the test.
  explicit OpenCLProgram(const std::string& text) {
    const char* source = text.c_str();
    program_ = clCreateProgramWithSource(driver().context, 1, &source, nullptr, nullptr);
    if (clBuildProgram(program_, 1, &driver().device, "-w", nullptr, nullptr) == CL_SUCCESS) return;
    // This text remains if the query fails, which it does without a device, or if the log needs
    // more than 4000 bytes.
    char log[4000] = "no OpenCL device, or a long log";
    clGetProgramBuildInfo(program_, driver().device, CL_PROGRAM_BUILD_LOG, sizeof log, log, nullptr);
    ADD_FAILURE() << log << "\n" << text;
  }
  // The destructor releases the program, so a copy would release it twice.
  OpenCLProgram(const OpenCLProgram&) = delete;
  ~OpenCLProgram() { clReleaseProgram(program_); }

  // Runs a kernel and returns its first parameter, a buffer with four floats for each global ID.
  template <class... A>
  std::vector<cl_float4> results(const char* name, size_t count, const A&... arguments) const {
    std::vector<cl_float4> result(count);
    cl_mem buffer = clCreateBuffer(driver().context, CL_MEM_WRITE_ONLY, count * sizeof result[0], nullptr, nullptr);
    cl_kernel kernel = clCreateKernel(program_, name, nullptr);
    cl_uint index = 0;
    // The buffer is argument 0, and the fold below sets the others from 1 on, left to right. Their
    // C++ types must have the size of the kernel's parameters, such as cl_float4 for a float4.
    clSetKernelArg(kernel, index++, sizeof buffer, &buffer);
    (clSetKernelArg(kernel, index++, sizeof arguments, &arguments), ...);
    EXPECT_EQ(clEnqueueNDRangeKernel(driver().queue, kernel, 1, nullptr, &count, nullptr, 0, nullptr, nullptr),
              CL_SUCCESS);
    // The queue runs in order and this read blocks, so the kernel has finished and the vector is
    // filled when it returns.
    clEnqueueReadBuffer(driver().queue, buffer, true, 0, count * sizeof result[0], result.data(), 0, nullptr, nullptr);
    clReleaseKernel(kernel);
    clReleaseMemObject(buffer);
    return result;
  }

  // Runs a program for one pixel and returns this pixel. Each argument consists of four floats.
  std::array<float, 4> pixel(const char* name, std::vector<std::array<float, 4>> arguments) const {
    // With the image at index 0, these three take 1 to 3, so the caller's first argument arrives
    // at index 4.
    arguments.insert(arguments.begin(), {{0, 0, 1, 1}, {1, 0, 0, 0}, {0, 1, 0, 0}});  // the rectangle and its transform
    const cl_image_format format{CL_RGBA, CL_FLOAT};
    const cl_image_desc shape{.image_type = CL_MEM_OBJECT_IMAGE2D, .image_width = 1, .image_height = 1};
    cl_mem image = clCreateImage(driver().context, CL_MEM_WRITE_ONLY, &format, &shape, nullptr, nullptr);
    cl_kernel kernel = clCreateKernel(program_, name, nullptr);
    clSetKernelArg(kernel, 0, sizeof image, &image);
    for (cl_uint i = 0; i < arguments.size(); i++) clSetKernelArg(kernel, i + 1, sizeof arguments[i], &arguments[i]);
    const size_t origin[3] = {}, one[3] = {1, 1, 1};
    // Starts as zeros, which are returned if the read fails.
    std::array<float, 4> result{};
    EXPECT_EQ(clEnqueueNDRangeKernel(driver().queue, kernel, 2, nullptr, one, one, 0, nullptr, nullptr), CL_SUCCESS);
    clEnqueueReadImage(driver().queue, image, true, origin, one, 0, 0, result.data(), 0, nullptr, nullptr);
    clReleaseKernel(kernel);
    clReleaseMemObject(image);
    return result;
  }

 private:
  struct Driver {
    cl_device_id device = nullptr;
    cl_context context = nullptr;
    cl_command_queue queue = nullptr;
  };
  static const Driver& driver() {
    // Opened on first use and kept until the process ends. Without a CPU device all handles are
    // null, and building a program then fails the test.
    static const Driver opened = [] {
      const wrapcl::Device* d = wrapcl::cpuDevice();
      return d ? Driver{d->id, d->context, clCreateCommandQueue(d->context, d->id, 0, nullptr)} : Driver{};
    }();
    return opened;
  }
  cl_program program_;
};

inline void expectValidOpenCL(const std::string& text) { const OpenCLProgram built(text); }
