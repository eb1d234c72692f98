// Plug-ins: folders with kernels and a description of their filters.
#include "Basework/AffineTransform.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilterGenerator.h"
#include "Velorin/VLPlugIn.h"
#include "Velorin/VLVector.h"
#include "core/metadata-property.h"
#include "storing.h"
#include "support/device.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace {

// A plug-in with one filter of an image and an amount.
void writePlugIn(const TestFolder& folder, const std::string& bundle, const char* filter, const char* kernel) {
  // The description below names this file as "k", without its extension, so both writes have to
  // agree on that name.
  folder.write(bundle + "/k.vlkernel", kernel);
  // Both %s take the same text, so the key in the list and the filter's class are one name. The
  // entry "Code" has a class but no kernel file, and MakesFiltersOfKernelFiles expects no filter
  // from it.
  folder.write(bundle + "/Description.plist", bwFormat(R"(<plist><dict><key>VLPlugInFilterList</key><dict>
    <key>%s</key><dict>
      <key>VLFilterClass</key><string>%s</string>
      <key>VLKernelFile</key><string>k</string>
      <key>VLFilterAttributes</key><dict>
        <key>VLAttributeFilterDisplayName</key><string>Home-made</string>
        <key>VLAttributeFilterCategories</key><array><string>VLCategoryStylize</string></array>
        <key>VLInputs</key><array>
          <dict><key>VLAttributeName</key><string>inputImage</string><key>VLAttributeClass</key><string>VLImage</string></dict>
          <dict><key>VLAttributeName</key><string>inputAmount</string><key>VLAttributeClass</key><string>BWNumber</string>
            <key>VLAttributeDefault</key><string>0.25</string></dict>
        </array></dict></dict>
    <key>Code</key><dict><key>VLFilterClass</key><string>TestCode</string></dict>
  </dict></dict></plist>)",
                                                       filter, filter));
}

TEST(PlugIn, IsFoundInAnyFolderAndMayWarp) {
  const TestFolder folder;
  // Adding 0.0 * amount changes nothing, so each pixel stays where it is and the unchanged test
  // picture is the expected result.
  constexpr const char* kWarp = "kernel vec2 stay(float amount) { return destCoord() + 0.0 * amount; }";
  writePlugIn(folder, "Slash.plugin", "TestSlash", kWarp);
  VLPlugIn::loadNonExecutablePlugIn(BWURL::fileURLWithPath(folder / "Slash.plugin/"));
  writePlugIn(folder, "Graphics/Filtlets/maker.org/Deep.plugin", "TestDeep", kWarp);
  // The search has to get past a link that leads nowhere and still find Deep.plugin beside it.
  std::filesystem::create_symlink("nowhere", folder / "Graphics/Filtlets/dangling");
  setenv("XDG_DATA_HOME", folder.path.c_str(), true);
  VLPlugIn::loadNonExecutablePlugIns();
  // The environment belongs to the whole process, and the folder is gone after this test, so later
  // searches must not be sent there.
  unsetenv("XDG_DATA_HOME");
  for (const char* name : {"TestSlash", "TestDeep"}) {
    SCOPED_TRACE(name);
    VL::expectPicture(VL::testPicture()->imageByApplyingFilter(name, nullptr), {0, 0, 64, 48}, VL::testColor);
    // Registered names outlive the test's folder, so each is taken back here.
    VLFilter::unregisterFilterName(name);
  }
}

TEST(PlugIn, MakesFiltersOfKernelFiles) {
  const TestFolder folder;
  writePlugIn(folder, "Fade.plugin", "TestFade",
              "kernel vec4 fade(sampler s, float amount) { return sample(s, samplerCoord(s)) * amount; }");
  VLPlugIn::loadNonExecutablePlugIn(BWURL::fileURLWithPath(folder / "Fade.plugin"));
  const auto filter = VLFilter::filterWithName("TestFade");
  ASSERT_TRUE(filter);
  // The description holds the default as the string "0.25", yet the filter has to give it back as
  // a number.
  EXPECT_EQ(filter->valueForKey("inputAmount")->doubleValue(), 0.25);
  const auto image = VL::testPicture()->imageByApplyingFilter("TestFade", {{"inputAmount", 0.5}});
  const auto faded = [](int x, int y) { return VL::testColor(x, y) * 0.5f; };
  VL::expectPicture(image, {0, 0, 64, 48}, faded);
  expectRendered(VLContext::contextWithOptions(exactOptions()), image, 64, 48, faded);
  // The amount is set before the copies are made and the image only afterwards, on each copy. A
  // copy that lost the amount would fall back to 0.25 and come out too dark.
  filter->setValue(0.5, "inputAmount");
  for (const auto& back : {archivedAndBack(filter), throughAGenerator(filter)}) {
    ASSERT_TRUE(back);
    back->setValue(VL::testPicture(), "inputImage");
    VL::expectPicture(back->outputImage(), {0, 0, 64, 48}, faded);
  }
  for (const auto& known : {filter, archivedAndBack(filter)}) {
    EXPECT_EQ(known->name(), "TestFade");
    EXPECT_EQ((*known->attributes())[kVLAttributeFilterName]->description(), "TestFade");
  }
  filter->setValue(VL::testPicture(), "inputImage");
  // Null affects the two inputs differently: the image becomes one with an empty extent, while the
  // number keeps 0.5 and doesn't return to its default of 0.25.
  for (const char* key : {"inputImage", "inputAmount"}) filter->setValue(nullptr, key);
  EXPECT_TRUE(LXRectIsEmpty(as<VLImage>(filter->valueForKey("inputImage"))->extent()));
  EXPECT_EQ(filter->valueForKey("inputAmount")->doubleValue(), 0.5);
  EXPECT_FALSE(VLFilter::filterWithName("TestCode"));
  const auto names = VLFilter::filterNamesInCategory(kVLCategoryStylize);
  // A count of 1 shows that the filter is in its category and isn't listed twice.
  EXPECT_EQ(std::count(names.begin(), names.end(), "TestFade"), 1);
  EXPECT_EQ(VLFilter::localizedNameForFilterName("TestFade"), "Home-made");
  EXPECT_EQ(VLFilter::localizedDescriptionForFilterName("TestFade"), "TestFade");  // a filter without a description
  VLFilter::unregisterFilterName("TestFade");

  const LogCapture log;
  // Even with executable code allowed, a path that ends in .txt is refused with a message in the
  // log.
  VLPlugIn::loadPlugInAllowExecutableCode(BWURL::fileURLWithPath(folder.write("a.txt", "")), true);
  EXPECT_TRUE(log.has("has an unexpected file extension."));
}

}  // namespace
