// Filters that are made of others, and their files.
#include "Basework/AffineTransform.h"
#include "Basework/Coder.h"
#include "Basework/PropertyList.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilterGenerator.h"
#include "Velorin/VLVector.h"
#include "core/metadata-property.h"
#include "storing.h"
#include "support/device.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace {

// Exposure, then inversion, with the amount and the image as inputs of the whole.
Ref<VLFilterGenerator> negative() {
  const auto generator = make<VLFilterGenerator>();
  // An exposure of -1 multiplies the light by 2^-1 = 0.5, the factor that the tests expect until
  // inputAmount is changed.
  const auto exposure = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", -1}});
  const auto invert = VLFilter::filterWithName("VLColorInvert");
  generator->connectObject(exposure, "outputImage", invert, "inputImage");
  // The tests expect inputKeys() to list the inputs in the order of these calls. The optional
  // third argument renames a key, so the exposure's inputEV is listed as inputAmount.
  generator->exportKey("inputImage", exposure);
  generator->exportKey("inputEV", exposure, "inputAmount");
  generator->exportKey("outputImage", invert);
  return generator;
}

// Sets the test picture on the given filter itself, so the caller's filter keeps that image
// afterwards. The factor is 2 to the power of the amount: 0.5 for -1, 0.25 for -2.
void expectNegative(const Ref<VLFilter>& filter, float factor) {
  ASSERT_TRUE(filter);
  filter->setValue(VL::testPicture(), "inputImage");
  VL::expectPicture(filter->outputImage(), {0, 0, 64, 48}, [=](int x, int y) {
    const vec4 c = VL::testColor(x, y);
    // The colors are premultiplied, so the inverse of a component is alpha minus the component,
    // not 1 minus it, and alpha stays as it was. With alpha 0.5, red 0.4 and factor 0.5, the
    // result is 0.5 - 0.2 = 0.3.
    return vec4{c.w - c.x * factor, c.w - c.y * factor, c.w - c.z * factor, c.w};
  });
}

TEST(FilterGenerator, MakesAFilterOfOthers) {
  const auto generator = negative();
  const auto filter = generator->filter();
  EXPECT_EQ(filter->inputKeys(), (std::vector<std::string>{"inputImage", "inputAmount"}));
  expectNegative(filter, 0.5f);
  filter->setValue(-2, "inputAmount");
  expectNegative(filter, 0.25f);
  // A copy has to take the changed amount with it, unlike a new filter from the generator.
  expectNegative(as<VLFilter>(filter->copy()), 0.25f);
  expectNegative(generator->filter(), 0.5f);  // a new filter has the old amount

  // Asks in two ways, by the registered name alone and through the attributes of an instance, as
  // both have to give the same display name.
  const auto expectCalled = [](const char* name) {
    EXPECT_EQ(VLFilter::localizedNameForFilterName("Negative"), name);
    const auto attributes = VLFilter::filterWithName("Negative")->attributes();
    EXPECT_EQ((*attributes)[kVLAttributeFilterDisplayName]->description(), name);
  };
  // Without class attributes, the registered name also serves as the display name.
  generator->registerFilterName("Negative");
  expectNegative(VLFilter::filterWithName("Negative"), 0.5f);
  expectCalled("Negative");
  generator->setClassAttributes({{kVLAttributeFilterDisplayName, "Like a film"}, {kVLAttributeDescription, "Dark."}});
  // Registering a name again replaces what was registered before, so the new class attributes show
  // up under the same name.
  generator->registerFilterName("Negative");
  expectCalled("Like a film");
  EXPECT_EQ(VLFilter::localizedDescriptionForFilterName("Negative"), "Dark.");
  // The registry outlives the test, and another test registers the same name, so each test removes
  // what it has added.
  VLFilter::unregisterFilterName("Negative");

  // This is the only connection, and the exported keys all refer to the two filters it joins.
  // Without it, no key may still list a filter that has left the graph.
  generator->removeConnection(generator->connections()[0]);
  for (const auto& [name, entries] : generator->exportedKeys()) EXPECT_TRUE(entries.empty()) << name;
}

TEST(FilterGenerator, ComesBackFromAFile) {
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "negative.plist");
  ASSERT_TRUE(negative()->writeToURL(url));
  // Two ways of storing are tested here: a property list in a file, and the coder's archive, which
  // archivedAndBack goes through.
  expectNegative(VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->filter(), 0.5f);
  expectNegative(archivedAndBack(negative())->filter(), 0.5f);
  // A file that doesn't exist gives an empty generator instead of an exception, unlike the damaged
  // files below.
  EXPECT_TRUE(VLFilterGenerator::filterGeneratorWithContentsOfURL(BWURL::fileURLWithPath(folder / "none"))
                  ->connections()
                  .empty());

  const auto text = std::string(BWData::withContentsOfFile(url->path())->text());
  // Replaces the first occurrence of a text in the intact file, reads the result and returns the
  // reason of the exception, or "nothing" if it was read without one. The text must occur in the
  // file: otherwise find() gives npos and replace() throws std::out_of_range outside the try
  // block.
  const auto damaged = [&](const char* from, const char* to) {
    std::string t = text;
    t.replace(t.find(from), strlen(from), to);
    const auto file = BWURL::fileURLWithPath(folder.write("damaged.plist", t));
    try {
      VLFilterGenerator::filterGeneratorWithContentsOfURL(file);
      return std::string("nothing");
    } catch (const BWException& e) {
      return e.reason;
    }
  };
  EXPECT_EQ(damaged("VLColorInvert", "VLColorNothing"), "Unknown filer in filter generator archive");
  // These filters get the same answer as a name that doesn't exist, so a file can't bring them
  // into a graph.
  for (const char* writesFiles : {"VLImageWriter", "VLQuarnWrapper"})
    EXPECT_EQ(damaged("VLColorInvert", writesFiles), "Unknown filer in filter generator archive");
  // Only the key is renamed and its value stays, so the reader finds no version at all.
  EXPECT_EQ(damaged("<key>archive_version</key>", "<key>archive</key>"),
            "Invalid version of the filter generator archive");
}

TEST(FilterGenerator, KeepsAllSettingsOfItsFilters) {
  const auto stored = VLFilter::filterWithName("Stored"), cube = VLFilter::filterWithName("VLColorCube");
  // Quotation marks and a comma would end the text early if it were written without escaping.
  stored->setValue("a, \"b\"", "inputText");
  // Both numbers need more than the six digits that streams and printf write by default:
  // 1234567.25 would come back as 1234570.
  stored->setValue(VLVector::vectorWithX(1234567.25, 1.0 / 3), "inputPlace");
  stored->setValue(BWArray::of(1, "two", BWArray::of(3)), "inputList");
  stored->setValue(LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3), "inputSpace");
  // The length is passed along because the data contains a zero byte, where a C string would end
  // after one of the three bytes.
  cube->setValue(BWData::withBytes("a\0b", 3), "inputCubeData");
  cube->setName("mine");
  cube->setEnabled(false);
  const auto generator = make<VLFilterGenerator>();
  for (const char* key : {"inputText", "inputPlace", "inputList", "inputSpace"}) generator->exportKey(key, stored);
  generator->exportKey("inputCubeData", cube);
  const auto read = archivedAndBack(generator);
  // The comparison is between filters made by the two generators, so it covers the archive as well
  // as the step from generator to filter.
  const auto before = generator->filter(), back = read->filter();
  for (const auto& key : before->inputKeys())
    EXPECT_TRUE(bwEqual(back->valueForKey(key).get(), before->valueForKey(key).get())) << key;
  // Collects each exported filter's name with + for enabled or - for disabled, as in "mine- ". The
  // search below then doesn't depend on the order of the exported keys.
  std::string names;
  for (const auto& [name, entries] : read->exportedKeys()) {
    const auto filter = as<VLFilter>(entries[0].object);
    names += filter->name() + (filter->isEnabled() ? "+ " : "- ");
  }
  EXPECT_NE(names.find("mine-"), names.npos) << names;
  EXPECT_NE(names.find("Stored+"), names.npos) << names;
}

TEST(FilterGenerator, KeepsColorsInItsAttributesAndUserInfo) {
  const auto fill = VLFilter::filterWithName("VLConstantColorGenerator");
  const auto invert = VLFilter::filterWithName("VLColorInvert");
  const auto generator = make<VLFilterGenerator>();
  const auto point = VLVector::vectorWithX(1, 2);
  // The last argument is the connection's own user info, which is checked at the end of the test,
  // apart from the user info of the generator.
  generator->connectObject(fill, "outputImage", invert, "inputImage", point);
  generator->exportKey("inputColor", fill);
  generator->setAttributesForExportedKey({{kVLAttributeDefault, VLColor::blueColor()}}, "inputColor");
  // The key "corner" isn't one of the library's attributes, so entries that only the application
  // knows have to survive too.
  generator->setClassAttributes({{"corner", point}});
  generator->setUserInfo(BWArray::of(point, "corner"));
  const auto read = archivedAndBack(generator);
  // bwEqual compares contents. The objects that were read are new ones, so comparing pointers
  // would fail.
  EXPECT_TRUE(bwEqual(read->customAttributes().get(), generator->customAttributes().get()));
  EXPECT_TRUE(bwEqual(read->classAttributes().get(), generator->classAttributes().get()));
  EXPECT_TRUE(bwEqual(read->userInfo().get(), generator->userInfo().get()));
  ASSERT_EQ(read->connections().size(), 1u);
  EXPECT_TRUE(bwEqual(read->connections()[0]->userInfo().get(), point.get()));
}

// An input may have been cleared, or stand for several filters, each with a value of its own.
TEST(FilterGenerator, KeepsInputsWithoutASingleValue) {
  const auto generator = make<VLFilterGenerator>();
  const auto bright = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", 1}});
  const auto dark = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", -2}});
  const auto colors = VLFilter::filterWithName("VLFalseColor");
  // Clearing an input differs from never setting it: the filter that comes back must not fall back
  // to the default color.
  colors->setValue(nullptr, "inputColor0");
  generator->connectObject(bright, "outputImage", dark, "inputImage");
  generator->connectObject(dark, "outputImage", colors, "inputImage");
  generator->exportKey("inputImage", bright);
  // Both exposures share one exported key but hold 1 and -2, so there is no single value to save
  // for it. Together they give 2^(1-2) = 0.5.
  for (const auto& f : {bright, dark}) generator->exportKey("inputEV", f);
  for (const char* key : {"inputColor0", "inputColor1", "outputImage"}) generator->exportKey(key, colors);
  generator->registerFilterName("Duotone");
  const auto plain = VLFilter::filterWithName("Duotone"),
             changed = VLFilter::filterWithName("Duotone", {{"inputEV", 0}});
  // Setting inputEV to 0 reached both exposures, so this filter has a factor of 1 where the plain
  // one has 0.5. Clearing the second color is another difference that has to be kept.
  changed->setValue(nullptr, "inputColor1");
  const auto rendered = [](const Ref<VLFilter>& f) {
    f->setValue(VL::testPicture(), "inputImage");
    // Four floats for each of 64 by 48 pixels. A row therefore takes 4 * 4 * 64 = 16 * 64 bytes,
    // the row length given to render().
    std::vector<float> pixels(4 * 64 * 48);
    VLContext::context()->render(f->outputImage(), pixels.data(), 16 * 64, {0, 0, 64, 48}, kVLFormatRGBAf, nullptr);
    return pixels;
  };
  // Makes the comparisons below meaningful: if both filters gave the same picture, a lost setting
  // would go unnoticed.
  EXPECT_NE(rendered(plain), rendered(changed));
  EXPECT_EQ(rendered(archivedAndBack(generator)->filter()), rendered(plain));
  EXPECT_EQ(archivedAndBack(generator)->filter()->inputKeys(), plain->inputKeys());  // in the same order
  // The plain filter must keep its two different exposures, and the changed one its common 0 and
  // its cleared color, whether archived directly, as a copy or inside a generator.
  for (const auto& filter : {plain, changed})
    for (const auto& back :
         {archivedAndBack(filter), archivedAndBack(as<VLFilter>(filter->copy())), throughAGenerator(filter)})
      EXPECT_EQ(rendered(back), rendered(filter));
  // Has to wait until the last archive is read, since a registered filter is saved by its name and
  // looked up again by it.
  VLFilter::unregisterFilterName("Duotone");
}

using Hue = VLColor;
// The declared class of an input says little here: inputAny accepts every object, and inputHue is
// declared with an alias of the color class. What is stored must therefore say by itself which
// class a value has.
class Loose final : public VLFilter {
  VL_FILTER(Loose, VLFilter)
  VL_INPUT(BWObject, inputAny);
  VL_INPUT(Hue, inputHue);
};

// Inputs may take several classes, or not say which.
TEST(FilterGenerator, KeepsValuesOfOtherClassesThanDeclared) {
  const auto sepia = VLFilter::filterWithName("VLSepiaTone");
  const auto style = make<VLFilterGenerator>();
  // The registered filter's input has a new name and attributes of its own, so its value of 0.4 is
  // saved for a key that the sepia filter itself doesn't have.
  style->exportKey("inputIntensity", sepia, "inputStrength");
  style->setAttributesForExportedKey({{kVLAttributeSliderMax, 0.5}}, "inputStrength");
  style->registerFilterName("OldPhoto");

  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "style.plist");
  // Each call overwrites the same file, and read() opens that file, so a read has to follow the
  // save it belongs to. The generator is returned so that the same content can be archived as
  // well.
  const auto saved = [&](const Ref<VLFilter>& filter, const char* key) {
    const auto generator = make<VLFilterGenerator>();
    generator->exportKey(key, filter);
    EXPECT_TRUE(generator->writeToURL(url));
    return generator;
  };
  const auto read = [&] { return VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->filter(); };
  const auto colors = BWArray::of(VLColor::redColor(), VLColor::blueColor());
  // Each case pairs an input with a value that is easily mistaken for something else. The text "[1
  // 2]" looks like a vector and has to stay a text, beside a real vector of 1 and 2. A vertical
  // tab isn't allowed in XML 1.0, even when escaped, so such texts need another form in the file.
  const struct {
    const char *filter, *key;
    Any value;
  } cases[] = {{"VLQRCodeGenerator", "inputMessage", BWData::withBytes("a\0b", 3)},
               {"VLTextImageGenerator", "inputText", "a word\vprocessor's line break"},
               {"VLSoftCubicUpsample", "inputScale", VLVector::vectorWithX(2, 3)},
               {"VLKMeans", "inputMeans", colors},
               {"OldPhoto", "inputStrength", 0.4},
               {"Stored", "inputTint", VLVector::vectorWithX(1, 0.5, 0)},
               {"Stored", "inputList", BWArray::of(BWDictionary::of({{"a", colors}}))},
               {"Loose", "inputHue", VLColor::redColor()},
               {"Loose", "inputAny", 3},
               {"Loose", "inputAny", "[1 2]"},
               {"Loose", "inputAny", "\v"},
               {"Loose", "inputAny", VLVector::vectorWithX(1, 2)},
               {"Loose", "inputAny", BWData::withBytes("a", 1)},
               {"Loose", "inputAny", LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3)},
               {"Loose", "inputAny", LXAffineTransform{1, 2, 3, 4, 5, 6.5}},
               {"Loose", "inputAny", BWDictionary::of({{"a", colors}})}};
  for (const auto& c : cases) {
    const auto generator = saved(VLFilter::filterWithName(c.filter, {{c.key, c.value}}), c.key);
    // The first filter comes from the property list that was just written, the second from the
    // coder's archive of the same generator.
    for (const auto& back : {read(), archivedAndBack(generator)->filter()})
      EXPECT_TRUE(bwEqual(back->valueForKey(c.key).get(), c.value.get()))
          << c.filter << " " << c.key << " " << c.value->description() << " "
          << back->valueForKey(c.key)->description();
  }
  VLFilter::unregisterFilterName("OldPhoto");

  // Objects of classes that files may not create are neither written nor read, even if the file declares their class.
  const LogCapture log;
  const auto other = make<VLFilterGenerator>();
  // The file is still written, as saved() checks; only the value is left out, with a warning.
  saved(VLFilter::filterWithName("Loose", {{"inputAny", other}}), "inputAny");
  EXPECT_TRUE(log.has("saved without inputAny"));
  // Builds by hand the file that the writer refuses to make. The generator holds a single filter,
  // stored under "0", and the entry is part of the dictionary tree, so changes to it end up in the
  // file.
  const auto file = as<BWDictionary>(bwPropertyListFromData(*BWData::withContentsOfFile(url->path())));
  const auto entry = as<BWDictionary>((*as<BWDictionary>((*file)["objects"]))["0"]);
  // The value is a valid archive and the class is named correctly, so the input can only come back
  // empty because this class is refused.
  entry->set("filterKeyDefinitions", BWDictionary::of({{"inputAny", bwArchivedData(other)}}));
  entry->set("valueClasses", BWDictionary::of({{"inputAny", "VLFilterGenerator"}}));
  ASSERT_TRUE(bwDataFromPropertyList(file)->writeToFile(url->path()));
  EXPECT_FALSE(read()->valueForKey("inputAny"));
}

TEST(FilterGenerator, KeepsTheValuesThatFlowToItsFilters) {
  const auto stored = VLFilter::filterWithName("Stored");
  const std::pair<const char*, Any> values[] = {{"inputAmount", 0.25},
                                                {"inputText", "a"},
                                                {"inputList", BWArray::of(1, "two")},
                                                {"inputPlace", VLVector::vectorWithX(1234567.25, 1.0 / 3)},
                                                {"inputTint", VLColor::colorWithRed(0, 0.5, 1, 0.25)},
                                                {"inputSpace", LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3)},
                                                {"inputTransform", LXAffineTransform{1, 2, 3, 4, 5, 6.5}}};
  const auto generator = make<VLFilterGenerator>();
  // With an empty source key, the source object itself flows to the target, rather than one of its
  // values.
  for (const auto& [key, value] : values) generator->connectObject(value, "", stored, key);
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "values.plist");
  ASSERT_TRUE(generator->writeToURL(url));
  for (const auto& back : {VLFilterGenerator::filterGeneratorWithContentsOfURL(url), archivedAndBack(generator)}) {
    ASSERT_EQ(back->connections().size(), std::size(values));
    for (const auto& c : back->connections()) {
      // Looked up by target key, so the connections may come back in a different order.
      const auto wanted = std::ranges::find(values, c->targetKey(), &std::pair<const char*, Any>::first);
      EXPECT_TRUE(bwEqual(c->sourceObject().get(), wanted->second.get())) << c->targetKey();
    }
  }
  // An image that flows through a connection can't be stored, and then the whole generator is
  // refused in both formats, rather than being saved without that connection.
  generator->connectObject(VLImage::redImage(), "", stored, "inputImage");
  EXPECT_FALSE(generator->writeToURL(url));
  EXPECT_FALSE(bwArchivedData(generator));
}

// Passes its image through and counts how often its output is computed. The counter is static
// because the filter that runs needn't be the instance that the test made, so each use sets it to
// 0 first.
class Counted final : public VLFilter {
  VL_FILTER(Counted, VLFilter)
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override {
    ++made;
    return inputImage;
  }

 public:
  static inline int made = 0;
};

TEST(FilterGenerator, ComputesAnOutputOnceForAllItsConnections) {
  // Connects the counted output to the target as often as asked and returns how often it was
  // computed for one image. Without a target, the counted filter is connected to itself.
  const auto timesMade = [](const Ref<VLFilter>& target, int connections) {
    const auto generator = make<VLFilterGenerator>();
    const auto counted = VLFilter::filterWithName("Counted");
    while (connections--) generator->connectObject(counted, "outputImage", target ? target : counted, "inputImage");
    generator->exportKey("inputImage", counted);
    generator->exportKey("outputImage", target ? target : counted);
    const auto filter = generator->filter();
    filter->setValue(VLImage::redImage(), "inputImage");
    // Reset as late as possible, so that only the computation of the final image counts.
    Counted::made = 0;
    EXPECT_TRUE(filter->outputImage());
    return Counted::made;
  };
  EXPECT_EQ(timesMade(VLFilter::filterWithName("VLColorInvert"), 1000), 1);
  // One run for each of the two connections and one for the exported output make 3.
  EXPECT_EQ(timesMade(nullptr, 2), 3);  // a filter that is connected to itself runs again for each connection

  // The target reads itself after each connection, which changes only its own values.
  const auto generator = make<VLFilterGenerator>();
  const auto counted = VLFilter::filterWithName("Counted", {{"inputImage", VLImage::redImage()}});
  const auto over = VLFilter::filterWithName("VLSourceOverCompositing");
  for (int i = 0; i < 10; ++i) {
    // Each round sets the target's image and then copies it to the target's background. Those
    // changes don't touch the counted filter, so its image from the first round must serve all
    // ten.
    generator->connectObject(counted, "outputImage", over, "inputImage");
    generator->connectObject(over, "inputImage", over, "inputBackgroundImage");
  }
  generator->exportKey("outputImage", over);
  Counted::made = 0;
  EXPECT_TRUE(generator->filter()->outputImage());
  EXPECT_EQ(Counted::made, 1);
}

// Never equal to anything, and counts how often it is asked.
class Compared final : public BWObject {
  BW_CLASS(Compared)
  bool isEqual(const BWObject&) const override {
    ++comparisons;
    return false;
  }
  static inline int comparisons = 0;
};
BW_CLASS_IMPLEMENT(Compared, BWObject)

TEST(FilterGenerator, ComparesEachPairOfValuesOnce) {
  const auto generator = make<VLFilterGenerator>();
  const Ref<BWObject> first = make<Compared>(), last = make<Compared>();
  // The same two objects in all 100 connections form a single pair. Comparing them anew for each
  // connection would cost 100 comparisons or more, so the answer has to be remembered.
  for (int i = 0; i < 100; ++i) generator->connectObject(first, "", last, "key");
  // Leaves out comparisons made while connecting; only those of filter() count.
  Compared::comparisons = 0;
  EXPECT_TRUE(generator->filter());
  EXPECT_EQ(Compared::comparisons, 1);
}

TEST(FilterGenerator, SaysWhichImageItsFileLacks) {
  const auto map = VLFilter::filterWithName("VLColorMap");
  // Both images are lost in the archive, but inputImage is exported, so whoever uses the filter
  // can set it again. Nothing outside can reach inputGradientImage, hence the warning for that one
  // alone.
  for (const char* key : {"inputImage", "inputGradientImage"}) map->setValue(VLImage::redImage(), key);
  const auto generator = make<VLFilterGenerator>();
  for (const char* key : {"outputImage", "inputImage"}) generator->exportKey(key, map);
  const LogCapture log;
  ASSERT_TRUE(bwArchivedData(generator));
  EXPECT_TRUE(log.has("without the image of inputGradientImage"));
  EXPECT_FALSE(log.has("without the image of inputImage"));
}

TEST(FilterGenerator, WithoutItsOutputGivesNoImage) {
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "old.plist");
  const auto generator = make<VLFilterGenerator>();
  // Exports an output that the filter doesn't have, as a file might that was written for other
  // filters. Writing and reading succeed, and only asking for the image gives null and a message.
  generator->exportKey("outputOfThen", VLFilter::filterWithName("VLColorInvert"), "outputImage");
  ASSERT_TRUE(generator->writeToURL(url));
  const LogCapture log;
  EXPECT_FALSE(VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->filter()->outputImage());
  EXPECT_TRUE(log.has("\"outputImage\" of a filter graph is missing"));
}

// Writes a text where a generator has its dictionary.
struct ForgedGenerator final : VLFilterGenerator {
  // Uses the key under which a generator is stored, so the reader finds an entry but of the wrong
  // class.
  void encodeWithCoder(BWCoder& coder) const override {
    coder.encodeObject("no dictionary", "VLFilterGeneratorArchive");
  }
};

TEST(FilterGenerator, RefusesAnArchiveOfSomethingElse) {
  const auto archive = bwArchivedData(make<ForgedGenerator>());
  ASSERT_TRUE(archive);
  // A malformed archive throws, whereas one that names an unregistered filter gives null.
  EXPECT_THROW(bwUnarchivedObject({&VLFilterGenerator::class_}, *archive), BWException);
}

TEST(FilterGenerator, IgnoresValuesThatWouldContainThemselves) {
  const auto generator = make<VLFilterGenerator>();
  const auto values = make<BWDictionary>();
  // Carried out literally, this would put the dictionary into itself, and anything that walks
  // through it, such as a comparison or an archive, would never end.
  generator->connectObject(values, "", values, "itself");
  // The same circle with an array in between, so comparing source and target alone wouldn't find
  // it.
  generator->connectObject(BWArray::of(values), "", values, "list");
  // A harmless value for the same target shows that only the circular connections are skipped.
  generator->connectObject("a word", "", values, "text");
  for (const char* key : {"itself", "list", "text"}) generator->exportKey(key, values);
  for (const auto& graph : {generator, archivedAndBack(generator)}) {
    const auto filter = graph->filter();
    EXPECT_FALSE(filter->valueForKey("itself"));
    EXPECT_FALSE(filter->valueForKey("list"));
    EXPECT_EQ(filter->valueForKey("text")->description(), "a word");
  }
}

TEST(FilterGenerator, WithTooManyConnectionsIsRefused) {
  const auto generator = make<VLFilterGenerator>();
  const auto invert = VLFilter::filterWithName("VLColorInvert");
  const auto grow = [&](int count) {
    while (count--) generator->connectObject(invert, "outputImage", invert, "inputImage");
  };
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "large.plist");
  // 9,999 connections are the most that are accepted; the next one makes 10,000, which is refused.
  grow(9'999);
  ASSERT_TRUE(generator->writeToURL(url));
  EXPECT_EQ(VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->connections().size(), 9'999u);
  // A generator that would be refused when it is read isn't written.
  std::string text(BWData::withContentsOfFile(url->path())->text());
  grow(1);
  EXPECT_FALSE(generator->writeToURL(url));
  EXPECT_FALSE(bwArchivedData(generator));
  // The failed write must leave the earlier file as it was.
  EXPECT_EQ(BWData::withContentsOfFile(url->path())->text(), text);

  // Doubles the first connection in the text, which makes 10,000 without the writer's help. The
  // copy runs up to and including the first "</dict>", 7 characters long, so that connection must
  // not contain a dictionary of its own.
  const size_t first = text.find("<dict>", text.find("<key>connections</key>"));
  text.insert(first, text.substr(first, text.find("</dict>", first) + 7 - first));
  EXPECT_THROW(
      VLFilterGenerator::filterGeneratorWithContentsOfURL(BWURL::fileURLWithPath(folder.write("larger.plist", text))),
      BWException);
}

constexpr LXRect kRedPicture{0, 0, 3, 2};
std::string redPictureIn(const TestFolder& folder) {
  std::string path = folder / "red.png";
  // Cropping gives the picture the extent that tests compare with, to tell that this very file was
  // loaded.
  const auto red = VLImage::imageWithColor(VLColor::redColor())->imageByCroppingToRect(kRedPicture);
  VLContext::context()
      ->PNGRepresentationOfImage(red, kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr)
      ->writeToFile(path);
  return path;
}

TEST(FilterGenerator, LoadsImagesWhosePathsItHas) {
  const TestFolder folder;
  const std::string path = redPictureIn(folder);
  const auto generator = make<VLFilterGenerator>();
  const auto stored = VLFilter::filterWithName("Stored");
  // The same kind of value, a text, goes to an image input here and to a text input below. Only
  // the first is taken as a path.
  generator->connectObject(path, "", stored, "inputImage");
  generator->connectObject("a word", "", stored, "inputText");
  generator->exportKey("inputText", stored);
  generator->exportKey("outputImage", stored);
  const auto filter = generator->filter();
  EXPECT_EQ(filter->outputImage()->extent(), kRedPicture);
  EXPECT_EQ(filter->valueForKey("inputText")->description(), "a word");
  // A generator from a file finds images only in the file's folder and below.
  const auto inside = folder / "looks", below = inside + "/textures";
  std::filesystem::create_directories(below);
  std::filesystem::copy(path, below + "/red.png");
  // The link lies below the folder "looks" but leads to a picture outside it, so it must be
  // refused by where it leads, not by where it is.
  std::filesystem::create_symlink(path, below + "/link.png");
  const LogCapture log;  // catches the warnings about texts in place of images
  // Relative paths start at the folder of the generator's file, not at the working directory. The
  // refused cases come last because all share one log, which could still hold an earlier warning.
  for (const auto& [file, named, isFound] : {std::tuple{folder / "look.plist", path, true},
                                             {folder / "look.plist", std::string("looks/textures/red.png"), true},
                                             {inside + "/look.plist", below + "/red.png", true},
                                             {inside + "/look.plist", path, false},
                                             {inside + "/look.plist", std::string("../red.png"), false},
                                             {inside + "/look.plist", std::string("textures/link.png"), false}}) {
    const auto look = make<VLFilterGenerator>();
    look->connectObject(named, "", stored, "inputImage");
    look->exportKey("outputImage", stored);
    ASSERT_TRUE(look->writeToURL(BWURL::fileURLWithPath(file)));
    const auto read = VLFilterGenerator::filterGeneratorWithContentsOfURL(BWURL::fileURLWithPath(file));
    EXPECT_EQ(static_cast<bool>(read->filter()->outputImage()), isFound) << file << " " << named;
    // Once archived, the generator has no file beside which images could be found, so even the
    // paths that worked before load nothing.
    EXPECT_FALSE(archivedAndBack(read)->filter()->outputImage()) << file << " " << named;
    EXPECT_EQ(log.has("only opens images beside that file"), !isFound) << file << " " << named;
  }
  // An archive from outside must not choose which files are read.
  const auto sent = as<VLFilterGenerator>(archivedAndBack(generator)->copy())->filter();
  EXPECT_FALSE(sent->outputImage());
  EXPECT_EQ(sent->valueForKey("inputText")->description(), "a word");
}

// Otherwise, the author of an archive could see the user's images. Paths in the application's own graph are still
// loaded.
TEST(FilterGenerator, LoadsNoImagesThatAnArchivePassesToRegisteredFilters) {
  const TestFolder folder;
  const std::string path = redPictureIn(folder);
  // Registers a graph that hands something to an image input. With an empty key, that is the value
  // itself, such as a path; otherwise it is the named value of a filter, whose inputImage is then
  // exported so that it can be set from outside.
  const auto registered = [](const char* name, const Any& from, const char* key, const Ref<VLFilter>& to) {
    const auto generator = make<VLFilterGenerator>();
    generator->connectObject(from, key, to, "inputImage");
    if (*key) generator->exportKey("inputImage", from);
    generator->exportKey("outputImage", to);
    generator->registerFilterName(name);
    return VLFilter::filterWithName(name);
  };
  // Makes a new filter at each call, since using one instance for both ends would connect it to
  // itself.
  const auto stored = [] { return VLFilter::filterWithName("Stored"); };
  const LogCapture log;  // catches the warnings about texts in place of images
  const auto framed = registered("Framed", path, "", stored());
  const auto passing = registered("Passing", stored(), "inputImage", stored());
  // Wraps the registered filter in another one, so that a path has to pass through two graphs
  // before it reaches an image input.
  const auto around = registered("Around", passing, "inputImage", stored());
  // The archive holds the registered name, and the path belongs to the graph that the application
  // registered, so the image is loaded even after reading.
  EXPECT_EQ(archivedAndBack(framed)->outputImage()->extent(), kRedPicture);
  for (const auto& filter : {passing, around}) {
    // Set by the application, the path is loaded. The same value read from an archive isn't, nor
    // in a copy of what was read.
    filter->setValue(path, "inputImage");
    EXPECT_EQ(filter->outputImage()->extent(), kRedPicture) << filter->name();
    const auto sent = archivedAndBack(filter);
    EXPECT_FALSE(sent->outputImage()) << filter->name();
    EXPECT_FALSE(as<VLFilter>(sent->copy())->outputImage()) << filter->name();

    // Here the path sits in the outer generator and flows into the registered filter, so it too
    // comes from the archive once that is read.
    const auto generator = make<VLFilterGenerator>();
    generator->connectObject(path, "", filter, "inputImage");
    generator->exportKey("outputImage", filter);
    EXPECT_EQ(generator->filter()->outputImage()->extent(), kRedPicture) << filter->name();
    EXPECT_FALSE(archivedAndBack(generator)->filter()->outputImage()) << filter->name();
  }
  for (const char* name : {"Framed", "Passing", "Around"}) VLFilter::unregisterFilterName(name);
}

TEST(FilterGenerator, ItsFiltersAreSavedByTheirRegisteredName) {
  // Without a registered name there is nothing by which the filter could be found again, so saving
  // fails instead of dropping the graph silently.
  EXPECT_FALSE(bwArchivedData(negative()->filter()));
  EXPECT_FALSE(throughAGenerator(negative()->filter()));

  negative()->registerFilterName("Negative");
  // The copy must still know its registered name, as the archive is made from the copy.
  const auto filter = as<VLFilter>(VLFilter::filterWithName("Negative", {{"inputAmount", -2}})->copy());
  const auto archive = bwArchivedData(filter);
  EXPECT_EQ(filter->name(), "Negative");
  expectNegative(as<VLFilter>(bwUnarchivedObject({&VLFilter::class_}, *archive)), 0.25f);
  expectNegative(throughAGenerator(filter), 0.25f);
  VLFilter::unregisterFilterName("Negative");
  // The archive contains the name and the values but not the graph, so it can't be read once the
  // name is gone.
  EXPECT_FALSE(bwUnarchivedObject({&VLFilter::class_}, *archive));
}

}  // namespace
