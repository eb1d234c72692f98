// Archives of compiled programs, which applications keep for their next start. Also starts without some of the
// library's files.
#include <gtest/gtest.h>

#include "Velorin/VLColorKernel.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "Velorin/VLDualRedEyeRepairSession.h"
#include "core/settings.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pixels.h"

namespace {

namespace fs = std::filesystem;

// The application that the tests below start. It reads its arguments from the environment.
TEST(Archives, DISABLED_Client) {
  // Every variable is optional, so the same client can load by path, load by name, or just draw.
  // The tests search its log for the printed "loaded: 1" or "loaded: 0".
  if (const char* archive = std::getenv("TEST_ARCHIVE"))
    std::printf("loaded: %d\n", VLContext::loadArchiveWithURL(BWURL::fileURLWithPath(archive)));
  // The name is looked up in the current folder, which Installation::start() has set to its own
  // folder with cd.
  if (const char* name = std::getenv("TEST_ARCHIVE_NAME"))
    std::printf("loaded: %d\n",
                VLContext::loadArchiveWithName(name, BWURL::fileURLWithPath(fs::current_path().string())));
  // One stop of exposure doubles the values, so green goes from 0.25 to the 0.5 that is checked at
  // the end.
  auto image = floatPixels(8, 8, [](size_t, size_t) { return RGBA{0.125, 0.25, 0.5, 1}; })
                   .image({{kVLImageColorSpace, VLContext::defaultWorkingColorSpace()}})
                   ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 1}});
  // The kernel returns its input, so the expected pixel stays the same. It only makes the client
  // need a program that contains an application's kernel.
  if (std::getenv("TEST_KERNEL"))
    image = VLColorKernel::kernelWithString("kernel vec4 same(__sample s) { return s; }")
                ->applyWithExtent(image->extent(), {image});
  Pixels p(8, 8, kVLFormatRGBAf);
  // A failed expectation gives the process a nonzero exit status, which start() reports as
  // rendered == false.
  EXPECT_NEAR(p.render(VLContext::context(), image).at<float>(3, 3)[1], 0.5, 1e-3);
}

// A copy of the installed library, whose files a test may damage.
struct Installation : TestFolder {
  // Puts the running test program and the library's files side by side in the temporary folder.
  // The program is a hard link or a copy, because /proc/self/exe would resolve a symbolic link
  // back to the original folder.
  Installation() {
    const fs::path self = fs::read_symlink("/proc/self/exe");
    // With an error code, a failed link doesn't throw. Hard links can't cross file systems, and
    // then the program is copied.
    std::error_code otherDisk;
    fs::create_hard_link(self, path / "client", otherDisk);
    if (otherDisk) fs::copy_file(self, path / "client");
    for (const auto& file : fs::directory_iterator(self.parent_path() / "../lib"))
      if (file.path().filename() != "common_archive_bin.quarnlib")  // this one would leave nothing to compile
        fs::create_symlink(file.path(), path / file.path().filename());
  }
  // Flips the lowest bit of the middle byte, such as byte 500 of 1000. The length stays the same,
  // so only the content can reveal the damage. For an empty or unreadable file, at() throws, and
  // the test can't pass by accident.
  void damage(const std::string& name) const {
    std::ostringstream bytes;
    bytes << std::ifstream(path / name, std::ios::binary).rdbuf();
    std::string text = bytes.str();
    text.at(text.size() / 2) ^= 1;
    // The constructor made symbolic links. Writing through one would change the installed library
    // itself, so the link goes first.
    fs::remove(path / name);
    write(name, text);
  }

  // Needs an earlier start with VL_HARVEST_BIN_ARCHIVE=2, which leaves the libraries that the
  // shell pattern matches. A failed ASSERT_EQ returns from this method only, and the calling test
  // goes on.
  void joinHarvestedLibraries(const std::string& name) const {
    const std::string quarnc = fs::read_symlink("/proc/self/exe").parent_path() / "quarnc";
    ASSERT_EQ(
        std::system(("cd '" + path.string() + "' && '" + quarnc + "' -o " + name + " harvest/vl_*.quarnlib").c_str()),
        0);
  }

  struct Run {
    bool rendered;
    std::string log;
    bool has(std::string_view part) const { return log.find(part) != log.npos; }
  };
  // The settings are shell assignments in front of ./client, so they hold for that one process and
  // must be separated by spaces.
  Run start(const std::string& settings = "") const {
    // A client that inherited the sharding variables might leave its only test to another shard,
    // and would then report success without having drawn anything.
    const std::string command =
        "unset GTEST_TOTAL_SHARDS GTEST_SHARD_INDEX; cd '" + path.string() +
        "' && VL_HARVEST_BIN_ARCHIVE_ABSOLUTE_PATH=harvest " + "VL_ADD_PROCESS_NAME_TO_BIN_ARCHIVE=0 " + settings +
        " ./client --gtest_also_run_disabled_tests --gtest_filter=Archives.DISABLED_Client >log 2>&1";
    const bool rendered = std::system(command.c_str()) == 0;
    std::ostringstream log;
    log << std::ifstream(path / "log").rdbuf();
    return {rendered, log.str()};
  }
};

// kHarvest and kLoad begin with a space so that they can follow other settings. kLoad is built
// from kArchive, which therefore has to be defined before it.
const std::string kArchive = "harvest/vl_archive.bin", kHarvest = " VL_HARVEST_BIN_ARCHIVE=1",
                  kLoad = " TEST_ARCHIVE=" + kArchive;

// Whether the GPU found the code of all its programs in the harvested archive.
bool startsWithoutCompiling(const Installation& product) {
  const auto run = product.start(kLoad + " VL_LOG_BIN_ARCHIVE_MISS=3 VL_PRINT_PROGRAM=1");
  // The two messages below are proof by their absence. That counts only if the client has run and
  // has used a stitched program, which this line makes certain.
  EXPECT_TRUE(run.rendered && run.has("// Stitched DAG Functions")) << run.log;
  return !run.has("Failed finding stitched program") && !run.has("to find PSO");
}

TEST(Archives, ASecondStartCompilesNothing) {
  const Installation product;
  // Without an archive the check has to fail. Otherwise its success after harvesting would mean
  // nothing.
  EXPECT_FALSE(startsWithoutCompiling(product));
  ASSERT_TRUE(product.start(kHarvest + " VL_BIN_ARCHIVE_SERIALIZATION_DELAY=100000").rendered);  // written at exit
  EXPECT_TRUE(startsWithoutCompiling(product));
}

// If an archive has both functions and machine code, applications' kernels run without the compiler.
TEST(Archives, WithFunctionsAndCodeReplaceTheCompiler) {
  const Installation product;
  const std::string kernel = " TEST_KERNEL=1";
  ASSERT_TRUE(product.start(kHarvest + kernel).rendered);
  // The name "mine" stands for two files: machine code in mine_bin.quarnlib, from the first
  // harvest, and functions in mine.quarnlib, joined from the second.
  fs::rename(product / kArchive, product / "mine_bin.quarnlib");
  ASSERT_TRUE(product.start("VL_HARVEST_BIN_ARCHIVE=2" + kernel).rendered);
  product.joinHarvestedLibraries("mine.quarnlib");
  // Each compiler module becomes a file of one zero byte, which exists but can't be loaded. It is
  // removed first because it is a link to the installed one.
  for (const char* module : {"quarn-frontend.so", "quarn-compiler.so"}) {
    fs::remove(product / module);
    std::ofstream(product / module).put(0);
  }
  // This failure shows that the compiler is really out of action, so the next success must come
  // from the archive.
  EXPECT_FALSE(product.start(kernel).rendered);
  const auto run = product.start("TEST_ARCHIVE_NAME=mine" + kernel);
  EXPECT_TRUE(run.rendered && run.has("loaded: 1")) << run.log;
}

// Harvesting skips programs that an installed archive has, so an application may need both archives.
TEST(Archives, ComplementEachOther) {
  const Installation product;
  const std::string kernel = " TEST_KERNEL=1";
  ASSERT_TRUE(product.start(kHarvest).rendered);
  // This archive comes from a run without the kernel, and the next harvest from a run with it. The
  // name alone must therefore leave a miss, and adding the path must remove it.
  fs::rename(product / kArchive, product / "mine_bin.quarnlib");
  ASSERT_TRUE(product.start(kHarvest + kernel).rendered);
  ASSERT_TRUE(product.start("VL_HARVEST_BIN_ARCHIVE=2" + kernel).rendered);
  product.joinHarvestedLibraries("mine.quarnlib");
  const std::string load = "TEST_ARCHIVE_NAME=mine VL_LOG_BIN_ARCHIVE_MISS=3" + kernel;
  EXPECT_TRUE(product.start(load).has("to find PSO"));
  const auto run = product.start(load + kLoad);
  EXPECT_TRUE(run.rendered && !run.has("to find PSO")) << run.log;
}

// The build makes the archives that applications load by name.
TEST(Archives, ComeWithTheProduct) {
#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)
  for (const char* name : {kVLRedEyeRepairBinaryArchive, kVLPortraitFilterV2ProxySizeBinaryArchive,
                           kVLPortraitFilterV2FullSizeBinaryArchive, kVLDAVadirovaBinaryArchive}) {
    EXPECT_TRUE(VLContext::loadArchive(name)) << name;
    // A loaded archive stays in the process until it is purged, and would otherwise be there for
    // later tests.
    VLContext::purgeArchive(name);
  }
#endif
}

TEST(Archives, ADamagedOneIsReportedAndRebuilt) {
  const Installation product;
  ASSERT_TRUE(product.start(kHarvest).rendered);
  product.damage(kArchive);
  // The client is told to load the damaged archive and also to harvest, so the same run that
  // reports the damage replaces the file.
  const auto damaged = product.start(kLoad + kHarvest);
  EXPECT_TRUE(damaged.rendered && damaged.has("loaded: 0") && damaged.has("The binary archive is damaged."))
      << damaged.log;
  EXPECT_TRUE(startsWithoutCompiling(product));
}

TEST(Archives, ProgramsAreBuiltWithoutADamagedLibrary) {
  const Installation product;
  // The form is the heading of the program that is built instead. The installation is shared by
  // both rounds, so in the second one both libraries are damaged.
  for (const auto& [name, form] :
       {std::pair{"vl_filters_stitchable", "// DAG Functions"}, {"vl_stdlib", "// Kernel Source"}}) {
    product.damage(name + std::string(".quarnlib"));
    const auto run = product.start("VL_PRINT_PROGRAM=1");
    EXPECT_TRUE(run.rendered && run.has(bwFormat("Failed to load '%s' Quarn library.", name)) &&
                run.has("The library file is damaged.") && run.has(form))
        << run.log;
  }
}

TEST(Archives, SettingsSayWhatIsHarvested) {
  // The second and third rows differ only in the kernel: type 2 writes an archive only when an
  // application's kernel takes part. The process list names "another", while this process is
  // called "client".
  const struct {
    std::string settings;
    int archives, libraries;
  } cases[] = {
      {kHarvest + " VL_HARVEST_BIN_ARCHIVE_PROGRAM_TYPE=1", 1, 0},
      {kHarvest + " VL_HARVEST_BIN_ARCHIVE_PROGRAM_TYPE=2", 0, 0},
      {kHarvest + " VL_HARVEST_BIN_ARCHIVE_PROGRAM_TYPE=2 TEST_KERNEL=1", 1, 0},
      {kHarvest + " VL_HARVEST_PROCESS_NAME_LIST=another", 0, 0},
      {"VL_HARVEST_BIN_ARCHIVE=2", 0, 1},
      {"VL_HARVEST_BIN_ARCHIVE=2 VL_ENABLE_QUARN_DAG=0", 0, 1},
  };
  for (const auto& c : cases) {
    const Installation product;
    // Some cases harvest nothing, and the iterator below would throw if the folder didn't exist.
    fs::create_directory(product / "harvest");
    const auto run = product.start(c.settings);
    EXPECT_TRUE(run.rendered) << c.settings << run.log;
    std::map<std::string, int> files;
    for (const auto& file : fs::directory_iterator(product / "harvest")) ++files[file.path().extension()];
    // An extension that didn't occur gets the count 0 from the map's operator[].
    EXPECT_EQ(files[".bin"], c.archives) << c.settings;
    EXPECT_EQ(files[".quarnlib"], c.libraries) << c.settings;
    EXPECT_EQ(files[".txt"], c.libraries) << c.settings;
  }
}

TEST(Archives, AreLoadedByName) {
  const Installation product;
  ASSERT_TRUE(product.start(kHarvest).rendered);
  const auto folder = BWURL::fileURLWithPath(product.path.string());
  fs::rename(product / kArchive, product / "mine_bin.quarnlib");
  const LogCapture log;
  {
    // "mine" is the second entry, so the whole list has to be searched. The override ends with the
    // block, and the later loads are allowed again.
    const VL::SettingOverride refused("VL_DISABLE_LOADING_ARCHIVES_BY_NAME", "yours,mine");
    EXPECT_FALSE(VLContext::loadArchiveWithName("mine", folder));
  }
  EXPECT_FALSE(VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, 2}})->addArchiveWithName("mine", folder));
  EXPECT_TRUE(VLContext::context()->addArchiveWithName("mine", folder));
  EXPECT_TRUE(log.has("uses mine archive"));
  // With the file gone, the next load can succeed only from what the process still holds. After
  // the purge it fails.
  fs::remove(product / "mine_bin.quarnlib");
  EXPECT_TRUE(VLContext::loadArchiveWithName("mine", folder));
  VLContext::purgeArchive("mine");
  EXPECT_FALSE(VLContext::loadArchiveWithName("mine", folder));

  EXPECT_FALSE(VLContext::loadArchive("vl_stdlib"));
  EXPECT_TRUE(log.has("Failed loading vl_stdlib binary archive, Only QIR loaded"));
  EXPECT_FALSE(VLContext::loadArchive("../lib/vl_stdlib"));
  EXPECT_TRUE(log.has("No ../lib/vl_stdlib QIR or binary archive found"));
  EXPECT_FALSE(VLContext::loadArchiveWithURL(nullptr));
}

}  // namespace
