// Filters that were stored: in archives, in a photo's metadata, in generator files and in plug-ins.
#include <gtest/gtest.h>

#include <set>

#include "Basework/AffineTransform.h"
#include "Basework/Coder.h"
#include "Basework/PropertyList.h"
#include "Codexa/ImageProperties.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilterGenerator.h"
#include "Velorin/VLPlugIn.h"
#include "Velorin/VLVector.h"
#include "Velorin/filter/stored-color-space.h"
#include "Work/Stack.h"
#include "core/metadata-property.h"
#include "support/device.h"
#include "support/folder.h"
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
// What a photo stores of its crop and turn.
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

template <class T>
Ref<T> archivedAndBack(const Ref<T>& object) {
  return as<T>(bwUnarchivedObject({&T::class_}, *bwArchivedData(object)));
}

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

#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)  // which take more of a stack for all
TEST(StoredFilter, MayHoldHundredsOfOthersOnAServersThread) {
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
TEST(StoredFilter, SharesItsPictureWithOthers) {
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

TEST(StoredFilter, IsWrittenOnlyWithWhatComesBack) {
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
      {LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB), kLXColorSpaceExtendedSRGB, 0},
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
}

// Other programs store only the fractions and the angle.
TEST(StoredFilter, ATurnedCropIsRebuiltFromItsDescription) {
  const LXRect photo{0, 0, 100, 50};
  for (const double angle : {0.0, 0.1, -0.1}) {
    const auto turn = LXAffineTransformMakeRotation(angle);
    const auto written = VLFilter::_propertyArrayFromFilters(
        {VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", turn}}),
         VLFilter::filterWithName("VLCrop", {{"inputRectangle", LXRect{20, 12, 50, 20}}})},
        photo);
    const auto description = make<BWArray>();
    for (const auto& p : *written)
      if (as<LXImageMetadataTag>(p)->space() == kCameraRawSpace) description->push_back(p);
    const auto back = VLFilter::_filterArrayFromProperties(description, photo);
    ASSERT_EQ(back.size(), 2u) << angle;
    const auto m = as<BWAffineTransform>(back[0]->valueForKey("inputTransform"))->transformStruct();
    const LXRect r = as<VLVector>(back[1]->valueForKey("inputRectangle"))->LXRectValue();
    for (const auto& [got, want] : {std::pair(m.m12, turn.b), {m.tX, -20}, {m.tY, -12}, {r.width, 50}, {r.height, 20}})
      EXPECT_NEAR(got, want, 1e-3) << angle;
  }
}

// Each way to turn a photo, and to crop it before or after that: read by this library, and from the description alone.
TEST(StoredFilter, ACroppedPhotoCanBeTurned) {
  const LXRect photo{0, 0, 100, 50}, small{10, 5, 40, 20};
  const auto shown = [&](const std::vector<Ref<VLFilter>>& filters) {
    Ref<VLImage> image = VLImage::redImage()->imageByCroppingToRect(photo);
    for (const auto& f : filters) {
      f->setValue(image, "inputImage");
      image = f->outputImage();
    }
    return image->extent();
  };
  for (const LXAffineTransform& m :
       {LXAffineTransform{0, 1, -1, 0, 50, 0}, {0, -1, 1, 0, 0, 100}, {-1, 0, 0, -1, 100, 50}, {0, 1, -1, 0, 0, 0}}) {
    const auto turn = VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", m}});
    const LXRect turned = LXRectApplyAffineTransform(small, m);
    const auto crop = VLFilter::filterWithName("VLCrop", {{"inputRectangle", small}});
    const auto cropTurned = VLFilter::filterWithName("VLCrop", {{"inputRectangle", turned}});
    for (const auto& filters : {std::vector{turn}, {crop, turn}, {turn, cropTurned}}) {
      const LogCapture log;
      const auto written = VLFilter::_propertyArrayFromFilters(filters, photo);
      EXPECT_EQ(log.text(), "");
      const LXRect wanted = shown(filters);
      EXPECT_EQ(shown(VLFilter::_filterArrayFromProperties(written, photo)), wanted);
      const auto description = make<BWArray>();
      for (const auto& p : *written)
        if (as<LXImageMetadataTag>(p)->space() == kCameraRawSpace) description->push_back(p);
      const LXRect rebuilt = shown(VLFilter::_filterArrayFromProperties(description, photo));
      EXPECT_NEAR(rebuilt.width, wanted.width, 1) << m.b << " " << filters.size();
      EXPECT_NEAR(rebuilt.height, wanted.height, 1) << m.b << " " << filters.size();
    }
  }
}

// Edits are made on a preview, whose sides aren't quite in proportion, and kept with the photo.
TEST(StoredFilter, APreviewsCropAndTurnFitTheWholePhoto) {
  const LXRect preview{0, 0, 307, 205}, photo{0, 0, 3072, 2048};
  const auto turn = [](const LXAffineTransform& m) {
    return VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", m}});
  };
  const auto crop = [](const LXRect& r) { return VLFilter::filterWithName("VLCrop", {{"inputRectangle", r}}); };
  // A level photo: turned about its centre, and the largest crop within, in whole pixels.
  constexpr double kAngle = 0.05;
  const auto level = LXAffineTransformConcat(
      LXAffineTransformTranslate(LXAffineTransformMakeRotation(kAngle), -153.5, -102.5), {1, 0, 0, 1, 153.5, 102.5});
  const struct {
    std::vector<Ref<VLFilter>> filters;
    LXRect kept;
    double tolerance;
  } cases[] = {
      {{crop(preview)}, photo, 0},
      {{crop({0, 0, 307, 100})}, {0, 0, 3072, 999}, 0},
      {{turn({0, 1, -1, 0, 205, 0})}, {0, 0, 2048, 3072}, 0},
      {{turn({0, 1, -1, 0, 205, 0}), crop({0, 0, 205, 307})}, {0, 0, 2048, 3072}, 0},
      {{crop({0, 0, 307, 100}), turn({0, 1, -1, 0, 100, 0})}, {0, 0, 999, 3072}, 0},
      {{turn(level), crop({11, 7, 285, 191})}, {110, 70, 2850, 1910}, 12},
  };
  for (const auto& c : cases) {
    const LogCapture log;
    const auto xmp = VLFilter::serializedXMPFromFilters(c.filters, preview);
    EXPECT_EQ(log.text(), "");
    Ref<VLImage> image = VLImage::redImage()->imageByCroppingToRect(photo);
    const auto filters = VLFilter::filterArrayFromSerializedXMP(xmp, photo);
    ASSERT_EQ(filters.size(), c.filters.size());
    for (const auto& f : filters) {
      f->setValue(image, "inputImage");
      image = f->outputImage();
    }
    const LXRect got = image->extent();
    for (const auto& [a, b] :
         {std::pair(got.x, c.kept.x), {got.y, c.kept.y}, {got.width, c.kept.width}, {got.height, c.kept.height}})
      EXPECT_NEAR(a, b, c.tolerance) << got.x << " " << got.y << " " << got.width << " " << got.height;
  }
}

TEST(StoredFilter, OneThatXMLCantHoldIsLeftOut) {
  const auto ev = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", 0.5}});
  const auto bell = VLFilter::filterWithName("Stored", {{"inputText", "a\ab"}});
  bell->setValue(nullptr, "inputTint");
  bell->setValue(nullptr, "inputTransform");
  const LogCapture log;
  const auto back = VLFilter::filterArrayFromSerializedXMP(
      VLFilter::serializedXMPFromFilters({bell, ev}, {0, 0, 100, 50}), {0, 0, 100, 50});
  ASSERT_EQ(back.size(), 1u);
  EXPECT_TRUE(log.has("inputText holds a character that XML can't"));
}

TEST(StoredFilter, ACropOfNothingStaysOne) {
  const auto keepsAll = [](const Ref<VLFilter>& crop) {
    crop->setValue(VLImage::imageWithColor(VLColor::redColor()), "inputImage");
    return LXRectIsInfinite(crop->outputImage()->extent());
  };
  const auto crop = VLFilter::filterWithName("VLCrop");
  EXPECT_TRUE(keepsAll(archivedAndBack(crop)));
  const auto generator = make<VLFilterGenerator>();
  generator->exportKey("inputImage", crop);
  generator->exportKey("outputImage", crop);
  EXPECT_TRUE(keepsAll(archivedAndBack(generator)->filter()));

  const LXRect photo{0, 0, 100, 50};
  crop->setValue(nullptr, "inputRectangle");
  const auto back = VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({crop}, photo), photo);
  ASSERT_EQ(back.size(), 1u);
  EXPECT_TRUE(keepsAll(back[0]));
}

// Nor does another program apply it.
TEST(StoredFilter, StaysSwitchedOffInAPhoto) {
  const LXRect photo{0, 0, 100, 50};
  const auto crop = [](const LXRect& r) { return VLFilter::filterWithName("VLCrop", {{"inputRectangle", r}}); };
  const auto vibrance = [] { return VLFilter::filterWithName("VLVibrance", {{"inputAmount", 0.5}}); };
  const std::vector<Ref<VLFilter>> filters{
      crop({0, 0, 50, 50}),  vibrance(),           VLFilter::filterWithName("VLSepiaTone"), vibrance(),
      crop({10, 0, 30, 50}), crop({20, 0, 30, 50})};
  for (const size_t off : {0, 1, 2, 4}) filters[off]->setEnabled(false);
  const auto told = [](const std::vector<Ref<VLFilter>>& all) {
    std::string text;
    for (const auto& f : all)
      text += f->name() + f->valueForKey(f->inputKeys().back())->description() + (f->isEnabled() ? "+ " : "- ");
    return text;
  };
  EXPECT_EQ(told(VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters(filters, photo), photo)),
            told(filters));
  const auto half =
      VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters(filters, photo), {0, 0, 50, 25});
  EXPECT_EQ(as<VLVector>(half.back()->valueForKey("inputRectangle"))->LXRectValue(), LXRect(10, 0, 15, 25));
  const auto alone =
      VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({filters[4]}, photo), {0, 0, 50, 25});
  ASSERT_EQ(alone.size(), 1u);
  EXPECT_EQ(as<VLVector>(alone[0]->valueForKey("inputRectangle"))->LXRectValue(), LXRect(5, 0, 15, 25));
  const auto properties = VLFilter::_propertyArrayFromFilters(filters, photo);
  EXPECT_NEAR(metadataPropertyArrayGetDouble(properties, kCameraRawSpace, "CropLeft").value_or(0), 0.2, 1e-6);
}

// A written picture that was cropped has no crop to come any more, however many there were; nor has a page that the
// photo was laid on. A photo with a patch of it elsewhere still has.
TEST(StoredFilter, OfAPlaceStaysBehindWithWhatWasCropped) {
  const LXRect photo{0, 0, 64, 48}, kept{10, 5, 30, 20};
  const auto crop = VLFilter::filterWithName("VLCrop", {{"inputRectangle", kept}});
  const auto turn = VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", LXAffineTransform{0, 1, -1, 0}}});
  const auto vibrance = VLFilter::filterWithName("VLVibrance", {{"inputAmount", 0.5}});
  const auto metadata = VLFilter::_imageMetadataFromFilters({crop, vibrance, crop, turn, vibrance, turn, crop}, photo);
  const auto image =
      VL::testPicture()->imageBySettingProperties(BWDictionary::of({{kLXImagePropertyMetadata, metadata}}));
  const auto small = image->imageByApplyingTransform({0.5, 0, 0, 0.5, 0, 0}),
             patch = image->imageByCroppingToRect(kept)->imageByApplyingTransform({1, 0, 0, 1, 4, 4});
  for (const auto& [picture, count] : {std::pair{image, 7u},
                                       {image->imageByCroppingToRect(kept), 2u},
                                       {small->imageByCompositingOverImage(VL::testPicture()), 2u},
                                       {patch->imageByCompositingOverImage(image), 7u}}) {
    const auto written = archivedAndBack(picture)->properties();
    const auto edits = VLFilter::_filterArrayFromImageMetadata(
        as<LXImageMetadata>((*written)[kLXImagePropertyMetadata]), picture->extent());
    EXPECT_EQ(edits.size(), count);
    if (count == 2)
      for (const auto& f : edits) EXPECT_EQ(f->name(), "VLVibrance");
  }
}

TEST(StoredFilter, APhotoHasEachPropertyOnce) {
  const LXRect photo{0, 0, 100, 50};
  const auto crop = [](const LXRect& r) { return VLFilter::filterWithName("VLCrop", {{"inputRectangle", r}}); };
  const auto vibrance = [](double v) { return VLFilter::filterWithName("VLVibrance", {{"inputAmount", v}}); };
  const auto turn =
      VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", LXAffineTransform{0, 1, -1, 0, 0, 0}}});
  const struct {
    std::vector<Ref<VLFilter>> filters;
    const char* back;  // the last input of each
  } cases[] = {
      {{crop({10, 5, 80, 40}), vibrance(0.5)}, "[10 5 80 40] 0.5 "},
      {{crop({10, 5, 80, 40}), crop({20, 0, 80, 30})}, "[20 5 70 25] "},
      {{vibrance(0.5), vibrance(0.25)}, "0.5 0.25 "},
      {{vibrance(0.5), crop({10, 5, 80, 40}), vibrance(0.5), turn, turn, crop({-40, -90, 30, 60}), turn},
       "0.5 [10 5 80 40] 0.5 {m11:0, m12:1, m21:-1, m22:0, tX:0, tY:0} {m11:0, m12:1, m21:-1, m22:0, tX:0, tY:0} "
       "[-40 -90 30 60] {m11:0, m12:1, m21:-1, m22:0, tX:0, tY:0} "},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.back);
    const LogCapture log;
    const auto xmp = VLFilter::serializedXMPFromFilters(c.filters, photo);
    EXPECT_EQ(log.text(), "");
    const auto properties = VLFilter::_propertyArrayFromFilters(c.filters, photo);
    std::set<std::string> names;
    for (const auto& p : *properties) {
      const auto tag = as<LXImageMetadataTag>(p);
      EXPECT_TRUE(names.insert(tag->space() + tag->name()).second) << tag->name();
    }
    for (const auto& filters :
         {VLFilter::filterArrayFromSerializedXMP(xmp, photo),
          VLFilter::_filterArrayFromImageMetadata(VLFilter::_imageMetadataFromFilters(c.filters, photo), photo)}) {
      std::string back;
      for (const auto& f : filters) back += f->valueForKey(f->inputKeys().back())->description() + " ";
      EXPECT_EQ(back, c.back);
    }
  }
}

TEST(StoredFilter, APhotosEditsKeepTheirOrder) {
  const LXRect photo{0, 0, 100, 50};
  constexpr LXAffineTransform kTurn{0, 1, -1, 0, 50, 0};
  std::vector<Ref<VLFilter>> filters{VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", 0.5}}),
                                     VLFilter::filterWithName("VLVibrance", {{"inputAmount", 0.5}}),
                                     VLFilter::filterWithName("VLCrop", {{"inputRectangle", LXRect{10, 5, 30, 40}}}),
                                     VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", kTurn}}),
                                     VLFilter::filterWithName("VLSepiaTone", {{"inputIntensity", 0.5}})};
  const auto names = [](const std::vector<Ref<VLFilter>>& all) {
    std::string text;
    for (const auto& f : all) text += f->name() + " ";
    return text;
  };
  const auto less = [](const auto& a, const auto& b) { return a->name() < b->name(); };
  std::ranges::sort(filters, less);
  do {
    const auto back = VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters(filters, photo), photo);
    ASSERT_EQ(names(back), names(filters));
  } while (std::next_permutation(filters.begin(), filters.end(), less));

  // A stranger's order, of many edits that the photo doesn't have.
  auto lines = make<BWArray>(), order = make<BWArray>();
  for (int i = 0; i < 40000; i++) lines->push_back(BWString::box("VLExposureAdjust,EV=0.5"));
  for (int i = 0; i < 40000; i++) order->push_back(BWString::box(i ? "VLVibrance" : "VLSepiaTone"));
  lines->push_back(BWString::box("VLSepiaTone,Intensity=0.5"));
  const auto many = VLFilter::_filterArrayFromProperties(
      BWArray::of(metadataPropertyWithArray({kAdjustmentSpace, kAdjustmentPrefix, "Filters"}, lines),
                  metadataPropertyWithArray({kAdjustmentSpace, kAdjustmentPrefix, "Order"}, order)),
      photo);
  ASSERT_EQ(many.size(), 40001u);
  EXPECT_EQ(many[0]->name(), "VLSepiaTone");

  // What a client calls them changes nothing.
  const auto xmp = VLFilter::serializedXMPFromFilters(filters, photo);
  for (const auto& f : filters) f->setName("Edit");
  EXPECT_TRUE(xmp->isEqual(*VLFilter::serializedXMPFromFilters(filters, photo)));
}

TEST(StoredFilter, ComesBackFromAPhoto) {
  const LXRect photo{0, 0, 100, 50};
  const auto ev = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", 0.5}});
  const auto xmp = VLFilter::serializedXMPFromFilters({ev}, photo);
  const auto back = VLFilter::filterArrayFromSerializedXMP(xmp, photo);
  ASSERT_EQ(back.size(), 1u);
  EXPECT_EQ(back[0]->isa().name, std::string("VLExposureAdjust"));
  EXPECT_EQ(back[0]->valueForKey("inputEV")->doubleValue(), 0.5);
  // One with words of its own for photos.
  const auto vibrance = VLFilter::filterWithName("VLVibrance", {{"inputAmount", 0.5}});
  const auto vibrant =
      VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({vibrance}, photo), photo);
  ASSERT_EQ(vibrant.size(), 1u);
  EXPECT_EQ(vibrant[0]->valueForKey("inputAmount")->doubleValue(), 0.5);
  const auto curve = VLFilter::filterWithName(
      "VLToneCurve",
      {{"inputPoint0", LXPoint{0.125, 0}}, {"inputPoint3", LXPoint{0.75, 0.875}}, {"inputExtrapolate", true}});
  const auto curved = VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({curve}, photo), photo);
  ASSERT_EQ(curved.size(), 1u);
  for (const auto& key : curve->inputKeys())
    EXPECT_EQ(curved[0]->valueForKey(key)->description(), curve->valueForKey(key)->description()) << key;

  const LogCapture log;
  EXPECT_FALSE(VLFilter::serializedXMPFromFilters({VLFilter::filterWithName("VLColorControls")}, photo));
  EXPECT_TRUE(log.has("can't hold a VLColorControls"));
  EXPECT_TRUE(VLFilter::filterArrayFromSerializedXMP(BWData::withBytes("<x", 2), photo).empty());

  const auto f =
      VLFilter::filterWithString("Stored,Amount=-9007199254740993,Place=[3 4],Text=\"a b\",Tint=nil,Nothing=1,Amount");
  EXPECT_EQ(f->valueForKey("inputAmount")->integerValue(), -9007199254740993);
  EXPECT_EQ(f->valueForKey("inputPlace")->description(), "[3 4]");
  EXPECT_EQ(f->valueForKey("inputText")->description(), "a b");
  EXPECT_FALSE(f->valueForKey("inputTint"));
  const auto damaged = VLFilter::filterWithString("Stored,Amount=nan,Place=[3 1e39]");
  for (const char* key : {"inputAmount", "inputPlace"})
    EXPECT_TRUE(bwEqual(damaged->valueForKey(key).get(), VLFilter::filterWithName("Stored")->valueForKey(key).get()));
  f->setValue(nullptr, "inputTransform");
  for (const char* text : {"", "Hello, world", "a=b, 100%2C", "'", "50% \"grey\""}) {
    f->setValue(text, "inputText");
    const auto back = VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({f}, photo), photo);
    ASSERT_EQ(back.size(), 1u) << text;
    EXPECT_EQ(as<BWString>(back[0]->valueForKey("inputText"))->str(), text);
  }
  // A photo's text makes only filters that are meant for photos.
  EXPECT_FALSE(VLFilter::filterWithString("VLColorControls,Contrast=2"));
  EXPECT_FALSE(VLFilter::filterWithString("NoSuchFilter"));
}

// Each as its version computed, however it was stored.
TEST(StoredFilter, StaysOfItsVersion) {
  const LXRect photo{0, 0, 100, 50};
  for (const auto& [name, version] : {std::pair{"VLPhotoEffectMono", 0},
                                      {"VLPhotoEffectMono", 1},
                                      {"VLHighlightShadowAdjust", 1},
                                      {"VLSoftLightBlendMode", 0}}) {
    const auto filter = VLFilter::filterWithNameCompatibilityVersion(name, version);
    if (name == std::string_view("VLHighlightShadowAdjust")) filter->setValue(0.5, "inputShadowAmount");
    const auto generator = make<VLFilterGenerator>();
    generator->exportKey("outputImage", filter);
    std::vector<Ref<VLFilter>> all{archivedAndBack(filter),
                                   as<VLFilter>(archivedAndBack(generator)->exportedKeys()[0].second[0].object)};
    for (const auto& f :
         VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({filter, filter}, photo), photo))
      all.push_back(f);
    for (const auto& back : all) EXPECT_EQ(back->compatibilityVersion(), version) << name;
  }
}

TEST(StoredFilter, ACopyKeepsItsLists) {
  const auto list = BWArray::of(1, BWArray::of(2));
  const auto copy = as<VLFilter>(VLFilter::filterWithName("Stored", {{"inputList", list}})->copy());
  as<BWArray>((*list)[1])->push_back(BWNumber::box(3));
  list->push_back(BWNumber::box(4));
  EXPECT_EQ(copy->valueForKey("inputList")->description(), BWArray::of(1, BWArray::of(2))->description());
}

// Other programs keep any part of a pixel. In a JPEG that would be a dark line.
TEST(StoredFilter, AnotherProgramsCropHasWholePixels) {
  const auto number = [](const char* name, double value) {
    return metadataPropertyWithDouble({"http://ns.velorin.org/camera-raw-settings/1.0/", "crs", name}, value);
  };
  const auto flag = [](const char* name, bool value) {
    return metadataPropertyWithBool({"http://ns.velorin.org/camera-raw-settings/1.0/", "crs", name}, value);
  };
  for (const double angle : {0, 3}) {
    const auto properties = BWArray::of(flag("HasCrop", true), flag("AlreadyApplied", false), number("CropTop", 0.1234),
                                        number("CropLeft", 0.2345), number("CropBottom", 0.8765),
                                        number("CropRight", 0.8123), number("CropAngle", angle));
    Ref<VLImage> image = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 300, 200});
    for (const auto& f : VLFilter::_filterArrayFromProperties(properties, image->extent())) {
      f->setValue(image, kVLInputImageKey);
      image = f->outputImage();
    }
    const LXRect all = image->extent();
    EXPECT_TRUE(LXRectEqualToRect(all, LXRectIntegral(all))) << angle;
    const auto shown =
        Pixels(size_t(all.width), size_t(all.height), kVLFormatRGBA8).render(VLContext::context(), image);
    for (size_t y = 0; y < shown.height; y++)
      for (size_t x = 0; x < shown.width; x++) ASSERT_EQ(shown.at<uint8_t>(x, y)[3], 255) << x << " " << y;
  }
}

TEST(StoredFilter, ImpossibleNumbersOfStrangersAreLimited) {
  const auto filter = VLFilter::filterWithName("VLFaceBalance", {{"inputOrigI", NAN}, {"inputStrength", 1e300}});
  const auto again = VLFilter::_filterArrayFromProperties(filter->_outputProperties(), {0, 0, 9, 9});
  ASSERT_EQ(again.size(), 1u);
  for (const char* key : {"inputOrigI", "inputStrength"})
    EXPECT_LE(std::fabs(again[0]->valueForKey(key)->doubleValue()), 2) << key;
}

TEST(StoredFilter, DescribesTheCropOfAPhoto) {
  const LXRect photo{0, 0, 100, 50};
  const auto number = [](const Ref<BWArray>& p, const char* name) {
    return metadataPropertyArrayGetDouble(p, "http://ns.velorin.org/camera-raw-settings/1.0/", name).value_or(-1);
  };
  const auto crop = VLFilter::filterWithName("Cropped");
  crop->setName("VLCrop");
  crop->setValue(VLVector::vectorWithX(10, 5, 80, 40), "inputRectangle");
  const auto cropped = VLFilter::_propertyArrayFromFilters({crop}, photo);
  EXPECT_EQ(number(cropped, "CropAngle"), 0);
  EXPECT_NEAR(number(cropped, "CropLeft"), 0.1, 1e-6);
  EXPECT_NEAR(number(cropped, "CropRight"), 0.9, 1e-6);
  EXPECT_NEAR(number(cropped, "CropTop"), 0.1, 1e-6);
  EXPECT_NEAR(number(cropped, "CropBottom"), 0.9, 1e-6);
  EXPECT_EQ(number(VLFilter::_propertyArrayFromFilters({crop, crop}, photo), "CropAngle"), -1);

  const auto turn = VLFilter::filterWithName("Turned");
  turn->setName("VLAffineTransform");
  const auto turnedBy = [&](double degrees) {
    const auto t = LXAffineTransformMakeRotation(degrees * 3.14159265358979 / 180);
    turn->setValue(BWAffineTransform::box(t), "inputTransform");
    return VLFilter::_propertyArrayFromFilters({turn}, photo);
  };
  EXPECT_NEAR(number(turnedBy(90), "CropAngle"), 90, 1e-3);
  EXPECT_EQ(turnedBy(45)->count(), 0u);
}

// Other programs know the part of the picture alone, not where it lay, and theirs is read likewise.
TEST(StoredFilter, DescribesTheSameCropWhereverThePhotoLies) {
  for (const LXPoint at : {LXPoint{0, 0}, LXPoint{100, 50}, LXPoint{-30, 20}})
    for (const double angle : {0.0, 0.1}) {
      const auto photo = VL::testPicture()->imageByApplyingTransform(LXAffineTransformMakeTranslation(at.x, at.y));
      const LXAffineTransform turn =
          LXAffineTransformConcat(LXAffineTransformMakeTranslation(-at.x, -at.y), LXAffineTransformMakeRotation(angle));
      const auto turned = VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", turn}});
      const auto crop = VLFilter::filterWithName("VLCrop", {{"inputRectangle", LXRect{8, 12, 40, 24}}});
      const auto foreign = make<BWArray>();
      for (const auto& p : *VLFilter::_propertyArrayFromFilters({turned, crop}, photo->extent()))
        if (as<LXImageMetadataTag>(p)->space() == kCameraRawSpace) foreign->push_back(p);
      EXPECT_NEAR(metadataPropertyArrayGetDouble(foreign, kCameraRawSpace, "CropBottom").value_or(0),
                  1 - (12 * std::cos(angle) - 48 * std::sin(angle)) / 48, 1e-5);

      auto cropped = photo;
      for (const auto& f : VLFilter::_filterArrayFromProperties(foreign, photo->extent())) {
        f->setValue(cropped, "inputImage");
        cropped = f->outputImage();
      }
      const auto expected = photo->imageByApplyingTransform(turn)->imageByApplyingTransform({1, 0, 0, 1, -8, -12});
      const LXRect inside{2, 2, 36, 20};
      EXPECT_EQ(VL::differences(VL::rendered(cropped, inside), VL::rendered(expected, inside)).first, "");
    }
}

// Exposure, then inversion, with the amount and the image as inputs of the whole.
Ref<VLFilterGenerator> negative() {
  const auto generator = make<VLFilterGenerator>();
  const auto exposure = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", -1}});
  const auto invert = VLFilter::filterWithName("VLColorInvert");
  generator->connectObject(exposure, "outputImage", invert, "inputImage");
  generator->exportKey("inputImage", exposure);
  generator->exportKey("inputEV", exposure, "inputAmount");
  generator->exportKey("outputImage", invert);
  return generator;
}

void expectNegative(const Ref<VLFilter>& filter, float factor) {
  ASSERT_TRUE(filter);
  filter->setValue(VL::testPicture(), "inputImage");
  VL::expectPicture(filter->outputImage(), {0, 0, 64, 48}, [=](int x, int y) {
    const vec4 c = VL::testColor(x, y);
    return vec4{c.w - c.x * factor, c.w - c.y * factor, c.w - c.z * factor, c.w};
  });
}

// The filter as the only one of a generator that was saved and read.
Ref<VLFilter> throughAGenerator(const Ref<VLFilter>& filter) {
  const auto generator = make<VLFilterGenerator>();
  generator->exportKey("inputImage", filter);
  generator->exportKey("outputImage", filter);
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "outer.plist");
  const bool written = generator->writeToURL(url);
  EXPECT_EQ(static_cast<bool>(bwArchivedData(generator)), written);
  return written ? VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->filter() : nullptr;
}

TEST(FilterGenerator, MakesAFilterOfOthers) {
  const auto generator = negative();
  const auto filter = generator->filter();
  EXPECT_EQ(filter->inputKeys(), (std::vector<std::string>{"inputImage", "inputAmount"}));
  expectNegative(filter, 0.5f);
  filter->setValue(-2, "inputAmount");
  expectNegative(filter, 0.25f);
  expectNegative(as<VLFilter>(filter->copy()), 0.25f);
  expectNegative(generator->filter(), 0.5f);  // as it was

  generator->registerFilterName("Negative");
  expectNegative(VLFilter::filterWithName("Negative"), 0.5f);
  EXPECT_EQ(VLFilter::localizedNameForFilterName("Negative"), "Negative");
  generator->setClassAttributes({{kVLAttributeFilterDisplayName, "Like a film"}, {kVLAttributeDescription, "Dark."}});
  generator->registerFilterName("Negative");
  EXPECT_EQ(VLFilter::localizedNameForFilterName("Negative"), "Like a film");
  EXPECT_EQ(VLFilter::localizedDescriptionForFilterName("Negative"), "Dark.");
  VLFilter::unregisterFilterName("Negative");

  generator->removeConnection(generator->connections()[0]);
  for (const auto& [name, entries] : generator->exportedKeys()) EXPECT_TRUE(entries.empty()) << name;
}

TEST(FilterGenerator, ComesBackFromAFile) {
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "negative.plist");
  ASSERT_TRUE(negative()->writeToURL(url));
  expectNegative(VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->filter(), 0.5f);
  expectNegative(archivedAndBack(negative())->filter(), 0.5f);
  EXPECT_TRUE(VLFilterGenerator::filterGeneratorWithContentsOfURL(BWURL::fileURLWithPath(folder / "none"))
                  ->connections()
                  .empty());

  const auto text = std::string(BWData::withContentsOfFile(url->path())->text());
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
  for (const char* writesFiles : {"VLImageWriter", "VLQuarnWrapper"})
    EXPECT_EQ(damaged("VLColorInvert", writesFiles), "Unknown filer in filter generator archive");
  EXPECT_EQ(damaged("<key>archive_version</key>", "<key>archive</key>"),
            "Invalid version of the filter generator archive");
}

TEST(FilterGenerator, KeepsAllSettingsOfItsFilters) {
  const auto stored = VLFilter::filterWithName("Stored"), cube = VLFilter::filterWithName("VLColorCube");
  stored->setValue("a, \"b\"", "inputText");
  stored->setValue(VLVector::vectorWithX(1234567.25, 1.0 / 3), "inputPlace");
  stored->setValue(BWArray::of(1, "two", BWArray::of(3)), "inputList");
  stored->setValue(LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3), "inputSpace");
  cube->setValue(BWData::withBytes("a\0b", 3), "inputCubeData");
  cube->setName("mine");
  cube->setEnabled(false);
  const auto generator = make<VLFilterGenerator>();
  for (const char* key : {"inputText", "inputPlace", "inputList", "inputSpace"}) generator->exportKey(key, stored);
  generator->exportKey("inputCubeData", cube);
  const auto read = archivedAndBack(generator);
  const auto before = generator->filter(), back = read->filter();
  for (const auto& key : before->inputKeys())
    EXPECT_TRUE(bwEqual(back->valueForKey(key).get(), before->valueForKey(key).get())) << key;
  std::string names;
  for (const auto& [name, entries] : read->exportedKeys()) {
    const auto filter = as<VLFilter>(entries[0].object);
    names += filter->name() + (filter->isEnabled() ? "+ " : "- ");
  }
  EXPECT_NE(names.find("mine-"), names.npos) << names;
  EXPECT_NE(names.find("Stored+"), names.npos) << names;
}

TEST(FilterGenerator, KeepsTheColorsThatClientsAttach) {
  const auto fill = VLFilter::filterWithName("VLConstantColorGenerator");
  const auto invert = VLFilter::filterWithName("VLColorInvert");
  const auto generator = make<VLFilterGenerator>();
  const auto point = VLVector::vectorWithX(1, 2);
  generator->connectObject(fill, "outputImage", invert, "inputImage", point);
  generator->exportKey("inputColor", fill);
  generator->setAttributesForExportedKey({{kVLAttributeDefault, VLColor::blueColor()}}, "inputColor");
  generator->setClassAttributes({{"corner", point}});
  generator->setUserInfo(BWArray::of(point, "corner"));
  const auto read = archivedAndBack(generator);
  EXPECT_TRUE(bwEqual(read->customAttributes().get(), generator->customAttributes().get()));
  EXPECT_TRUE(bwEqual(read->classAttributes().get(), generator->classAttributes().get()));
  EXPECT_TRUE(bwEqual(read->userInfo().get(), generator->userInfo().get()));
  ASSERT_EQ(read->connections().size(), 1u);
  EXPECT_TRUE(bwEqual(read->connections()[0]->userInfo().get(), point.get()));
}

// An input may have been cleared, or stand for several filters, each with a value of its own.
TEST(FilterGenerator, KeepsWhatNoSingleValueTells) {
  const auto generator = make<VLFilterGenerator>();
  const auto bright = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", 1}});
  const auto dark = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", -2}});
  const auto colors = VLFilter::filterWithName("VLFalseColor");
  colors->setValue(nullptr, "inputColor0");
  generator->connectObject(bright, "outputImage", dark, "inputImage");
  generator->connectObject(dark, "outputImage", colors, "inputImage");
  generator->exportKey("inputImage", bright);
  for (const auto& f : {bright, dark}) generator->exportKey("inputEV", f);
  for (const char* key : {"inputColor0", "inputColor1", "outputImage"}) generator->exportKey(key, colors);
  generator->registerFilterName("Duotone");
  const auto plain = VLFilter::filterWithName("Duotone"),
             changed = VLFilter::filterWithName("Duotone", {{"inputEV", 0}});
  changed->setValue(nullptr, "inputColor1");
  const auto rendered = [](const Ref<VLFilter>& f) {
    f->setValue(VL::testPicture(), "inputImage");
    std::vector<float> pixels(4 * 64 * 48);
    VLContext::context()->render(f->outputImage(), pixels.data(), 16 * 64, {0, 0, 64, 48}, kVLFormatRGBAf, nullptr);
    return pixels;
  };
  EXPECT_NE(rendered(plain), rendered(changed));
  EXPECT_EQ(rendered(archivedAndBack(generator)->filter()), rendered(plain));
  EXPECT_EQ(archivedAndBack(generator)->filter()->inputKeys(), plain->inputKeys());  // in that order
  for (const auto& filter : {plain, changed})
    for (const auto& back :
         {archivedAndBack(filter), archivedAndBack(as<VLFilter>(filter->copy())), throughAGenerator(filter)})
      EXPECT_EQ(rendered(back), rendered(filter));
  VLFilter::unregisterFilterName("Duotone");
}

using Hue = VLColor;
class Loose final : public VLFilter {
  VL_FILTER(Loose, VLFilter)
  VL_INPUT(BWObject, inputAny);
  VL_INPUT(Hue, inputHue);
};

// Inputs may take several classes, or not say which.
TEST(FilterGenerator, KeepsValuesOfOtherClassesThanDeclared) {
  const auto sepia = VLFilter::filterWithName("VLSepiaTone");
  const auto style = make<VLFilterGenerator>();
  style->exportKey("inputIntensity", sepia, "inputStrength");
  style->setAttributesForExportedKey({{kVLAttributeSliderMax, 0.5}}, "inputStrength");
  style->registerFilterName("OldPhoto");

  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "style.plist");
  const auto saved = [&](const Ref<VLFilter>& filter, const char* key) {
    const auto generator = make<VLFilterGenerator>();
    generator->exportKey(key, filter);
    EXPECT_TRUE(generator->writeToURL(url));
    return generator;
  };
  const auto read = [&] { return VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->filter(); };
  const auto colors = BWArray::of(VLColor::redColor(), VLColor::blueColor());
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
    for (const auto& back : {read(), archivedAndBack(generator)->filter()})
      EXPECT_TRUE(bwEqual(back->valueForKey(c.key).get(), c.value.get()))
          << c.filter << " " << c.key << " " << c.value->description() << " "
          << back->valueForKey(c.key)->description();
  }
  VLFilter::unregisterFilterName("OldPhoto");

  // What no file may make isn't written, nor read where somebody says that it belongs there.
  const LogCapture log;
  const auto other = make<VLFilterGenerator>();
  saved(VLFilter::filterWithName("Loose", {{"inputAny", other}}), "inputAny");
  EXPECT_TRUE(log.has("saved without inputAny"));
  const auto file = as<BWDictionary>(bwPropertyListFromData(*BWData::withContentsOfFile(url->path())));
  const auto entry = as<BWDictionary>((*as<BWDictionary>((*file)["objects"]))["0"]);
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
  for (const auto& [key, value] : values) generator->connectObject(value, "", stored, key);
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "values.plist");
  ASSERT_TRUE(generator->writeToURL(url));
  for (const auto& back : {VLFilterGenerator::filterGeneratorWithContentsOfURL(url), archivedAndBack(generator)}) {
    ASSERT_EQ(back->connections().size(), std::size(values));
    for (const auto& c : back->connections()) {
      const auto wanted = std::ranges::find(values, c->targetKey(), &std::pair<const char*, Any>::first);
      EXPECT_TRUE(bwEqual(c->sourceObject().get(), wanted->second.get())) << c->targetKey();
    }
  }
  generator->connectObject(VLImage::redImage(), "", stored, "inputImage");
  EXPECT_FALSE(generator->writeToURL(url));
  EXPECT_FALSE(bwArchivedData(generator));
}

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

TEST(FilterGenerator, MakesAnOutputOnceForAllThatItFeeds) {
  const auto timesMade = [](const Ref<VLFilter>& target, int connections) {
    const auto generator = make<VLFilterGenerator>();
    const auto counted = VLFilter::filterWithName("Counted");
    while (connections--) generator->connectObject(counted, "outputImage", target ? target : counted, "inputImage");
    generator->exportKey("inputImage", counted);
    generator->exportKey("outputImage", target ? target : counted);
    const auto filter = generator->filter();
    filter->setValue(VLImage::redImage(), "inputImage");
    Counted::made = 0;
    EXPECT_TRUE(filter->outputImage());
    return Counted::made;
  };
  EXPECT_EQ(timesMade(VLFilter::filterWithName("VLColorInvert"), 1000), 1);
  EXPECT_EQ(timesMade(nullptr, 2), 3);  // what feeds itself goes on from there
}

TEST(FilterGenerator, SaysWhichImageItsFileLacks) {
  const auto map = VLFilter::filterWithName("VLColorMap");
  for (const char* key : {"inputImage", "inputGradientImage"}) map->setValue(VLImage::redImage(), key);
  const auto generator = make<VLFilterGenerator>();
  for (const char* key : {"outputImage", "inputImage"}) generator->exportKey(key, map);
  const LogCapture log;
  ASSERT_TRUE(bwArchivedData(generator));
  EXPECT_TRUE(log.has("without the image of inputGradientImage"));
  EXPECT_FALSE(log.has("without the image of inputImage"));
}

TEST(FilterGenerator, WithoutItsOutputGivesNoPicture) {
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "old.plist");
  const auto generator = make<VLFilterGenerator>();
  generator->exportKey("outputOfThen", VLFilter::filterWithName("VLColorInvert"), "outputImage");
  ASSERT_TRUE(generator->writeToURL(url));
  const LogCapture log;
  EXPECT_FALSE(VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->filter()->outputImage());
  EXPECT_TRUE(log.has("\"outputImage\" of a filter graph is missing"));
}

// Writes a text where a generator has its dictionary.
struct ForgedGenerator final : VLFilterGenerator {
  void encodeWithCoder(BWCoder& coder) const override {
    coder.encodeObject("no dictionary", "VLFilterGeneratorArchive");
  }
};

TEST(FilterGenerator, RefusesAnArchiveOfSomethingElse) {
  const auto archive = bwArchivedData(make<ForgedGenerator>());
  ASSERT_TRUE(archive);
  EXPECT_THROW(bwUnarchivedObject({&VLFilterGenerator::class_}, *archive), BWException);
}

TEST(FilterGenerator, PutsNothingIntoItself) {
  const auto generator = make<VLFilterGenerator>();
  const auto values = make<BWDictionary>();
  generator->connectObject(values, "", values, "itself");
  generator->connectObject(BWArray::of(values), "", values, "list");
  generator->connectObject("a word", "", values, "text");
  for (const char* key : {"itself", "list", "text"}) generator->exportKey(key, values);
  for (const auto& graph : {generator, archivedAndBack(generator)}) {
    const auto filter = graph->filter();
    EXPECT_FALSE(filter->valueForKey("itself"));
    EXPECT_FALSE(filter->valueForKey("list"));
    EXPECT_EQ(filter->valueForKey("text")->description(), "a word");
  }
}

TEST(FilterGenerator, OfTooManyPartsIsRefused) {
  const auto generator = make<VLFilterGenerator>();
  const auto invert = VLFilter::filterWithName("VLColorInvert");
  const auto grow = [&](int count) {
    while (count--) generator->connectObject(invert, "outputImage", invert, "inputImage");
  };
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "large.plist");
  grow(9'999);
  ASSERT_TRUE(generator->writeToURL(url));
  EXPECT_EQ(VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->connections().size(), 9'999u);
  // What nobody would read isn't written.
  std::string text(BWData::withContentsOfFile(url->path())->text());
  grow(1);
  EXPECT_FALSE(generator->writeToURL(url));
  EXPECT_FALSE(bwArchivedData(generator));
  EXPECT_EQ(BWData::withContentsOfFile(url->path())->text(), text);

  const size_t first = text.find("<dict>", text.find("<key>connections</key>"));
  text.insert(first, text.substr(first, text.find("</dict>", first) + 7 - first));
  EXPECT_THROW(
      VLFilterGenerator::filterGeneratorWithContentsOfURL(BWURL::fileURLWithPath(folder.write("larger.plist", text))),
      BWException);
}

constexpr LXRect kRedPicture{0, 0, 3, 2};
std::string redPictureIn(const TestFolder& folder) {
  std::string path = folder / "red.png";
  const auto red = VLImage::imageWithColor(VLColor::redColor())->imageByCroppingToRect(kRedPicture);
  VLContext::context()
      ->PNGRepresentationOfImage(red, kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr)
      ->writeToFile(path);
  return path;
}

TEST(FilterGenerator, LoadsThePicturesThatItsTextsName) {
  const TestFolder folder;
  const std::string path = redPictureIn(folder);
  const auto generator = make<VLFilterGenerator>();
  const auto stored = VLFilter::filterWithName("Stored");
  generator->connectObject(path, "", stored, "inputImage");
  generator->connectObject("a word", "", stored, "inputText");
  generator->exportKey("inputText", stored);
  generator->exportKey("outputImage", stored);
  const auto filter = generator->filter();
  EXPECT_EQ(filter->outputImage()->extent(), kRedPicture);
  EXPECT_EQ(filter->valueForKey("inputText")->description(), "a word");
  // One that somebody sends has no say in what is read here.
  const auto sent = as<VLFilterGenerator>(archivedAndBack(generator)->copy())->filter();
  EXPECT_FALSE(sent->outputImage());
  EXPECT_EQ(sent->valueForKey("inputText")->description(), "a word");
}

// They would be shown to whoever wrote the archive. What the program's own graph names is loaded all the same.
TEST(FilterGenerator, LoadsNoPicturesThatAnArchiveNamesForTheProgramsFilters) {
  const TestFolder folder;
  const std::string path = redPictureIn(folder);
  const auto registered = [](const char* name, const Any& from, const char* key, const Ref<VLFilter>& to) {
    const auto generator = make<VLFilterGenerator>();
    generator->connectObject(from, key, to, "inputImage");
    if (*key) generator->exportKey("inputImage", from);
    generator->exportKey("outputImage", to);
    generator->registerFilterName(name);
    return VLFilter::filterWithName(name);
  };
  const auto stored = [] { return VLFilter::filterWithName("Stored"); };
  const LogCapture log;  // of texts where pictures should be
  const auto framed = registered("Framed", path, "", stored());
  const auto passing = registered("Passing", stored(), "inputImage", stored());
  const auto around = registered("Around", passing, "inputImage", stored());
  EXPECT_EQ(archivedAndBack(framed)->outputImage()->extent(), kRedPicture);
  for (const auto& filter : {passing, around}) {
    filter->setValue(path, "inputImage");
    EXPECT_EQ(filter->outputImage()->extent(), kRedPicture) << filter->name();
    const auto sent = archivedAndBack(filter);
    EXPECT_FALSE(sent->outputImage()) << filter->name();
    EXPECT_FALSE(as<VLFilter>(sent->copy())->outputImage()) << filter->name();

    const auto generator = make<VLFilterGenerator>();
    generator->connectObject(path, "", filter, "inputImage");
    generator->exportKey("outputImage", filter);
    EXPECT_EQ(generator->filter()->outputImage()->extent(), kRedPicture) << filter->name();
    EXPECT_FALSE(archivedAndBack(generator)->filter()->outputImage()) << filter->name();
  }
  for (const char* name : {"Framed", "Passing", "Around"}) VLFilter::unregisterFilterName(name);
}

// Those that no archive brings back aren't written either: a document would be lost with them.
TEST(StoredFilter, OfTheLibrarysOnlyListedOnesAreMadeOfAnArchive) {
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

TEST(FilterGenerator, ItsFiltersAreSavedByTheirRegisteredName) {
  EXPECT_FALSE(bwArchivedData(negative()->filter()));
  EXPECT_FALSE(throughAGenerator(negative()->filter()));

  negative()->registerFilterName("Negative");
  const auto filter = as<VLFilter>(VLFilter::filterWithName("Negative", {{"inputAmount", -2}})->copy());
  const auto archive = bwArchivedData(filter);
  EXPECT_EQ(filter->name(), "Negative");
  expectNegative(as<VLFilter>(bwUnarchivedObject({&VLFilter::class_}, *archive)), 0.25f);
  expectNegative(throughAGenerator(filter), 0.25f);
  VLFilter::unregisterFilterName("Negative");
  EXPECT_FALSE(bwUnarchivedObject({&VLFilter::class_}, *archive));
}

// A plug-in with one filter of an image and an amount.
void writePlugIn(const TestFolder& folder, const std::string& bundle, const char* filter, const char* kernel) {
  folder.write(bundle + "/k.vlkernel", kernel);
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
  constexpr const char* kWarp = "kernel vec2 stay(float amount) { return destCoord() + 0.0 * amount; }";
  writePlugIn(folder, "Slash.plugin", "TestSlash", kWarp);
  VLPlugIn::loadNonExecutablePlugIn(BWURL::fileURLWithPath(folder / "Slash.plugin/"));
  writePlugIn(folder, "Graphics/Filtlets/maker.org/Deep.plugin", "TestDeep", kWarp);
  std::filesystem::create_symlink("nowhere", folder / "Graphics/Filtlets/dangling");
  setenv("XDG_DATA_HOME", folder.path.c_str(), true);
  VLPlugIn::loadNonExecutablePlugIns();
  unsetenv("XDG_DATA_HOME");
  for (const char* name : {"TestSlash", "TestDeep"}) {
    SCOPED_TRACE(name);
    VL::expectPicture(VL::testPicture()->imageByApplyingFilter(name, nullptr), {0, 0, 64, 48}, VL::testColor);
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
  EXPECT_EQ(filter->valueForKey("inputAmount")->doubleValue(), 0.25);
  const auto image = VL::testPicture()->imageByApplyingFilter("TestFade", {{"inputAmount", 0.5}});
  const auto faded = [](int x, int y) { return VL::testColor(x, y) * 0.5f; };
  VL::expectPicture(image, {0, 0, 64, 48}, faded);
  expectRendered(VLContext::contextWithOptions(exactOptions()), image, 64, 48, faded);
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
  for (const char* key : {"inputImage", "inputAmount"}) filter->setValue(nullptr, key);
  EXPECT_TRUE(LXRectIsEmpty(as<VLImage>(filter->valueForKey("inputImage"))->extent()));
  EXPECT_EQ(filter->valueForKey("inputAmount")->doubleValue(), 0.25);
  EXPECT_FALSE(VLFilter::filterWithName("TestCode"));
  const auto names = VLFilter::filterNamesInCategory(kVLCategoryStylize);
  EXPECT_EQ(std::count(names.begin(), names.end(), "TestFade"), 1);
  EXPECT_EQ(VLFilter::localizedNameForFilterName("TestFade"), "Home-made");
  EXPECT_EQ(VLFilter::localizedDescriptionForFilterName("TestFade"), "TestFade");  // it has none
  VLFilter::unregisterFilterName("TestFade");

  const LogCapture log;
  VLPlugIn::loadPlugInAllowExecutableCode(BWURL::fileURLWithPath(folder.write("a.txt", "")), true);
  EXPECT_TRUE(log.has("has an unexpected file extension."));
}

}  // namespace
