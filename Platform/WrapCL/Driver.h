// The machine's OpenCL driver, which is loaded when the device is first asked for. It needn't be installed.
#pragma once
#define CL_TARGET_OPENCL_VERSION 120
#include <CL/cl.h>

#include <memory>
#include <set>
#include <type_traits>

#include "Basework/Process/ExitGuard.h"

namespace wrapcl {

// clang-format off
#define WRAPCL_FUNCTIONS(X) \
  X(GetPlatformIDs) X(GetDeviceIDs) X(GetDeviceInfo) X(CreateContext) X(GetSupportedImageFormats) \
  X(CreateCommandQueue) X(ReleaseCommandQueue) X(Flush) X(Finish) X(CreateBuffer) X(CreateImage) \
  X(ReleaseMemObject) X(CreateProgramWithSource) X(BuildProgram) X(GetProgramBuildInfo) \
  X(ReleaseProgram) X(CreateKernel) X(ReleaseKernel) X(GetKernelArgInfo) X(GetKernelWorkGroupInfo) X(SetKernelArg) \
  X(EnqueueNDRangeKernel) X(SetEventCallback) X(GetEventProfilingInfo) X(WaitForEvents) X(ReleaseEvent) \
  X(GetMemObjectInfo)
// clang-format on

// cl.Finish(queue) is clFinish(queue), once there is a device.
struct Functions {
#define WRAPCL_FUNCTION(name) decltype(&cl##name) name;
  WRAPCL_FUNCTIONS(WRAPCL_FUNCTION)
#undef WRAPCL_FUNCTION
};
extern const Functions& cl;

using DriverGuard = BWExitGuard<class OpenCL>;

// Releases OpenCL objects, unless exit() has ended the driver.
struct Release {
  void operator()(cl_command_queue o) const { give(o, cl.ReleaseCommandQueue); }
  void operator()(cl_mem o) const { give(o, cl.ReleaseMemObject); }
  void operator()(cl_program o) const { give(o, cl.ReleaseProgram); }
  void operator()(cl_kernel o) const { give(o, cl.ReleaseKernel); }
  void operator()(cl_event o) const { give(o, cl.ReleaseEvent); }

 private:
  template <class Handle>
  static void give(Handle o, cl_int (*back)(Handle)) {
    if (const DriverGuard guard; guard) back(o);
  }
};
template <class Handle>
using Owned = std::unique_ptr<std::remove_pointer_t<Handle>, Release>;

struct Format {
  cl_channel_order order = 0;
  cl_channel_type type = 0;
  explicit operator bool() const { return order && type; }
  auto operator<=>(const Format&) const = default;
};

// The CPU as an OpenCL device, with the only OpenCL context of the process.
struct Device {
  cl_device_id id = nullptr;
  cl_context context = nullptr;

  // Limits of the device. These values apply if the driver doesn't tell.
  size_t imageSide = 0, parameterBytes = 256, groupWidth = 1;
  cl_uint readImages = 128, constantArguments = 8;
  cl_ulong allocationBytes = 0;

  // The image format that kernels can use for such pixels with that access (CL_MEM_READ_ONLY and the like): the same
  // one, its twin with padded channels, or none.
  Format actualFormat(Format, cl_mem_flags access) const;
  std::set<Format> readable, writable;
};

// The CPU device of the first driver that has one. Null if there is none, and in a child of fork(), which lacks the
// driver's threads.
const Device* cpuDevice();

// Whether the disk has room for compiled programs. A driver that can't write them ends the process.
bool hasRoomForPrograms();

}  // namespace wrapcl
