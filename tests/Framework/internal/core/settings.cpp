/*
 * Checks where the VL_ settings get their values: from environment variables, from a preferences
 * file, or from built-in defaults. Each test sets a variable through a SettingOverride and calls
 * the accessor of the same name while that object is in scope. The later tests cover settings that
 * hold more than a value: lists of option words, and a log file that can stand for the system log.
 */
#include "core/settings.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "support/folder.h"
#include "support/log-capture.h"

using VL::SettingOverride;

TEST(Settings, ParseTheEnvironmentByTheirKind) {
  // Reads the setting before anything overrides it, so the first case also shows that an override
  // replaces a value that was already read.
  EXPECT_FALSE(VL_NO_CM());
  const struct {
    const char *name, *text;
    // Accessors return different types. Converting them all to int64_t lets one table compare
    // them, so true becomes 1 and 'Y' becomes its character code.
    std::function<int64_t()> value;
    int64_t expected;
  } cases[] = {
      {"VL_NO_CM", "1", VL_NO_CM, true},
      {"VL_NO_CM", "2", VL_NO_CM, false},
      {"VL_NAME_SURFACES", "7", VL_NAME_SURFACES, true},
      {"VL_RENDER_MB_LIMIT", "abc", VL_RENDER_MB_LIMIT, 0},
      {"VL_SURFACE_CACHE_CAPACITY", nullptr, VL_SURFACE_CACHE_CAPACITY, -1},
      {"VL_MAX_PROGRAM_DEPTH", "12 levels", VL_MAX_PROGRAM_DEPTH, 12},
      {"VL_BIN_ARCHIVE_SERIALIZATION_DELAY", "2.75", VL_BIN_ARCHIVE_SERIALIZATION_DELAY, 2},
      {"VL_USE_SW", "yellow", VL_USE_SW, 'Y'},
      {"VL_USE_SW", "xanthous", VL_USE_SW, 0},
      {"VL_EDIT_RED_EYE_VERSION", "0", VL_EDIT_RED_EYE_VERSION, 1},
      {"VL_WORKING_FORMAT", "RGBAh", VL_WORKING_FORMAT, 2056},
      {"VL_WORKING_FORMAT", "rgbah", VL_WORKING_FORMAT, 0},
  };
  for (auto& c : cases) {
    // A null text means that the variable is unset, so the case with -1 shows a default. Numbers
    // are read from their leading digits: "12 levels" gives 12, "2.75" gives 2 and "abc" gives 0.
    const SettingOverride setting(c.name, c.text);
    EXPECT_EQ(c.value(), c.expected) << c.name << "=" << (c.text ? c.text : "(unset)");
  }
}

TEST(Settings, ComeFromTheDefaultsWhenTheEnvironmentHasNone) {
  const TestFolder folder;
  // The folder must be in place before the settings are read, because org.velorin.plist is looked
  // up in it.
  setenv("XDG_CONFIG_HOME", folder.path.c_str(), 1);
  folder.write("org.velorin.plist", R"(<dict>
    <key>VL_FORCE_INSERT_NOOPS</key><string>N</string>
    <key>VL_LIMIT_RENDER</key><integer>5</integer>
    <key>VL_NO_CM</key><true/>
    <key>VL_MAX_PROGRAM_DEPTH</key><array/>
    <key>VL_ENABLE_CL_CPU</key><integer>0</integer>
    <key>VL_HARVEST_PROCESS_NAME_LIST</key><string>a,b</string>
    <key>VL_DISABLE_LOADING_ARCHIVES_BY_NAME</key><integer>7</integer>
    <key>word</key><string>Yes</string>
  </dict>)");
  {
    // This setting isn't checked here. Overriding it makes the settings be read again, now with
    // the file.
    const SettingOverride readAgain("VL_LIMIT_SAMPLERS", nullptr);
    EXPECT_EQ(VL_FORCE_INSERT_NOOPS(), 'N');
    EXPECT_EQ(VL_LIMIT_RENDER(), 5);
    EXPECT_TRUE(VL_NO_CM());
    EXPECT_EQ(VL_MAX_PROGRAM_DEPTH(), 128) << "a value of the wrong kind";
    EXPECT_EQ(VL_ENABLE_CL_CPU(), 1) << "of the environment alone";
    EXPECT_STREQ(VL_HARVEST_PROCESS_NAME_LIST(), "a,b");
    EXPECT_STREQ(VL_DISABLE_LOADING_ARCHIVES_BY_NAME(), "7") << "a number is a text, too";
    // The text "Yes" counts as 1, while a missing key returns the last argument, here 9.
    EXPECT_EQ(getHXPreferenceNumber("word", "org.velorin", 9), 1);
    EXPECT_EQ(getHXPreferenceNumber("none", "org.velorin", 9), 9);
    // The file still says 5, so 6 shows that the environment comes first.
    const SettingOverride environment("VL_LIMIT_RENDER", "6");
    EXPECT_EQ(VL_LIMIT_RENDER(), 6);
  }
  unsetenv("XDG_CONFIG_HOME");
}

TEST(Settings, PrintOptionsAreWords) {
  testing::internal::CaptureStderr();
  {
    // Words must match as a whole, so "xdump-timing" doesn't turn on dump-timing. The number of a
    // frame is part of its word, but graphviz takes the word after it as its value.
    const SettingOverride tree("VL_PRINT_TREE", "3 dump-inputs xdump-timing context==preview frame-12 graphviz pdf");
    EXPECT_EQ(VL_PRINT_TREE(), 3);
    EXPECT_TRUE(VL_PRINT_TREE_dump_inputs());
    EXPECT_FALSE(VL_PRINT_TREE_dump_timing());
    EXPECT_TRUE(VL_PRINT_TREE_context(1, "preview"));
    EXPECT_FALSE(VL_PRINT_TREE_context(1, "other"));
    EXPECT_EQ(VL_PRINT_TREE_frame(), 12);
    EXPECT_STREQ(VL_PRINT_TREE_graphviz(), "pdf");
    const SettingOverride time("VL_PRINT_TIME", "2 context!=4");
    EXPECT_FALSE(VL_PRINT_TIME_context(4, nullptr));
    EXPECT_TRUE(VL_PRINT_TIME_context(5, nullptr));
    // Nothing sets VL_PRINT_PROGRAM here, and without a context option every context passes.
    EXPECT_TRUE(VL_PRINT_PROGRAM_context(5, nullptr));
  }
  const std::string printed = testing::internal::GetCapturedStderr();
  // The level is a sum of bits: 3 is 1 + 2, so the line for 2 is marked as set and the one for 4
  // is not.
  EXPECT_NE(printed.find("  2  optimized graph (set)\n  4  program graph \n"), printed.npos) << printed;
  EXPECT_NE(printed.find(" context!=<name|number> (set 4)\n"), printed.npos) << printed;
}

TEST(Settings, LogFileCanBeTheSystemLog) {
  const SettingOverride file("VL_LOG_FILE", "oslog");
  const LogCapture log;
  std::fprintf(VL_LOG_FILE(), "abc");
  // Text is held back until its line ends, which joins "abc" and "def" into one entry. The empty
  // line makes no entry.
  std::fprintf(VL_LOG_FILE(), "def\n\nx\n");
  EXPECT_EQ(log.text(), "general: abcdef\ngeneral: x\n");
  const std::string lengthy(1000, 'y');
  std::fputs(lengthy.c_str(), VL_LOG_FILE());
  // Without any newline, long text is logged in pieces, with "..." wherever it was cut.
  std::fputs(lengthy.c_str(), VL_LOG_FILE());
  EXPECT_TRUE(log.has(lengthy + "...\ngeneral: ..." + lengthy + "..."));
}
