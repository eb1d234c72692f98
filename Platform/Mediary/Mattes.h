// Mattes, which tell which pixels of a picture belong to a person, or to a part of one.
#pragma once
#include "Basework/Dictionary.h"
#include "Dequel/PixelBuffer.h"

// The image has one 8-bit channel: 255 where a pixel belongs to the subject. Immutable.
class RQMatte : public BWObject {
  BW_CLASS(RQMatte)
  RQMatte() = default;
  RQMatte(std::string type, Ref<DQPixelBuffer> image, Ref<BWObject> metadata)
      : type_(std::move(type)), image_(std::move(image)), metadata_(std::move(metadata)) {}
  const std::string& matteType() const { return type_; }  // Codexa's name for this type of picture
  const Ref<DQPixelBuffer>& mattingImage() const { return image_; }
  const Ref<BWObject>& metadata() const { return metadata_; }  // an LXImageMetadata

 private:
  std::string type_;
  Ref<DQPixelBuffer> image_;
  Ref<BWObject> metadata_;
};

class RQPortraitEffectsMatte : public RQMatte {  // the matte of everything in the foreground
  BW_CLASS(RQPortraitEffectsMatte)
  using RQMatte::RQMatte;
};
class RQSemanticSegmentationMatte : public RQMatte {  // a matte of skin, hair, teeth, glasses or sky
  BW_CLASS(RQSemanticSegmentationMatte)
  using RQMatte::RQMatte;
};

// These convert from and to dictionaries as Codexa uses them for auxiliary pictures. Nil if a dictionary has no matte.
Ref<RQPortraitEffectsMatte> RQPortraitEffectsMatteFromDictionary(const Ref<BWDictionary>&);
Ref<RQSemanticSegmentationMatte> RQSemanticSegmentationMatteFromDictionary(const Ref<BWDictionary>&,
                                                                           std::string_view auxiliaryType);
Ref<BWDictionary> RQPortraitEffectsMatteDictionaryRepresentation(const Ref<RQPortraitEffectsMatte>&,
                                                                 std::string* auxiliaryType);
Ref<BWDictionary> RQSemanticSegmentationMatteDictionaryRepresentationForAuxiliaryType(
    const Ref<RQSemanticSegmentationMatte>&, std::string* auxiliaryType);
Ref<DQPixelBuffer> RQFPortraitEffectsMatteImage(const Ref<RQPortraitEffectsMatte>&);
Ref<DQPixelBuffer> RQSemanticSegmentationMatteImage(const Ref<RQSemanticSegmentationMatte>&);
std::string RQSemanticSegmentationMatteType(const Ref<RQSemanticSegmentationMatte>&);   // empty for nil
uint32_t RQSemanticSegmentationMatteDataType(const Ref<RQSemanticSegmentationMatte>&);  // its pixel format; 0 for nil

inline const BWClass& RQPortraitEffectsMatteClass() { return RQPortraitEffectsMatte::class_; }
inline const BWClass& RQSemanticSegmentationMatteClass() { return RQSemanticSegmentationMatte::class_; }
