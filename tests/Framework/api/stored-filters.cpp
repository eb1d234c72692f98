// Filters in archives.
#include "Basework/AffineTransform.h"
#include "Basework/Coder.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilterGenerator.h"
#include "Velorin/VLVector.h"
#include "Velorin/filter/stored-color-space.h"
#include "Work/Stack.h"
#include "core/metadata-property.h"
#include "storing.h"
#include "support/device.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace {

class Stored final : public VLFilter {
  VL_FILTER(Stored, VLFilter, .categories = {ColorEffect, XMPSerializable})
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputAmount, .def = 0.5);
  VL_INPUT(VLVector, inputPlace, .def = {1, 2});
  VL_INPUT(VLColor, inputTint, .def = {1, 0, 0, 1});
  VL_INPUT(LXColorSpace, inputSpace);
  VL_INPUT(BWAffineTransform, inputTransform, .def = {1, 0, 0, 1, 3, 4});
  VL_INPUT(BWString, inputText);
  VL_INPUT(BWArray, inputList);
  Ref<VLImage> output() override { return inputImage; }
};
// These stand in for the crop and the rotation that a photo's metadata store.
class Turned : public VLFilter {
  VL_FILTER(Turned, VLFilter)
  VL_INPUT(BWAffineTransform, inputTransform);
  Ref<BWArray> _outputProperties() const override { return make<BWArray>(); }
};
class Cropped : public VLFilter {
  VL_FILTER(Cropped, VLFilter)
  VL_INPUT(VLVector, inputRectangle);
  Ref<BWArray> _outputProperties() const override { return make<BWArray>(); }
};

TEST(StoredFilter, ComesBackFromAnArchive) {
  const auto f = VLFilter::filterWithName("Stored");
  f->setValue(LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3), "inputSpace");
  f->setName("mine");
  f->setEnabled(false);
  f->setValue(3, kVLInputVersionKey);
  f->setUserInfo("private");
  const LogCapture log;
  const Ref<VLFilter> back = archivedAndBack(f);
  ASSERT_TRUE(back);
  EXPECT_FALSE(back->userInfo());
  EXPECT_TRUE(log.has("VLUserInfo is no longer encoded"));
  for (const auto& key : f->inputKeys())
    EXPECT_TRUE(bwEqual(back->valueForKey(key).get(), f->valueForKey(key).get())) << key;
  EXPECT_EQ(back->name(), "mine");
  EXPECT_FALSE(back->isEnabled());
  EXPECT_EQ(back->compatibilityVersion(), 3);
  EXPECT_EQ(archivedAndBack(VLFilter::filterWithName("Stored"))->name(), "Stored");
  for (const char* unlisted : {"VLLocalContrast", "VLConvolution", "VLPhotoEffect3DNoir"})
    EXPECT_TRUE(archivedAndBack(VLFilter::filterWithName(unlisted))) << unlisted;
}

TEST(StoredFilter, KeepsListsOfFiltersAndGaps) {
  const auto sepia = VLFilter::filterWithName("VLSepiaTone", {{"inputIntensity", 0.25}});
  const auto back = archivedAndBack(VLFilter::filterWithName(
      "Stored", {{"inputList", BWArray::of(BWNull::null(), BWDictionary::of({{"a", sepia}}))}}));
  const auto list = as<BWArray>(back->valueForKey("inputList"));
  ASSERT_EQ(list->count(), 2u);
  EXPECT_TRUE((*list)[0]->isKindOf<BWNull>());
  const auto inner = as<VLFilter>((*as<BWDictionary>((*list)[1]))["a"]);
  EXPECT_EQ(inner->valueForKey("inputIntensity")->doubleValue(), 0.25);
}

#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)  // which use more stack
TEST(StoredFilter, MayHoldHundredsOfOthersOnASmallStack) {
  static constexpr int kDepth = 400;
  constexpr size_t kServersStack = 128 << 10;
  work::callOnStack(kServersStack, [] {
    auto filter = VLFilter::filterWithName("VLColorControls");
    for (int i = 0; i < kDepth; i++) filter = VLFilter::filterWithName("VLColorControls", {{"inputContrast", filter}});
    Ref<BWObject> back = archivedAndBack(filter);
    int depth = 0;
    while ((back = as<VLFilter>(back->valueForKey("inputContrast")))) depth++;
    EXPECT_EQ(depth, kDepth);

    const auto generator = make<VLFilterGenerator>();
    const auto first = filter = VLFilter::filterWithName("VLColorInvert");
    for (int i = 0; i < 10 * kDepth; i++) {
      const auto next = VLFilter::filterWithName("VLColorInvert");
      generator->connectObject(filter, kVLOutputImageKey, next, kVLInputImageKey);
      filter = next;
    }
    generator->exportKey(kVLInputImageKey, first);
    generator->exportKey(kVLOutputImageKey, filter);
    const auto composed = generator->filter();
    composed->setValue(VLImage::redImage(), kVLInputImageKey);
    EXPECT_TRUE(composed->outputImage());
  });
}
#endif
TEST(StoredFilter, SharesItsImageWithOthers) {
  const auto photo = VLImage::noiseImage()->imageByCroppingToRect({0, 0, 128, 128});
  const auto layers = BWArray::of();
  for (const char* name : {"VLGaussianBlur", "VLColorInvert", "VLCheapBilateral"})
    layers->push_back(VLFilter::filterWithName(name, {{kVLInputImageKey, photo}}));
  const auto last = as<VLFilter>((*layers)[2]);
  for (const char* key : {"inputSource", "inputImage"}) last->setValue(photo, key);
  const auto archive = bwArchivedData(layers);
  EXPECT_LT(archive->length(), bwArchivedData(photo)->length() + 10000);
  const auto read = as<BWArray>(bwUnarchivedObject({&BWArray::class_, &VLFilter::class_}, *archive));
  ASSERT_EQ(read->count(), 3);
  const auto shared = as<VLImage>((*read)[0]->valueForKey(kVLInputImageKey));
  EXPECT_EQ(shared->extent(), photo->extent());
  EXPECT_EQ((*read)[1]->valueForKey(kVLInputImageKey), shared);
  EXPECT_EQ((*read)[2]->valueForKey("inputSource"), shared);
}

TEST(StoredFilter, IsWrittenOnlyIfItsValuesCanBeReadBack) {
  const auto texts = BWArray::of(make<BWAttributedString>("a", BWDictionary::of({{"b", 1}})),
                                 LXImageMetadataCreateWithValues("http://a/", "a", {{"b", "c"}}));
  const auto back = archivedAndBack(VLFilter::filterWithName("Stored", {{"inputList", texts}}));
  EXPECT_EQ(back->valueForKey("inputList")->description(), texts->description());
  const auto other = BWArray::of(1, BWDictionary::of({{"a", make<VLFilterGenerator>()}}));
  Ref<BWError> error;
  EXPECT_FALSE(bwArchivedData(VLFilter::filterWithName("Stored", {{"inputList", other}}), &error));
  EXPECT_EQ(error->localizedDescription(), "VLFilterGenerator can't be archived as the \"inputList\" of Stored");
}

TEST(StoredFilter, HasAFormForEachKindOfColorSpace) {
  constexpr std::array kWhite{0.95, 1.0, 1.09};
  const struct {
    Ref<LXColorSpace> space;
    const char* word;
    size_t numbers;
  } cases[] = {
      {LXColorSpaceCreateDeviceGray(), "cs_deviceGray", 0},
      {LXColorSpaceCreateDeviceRGB(), "cs_deviceRGB", 0},
      {LXColorSpaceCreateDeviceCMYK(), "cs_deviceCMYK", 0},
      {LXColorSpaceCreateCalibratedGray({kWhite, {}, 1.8}), "", 7},
      {LXColorSpaceCreateLab({kWhite, {}, {-100, 90, -80, 70}}), "", 10},
      {LXColorSpaceCreateCalibratedRGB(
           {kWhite, {}, {1.8, 2, 2.2}, {0.41, 0.21, 0.02, 0.36, 0.72, 0.12, 0.18, 0.07, 0.95}}),
       "", 18},
      {LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB), "", 0},
      {LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3), "", 0},
      {LXColorSpaceCreateWithName(kLXColorSpaceLinearSRGB), "", 0},
      {LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB), "", 0},
      {LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_HLG), "", 0},
      {LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ), "", 0},
  };
  for (const auto& c : cases) {
    ASSERT_TRUE(c.space);
    const auto form = storedColorSpace(c.space);
    EXPECT_EQ(as<BWString>(form)->str(), c.word);
    EXPECT_EQ(as<BWArray>(form)->count(), c.numbers);
    const auto back = archivedAndBack(VLFilter::filterWithName("Stored", {{"inputSpace", c.space}}));
    EXPECT_TRUE(bwEqual(back->valueForKey("inputSpace").get(), c.space.get())) << form->description();
  }
  EXPECT_FALSE(restoredColorSpace(BWArray::of(4, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1)));
  EXPECT_FALSE(restoredColorSpace(BWArray::of(0.95, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1)));
}

TEST(StoredFilter, ACopyKeepsItsLists) {
  const auto list = BWArray::of(1, BWArray::of(2));
  const auto copy = as<VLFilter>(VLFilter::filterWithName("Stored", {{"inputList", list}})->copy());
  as<BWArray>((*list)[1])->push_back(BWNumber::box(3));
  list->push_back(BWNumber::box(4));
  EXPECT_EQ(copy->valueForKey("inputList")->description(), BWArray::of(1, BWArray::of(2))->description());
}

// Filters that can't be read from an archive aren't written either, or a whole document would be lost with them.
TEST(StoredFilter, OfTheLibraryIsArchivedOnlyIfItIsListed) {
  const std::string listed = "VLLocalContrast", archive(bwArchivedData(VLFilter::filterWithName(listed))->text());
  for (const char* name : {"VLImageWriter", "VLQuarnWrapper", "VLHighlightRecovery", "VLRAWFilter"}) {
    const auto filter = VLFilter::filterWithName(name);
    ASSERT_TRUE(filter) << name;
    EXPECT_FALSE(bwArchivedData(BWArray::of(VLFilter::filterWithName(listed), filter))) << name;
    EXPECT_FALSE(throughAGenerator(filter)) << name;
    std::string forged = archive;
    forged.replace(forged.find(listed), listed.size(), name);
    EXPECT_FALSE(bwUnarchivedObject({&VLFilter::class_}, *BWData::withBytes(forged.data(), forged.size()))) << name;
  }
}

}  // namespace
