#include "WrapCL/Driver.h"

#include <dlfcn.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <sstream>
#include <thread>
#include <vector>

#include "Basework/Log.h"
#include "Work/Stack.h"
#include "Work/Thread.h"

namespace wrapcl {
namespace {

constinit Functions functions{};
constexpr BWLog kLog("org.velorin", "opencl");

// Restores the application's signal handlers, as the compiler in OpenCL drivers replaces them when it starts. That also
// removes the handler by which drivers skip integer divisions by zero, which our kernels never do.
class HostSignals {
 public:
  HostSignals() {
    for (int s = 1; s < kCount; ++s) sigaction(s, nullptr, &actions_[s]);
  }
  ~HostSignals() {
    for (int s = 1; s < kCount; ++s) sigaction(s, &actions_[s], nullptr);
  }

 private:
  static constexpr int kCount = 32;
  struct sigaction actions_[kCount] = {};
};

// Whether the system describes its CPUs and caches. The driver would end the process without that.
bool hasTopology() { return access("/sys/devices/system/cpu/cpu0/topology", F_OK) == 0; }

// Whether there is a linker, which the driver runs for each kernel. It would end the process without one.
bool hasLinker() {
  const char* path = std::getenv("PATH");
  std::istringstream folders(path ? path : "");
  for (std::string folder; std::getline(folders, folder, ':');)
    if (access((folder + "/ld").c_str(), X_OK) == 0) return true;
  return false;
}

bool isSet(const char* variable) {
  const char* value = std::getenv(variable);
  return value && *value;
}

// A folder that only this user can change. Empty when there is none.
std::string privateFolder() {
  const std::string folder = "/tmp/velorin-" + std::to_string(geteuid());
  struct stat found{};
  mkdir(folder.c_str(), S_IRWXU);
  const bool isOurs = lstat(folder.c_str(), &found) == 0 && S_ISDIR(found.st_mode) && found.st_uid == geteuid() &&
                      !(found.st_mode & (S_IWGRP | S_IWOTH));
  return isOurs ? folder : "";
}

// The folder in which a common driver stores compiled programs. Empty when there is no safe place.
std::filesystem::path programsFolder() {
  for (const auto& [variable, rest] :
       {std::pair{"POCL_CACHE_DIR", ""}, {"XDG_CACHE_HOME", "pocl"}, {"HOME", ".cache/pocl"}})
    if (isSet(variable)) return std::filesystem::path(std::getenv(variable)) / rest;
  return privateFolder();
}

bool loadFunctions() {
  void* loader = dlopen("libOpenCL.so.1", RTLD_NOW | RTLD_LOCAL);
  bool all = loader;
#define WRAPCL_FUNCTION(name) \
  all = all && (functions.name = reinterpret_cast<decltype(functions.name)>(dlsym(loader, "cl" #name)));
  WRAPCL_FUNCTIONS(WRAPCL_FUNCTION)
#undef WRAPCL_FUNCTION
  return all;
}

// Reads a property of the device. If the device doesn't know it, `value` stays as it is.
template <class T>
void valueForDevice(cl_device_id device, cl_device_info name, T& value) {
  T told{};
  if (cl.GetDeviceInfo(device, name, sizeof told, &told, nullptr) == CL_SUCCESS)
    value = told;
  else
    kLog.log(BWLog::Error,
             "Unable to determine parameter value. This will likely cause issues with CL context rendering.\n");
}

cl_device_id findProcessor() {
  cl_platform_id platforms[16];
  cl_uint count = 0;
  if (cl.GetPlatformIDs(std::size(platforms), platforms, &count) != CL_SUCCESS) return nullptr;
  for (size_t i = 0; i < std::min<size_t>(count, std::size(platforms)); ++i) {
    cl_device_id device = nullptr;
    if (cl.GetDeviceIDs(platforms[i], CL_DEVICE_TYPE_CPU, 1, &device, nullptr) != CL_SUCCESS) continue;
    cl_bool hasImages = false;
    valueForDevice(device, CL_DEVICE_IMAGE_SUPPORT, hasImages);
    if (hasImages) return device;
  }
  return nullptr;
}

void determineDeviceLimits(Device& d) {
  size_t width = 0, height = 0, items[3] = {1};
  valueForDevice(d.id, CL_DEVICE_IMAGE2D_MAX_WIDTH, width);
  valueForDevice(d.id, CL_DEVICE_IMAGE2D_MAX_HEIGHT, height);
  d.imageSide = std::min(width, height);
  valueForDevice(d.id, CL_DEVICE_MAX_READ_IMAGE_ARGS, d.readImages);
  valueForDevice(d.id, CL_DEVICE_MAX_CONSTANT_ARGS, d.constantArguments);
  valueForDevice(d.id, CL_DEVICE_MAX_PARAMETER_SIZE, d.parameterBytes);
  valueForDevice(d.id, CL_DEVICE_MAX_MEM_ALLOC_SIZE, d.allocationBytes);
  cl.GetDeviceInfo(d.id, CL_DEVICE_MAX_WORK_ITEM_SIZES, sizeof items, items, nullptr);
  d.groupWidth = items[0];
}

std::set<Format> supported2DFormats(cl_context context, cl_mem_flags access) {
  cl_uint count = 0;
  if (cl.GetSupportedImageFormats(context, access, CL_MEM_OBJECT_IMAGE2D, 0, nullptr, &count) != CL_SUCCESS) return {};
  std::vector<cl_image_format> listed(count);
  cl.GetSupportedImageFormats(context, access, CL_MEM_OBJECT_IMAGE2D, count, listed.data(), nullptr);
  std::set<Format> formats;
  for (const auto [order, type] : listed) {
    // A common driver lists these formats, but computes nonsense with them.
    const bool wrong = type == CL_HALF_FLOAT && order != CL_RGBA;
    if (!wrong) formats.insert({order, type});
  }
  return formats;
}

void cl_error(const char* text, const void*, size_t, void*) {
  kLog.log(BWLog::Error, "** OpenCL Error Notification: %{public}s **\n", text);
}

// Sets environment variables for the driver. It sets HWLOC_PLUGINS_PATH itself unless that exists, but setenv() may
// free the list of variables while other threads of the application search it. So a new list replaces the old one,
// which stays as it was.
void prepareEnvironment() {
  // Without a home folder, the driver would run programs from a folder that every user of the machine can write to.
  static const std::string programs =
      isSet("XDG_CACHE_HOME") || isSet("HOME") ? "" : "POCL_CACHE_DIR=" + privateFolder();
  static const std::pair<const char*, const char*> kSettings[] = {
      {"POCL_CACHE_DIR", programs.c_str()},
      // Otherwise the driver compiles a kernel again for each new width.
      {"POCL_WORK_GROUP_SPECIALIZATION", "POCL_WORK_GROUP_SPECIALIZATION=0"},
      {"HWLOC_PLUGINS_PATH", "HWLOC_PLUGINS_PATH=/dev/null"}};
  [[maybe_unused]] static const auto* const list = [] {
    auto* const all = new std::vector<char*>;
    for (char** e = environ; e && *e; ++e) all->push_back(*e);
    for (const auto& [name, setting] : kSettings)
      if (*setting && !std::getenv(name)) all->push_back(const_cast<char*>(setting));
    all->push_back(nullptr);
    std::atomic_ref(environ).store(all->data(), std::memory_order_release);
    return all;
  }();
}

const Device* openDevice() {
#ifdef VL_WITHOUT_OPENCL
  return nullptr;
#endif
  if (!hasTopology() || !hasLinker() || !hasRoomForPrograms()) return nullptr;
  const HostSignals signals;
  if (!loadFunctions()) return nullptr;
  prepareEnvironment();
  Device d;
  if (!work::canStartThreads(std::thread::hardware_concurrency() + 1)) return nullptr;
  work::callWithStack(1 << 20, [&] { d.id = findProcessor(); });
  if (!d.id) return nullptr;
  cl_int error = CL_SUCCESS;
  d.context = cl.CreateContext(nullptr, 1, &d.id, cl_error, nullptr, &error);
  if (!d.context) {
    kLog.log(BWLog::Error, "** OpenCL Error: %{public}s at (%{public}s: %d) ** \n", "clCreateContext", __FILE_NAME__,
             __LINE__);
    return nullptr;
  }
  determineDeviceLimits(d);
  d.readable = supported2DFormats(d.context, CL_MEM_READ_ONLY);
  d.writable = supported2DFormats(d.context, CL_MEM_WRITE_ONLY);
  return new Device(std::move(d));
}

Format alternateImageOrder(Format f) {
  constexpr std::pair<cl_channel_order, cl_channel_order> kTwins[] = {{CL_R, CL_Rx}, {CL_RG, CL_RGx}};
  for (const auto& [plain, padded] : kTwins)
    if (f.order == plain) return {padded, f.type};
  return f;
}

}  // namespace

constinit const Functions& cl = functions;

bool hasRoomForPrograms() {
  constexpr uint64_t kLeast = 16 << 20;  // a program takes up to a few megabytes, and others write meanwhile
  struct statvfs disk{};
  auto folder = programsFolder();
  if (folder.empty()) return false;
  for (;; folder = folder.parent_path()) {
    const bool isThere = statvfs(folder.empty() ? "." : folder.c_str(), &disk) == 0;
    if (isThere) return disk.f_bavail * disk.f_frsize >= kLeast;
    if (!folder.has_relative_path()) return true;  // the free space can't be determined
  }
}

Format Device::actualFormat(Format wanted, cl_mem_flags access) const {
  for (const Format f : {wanted, alternateImageOrder(wanted)})
    if ((access == CL_MEM_WRITE_ONLY || readable.contains(f)) && (access == CL_MEM_READ_ONLY || writable.contains(f)))
      return f;
  return {};
}

const Device* cpuDevice() {
  static const pid_t opener = getpid();
  if (getpid() != opener) return nullptr;
  static const Device* const device = openDevice();
  return device;
}

}  // namespace wrapcl
