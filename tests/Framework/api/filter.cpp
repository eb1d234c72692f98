// Filter classes as applications write and use them.
#include <gtest/gtest.h>

#include <fstream>
#include <latch>
#include <thread>

#include "Basework/AffineTransform.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "Velorin/filter/filter-attributes.h"
#include "Velorin/filter/system-filters.h"
#include "core/host.h"
#include "image/image.h"
#include "support/folder.h"
#include "support/log-capture.h"

namespace {

// Parent of Centered and Wider. Its numbers return throughout the tests: a radius of 5 by default,
// 0 as identity, and an output of twice the radius.
class Plain : public VLFilter {
  VL_FILTER(Plain, VLFilter, .categories = {Stylize, StillImage})
  VL_INPUT(VLImage, inputImage);
  // The default is stored only in filters made by name; make<Plain>() leaves the radius empty. No
  // maximum is declared, so the attributes have no entry for one until a registration adds it.
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 5, .min = 0, .identity = 0, .ui = Basic);
  // Computed from the current radius each time it is asked for. It reads through the typed member,
  // so a stored value that isn't a BWNumber counts as nil and gives 0.
  VL_OUTPUT(BWNumber, outputTwice) { return inputRadius->doubleValue() * 2; }
  Ref<VLImage> output() override { return inputImage; }
};
class Centered final : public Plain {
  // Declares inputs with each source of a default: inputCenter gets one because its key is well
  // known, inputCorner and inputTransform state theirs, and inputText has none.
  VL_FILTER(Centered, Plain)
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(VLVector, inputCorner, .def = {1, 2});
  VL_INPUT(BWAffineTransform, inputTransform, .def = {2, 0, 0, 2, 0, 0});
  VL_INPUT(BWString, inputText);
};
class Wider final : public Plain {
  // Declares inputRadius a second time, only to change its default. The parent's outputTwice reads
  // the new value, so it gives 100 instead of 10.
  VL_FILTER(Wider, Plain)
  VL_INPUT(BWNumber, inputRadius, .def = 50);
  VL_INPUT(BWNumber, mix);
};
class Versioned final : public VLFilter {
  VL_FILTER(Versioned, VLFilter)
  int _defaultVersion() const override { return 1; }
  int _maxVersion() const override { return 2; }
};

// Takes two lookups: the filter's attributes hold a dictionary for each input, and that one holds
// the attribute. The input must exist in the attributes.
Ref<BWObject> at(const Ref<VLFilter>& f, const char* input, const char* attribute) {
  return (*as<BWDictionary>((*f->attributes())[input]))[attribute];
}

TEST(Filter, HasTheInputsAndDefaultsOfItsDeclaration) {
  const auto f = VLFilter::filterWithName("Centered");
  // The parent's inputs come first, then those of the class, both in the order of their
  // declaration.
  EXPECT_EQ(f->inputKeys(), (std::vector<std::string>{"inputImage", "inputRadius", "inputCenter", "inputCorner",
                                                      "inputTransform", "inputText"}));
  EXPECT_EQ(f->outputKeys(), (std::vector<std::string>{"outputImage", "outputTwice"}));
  // Declared defaults, those of well-known keys, and none.
  EXPECT_EQ(f->valueForKey("inputRadius")->intValue(), 5);
  // The class declares no default for inputCenter; this one belongs to the well-known key.
  EXPECT_EQ(f->valueForKey("inputCenter")->description(), "[150 150]");
  EXPECT_EQ(f->valueForKey("inputCorner")->description(), "[1 2]");
  EXPECT_FALSE(f->valueForKey("inputText"));
  EXPECT_EQ(f->valueForKey("outputTwice")->intValue(), 10);
  // Only inputs with an identity change: the radius goes from 5 to 0, while inputCorner, which
  // declares none, keeps [1 2].
  f->setIdentity();
  EXPECT_EQ(f->valueForKey("inputRadius")->intValue(), 0);
  EXPECT_EQ(f->valueForKey("inputCorner")->description(), "[1 2]");

  EXPECT_EQ(at(f, "inputRadius", kVLAttributeType)->description(), "VLAttributeTypeDistance");
  EXPECT_EQ(at(f, "inputRadius", kVLAttributeClass)->description(), "BWNumber");
  EXPECT_EQ(at(f, "inputRadius", kVLUIParameterSet)->description(), "VLUISetBasic");
  EXPECT_EQ(at(f, "inputImage", kVLAttributeType)->description(), "VLAttributeTypeImage");
  EXPECT_FALSE(at(f, "inputRadius", kVLAttributeMax));
  EXPECT_EQ((*as<BWArray>((*f->attributes())[kVLAttributeFilterCategories]))[0]->description(), "VLCategoryStylize");
}

TEST(Filter, HoldsAnyValueAndReadsItsOwnClass) {
  // Made directly and not by name, so no defaults are stored and the radius starts out empty.
  const auto f = make<Plain>();
  EXPECT_FALSE(f->valueForKey("inputRadius"));
  // Setting doesn't check the class. The string comes back unchanged through valueForKey, but the
  // typed member doesn't see it, hence the 0 from outputTwice.
  f->setValue("not a number", "inputRadius");
  EXPECT_EQ(f->valueForKey("inputRadius")->description(), "not a number");
  EXPECT_EQ(f->valueForKey("outputTwice")->doubleValue(), 0);
  EXPECT_FALSE(f->outputImage());
  // Caught by hand because EXPECT_THROW can't look at the name and the reason. The reason goes on
  // to list the inputs that do exist, starting with inputImage.
  try {
    f->setValue(1, "inputNothing");
    ADD_FAILURE() << "an input that isn't there was set";
  } catch (const BWException& e) {
    EXPECT_EQ(e.name, "BWUndefinedKeyException");
    EXPECT_NE(e.reason.find("has no key \"inputNothing\", but inputImage"), std::string::npos) << e.reason;
  }
  EXPECT_THROW(f->valueForKey("inputNothing"), BWException);

  int told = 0;
  // Setting any input may change the image, so observers of outputImage are told. Releasing the
  // handle ends that, which is why the second change leaves the count at 1.
  auto handle = f->observe("outputImage", [&] { ++told; });
  f->setValue(1, "inputRadius");
  handle = nullptr;
  f->setValue(2, "inputRadius");
  EXPECT_EQ(told, 1);

  // An unknown name gives a nil filter. Calls through it must do nothing or return nil, without
  // throwing for the unknown key as a real filter does.
  const Ref<VLFilter> none = VLFilter::filterWithName("NoSuchFilter");
  none->setValue(1, "anything");
  EXPECT_FALSE(none->outputImage());
  EXPECT_FALSE(none->copy());
}

TEST(Filter, MayDeclareAParentsInputAgainAndNameItsOwnFreely) {
  const auto f = VLFilter::filterWithName("Wider");
  // The input that is declared twice is listed once, at the parent's place and not at the end.
  EXPECT_EQ(f->inputKeys(), (std::vector<std::string>{"inputImage", "inputRadius", "mix"}));
  EXPECT_EQ(f->valueForKey("outputTwice")->intValue(), 100);
  EXPECT_EQ(at(f, "mix", kVLAttributeDisplayName)->description(), "mix");
}

TEST(Filter, CopiesAreIndependent) {
  // A value given here replaces the default, so the radius starts at 7 and not at 5.
  const auto f = VLFilter::filterWithName("Centered", {{"inputRadius", 7}});
  f->setName("mine");
  f->setEnabled(false);
  // User info is the one thing set here that a copy doesn't take over, and it must not count in
  // the hash either, since the hashes are compared next.
  f->setUserInfo(1);
  f->setValue(5, kVLInputVersionKey);
  const auto copy = as<VLFilter>(f->copy());
  EXPECT_EQ(copy->hash(), f->hash());
  // 7 and 7.5 have the same integer part, so the hash has to take in the fraction to differ.
  copy->setValue(7.5, "inputRadius");
  EXPECT_NE(copy->hash(), f->hash());
  EXPECT_EQ(f->valueForKey("inputRadius")->intValue(), 7);
  EXPECT_EQ(copy->name(), "mine");
  EXPECT_FALSE(copy->isEnabled());
  EXPECT_FALSE(copy->userInfo());
  EXPECT_EQ(copy->compatibilityVersion(), 5);
  // An empty name doesn't stay empty: the filter goes back to the name of its class.
  f->setName("");
  EXPECT_EQ(f->name(), "Centered");
}

// The only constructor takes an argument, so the framework can't make an instance by itself,
// neither to learn the inputs nor to copy.
struct Unmakeable final : VLFilter {
  VL_FILTER(Unmakeable, VLFilter)
  explicit Unmakeable(int) {}
  VL_INPUT(BWNumber, inputAmount);
  Ref<VLImage> output() override { return nullptr; }
};

TEST(Filter, WithoutADefaultConstructorSaysWhyItHasNoInputs) {
  // Starts before the filter is made, so the message is caught whether making the filter or asking
  // for its keys logs it.
  const LogCapture log;
  const auto filter = make<Unmakeable>(1);
  EXPECT_TRUE(filter->inputKeys().empty());
  EXPECT_TRUE(log.has("Give it a default constructor."));
  EXPECT_FALSE(filter->copy());
}

TEST(Filter, VersionsAreStoredWithTheDefaults) {
  // Without stored defaults, the version comes from _defaultVersion. Made by name, the filter also
  // has it as a value under kVLInputVersionKey; Plain overrides nothing and stores none.
  EXPECT_EQ(make<Versioned>()->compatibilityVersion(), 1);
  EXPECT_EQ(VLFilter::filterWithName("Versioned")->valueForKey(kVLInputVersionKey)->intValue(), 1);
  EXPECT_EQ(VLFilter::filterWithNameCompatibilityVersion("Versioned", 2)->compatibilityVersion(), 2);
  EXPECT_FALSE(VLFilter::filterWithName("Plain")->valueForKey(kVLInputVersionKey));
}

TEST(Filter, DescribesItself) {
  const auto f = VLFilter::filterWithName("Plain");
  EXPECT_EQ(f->description(), bwFormat("<Plain: %p inputImage=nil inputRadius=5>\n", f.get()));
  const auto c = VLFilter::filterWithName("Centered");
  // Here each input has a line of its own, indented by four spaces, and the transform's six
  // numbers are labelled.
  EXPECT_NE(c->debugDescription().find("    inputTransform=(a:2 b:0 c:0 d:2 tx:0 ty:0)\n"), std::string::npos);
  // The default and the minimum are shown, but neither the identity nor the parameter set.
  EXPECT_EQ(f->debugGlimpseObject()->string(),
            "Plain\nPlain\n\nCategories: Stylize StillImage\n\ninputImage (VLImage)\n\ninputRadius (BWNumber)\n"
            "Default: 5\nMin: 0\n");
}

class Asked final : public VLFilter {
  VL_FILTER(Asked, VLFilter)
  std::optional<LXRect> regionOf(std::string_view selector, int, const LXRect& r, const Any& userInfo) override {
    // A negative inset enlarges the rectangle to the left and right only. From {0, 0, 4, 4}, -1
    // gives {-1, 0, 6, 4} and -5 gives {-5, 0, 14, 4}. Without selector and user info there is no
    // answer, and the rectangle stays as it is.
    return selector.empty() && !userInfo ? std::nullopt
                                         : std::optional(LXRectInset(r, selector == "mine" ? -5 : -1, 0));
  }
};

TEST(Filter, AppliesKernels) {
  const auto filter = make<Asked>();
  const auto kernel = VLKernel::kernelWithString("kernel vec4 k(sampler s) { return sample(s, samplerCoord(s)); }");
  // The red image is infinite, so a finite extent of the result can come only from the options.
  const VLKernel::Arguments arguments{VLImage::redImage()};
  const auto extentFor = [&](const Ref<BWDictionary>& options) {
    return filter->apply(kernel, arguments, options)->extent();
  };
  const auto rectangle = [](double size) { return BWArray::of(0, 0, size, size); };
  EXPECT_EQ(extentFor({{kVLApplyOptionExtent, rectangle(10)}}), (LXRect{0, 0, 10, 10}));
  // With both options given, the definition of 20 wins over the extent of 10.
  EXPECT_EQ(extentFor({{kVLApplyOptionExtent, rectangle(10)}, {kVLApplyOptionDefinition, rectangle(20)}}),
            (LXRect{0, 0, 20, 20}));

  // The filter returns the kernel's region of interest.
  const auto regionFor = [&](const Ref<BWDictionary>& options) {
    return filter->apply(kernel, arguments, options)->_internalRepresentation()->roi_of_child({0, 0, 4, 4}, 0);
  };
  EXPECT_EQ(regionFor(nullptr), (LXRect{0, 0, 4, 4}));
  EXPECT_EQ(regionFor({{kVLApplyOptionUserInfo, 1}}), (LXRect{-1, 0, 6, 4}));
  // The selector belongs to the kernel, so it holds for later calls of apply without being passed
  // in the options.
  kernel->setROISelector("mine");
  EXPECT_EQ(regionFor(nullptr), (LXRect{-5, 0, 14, 4}));

  const LogCapture log;
  // A malformed extent is logged and ignored, which leaves the result infinite. A malformed
  // definition, below, gives no image at all.
  EXPECT_TRUE(LXRectIsInfinite(extentFor({{kVLApplyOptionExtent, BWArray::of(1, 2, 3)}})));
  EXPECT_TRUE(log.has("is not an BWArray with four elements. Ignoring."));
  EXPECT_FALSE(filter->apply(kernel, arguments, {{kVLApplyOptionDefinition, 1}}));
  EXPECT_FALSE(filter->apply(nullptr, arguments));
  EXPECT_TRUE(log.has("first parameter should be VLKernel."));
}

TEST(Registry, AsksConstructorsFirst) {
  // Observers run on another thread, so the count is atomic. It is declared before the handle and
  // therefore outlives it.
  std::atomic<int> told{0};
  // An observer that throws must not keep the next one from being told.
  const auto clumsy = VLFilter::observeRegistrations([](const std::string&) { throw std::runtime_error("mine"); });
  const auto handle = VLFilter::observeRegistrations([&](const std::string& name) { told += name == "Plain"; });
  const auto categories = BWArray::of("VLCategoryBlur");
  // This constructor is asked before the class of the same name, and its nil is final: there is no
  // fallback to the class while the registration lasts.
  VLFilter::registerFilterName(
      "Plain", [](std::string_view) { return nullptr; },
      {{kVLAttributeFilterCategories, categories}, {"inputRadius", BWDictionary::of({{kVLAttributeMax, 9}})}});
  categories->push_back(kVLCategorySharpen);  // the application may change its list later
  EXPECT_FALSE(VLFilter::filterWithName("Plain"));
  const auto blurs = VLFilter::filterNamesInCategory(kVLCategoryBlur);
  EXPECT_NE(std::find(blurs.begin(), blurs.end(), "Plain"), blurs.end());
  EXPECT_EQ(std::ranges::count(VLFilter::filterNamesInCategory(kVLCategorySharpen), "Plain"), 0);
  // Registered attributes override the class's, entry by entry.
  EXPECT_EQ(at(make<Plain>(), "inputRadius", kVLAttributeMax)->intValue(), 9);
  // Only the maximum was registered, so the default in the same entry still comes from the class.
  EXPECT_EQ(at(make<Plain>(), "inputRadius", kVLAttributeDefault)->intValue(), 5);
  VLFilter::unregisterFilterName("Plain");
  EXPECT_TRUE(VLFilter::filterWithName("Plain"));
  // Waits for the other thread for up to a minute, 6000 times 10 ms, but stops as soon as the
  // observer has been told.
  for (int i = 0; i < 6000 && !told; i++) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(told, 1);
}

TEST(Registry, CallsObserversAndConstructorsOnlyUntilTheyAreRemoved) {
  std::latch begun(1);
  std::atomic<bool> ended{false};
  auto handle = VLFilter::observeRegistrations([&](const std::string&) {
    begun.count_down();
    // Keeps the observer running long enough that the handle is released in the middle of the
    // call.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ended = true;
  });
  // These objects call the registry from their destructor, when they are replaced and when they are unregistered.
  int released = 0;
  const auto registerOne = [&] {
    // A shared pointer calls its deleter even when it holds null, once its last copy is gone. That
    // copy lives in the registered constructor. A registry that destroyed constructors while
    // holding a plain lock would hang in the nested call.
    const std::shared_ptr<void> last(nullptr, [&](void*) { released++, VLFilter::unregisterFilterName("none"); });
    VLFilter::registerFilterName("Passing", [last](std::string_view) { return nullptr; });
  };
  // The second registration replaces the first, which releases one object; unregistering releases
  // the other.
  registerOne(), registerOne();
  EXPECT_EQ(released, 1);
  VLFilter::unregisterFilterName("Passing");
  EXPECT_EQ(released, 2);
  begun.wait();
  // Must wait for the call that is under way. If it returned at once, ended would still be false,
  // and the observer would go on using locals of this test.
  handle = nullptr;
  EXPECT_TRUE(ended);
}

TEST(Registry, ListsBuiltInFiltersByCategory) {
  const auto adjustments = VLFilter::filterNamesInCategory(kVLCategoryColorAdjustment);
  const auto has = [&](const char* name) {
    return std::find(adjustments.begin(), adjustments.end(), name) != adjustments.end();
  };
  EXPECT_TRUE(has("VLColorControls"));
  EXPECT_FALSE(has("VLOpacity"));  // private
  EXPECT_FALSE(has("Plain"));
  // Private filters are listed only when their category is asked for, and then once, even though
  // two categories are given.
  const auto privates = VLFilter::filterNamesInCategories({kVLCategoryTavrinPrivate, kVLCategoryColorAdjustment});
  EXPECT_EQ(std::count(privates.begin(), privates.end(), "VLOpacity"), 1);
  EXPECT_EQ(VLFilter::localizedNameForFilterName("VLColorControls"), "Color Controls");
  const LogCapture log;  // applications may ask whether a filter exists
  EXPECT_FALSE(VLFilter::filterWithName("NoSuchFilter"));
  EXPECT_EQ(log.text(), "");
  EXPECT_EQ(VLFilter::localizedNameForFilterName("NoSuchFilter"), "");
  // The description falls back to the filter's name, whereas the localized name of an unknown
  // filter is empty.
  EXPECT_EQ(VLFilter::localizedDescriptionForFilterName("NoSuchFilter"), "NoSuchFilter");
  EXPECT_TRUE(VLFilter::localizedReferenceDocumentationForFilterName("VLCrop")->absoluteString().ends_with("#VLCrop"));
  EXPECT_FALSE(VLFilter::localizedReferenceDocumentationForFilterName("Plain"));
  EXPECT_EQ(VLFilter::localizedNameForCategory(kVLCategoryHalftoneEffect), "Halftone Effect");
  // A run of capitals stays together up to the one that begins a word, and digits stay with the
  // capitals before them.
  EXPECT_EQ(spokenName("VLCMYKHalftone"), "CMYK Halftone");
  EXPECT_EQ(spokenName("VLTPW50Percent"), "TPW50 Percent");
}

TEST(Registry, OldDesktopProgramsKeepTheirDefaults) {
  VL::HostOverride old;
  // For such a program, a filter made by name alone has no defaults. The call that also takes
  // values stores them even when it is passed nullptr.
  old->current = false;
  EXPECT_FALSE(VLFilter::filterWithName("VLGammaAdjust")->valueForKey("inputPower"));
  EXPECT_EQ(VLFilter::filterWithName("VLGammaAdjust", nullptr)->valueForKey("inputPower")->doubleValue(), 0.75);
}

TEST(Registry, BundlesThatNameKnownFiltersAreNotLoaded) {
  const TestFolder folder;
  const auto bundle = [&](const char* path, const char* names) {
    // The bundles consist of a property list only. They name filters but have no code that could
    // implement them.
    folder.write(std::string(path) + "/Info.plist",
                 bwFormat("<plist><dict><key>VLFilterList</key><array>%s</array></dict></plist>", names));
  };
  bundle("a/One.vlfilter", "<string>Plain</string>");
  bundle("a/Two.vlfilter", "<string>NotThere</string>");
  // Has the same file name as the bundle in folder a, which is enough to refuse it, although its
  // filter has another name.
  bundle("b/Two.vlfilter", "<string>Other</string>");
  const LogCapture log;
  // The last folder doesn't exist and must simply add nothing.
  EXPECT_TRUE(loadFilterBundles({folder / "a", folder / "b", folder / "none"}).empty());
  EXPECT_TRUE(log.has("The filter 'Plain' in"));
  EXPECT_TRUE(log.has("failed to load"));
  EXPECT_TRUE(log.has("The filter 'NotThere' is not implemented"));
  EXPECT_TRUE(log.has("A filter bundle with the same name has already been registered"));
}

}  // namespace
