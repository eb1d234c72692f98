// How applications choose the OpenCL backend, and how it treats their process.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "Velorin/Velorin.h"
#include "core/settings.h"
#include "support/formats.h"

namespace {

// Only a request: without a usable driver, the context that comes back works on the GPU.
Ref<VLContext> onCPU() { return VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, true}}); }

// Returns the error, or an empty text if the image was rendered.
std::string renderRed(const Ref<VLContext>& context) {
  Pixels p(4, 4, kVLFormatRGBA8);
  const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format);
  const std::string error = formats::render(context, VLImage::redImage(), to);
  // Looks at the last pixel of the last row, which is red only if the render reached the end of
  // the bitmap.
  return !error.empty() ? error : p.at<uint8_t>(3, 3)[0] == 255 && p.at<uint8_t>(3, 3)[1] == 0 ? "" : "it is not red";
}

// The driver is opened once in a process, so each of these tests needs a new one.
#define EXPECT_IN_NEW_PROCESS(...)                \
  GTEST_FLAG_SET(death_test_style, "threadsafe"); \
  EXPECT_EXIT((__VA_ARGS__(), std::_Exit(testing::Test::HasFailure())), testing::ExitedWithCode(0), "")

TEST(Choice, IsOpenCLIfTheCPUIsRequested) {
  const auto context = onCPU();
  EXPECT_TRUE(context->isOpenCLBased());
  EXPECT_TRUE(context->_createClone()->isOpenCLBased());
  EXPECT_EQ(context->_CPUShadow(), context);
  EXPECT_TRUE(VLBitmapContext::contextWithOptions(nullptr)->isOpenCLBased());
  // The number 2 isn't taken as a yes.
  EXPECT_FALSE(VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, 2}})->isOpenCLBased());
  // A string is no color space, so no context is made at all.
  EXPECT_FALSE(
      VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, true}, {kVLContextWorkingColorSpace, "sRGB"}}));
  const VL::SettingOverride forced("VL_USE_SW", "Y");
  EXPECT_TRUE(VLContext::context()->isOpenCLBased());
}

TEST(Choice, FallsBackToTheGPUWithoutOpenCL) {
  const auto with = [](const char* name, const char* value, const char* message) {
    // Must come before the context is made, because the driver is opened then and only once. The
    // change ends with the child process.
    setenv(name, value, true);
    const LogCapture log;
    const auto context = onCPU();
    EXPECT_TRUE(context->isQuarnBased());
    EXPECT_NE(context->description().find("priority: low"), std::string::npos);
    EXPECT_TRUE(log.has(message)) << log.text();
  };
  EXPECT_IN_NEW_PROCESS([&] { with("OCL_ICD_VENDORS", "/no/such/driver.icd", "No Software-OpenCL renderer"); });
  EXPECT_IN_NEW_PROCESS([&] { with("PATH", "/no/linker/here", "No Software-OpenCL renderer"); });
  EXPECT_IN_NEW_PROCESS([&] { with("VL_ENABLE_CL_CPU", "0", "disabled via VL_ENABLE_CL_CPU"); });
}

// Mounts a small disk for this process alone. Returns false if that isn't permitted.
bool mountDisk(const std::string& folder) {
  // Without root rights, a user namespace of its own is needed to be allowed to mount. The second
  // step makes the mounts private, so that the disk of the third step doesn't show up outside.
  return unshare(CLONE_NEWNS | (getuid() ? CLONE_NEWUSER : 0)) == 0 &&
         mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
         mount("none", folder.c_str(), "tmpfs", 0, "size=20m") == 0;
}

// On a full disk, the driver would abort the process.
TEST(Host, MayRunOutOfDiskSpaceForPrograms) {
  EXPECT_IN_NEW_PROCESS([] {
    const std::string folder = testing::TempDir();
    // Where mounting isn't permitted, the child exits with 0 and the test passes without having
    // checked anything.
    if (!mountDisk(folder)) return;
    setenv("POCL_CACHE_DIR", folder.c_str(), true);
    const auto context = onCPU();
    ASSERT_TRUE(context->isOpenCLBased());
    const std::string file = folder + "/others";
    // 20 << 20 bytes are the whole 20 MB of the disk, so the file takes whatever room is left. The
    // context was made before, while there was still room.
    std::ofstream(file) << std::string(20 << 20, 'x');
    EXPECT_NE(renderRed(context).find("no room on the disk"), std::string::npos);
    std::filesystem::remove(file);
    // The same context must recover once there is room: the failure may not be remembered.
    EXPECT_EQ(renderRed(context), "");
  });
}

// The driver stores compiled programs in files, which are counted here.
TEST(Host, WaitsForNoCompilerAfterPreparing) {
  EXPECT_IN_NEW_PROCESS([] {
    // The process id makes the folder new for each run, so its files come from this test alone. It
    // has to exist before it can be counted.
    const std::string folder = testing::TempDir() + "/prepared" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    setenv("POCL_CACHE_DIR", folder.c_str(), true);
    const auto files = [&] {
      const auto all = std::filesystem::recursive_directory_iterator(folder);
      return std::count_if(begin(all), end(all), [](const auto& each) { return each.is_regular_file(); });
    };
    Pixels p(70, 50, kVLFormatRGBA8);
    const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format);
    const auto image = VLImage::redImage()
                           ->imageByCroppingToRect({10, 10, 30, 20})
                           ->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 9}})
                           ->imageByApplyingFilter("VLEdges")
                           ->imageByCroppingToRect({0, 0, 70, 50});
    const auto context = onCPU();
    // Image, extent and destination are the same as in the render below. A program missed here
    // would be compiled there and add a file.
    EXPECT_TRUE(context->prepareRender(image, image->extent(), to, {}));
    const auto prepared = files();
    EXPECT_EQ(formats::render(context, image, to), "");
    EXPECT_EQ(files(), prepared);
    std::filesystem::remove_all(folder);
  });
}

TEST(Host, LoadsNoDriverUnlessItAsks) {
  EXPECT_IN_NEW_PROCESS([] {
    // With RTLD_NOLOAD, dlopen returns a handle only if the library is already loaded, and doesn't
    // load it itself.
    const auto loaded = [] { return dlopen("libOpenCL.so.1", RTLD_LAZY | RTLD_NOLOAD); };
    // Rendering on the default context comes first, because the driver can't be expected to go
    // away once onCPU has loaded it.
    EXPECT_EQ(renderRed(VLContext::context()), "");
    EXPECT_FALSE(loaded());
    onCPU();
    EXPECT_TRUE(loaded());
  });
}

TEST(Host, KeepsItsSignalHandlers) {
  EXPECT_IN_NEW_PROCESS([] {
    setenv("POCL_KERNEL_CACHE", "0", true);  // so that the driver has to compile
    constexpr int kSignals[] = {SIGINT, SIGTERM, SIGHUP, SIGSEGV, SIGBUS, SIGUSR1, SIGUSR2, SIGPIPE, SIGABRT, SIGFPE};
    // If the driver's work raised one of these signals, the child would end with 2 instead of 0.
    void (*const own)(int) = [](int) { std::_Exit(2); };
    for (const int s : kSignals) std::signal(s, own);
    EXPECT_EQ(renderRed(onCPU()), "");
    // std::signal returns the handler that was set until now, so installing the default one also
    // reads it.
    for (const int s : kSignals) EXPECT_EQ(std::signal(s, SIG_DFL), own) << strsignal(s);
  });
}

// Other threads of the application may be reading it.
TEST(Host, KeepsTheListOfItsEnvironment) {
  EXPECT_IN_NEW_PROCESS([] {
    setenv("OWN", "1", true);  // from now on, the C library would change this list itself
    char** const list = environ;
    std::vector<char*> before;
    // Copies the pointers up to and including the null at the end, so a longer list would be
    // noticed as well.
    for (char** e = list; before.empty() || before.back(); ++e) before.push_back(*e);
    onCPU();
    // Compares through the old pointer, not environ, since another thread may still be walking
    // that list. The driver's variable is nevertheless found afterwards, so it has to be in a new
    // list.
    EXPECT_TRUE(std::equal(before.begin(), before.end(), list));
    EXPECT_NE(getenv("POCL_WORK_GROUP_SPECIALIZATION"), nullptr);
    EXPECT_STREQ(getenv("OWN"), "1");
  });
}

TEST(Host, GetsTheDriversErrorsForAProgram) {
  EXPECT_IN_NEW_PROCESS([] {
    // Replaces the name _writeLoc in the generated source by 1, which breaks its compilation.
    setenv("POCL_EXTRA_BUILD_FLAGS", "-D_writeLoc=1", true);
    const auto context = onCPU();
    EXPECT_NE(renderRed(context).find("Native OpenCL program build failed"), std::string::npos);
    // Captures the second render only. It must report the compiler's error again, but from what
    // was kept of the first attempt.
    const LogCapture log;
    EXPECT_NE(renderRed(context).find("error: "), std::string::npos);
    EXPECT_FALSE(log.has("compile: ")) << "it was built again";
  });
}

#if !__has_feature(thread_sanitizer)  // which lets no such child start threads
// The child has none of the driver's threads.
TEST(Host, ChildOfForkDoesWithoutTheDriver) {
  const auto context = onCPU();
  ASSERT_EQ(renderRed(context), "");
  const pid_t child = fork();
  if (child == 0) {
    // Ends a child that hangs, so that the parent's wait returns with a failing status.
    alarm(120);
    // Exits with 0 only if the inherited context reports an error and a newly made one renders.
    // _Exit keeps the child from going on with the parent's tests.
    std::_Exit(renderRed(context).empty() || !renderRed(onCPU()).empty());
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}
#endif

TEST(Host, MayHarvestTheLibrariesOfTheGPUMeanwhile) {
  const VL::SettingOverride setting("VL_HARVEST_BIN_ARCHIVE", "2");
  EXPECT_EQ(renderRed(onCPU()), "");
}

TEST(Host, FindsImagesAndCountsInTheLogOnRequest) {
  const VL::SettingOverride images("VL_DEBUG_MEM_OBJECTS", "1"), counts("VL_SHOW_RENDER_STATS", "1");
  testing::internal::CaptureStderr();
  EXPECT_EQ(renderRed(onCPU()), "");
  const std::string text = testing::internal::GetCapturedStderr();
  // The 16 pixels are the 4 x 4 bitmap of renderRed.
  for (const char* part :
       {" CL_MEM_WRITE_ONLY CL_MEM_USE_HOST_PTR cl_mem = ", "{ 4 x 4 }", "num pixels rendered = 16,"})
    EXPECT_NE(text.find(part), std::string::npos) << text;
}

TEST(Host, MayGiveMemoryOfAnyAlignment) {
  const auto color = VLImage::withColorR(0.25, 0.5, 0.75, 1);
  // Room for 3 x 2 pixels of four floats, with one more float on either side as a guard. Rendering
  // starts at the second float, so the address is 4 bytes past the vector's own. The last float
  // before the end guard, index 24 of 26, is the alpha of the last pixel.
  std::vector<float> floats(1 + 3 * 2 * 4 + 1, -1);
  onCPU()->render(color, &floats[1], 3 * 16, {0, 0, 3, 2}, kVLFormatRGBAf, nullptr);
  EXPECT_EQ(floats.front(), -1);
  EXPECT_EQ(floats.back(), -1);
  EXPECT_EQ(floats[floats.size() - 2], 1);
}

}  // namespace
