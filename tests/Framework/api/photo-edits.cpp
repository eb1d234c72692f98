// Filters in the metadata of a photo, which other programs read, too.
#include <set>

#include "Basework/AffineTransform.h"
#include "Codexa/ImageProperties.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilterGenerator.h"
#include "Velorin/VLVector.h"
#include "core/metadata-property.h"
#include "storing.h"
#include "support/device.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace {

// Other programs store only the fractions and the angle.
TEST(StoredFilter, ATurnedCropIsRebuiltFromItsDescription) {
  const LXRect photo{0, 0, 100, 50};
  for (const double angle : {0.0, 0.1, -0.1}) {
    const auto turn = LXAffineTransformMakeRotation(angle);
    // The turn comes first and the crop second, so the rectangle is meant in the coordinates of
    // the turned photo.
    const auto written = VLFilter::_propertyArrayFromFilters(
        {VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", turn}}),
         VLFilter::filterWithName("VLCrop", {{"inputRectangle", LXRect{20, 12, 50, 20}}})},
        photo);
    // Keeps only the properties in the shared camera raw namespace, as if another program had
    // written the file. The library's own properties would give the filters back exactly and hide
    // a fault in the description.
    const auto description = make<BWArray>();
    for (const auto& p : *written)
      if (as<LXImageMetadataTag>(p)->space() == kCameraRawSpace) description->push_back(p);
    const auto back = VLFilter::_filterArrayFromProperties(description, photo);
    // Stops here if the number is wrong, since the lines below index both filters.
    ASSERT_EQ(back.size(), 2u) << angle;
    const auto m = as<BWAffineTransform>(back[0]->valueForKey("inputTransform"))->transformStruct();
    const LXRect r = as<VLVector>(back[1]->valueForKey("inputRectangle"))->LXRectValue();
    // Fractions and an angle can't tell where the crop lay in the turned picture, so the rebuilt
    // transform moves its corner to the origin: the crop at (20, 12) gives a shift of (-20, -12).
    // The rotation and the size of 50 x 20 have to survive.
    for (const auto& [got, want] : {std::pair(m.m12, turn.b), {m.tX, -20}, {m.tY, -12}, {r.width, 50}, {r.height, 20}})
      EXPECT_NEAR(got, want, 1e-3) << angle;
  }
}

// Rotates a photo in each way, and crops it before or after that. The edits are read with this library's own
// properties, and from those of other programs alone.
TEST(StoredFilter, ACroppedPhotoCanBeTurned) {
  const LXRect photo{0, 0, 100, 50}, small{10, 5, 40, 20};
  // Applies the filters in order, feeding each output to the next one, and returns only the final
  // extent. The images stay set as inputs of the filters that were passed in.
  const auto shown = [&](const std::vector<Ref<VLFilter>>& filters) {
    Ref<VLImage> image = VLImage::redImage()->imageByCroppingToRect(photo);
    for (const auto& f : filters) {
      f->setValue(image, "inputImage");
      image = f->outputImage();
    }
    return image->extent();
  };
  // Two quarter turns in opposite directions and a half turn, each shifted so that the photo lies
  // at the origin again. The last one is a quarter turn without a shift: it puts the 100 x 50
  // photo at x from -50 to 0, so negative coordinates are covered as well.
  for (const LXAffineTransform& m :
       {LXAffineTransform{0, 1, -1, 0, 50, 0}, {0, -1, 1, 0, 0, 100}, {-1, 0, 0, -1, 100, 50}, {0, 1, -1, 0, 0, 0}}) {
    const auto turn = VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", m}});
    // The same part of the photo, as seen after the turn. With the first matrix x becomes 50 - y
    // and y becomes x, so [10 5 40 20] turns into [25 10 20 40]. Cropping before or after the turn
    // then keeps the same pixels.
    const LXRect turned = LXRectApplyAffineTransform(small, m);
    const auto crop = VLFilter::filterWithName("VLCrop", {{"inputRectangle", small}});
    const auto cropTurned = VLFilter::filterWithName("VLCrop", {{"inputRectangle", turned}});
    for (const auto& filters : {std::vector{turn}, {crop, turn}, {turn, cropTurned}}) {
      const LogCapture log;
      const auto written = VLFilter::_propertyArrayFromFilters(filters, photo);
      EXPECT_EQ(log.text(), "");
      const LXRect wanted = shown(filters);
      // With the library's own properties present, the extent must match exactly, including its
      // position.
      EXPECT_EQ(shown(VLFilter::_filterArrayFromProperties(written, photo)), wanted);
      const auto description = make<BWArray>();
      for (const auto& p : *written)
        if (as<LXImageMetadataTag>(p)->space() == kCameraRawSpace) description->push_back(p);
      const LXRect rebuilt = shown(VLFilter::_filterArrayFromProperties(description, photo));
      // From the description alone, only the size is compared and may be off by a pixel, because
      // it went through fractions of the photo and the position isn't kept.
      EXPECT_NEAR(rebuilt.width, wanted.width, 1) << m.b << " " << filters.size();
      EXPECT_NEAR(rebuilt.height, wanted.height, 1) << m.b << " " << filters.size();
    }
  }
}

TEST(StoredFilter, OneThatXMLCantHoldIsLeftOut) {
  const auto ev = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", 0.5}});
  // In C++ "\a" is the bell character, so the text is an a, a bell and a b. XML 1.0 doesn't allow
  // that character, not even as a numeric reference.
  const auto bell = VLFilter::filterWithName("Stored", {{"inputText", "a\ab"}});
  bell->setValue(nullptr, "inputTint");
  bell->setValue(nullptr, "inputTransform");
  const LogCapture log;
  // The filter with the bell comes first, so the exposure is only found if writing goes on after
  // the one that was left out.
  const auto back = VLFilter::filterArrayFromSerializedXMP(
      VLFilter::serializedXMPFromFilters({bell, ev}, {0, 0, 100, 50}), {0, 0, 100, 50});
  ASSERT_EQ(back.size(), 1u);
  EXPECT_TRUE(log.has("inputText holds a character that XML can't"));
}

TEST(StoredFilter, ACropThatKeepsEverythingIsStored) {
  // The coloured image has no bounds, and any finite rectangle would give it some. An infinite
  // result thus shows that the crop still has no limit after it was stored.
  const auto keepsAll = [](const Ref<VLFilter>& crop) {
    crop->setValue(VLImage::imageWithColor(VLColor::redColor()), "inputImage");
    return LXRectIsInfinite(crop->outputImage()->extent());
  };
  const auto crop = VLFilter::filterWithName("VLCrop");
  EXPECT_TRUE(keepsAll(archivedAndBack(crop)));
  const auto generator = make<VLFilterGenerator>();
  // Exports both ends of the same crop, so the generator's filter behaves like the crop alone and
  // can be put to the same test.
  generator->exportKey("inputImage", crop);
  generator->exportKey("outputImage", crop);
  EXPECT_TRUE(keepsAll(archivedAndBack(generator)->filter()));

  const LXRect photo{0, 0, 100, 50};
  // Here the missing rectangle is set explicitly and goes through XMP, where crops are described
  // relative to a photo. Coming back as [0 0 100 50] would look right for this photo but fail on
  // the endless image.
  crop->setValue(nullptr, "inputRectangle");
  const auto back = VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({crop}, photo), photo);
  ASSERT_EQ(back.size(), 1u);
  EXPECT_TRUE(keepsAll(back[0]));
}

// Other programs must not apply it either.
TEST(StoredFilter, StaysDisabledInAPhoto) {
  const LXRect photo{0, 0, 100, 50};
  const auto crop = [](const LXRect& r) { return VLFilter::filterWithName("VLCrop", {{"inputRectangle", r}}); };
  const auto vibrance = [] { return VLFilter::filterWithName("VLVibrance", {{"inputAmount", 0.5}}); };
  const std::vector<Ref<VLFilter>> filters{
      crop({0, 0, 50, 50}),  vibrance(),           VLFilter::filterWithName("VLSepiaTone"), vibrance(),
      crop({10, 0, 30, 50}), crop({20, 0, 30, 50})};
  // Leaves only the second vibrance and the last crop enabled. The two vibrances have equal
  // values, so only their states tell them apart, and the disabled filters stand before and
  // between the enabled ones.
  for (const size_t off : {0, 1, 2, 4}) filters[off]->setEnabled(false);
  // Joins the name, the value of the last input and the state of each filter into one text, so a
  // single comparison covers their number, order, values and whether they are enabled.
  const auto told = [](const std::vector<Ref<VLFilter>>& all) {
    std::string text;
    for (const auto& f : all)
      text += f->name() + f->valueForKey(f->inputKeys().back())->description() + (f->isEnabled() ? "+ " : "- ");
    return text;
  };
  EXPECT_EQ(told(VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters(filters, photo), photo)),
            told(filters));
  const auto properties = VLFilter::_propertyArrayFromFilters(filters, photo);
  // 20 / 100 = 0.2 comes from the last crop, the only one enabled. The disabled crops begin at 0
  // and 10 and must not take part in what other programs read. A missing property counts as 0 and
  // fails, too.
  EXPECT_NEAR(metadataPropertyArrayGetDouble(properties, kCameraRawSpace, "CropLeft").value_or(0), 0.2, 1e-6);
}

// Once an image was cropped, or composited onto a page, its stored crops and rotations are omitted. They are kept if
// only a patch of the photo was copied within the photo.
TEST(StoredFilter, WithAPositionIsOmittedAfterACrop) {
  const LXRect photo{0, 0, 64, 48}, kept{10, 5, 30, 20};
  const auto crop = VLFilter::filterWithName("VLCrop", {{"inputRectangle", kept}});
  const auto turn = VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", LXAffineTransform{0, 1, -1, 0}}});
  const auto vibrance = VLFilter::filterWithName("VLVibrance", {{"inputAmount", 0.5}});
  // Seven edits, of which five are crops or turns and two are vibrances. These are the numbers 7
  // and 2 expected below.
  const auto metadata = VLFilter::_imageMetadataFromFilters({crop, vibrance, crop, turn, vibrance, turn, crop}, photo);
  const auto image =
      VL::testPicture()->imageBySettingProperties(BWDictionary::of({{kLXImagePropertyMetadata, metadata}}));
  // The first is a picture at half size that is laid onto another one as onto a page. The second
  // takes [10 5 30 20] out of the photo and moves it by 4, so it lies at [14 9 30 20], within the
  // 64 x 48 photo it came from.
  const auto small = image->imageByApplyingTransform({0.5, 0, 0, 0.5, 0, 0}),
             patch = image->imageByCroppingToRect(kept)->imageByApplyingTransform({1, 0, 0, 1, 4, 4});
  for (const auto& [picture, count] : {std::pair{image, 7u},
                                       {image->imageByCroppingToRect(kept), 2u},
                                       {small->imageByCompositingOverImage(VL::testPicture()), 2u},
                                       {patch->imageByCompositingOverImage(image), 7u}}) {
    const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
    // Goes through an encoded PNG and back, because what counts is the metadata that ends up in
    // the file, not the properties that the image object carries.
    const auto written =
        VLImage::imageWithData(VLContext::context()->PNGRepresentationOfImage(picture, kVLFormatRGBA8, sRGB))
            ->properties();
    const auto edits = VLFilter::_filterArrayFromImageMetadata(
        as<LXImageMetadata>((*written)[kLXImagePropertyMetadata]), picture->extent());
    EXPECT_EQ(edits.size(), count);
    // The number alone could also come from the wrong two edits. Vibrance doesn't depend on a
    // position, so it is what has to remain.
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
  // Neighbouring crops become one: [10 5 80 40] and [20 0 80 30] share x from 20 to 90 and y from
  // 5 to 30, which is [20 5 70 25]. Two vibrances in a row are kept apart, and so are turns. The
  // last case repeats edits with others between them, so nothing may be merged or reordered.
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
    // Repeated edits compete for the same property names, and this must be resolved without a
    // complaint.
    EXPECT_EQ(log.text(), "");
    const auto properties = VLFilter::_propertyArrayFromFilters(c.filters, photo);
    std::set<std::string> names;
    for (const auto& p : *properties) {
      const auto tag = as<LXImageMetadataTag>(p);
      // insert reports false for a name that is already in the set. The namespace is part of the
      // key, since two of them may use the same name.
      EXPECT_TRUE(names.insert(tag->space() + tag->name()).second) << tag->name();
    }
    // Reads the edits back in three ways: from XMP for the same photo, from XMP for one twice as
    // large, and from a metadata object that was never written as text.
    for (const auto& filters :
         {VLFilter::filterArrayFromSerializedXMP(xmp, photo),
          VLFilter::filterArrayFromSerializedXMP(xmp, {0, 0, 200, 100}),  // another extent doesn't scale the crops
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
  // next_permutation ends at the last arrangement in sorted order, so only a sorted start reaches
  // all 5! = 120 of them. Both calls need the same comparison, by name, because the default one
  // would compare the references.
  std::ranges::sort(filters, less);
  do {
    const auto back = VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters(filters, photo), photo);
    // An assertion, so that one wrong order ends the test instead of being reported for up to 120
    // arrangements.
    ASSERT_EQ(names(back), names(filters));
  } while (std::next_permutation(filters.begin(), filters.end(), less));

  // Metadata from outside may list many edits that the photo doesn't have.
  auto lines = make<BWArray>(), order = make<BWArray>();
  // Comparing each of the 40000 entries of the order with each line would take 1.6 billion steps,
  // so this also needs a way of matching that doesn't search the whole list for each entry.
  for (int i = 0; i < 40000; i++) lines->push_back(BWString::box("VLExposureAdjust,EV=0.5"));
  for (int i = 0; i < 40000; i++) order->push_back(BWString::box(i ? "VLVibrance" : "VLSepiaTone"));
  // The only line that the order's first entry fits, and it stands at the very end of the list.
  lines->push_back(BWString::box("VLSepiaTone,Intensity=0.5"));
  const auto many = VLFilter::_filterArrayFromProperties(
      BWArray::of(metadataPropertyWithArray({kAdjustmentSpace, kAdjustmentPrefix, "Filters"}, lines),
                  metadataPropertyWithArray({kAdjustmentSpace, kAdjustmentPrefix, "Order"}, order)),
      photo);
  // 40000 exposures and one sepia tone. The 39999 vibrances that only the order mentions add
  // nothing, and the exposures that it doesn't mention are still kept.
  ASSERT_EQ(many.size(), 40001u);
  EXPECT_EQ(many[0]->name(), "VLSepiaTone");

  // Names that the application gives to its filters change nothing.
  const auto xmp = VLFilter::serializedXMPFromFilters(filters, photo);
  // After the loop the filters are in sorted order again, as next_permutation restores it when it
  // returns false. The array is therefore the same for both serializations, and only the names
  // differ.
  for (const auto& f : filters) f->setName("Edit");
  EXPECT_TRUE(xmp->isEqual(*VLFilter::serializedXMPFromFilters(filters, photo)));
}

TEST(StoredFilter, ComesBackFromAPhoto) {
  const LXRect photo{0, 0, 100, 50};
  const auto ev = VLFilter::filterWithName("VLExposureAdjust", {{"inputEV", 0.5}});
  const auto xmp = VLFilter::serializedXMPFromFilters({ev}, photo);
  const auto back = VLFilter::filterArrayFromSerializedXMP(xmp, photo);
  ASSERT_EQ(back.size(), 1u);
  // Checks the class and not only the name, which an application can change.
  EXPECT_EQ(back[0]->isa().name, std::string("VLExposureAdjust"));
  EXPECT_EQ(back[0]->valueForKey("inputEV")->doubleValue(), 0.5);
  // A filter with its own property names for photos.
  const auto vibrance = VLFilter::filterWithName("VLVibrance", {{"inputAmount", 0.5}});
  const auto vibrant =
      VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({vibrance}, photo), photo);
  ASSERT_EQ(vibrant.size(), 1u);
  EXPECT_EQ(vibrant[0]->valueForKey("inputAmount")->doubleValue(), 0.5);
  // The coordinates are sums of powers of two, so they have exact decimal and binary forms, and
  // their descriptions can be compared as text. The points that aren't given here are compared
  // with their defaults as well.
  const auto curve = VLFilter::filterWithName(
      "VLToneCurve",
      {{"inputPoint0", LXPoint{0.125, 0}}, {"inputPoint3", LXPoint{0.75, 0.875}}, {"inputExtrapolate", true}});
  const auto curved = VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({curve}, photo), photo);
  ASSERT_EQ(curved.size(), 1u);
  for (const auto& key : curve->inputKeys())
    EXPECT_EQ(curved[0]->valueForKey(key)->description(), curve->valueForKey(key)->description()) << key;

  const LogCapture log;
  // This filter exists but isn't one that a photo can hold. With nothing left to store, there is
  // no data at all, and the log tells why.
  EXPECT_FALSE(VLFilter::serializedXMPFromFilters({VLFilter::filterWithName("VLColorControls")}, photo));
  EXPECT_TRUE(log.has("can't hold a VLColorControls"));
  // XML that breaks off within a tag gives an empty list.
  EXPECT_TRUE(VLFilter::filterArrayFromSerializedXMP(BWData::withBytes("<x", 2), photo).empty());

  // One line holds the class name and then the inputs without their "input" prefix. The number is
  // -(2^53 + 1), which a double can't represent, so it would come back changed if it were parsed
  // as one. An unknown key and a key without a value are skipped and don't spoil the others.
  const auto f =
      VLFilter::filterWithString("Stored,Amount=-9007199254740993,Place=[3 4],Text=\"a b\",Tint=nil,Nothing=1,Amount");
  EXPECT_EQ(f->valueForKey("inputAmount")->integerValue(), -9007199254740993);
  EXPECT_EQ(f->valueForKey("inputPlace")->description(), "[3 4]");
  EXPECT_EQ(f->valueForKey("inputText")->description(), "a b");
  EXPECT_FALSE(f->valueForKey("inputTint"));
  // 1e39 is a number, but above the largest float of about 3.4e38. Neither it nor "nan" may reach
  // the filter, so both inputs must equal those of a new one.
  const auto damaged = VLFilter::filterWithString("Stored,Amount=nan,Place=[3 1e39]");
  for (const char* key : {"inputAmount", "inputPlace"})
    EXPECT_TRUE(bwEqual(damaged->valueForKey(key).get(), VLFilter::filterWithName("Stored")->valueForKey(key).get()));
  f->setValue(nullptr, "inputTransform");
  // Commas, equals signs, quotes and percent signs also have a meaning in the stored line, so each
  // must be told apart from the syntax when the text is read back.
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

// Filters keep their compatibility version in each form of storage.
TEST(StoredFilter, KeepsItsVersion) {
  const LXRect photo{0, 0, 100, 50};
  // The same filter occurs with two versions, so a reader that always used one fixed version would
  // fail for one of them.
  for (const auto& [name, version] :
       {std::pair{"VLPhotoEffectMono", 0}, {"VLPhotoEffectMono", 1}, {"VLSoftLightBlendMode", 0}}) {
    const auto filter = VLFilter::filterWithNameCompatibilityVersion(name, version);
    const auto generator = make<VLFilterGenerator>();
    generator->exportKey("outputImage", filter);
    // Takes the filter itself out of the restored generator, since the generator has no version to
    // compare. With the two copies from the XMP, four filters are checked in each pass.
    std::vector<Ref<VLFilter>> all{archivedAndBack(filter),
                                   as<VLFilter>(archivedAndBack(generator)->exportedKeys()[0].second[0].object)};
    // The filter is stored twice in a row, so the second copy has to carry its version as well as
    // the first.
    for (const auto& f :
         VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({filter, filter}, photo), photo))
      all.push_back(f);
    for (const auto& back : all) EXPECT_EQ(back->compatibilityVersion(), version) << name;
  }
}

// Other programs' crops may end between pixels. In a JPEG, this would be a dark line.
TEST(StoredFilter, AnotherProgramsCropHasWholePixels) {
  const auto number = [](const char* name, double value) {
    return metadataPropertyWithDouble({"http://ns.velorin.org/camera-raw-settings/1.0/", "crs", name}, value);
  };
  const auto flag = [](const char* name, bool value) {
    return metadataPropertyWithBool({"http://ns.velorin.org/camera-raw-settings/1.0/", "crs", name}, value);
  };
  // On 300 x 200 pixels without an angle, the left edge falls at 0.2345 * 300 = 70.35 and the top
  // at 0.1234 * 200 = 24.68, so neither meets a pixel boundary. The angle of 3 degrees covers the
  // path on which the photo is rotated first.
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
    // LXRectIntegral rounds outwards, so the two are equal only if the extent already has whole
    // numbers.
    EXPECT_TRUE(LXRectEqualToRect(all, LXRectIntegral(all))) << angle;
    const auto shown =
        Pixels(size_t(all.width), size_t(all.height), kVLFormatRGBA8).render(VLContext::context(), image);
    // The photo is opaque white, so an edge that covers a pixel only in part would show as an
    // alpha below 255, even where the extent looks whole.
    for (size_t y = 0; y < shown.height; y++)
      for (size_t x = 0; x < shown.width; x++) ASSERT_EQ(shown.at<uint8_t>(x, y)[3], 255) << x << " " << y;
  }
}

TEST(StoredFilter, ImpossibleNumbersFromOutsideAreLimited) {
  // NaN needs care in the check, too: each comparison with it is false, so EXPECT_LE also fails if
  // the NaN comes through, not only if a number is too large.
  const auto filter = VLFilter::filterWithName("VLFaceBalance", {{"inputOrigI", NAN}, {"inputStrength", 1e300}});
  const auto again = VLFilter::_filterArrayFromProperties(filter->_outputProperties(), {0, 0, 9, 9});
  ASSERT_EQ(again.size(), 1u);
  for (const char* key : {"inputOrigI", "inputStrength"})
    EXPECT_LE(std::fabs(again[0]->valueForKey(key)->doubleValue()), 2) << key;
}

TEST(StoredFilter, DescribesTheCropOfAPhoto) {
  const LXRect photo{0, 0, 100, 50};
  // Returns -1 for a missing property, which none of the fractions and angles expected here can be
  // mistaken for.
  const auto number = [](const Ref<BWArray>& p, const char* name) {
    return metadataPropertyArrayGetDouble(p, "http://ns.velorin.org/camera-raw-settings/1.0/", name).value_or(-1);
  };
  // A filter of another class that only bears the name VLCrop and has the same input. It has to be
  // described to other programs just like the built-in one.
  const auto crop = VLFilter::filterWithName("Cropped");
  crop->setName("VLCrop");
  crop->setValue(VLVector::vectorWithX(10, 5, 80, 40), "inputRectangle");
  const auto cropped = VLFilter::_propertyArrayFromFilters({crop}, photo);
  // An angle of 0 must be written and not left out, as a missing one would give -1 here.
  EXPECT_EQ(number(cropped, "CropAngle"), 0);
  // The rectangle [10 5 80 40] reaches from 10 to 90 of 100 and from 5 to 45 of 50. The top is
  // measured from above, which gives 1 - 45 / 50 = 0.1, and the bottom 1 - 5 / 50 = 0.9.
  EXPECT_NEAR(number(cropped, "CropLeft"), 0.1, 1e-6);
  EXPECT_NEAR(number(cropped, "CropRight"), 0.9, 1e-6);
  EXPECT_NEAR(number(cropped, "CropTop"), 0.1, 1e-6);
  EXPECT_NEAR(number(cropped, "CropBottom"), 0.9, 1e-6);
  // The second crop makes the description impossible for a filter of this kind, so no angle is
  // written.
  EXPECT_EQ(number(VLFilter::_propertyArrayFromFilters({crop, crop}, photo), "CropAngle"), -1);

  const auto turn = VLFilter::filterWithName("Turned");
  turn->setName("VLAffineTransform");
  // Changes the one filter and describes it again, so the calls below don't depend on each other
  // as long as each sets the transform first.
  const auto turnedBy = [&](double degrees) {
    const auto t = LXAffineTransformMakeRotation(degrees * 3.14159265358979 / 180);
    turn->setValue(BWAffineTransform::box(t), "inputTransform");
    return VLFilter::_propertyArrayFromFilters({turn}, photo);
  };
  EXPECT_NEAR(number(turnedBy(90), "CropAngle"), 90, 1e-3);
  // A quarter turn can be described without a crop, but 45 degrees would leave empty corners that
  // a photo can't show. Nothing at all is written then, not just a part of the properties.
  EXPECT_EQ(turnedBy(45)->count(), 0u);
}

// Other programs store a crop relative to the image, whatever its origin. Their crops are read in the same way.
TEST(StoredFilter, DescribesTheSameCropWhereverThePhotoLies) {
  for (const LXPoint at : {LXPoint{0, 0}, LXPoint{100, 50}, LXPoint{-30, 20}})
    for (const double angle : {0.0, 0.1}) {
      const auto photo = VL::testPicture()->imageByApplyingTransform(LXAffineTransformMakeTranslation(at.x, at.y));
      // Moves the photo to the origin before it rotates, so the turned picture, and with it the
      // crop, is the same for each of the three places. Only the extent that is passed along
      // differs.
      const LXAffineTransform turn =
          LXAffineTransformConcat(LXAffineTransformMakeTranslation(-at.x, -at.y), LXAffineTransformMakeRotation(angle));
      const auto turned = VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", turn}});
      const auto crop = VLFilter::filterWithName("VLCrop", {{"inputRectangle", LXRect{8, 12, 40, 24}}});
      const auto foreign = make<BWArray>();
      for (const auto& p : *VLFilter::_propertyArrayFromFilters({turned, crop}, photo->extent()))
        if (as<LXImageMetadataTag>(p)->space() == kCameraRawSpace) foreign->push_back(p);
      // The crop's lower right corner is at (8 + 40, 12) = (48, 12). Rotated back, its height in
      // the photo is 12 cos - 48 sin, and as a fraction of 48 counted from the top this gives 1 -
      // 12 / 48 = 0.75 without an angle and about 0.851 for 0.1.
      EXPECT_NEAR(metadataPropertyArrayGetDouble(foreign, kCameraRawSpace, "CropBottom").value_or(0),
                  1 - (12 * std::cos(angle) - 48 * std::sin(angle)) / 48, 1e-5);

      auto cropped = photo;
      for (const auto& f : VLFilter::_filterArrayFromProperties(foreign, photo->extent())) {
        f->setValue(cropped, "inputImage");
        cropped = f->outputImage();
      }
      // What the rebuilt filters should show: the turned photo, moved so that the crop's corner
      // (8, 12) lies at the origin.
      const auto expected = photo->imageByApplyingTransform(turn)->imageByApplyingTransform({1, 0, 0, 1, -8, -12});
      // Leaves out two pixels on each side of the 40 x 24 crop, because its edges may be rounded
      // to whole pixels.
      const LXRect inside{2, 2, 36, 20};
      EXPECT_EQ(VL::differences(VL::rendered(cropped, inside), VL::rendered(expected, inside)).first, "");
    }
}

}  // namespace
