// An application may exit, fork, and close its modules at any time.
#include <dlfcn.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <tiffio.h>
#include <ucontext.h>

#include <cfenv>
#include <filesystem>
#include <thread>

#include "Glyphon/Text.h"
#include "features/raw/shots.h"
#include "host.h"

namespace {

using namespace std::chrono_literals;

// The delays are spread so that the process ends in different phases of the other thread's work.
TEST(Application, MayEndDuringTheFirstRenderOfAnotherThread) {
  for (const auto delay : {5ms, 20ms, 40ms, 70ms, 110ms, 200ms}) {
    const auto end = [delay] {
      // Exit handlers run in reverse order, so this one runs after those that are registered
      // later, during the render. Meanwhile the other thread goes on for 100 ms with whatever is
      // left.
      std::atexit([] { std::this_thread::sleep_for(100ms); });  // runs after the compiler was stopped
      std::thread([] { pixelsOf(blurredSquare(), kAll, VLContext::context()); }).detach();
      std::this_thread::sleep_for(delay);
    };
    EXPECT_GOOD_PROCESS(end);
  }
}

// At that time the thread's `thread_local` objects are already destroyed, including memory that renders reuse.
TEST(Application, MayRenderWhileItsStaticObjectsAreDestroyed) {
  // Static, so that the lambdas below can use it without a capture, which `atexit` doesn't allow.
  static const auto draw = [](const Ref<VLContext>& context) {
    const auto text = VLImage::imageWithAttributedString(make<BWAttributedString>("Velorin", nullptr), kVLFormatRGBA8);
    return std::pair(pixelsOf(blurredSquare(), kAll, context), pixelsOf(text, kAll, context));
  };
  for (const int renderer : {0, 2}) {
    const auto render = [=] {
      // The context and the wanted pixels are allocated and not freed, so that they outlive the
      // static objects.
      static const auto& context =
          *new Ref<VLContext>(VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, renderer}}));
      static const auto& wanted = *new auto(draw(context));
      static const auto again = [] {
        // The process is already ending when this runs for the last time, and `exit` must not be
        // called twice. So a difference ends it with `_exit`.
        for (int i = 0; i < 20; ++i)
          if (draw(context) != wanted) _exit(1);
      };
      struct Last {
        ~Last() { again(); }
      };
      std::thread([] {
        // Constructed before the thread's first render, and therefore destroyed after the
        // `thread_local` objects which that render creates. Its destructor then renders without
        // them.
        static thread_local const Last last;
        [[maybe_unused]] const auto* needed = &last;
        again();
      }).join();
      // The main thread has drawn `wanted` above. Its `thread_local` objects are destroyed before
      // exit handlers run, so this repeats the check for that thread.
      std::atexit(again);
    };
    EXPECT_GOOD_PROCESS(render);
  }
}

// Runs `work` in a forked child. Returns false also if the child crashes or hangs.
bool isTrueInChild(const std::function<bool()>& work) {
  const pid_t child = fork();
  if (child == 0) {
    // A child that hangs is ended by the signal, which gives a status other than 0.
    alarm(120);
    // `_exit` skips the exit handlers that the child has inherited. True becomes the exit code 0.
    _exit(!work());
  }
  // If `fork` fails, no child writes the status, and −1 counts as false.
  int status = -1;
  waitpid(child, &status, 0);
  return status == 0;
}

TEST(Application, MayForkWorkersAfterItHasRendered) {
  for (const auto& context : contexts())
    for (const double radius : {2, 5, 9}) {
      const auto image = blurredSquare(radius);
      const auto wanted = pixelsOf(image, kAll, context);
      const pid_t child = fork();
      if (child == 0) {
        alarm(120);
        // The child has none of the parent's other threads, so it makes a context of its own, of
        // the same kind as the parent's.
        const auto own =
            context->isQuarnBased() ? VLContext::context() : VLContext::contextWithOptions({{"software_renderer", 2}});
        const auto other = image->imageByApplyingFilter("VLColorPosterize", nullptr);  // a program of its own
        // Unlike `_exit`, this runs the exit handlers, which must not hang in the child either.
        std::exit(pixelsOf(image, kAll, own) != wanted || pixelsOf(other, kAll, own)[160 * 80 + 80][3] == 0);
      }
      int status = -1;
      waitpid(child, &status, 0);
      EXPECT_EQ(status, 0);
      // Makes the parent compute the image again, instead of taking results from its caches.
      context->clearCaches();
      EXPECT_TRUE(pixelsOf(image, kAll, context) == wanted);
    }
}

// Denies making memory executable after it was writable, like MemoryDenyWriteExecute= for services of systemd.
bool forbidWrittenCode() {
  constexpr uint32_t kNumber = offsetof(seccomp_data, nr), kProtection = offsetof(seccomp_data, args[2]);
  // The jumps count the rules to skip. For another system call than mprotect, the first jump skips
  // three and lands on the last rule, which allows it. For mprotect, the protection is loaded:
  // with PROT_EXEC the call fails with EPERM, and without it the second jump skips that rule. The
  // filter doesn't know whether the memory was writable, so it refuses each mprotect that asks for
  // execution.
  sock_filter rules[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, kNumber),          BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_mprotect, 0, 3),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, kProtection),      BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, PROT_EXEC, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM), BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog program{std::size(rules), rules};
  // The first call must precede the second, because a process without privileges may not install a
  // filter otherwise. A filter can't be removed again, so this belongs in a process of its own.
  return !prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) && !prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program);
}

TEST(Application, MayForbidExecutingMemoryThatWasWritable) {
  const auto render = [] {
    ASSERT_TRUE(forbidWrittenCode());
    void* page = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // A result other than 0 means that the call was refused, so the filter is in force.
    ASSERT_TRUE(mprotect(page, 4096, PROT_READ | PROT_EXEC));
    for (const auto& context : contexts()) EXPECT_EQ(pixelsOf(blurredSquare(), kAll, context)[160 * 80 + 80][3], 255);
  };
  EXPECT_GOOD_PROCESS(render);
}

// RAW files are decoded on OpenMP threads, which a forked child doesn't have.
TEST(Application, MayForkOnceItHasReadRAWFiles) {
  const auto file = Shot{.scene = [](double x, double) { return gray(x); }, .width = 600, .height = 400}.dng();
  const auto read = [&] { return !!VLImage::imageWithData(file); };
  // The parent has to read a file before it forks, so that the decoder's threads have been started
  // and are missing in the child.
  ASSERT_TRUE(read());
  EXPECT_TRUE(isTrueInChild(read));
}

// Programs in some languages, and numeric ones, are stopped by floating-point exceptions.
TEST(Application, MayEnableFloatingPointExceptions) {
  const auto use = [] {
    // From here on, a division by zero that would quietly give infinity ends the process with
    // SIGFPE. It comes first because new threads inherit the setting.
    feenableexcept(FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW);
    const auto context = VLContext::context();
    const auto photo = VLImage::imageWithContentsOfFile("gray.jpg");
    EXPECT_TRUE(photo->imageByApplyingFilter("VLDroste", nullptr));
    EXPECT_TRUE(photo->imageByApplyingFilter("VLPageCurlTransition", {{kVLInputTargetImageKey, photo}}));
    EXPECT_TRUE(context->HEIFRepresentationOfImage(photo, kVLFormatRGBA8, sRGB()));
    for (const char* type : {VLDetectorTypeFace, VLDetectorTypeQRCode, VLDetectorTypeText})
      EXPECT_TRUE(VLDetector::detectorOfType(type, context)->featuresInImage(photo)) << type;
  };
  EXPECT_GOOD_PROCESS(use);
}

// The OCR library replaces libtiff's error handlers, which belong to the application.
TEST(Application, KeepsItsHandlersForTIFFErrors) {
  const auto page = VLImage::imageWithAttributedString(make<BWAttributedString>("Velorin", nullptr), kVLFormatRGBA8)
                        ->imageByApplyingTransform(LXAffineTransformMakeScale(4, 4));
  // Gives the text a white margin of 40 on each side.
  const auto white = VLImage::whiteImage()->imageByCroppingToRect(LXRectInset(page->extent(), -40, -40));
  const auto detector = VLDetector::detectorOfType(VLDetectorTypeText, contexts()[0]);
  const TIFFErrorHandler own = [](const char*, const char*, va_list) {};
  // Each call returns the handler it replaces, so the former ones can be put back below.
  const TIFFErrorHandler errors = TIFFSetErrorHandler(own), warnings = TIFFSetWarningHandler(own);
  EXPECT_EQ(detector->featuresInImage(page->imageByCompositingOverImage(white))->count(), 1u);
  // Checks and restores in one step: the result is the handler that was in force after the
  // detection.
  EXPECT_EQ(TIFFSetErrorHandler(errors), own);
  EXPECT_EQ(TIFFSetWarningHandler(warnings), own);
}

// Coroutines run on small stacks of their own, not on the thread's stack.
TEST(Application, MayUseFibers) {
  const auto use = [] {
    // These are static because `makecontext` takes a plain function, and a lambda with captures
    // doesn't convert to one.
    static const auto file = Shot{.scene = [](double x, double) { return gray(x); }}.dng();
    static ucontext_t before, fiber;
    static std::array<char, 64 << 10> stack;
    // `makecontext` needs a context that `getcontext` has filled in. The stack and the link are
    // set between the two.
    getcontext(&fiber);
    fiber.uc_stack.ss_sp = stack.data();
    fiber.uc_stack.ss_size = stack.size();
    // When `work` returns, execution goes on here, after `swapcontext`.
    fiber.uc_link = &before;
    const auto work = [] {
      EXPECT_TRUE(VLImage::imageWithData(file));
      auto deep = blurredSquare();
      // With 64 KiB for 2000 nested filters, there are about 32 bytes for each level. Any
      // recursion along the chain would overflow the stack.
      for (int i = 0; i < 2000; ++i) deep = deep->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.001}});
      EXPECT_EQ(pixelsOf(deep, kAll)[160 * 80 + 80][3], 255);
    };
    makecontext(&fiber, work, 0);
    swapcontext(&before, &fiber);
  };
  EXPECT_GOOD_PROCESS(use);
}

// The library finds its own files even if it was loaded by a relative path.
TEST(Application, MayChangeItsWorkingFolder) {
  Dl_info library;
  // Asks the loader for the library's path, by the address of one of its functions.
  ASSERT_TRUE(dladdr(reinterpret_cast<void*>(BWLog::setSink), &library));
  const char* before = std::getenv("LD_LIBRARY_PATH");
  // The test process is started anew with this variable, and so loads the library by a relative
  // path.
  setenv("LD_LIBRARY_PATH", std::filesystem::relative(library.dli_fname).parent_path().c_str(), 1);
  const auto use = [] {
    // From here, the relative path no longer leads to the library.
    std::filesystem::current_path("/");
    EXPECT_TRUE(GYFrameCreate(make<BWAttributedString>("Hello", nullptr), nullptr));
  };
  EXPECT_GOOD_PROCESS(use);
  before ? setenv("LD_LIBRARY_PATH", before, 1) : unsetenv("LD_LIBRARY_PATH");
}

TEST(Application, MayCloseAModuleThatDeclaresAFilter) {
  void* module = dlopen(HOST_MODULE, RTLD_NOW | RTLD_LOCAL);
  ASSERT_TRUE(module) << dlerror();
  dlclose(module);
  EXPECT_TRUE(VLFilter::filterWithName("VLColorInvert"));
  // Even the name of the closed module's own filter must give an image and not a crash.
  EXPECT_TRUE(blurredSquare()->imageByApplyingFilter("FilterOfAModule", nullptr));
}

TEST(Application, MayReplaceAModuleWhoseProcessorItUses) {
  std::vector<Ref<VLImage>> images;
  for (const char* path : {HOST_PROCESSOR_0, HOST_PROCESSOR_1}) {
    void* module = dlopen(path, RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(module) << dlerror();
    // The module stores the image through a reference, in the element that was just added.
    reinterpret_cast<void (*)(Ref<VLImage>&)>(dlsym(module, "makePixel"))(images.emplace_back());
    const LXRect pixel{0, 0, 1, 1};
    // The first version gives alpha 0, the second 255. Their processors have the same name, so a
    // result or a program kept under that name would show up here.
    EXPECT_EQ(pixelsOf(images.back(), pixel, VLContext::context())[0][3], images.size() == 1 ? 0 : 255);
    dlclose(module);
    // The first image has to keep its own version's result, even though its module is closed and,
    // in the second round, replaced.
    EXPECT_EQ(pixelsOf(images.front(), pixel, VLContext::context())[0][3], 0);
  }
}

}  // namespace
