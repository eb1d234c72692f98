// Runs with a copy of the library's folder, which it may write into.
#include <filesystem>
#include <fstream>
#include <thread>

#include "Basework/Bundle.h"
#include "client.h"
#include "support/folder.h"
#include "support/log-capture.h"

// Writes translations, filter bundles and plug-ins to disk, lets the library find or load them,
// and checks the names, pixels and log messages that result. The installation tests write into the
// library's own folder, which LD_LIBRARY_PATH names, and don't tidy up there. The plug-in tests
// use temporary folders and pass the paths themselves. In each test, files and environment
// variables must be in place before the first call that reads them, because the library keeps some
// of what it has read.
TEST(Installation, SpeaksTheUsersLanguage) {
  const auto folder = std::filesystem::path(std::getenv("LD_LIBRARY_PATH"));
  // Writes one table of the language as a property list. The table's name becomes the file's name.
  const auto translate = [&](const char* table, std::initializer_list<std::pair<const char*, const char*>> texts) {
    std::filesystem::create_directories(folder / "eo.lproj");
    std::ofstream file(folder / "eo.lproj" / (std::string(table) + ".strings"));
    file << "<plist><dict>";
    for (const auto& [key, text] : texts) file << "<key>" << key << "</key><string>" << text << "</string>";
    file << "</dict></plist>";
  };
  translate("Filters", {{"VLVignette", "Vinjeto"}});
  // A key with the filter's name in front takes precedence over the plain one: the box blur gets
  // "Duono", other filters "Radiuso".
  translate("Keys", {{"inputRadius", "Radiuso"}, {"VLBoxBlur.inputRadius", "Duono"}});
  translate("Descriptions", {{"inputImage", "La bildo."}, {"VLVignette", "Malheligas la randojn."}});
  // There is no folder for the region, so eo_XX has to fall back to eo. This must be set before
  // the filters' texts are read for the first time.
  setenv("LANGUAGE", "eo_XX:de", true);

  // An input's attributes are a dictionary within the filter's attributes.
  const auto textOf = [](const char* filter, const char* input, const char* attribute) {
    const auto all = VLFilter::filterWithName(filter)->attributes();
    return (*as<BWDictionary>((*all)[input]))[attribute]->description();
  };
  EXPECT_EQ(VLFilter::localizedNameForFilterName("VLVignette"), "Vinjeto");
  EXPECT_EQ(VLFilter::localizedDescriptionForFilterName("VLVignette"), "Malheligas la randojn.");
  EXPECT_EQ(textOf("VLVignette", "inputRadius", kVLAttributeDisplayName), "Radiuso");
  EXPECT_EQ(textOf("VLBoxBlur", "inputRadius", kVLAttributeDisplayName), "Duono");
  EXPECT_EQ(textOf("VLVignette", "inputImage", kVLAttributeDescription), "La bildo.");
  // A text that is missing in its table, and a missing table.
  EXPECT_EQ(VLFilter::localizedNameForFilterName("VLBoxBlur"), "Box Blur");
  EXPECT_EQ(VLFilter::localizedNameForCategory(kVLCategoryColorEffect), "Color Effect");
  // The filters' texts are read only once, so this asks the bundle. If English is preferred, no table is used.
  setenv("LANGUAGE", "en_GB:eo", true);
  // Esperanto is second in the list and has this text, but the default passed here must win.
  EXPECT_EQ(BWBundle::bundleWithPath(folder.native())->localizedString("VLVignette", "Vignette", "Filters"),
            "Vignette");
  unsetenv("LANGUAGE");
}

TEST(Installation, HasFoldersForFiltersAndPlugIns) {
  const char* folder = std::getenv("LD_LIBRARY_PATH");
  ASSERT_TRUE(folder);
  // Wraps the content in a property list and creates the folders. Even with empty content, the
  // file isn't empty.
  const auto install = [&](const char* name, const char* content) {
    const auto path = std::filesystem::path(folder) / name;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << "<plist><dict>" << content << "</dict></plist>";
  };
  // Claims the name of a built-in filter and brings no code. The log has to mention this bundle.
  install("Filters/Twin.vlfilter/Info.plist", "<key>VLFilterList</key><array><string>VLCrop</string></array>");
  // Names a kernel file that isn't written here. The filter is listed by its name all the same.
  install("Filtlets/Own.plugin/Description.plist", R"(<key>VLPlugInFilterList</key><dict><key>Own</key><dict>
    <key>VLFilterClass</key><string>Own</string><key>VLKernelFile</key><string>own</string></dict></dict>)");
  // Doesn't create folders, so the bundle's property list must be installed first. The code is
  // named after the bundle's folder: Red.so in Red.vlfilter.
  const auto installCode = [&](const char* code, const char* name) {
    std::filesystem::copy_file(code, std::filesystem::path(folder) / name);
  };
  install("Filters/Red.vlfilter/Info.plist", "<key>VLFilterList</key><array><string>Bundled</string></array>");
  install("Filters/Red.vlfilter/Filters.strings", "<key>Bundled</key><string>All Red</string>");
  installCode(CODE_OF_Bundled, "Filters/Red.vlfilter/Red.so");
  install("Filters/Light.vlfilter/Info.plist",
          "<key>VLFilterList</key><array><string>VLPortraitEffectLightV2</string></array>");
  install("Filters/Light.vlfilter/Resources/portrait_filters_archive_bin.quarnlib", "");
  installCode(CODE_OF_VLPortraitEffectLightV2, "Filters/Light.vlfilter/Light.so");
  install("Graphics/Code.plugin/Info.plist", "<key>BWPrincipalClass</key><string>ForeignLoader</string>");
  // Declares two filters, but the code has a class for just the first one.
  install("Graphics/Code.plugin/Description.plist", R"(<key>VLPlugInFilterList</key><dict>
    <key>Plugged</key><dict><key>VLFilterClass</key><string>Plugged</string></dict>
    <key>VLCrop</key><dict><key>VLFilterClass</key><string>VLCrop</string></dict></dict>)");
  installCode(CODE_OF_Plugged, "Graphics/Code.plugin/Code.so");

  // Has to exist before anything is loaded, to catch the messages that are checked below.
  const LogCapture log;
  EXPECT_EQ(VLFilter::localizedNameForFilterName("Bundled"), "All Red");  // before the bundle is loaded
  VLPlugIn::loadNonExecutablePlugIns();
  // The argument `true` permits running the plug-in's code, which the call before doesn't do.
  VLPlugIn::loadPlugInAllowExecutableCode(BWURL::fileURLWithPath(std::string(folder) + "/Graphics/Code.plugin"), true);
  for (const char* name : {"Bundled", "Plugged"}) {
    // Each filter is listed exactly once, although both loading calls have run.
    EXPECT_EQ(std::ranges::count(VLFilter::filterNamesInCategories({}), name), 1) << name;
    // Red is the default of the filter's color, so no input needs to be set.
    EXPECT_EQ(pixelAt(VLFilter::filterWithName(name)->outputImage(), 0, 0), (Pixel{255, 0, 0, 255})) << name;
    EXPECT_EQ(VLFilter::localizedDescriptionForFilterName(name), "Fills the plane.");
  }
  // A plug-in's filters must be in its own code. It doesn't replace an existing filter whose class it lacks.
  EXPECT_TRUE(log.has("The filter 'VLCrop' is not implemented in the bundle at ")) << log.text();
  EXPECT_TRUE(VLFilter::filterWithName("VLCrop"));
  EXPECT_EQ(std::ranges::count(VLFilter::filterNamesInCategories({}), "VLCrop"), 1);
  EXPECT_EQ(std::ranges::count(VLFilter::filterNamesInCategories({}), "Own"), 1);
  EXPECT_TRUE(log.has("Twin.vlfilter")) << log.text();

  // The archives for portraits are loaded from the lighting filters' bundle. Here, its file isn't an archive.
  EXPECT_FALSE(VLContext::loadArchive(kVLPortraitFilterV2ProxySizeBinaryArchive));
  EXPECT_TRUE(log.has("Loading portrait_filters_archive from Lumaface bundle at: ")) << log.text();
  EXPECT_TRUE(log.has("Failed loading portrait_filters_archive QIR and binary archive from ")) << log.text();
  // An archive that nobody has installed gives a different message from one that can't be read.
  EXPECT_FALSE(VLContext::loadArchive("missing_archive"));
  EXPECT_TRUE(log.has("No missing_archive QIR or binary archive found")) << log.text();
}

// Both plug-ins are copies of the same code, so their principal classes and filter classes have
// equal names. After each is loaded, the filter must come from that one.
TEST(PlugIn, MayHaveTheClassNamesOfAnotherPlugIn) {
  const TestFolder folder;
  const LogCapture log;
  for (const std::string name : {"One", "Two"}) {
    const std::string path = folder / (name + ".plugin");
    folder.write(name + ".plugin/Info.plist",
                 "<plist><dict><key>BWPrincipalClass</key><string>ForeignLoader</string></dict></plist>");
    folder.write(name + ".plugin/Description.plist", R"(<plist><dict><key>VLPlugInFilterList</key><dict>
      <key>Plugged</key><dict><key>VLFilterClass</key><string>Plugged</string></dict></dict></dict></plist>)");
    std::filesystem::copy_file(CODE_OF_Plugged, path + "/" + name + ".so");
    VLPlugIn::loadPlugInAllowExecutableCode(BWURL::fileURLWithPath(path), true);
    const auto filter = VLFilter::filterWithName("Plugged");
    ASSERT_TRUE(filter) << name << log.text();
    // The name alone couldn't tell the two apart, so this asks whether the class lies in this
    // plug-in's own code.
    EXPECT_TRUE(BWBundle::bundleWithPath(path)->defines(filter->isa())) << name;
  }
}

TEST(PlugIn, ReloadsItsKernelFilesWhenTheyChange) {
  const TestFolder folder;
  folder.write("org.velorin.filtlets.plist", "<plist><dict><key>debugFiltlets</key><true/></dict></plist>");
  // The setting that turns on reloading is read from this folder, so the variable is set before
  // the plug-in is loaded.
  setenv("XDG_CONFIG_HOME", folder.path.c_str(), 1);
  folder.write("Live.plugin/Description.plist", R"(<plist><dict><key>VLPlugInFilterList</key><dict><key>Live</key><dict>
    <key>VLFilterClass</key><string>Live</string><key>VLKernelFile</key><string>live</string></dict></dict></dict></plist>)");
  // Writes the same kernel with another color, over the file that was loaded.
  const auto write = [&](const char* color) {
    folder.write("Live.plugin/live.vlkernel", bwFormat("kernel vec4 live() { return vec4(%s, 1.0); }", color));
  };
  write("1.0, 0.0, 0.0");
  VLPlugIn::loadNonExecutablePlugIn(BWURL::fileURLWithPath(folder / "Live.plugin"));
  const auto filter = VLFilter::filterWithName("Live");
  // Asks the same filter object for a new output each time. A filter that exists already must pick
  // up the change.
  const auto shown = [&] { return pixelAt(filter->outputImage(), 0, 0); };
  // Makes sure that the first version was in use before the file changes.
  EXPECT_EQ(shown(), (Pixel{255, 0, 0, 255}));
  write("0.0, 0.0, 1.0");
  constexpr Pixel kBlue{0, 0, 255, 255};
  // The change may take a while to be noticed. The pauses add up to 60 s at most.
  for (int i = 0; i < 6000 && shown() != kBlue; i++) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(shown(), kBlue);
}

TEST(PlugIn, KeepsItsKernelFilesIfItsCodeCantBeLoaded) {
  const TestFolder folder;
  folder.write("Half.plugin/Description.plist", R"(<plist><dict><key>VLPlugInFilterList</key><dict>
    <key>Half</key><dict><key>VLFilterClass</key><string>Half</string><key>VLKernelFile</key><string>half</string></dict>
    <key>Coded</key><dict><key>VLFilterClass</key><string>Coded</string></dict></dict></dict></plist>)");
  // The kernel's function isn't named after the filter; the description links the two by the
  // file's name.
  folder.write("Half.plugin/half.vlkernel", "kernel vec4 partly() { return vec4(1.0, 0.0, 0.0, 1.0); }");
  // Text in place of a library, so loading the code fails.
  folder.write("Half.plugin/Half.so", "for another machine");
  const LogCapture log;
  VLPlugIn::loadPlugInAllowExecutableCode(BWURL::fileURLWithPath(folder / "Half.plugin"), true);
  EXPECT_TRUE(log.has("Unable to load plug-in"));
  // This filter needs nothing but its kernel file, so it works without the code.
  EXPECT_EQ(pixelAt(VLFilter::filterWithName("Half")->outputImage(), 0, 0), (Pixel{255, 0, 0, 255}));
  // This one has no kernel file, so without the code it must not exist.
  EXPECT_FALSE(VLFilter::filterWithName("Coded"));

  folder.write("Gone.plugin/Description.plist", R"(<plist><dict><key>VLPlugInFilterList</key><dict>
    <key>Gone</key><dict><key>VLFilterClass</key><string>Gone</string></dict></dict></dict></plist>)");
  // The name differs from the folder's in its first letter only, and that is enough for it not to
  // be found.
  folder.write("Gone.plugin/gone.so", "not named after the folder");
  VLPlugIn::loadPlugInAllowExecutableCode(BWURL::fileURLWithPath(folder / "Gone.plugin"), true);
  // The message names both the filter and the file that was expected.
  EXPECT_TRUE(log.has("The filter 'Gone' needs code: ")) << log.text();
  EXPECT_TRUE(log.has("Gone.plugin/Gone.so: No such file")) << log.text();
}
