// Runs with a copy of the library's folder, which it may write into.
#include <filesystem>
#include <fstream>

#include "client.h"
#include "support/log-capture.h"

TEST(Installation, HasFoldersForFiltersAndPlugIns) {
  const char* folder = std::getenv("LD_LIBRARY_PATH");
  ASSERT_TRUE(folder);
  const auto install = [&](const char* name, const char* content) {
    const auto path = std::filesystem::path(folder) / name;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << "<plist><dict>" << content << "</dict></plist>";
  };
  install("Filters/Twin.vlfilter/Info.plist", "<key>VLFilterList</key><array><string>VLCrop</string></array>");
  install("Filtlets/Own.plugin/Description.plist", R"(<key>VLPlugInFilterList</key><dict><key>Own</key><dict>
    <key>VLFilterClass</key><string>Own</string><key>VLKernelFile</key><string>own</string></dict></dict>)");
  const LogCapture log;
  VLPlugIn::loadNonExecutablePlugIns();
  EXPECT_EQ(std::ranges::count(VLFilter::filterNamesInCategories({}), "Own"), 1);
  EXPECT_TRUE(log.has("Twin.vlfilter")) << log.text();
}
