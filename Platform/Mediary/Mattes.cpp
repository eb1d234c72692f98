/*
 * Converts mattes to and from the dictionaries that Codexa uses for auxiliary pictures. Reading
 * goes through matteFrom, which has RQPixelBufferWithInfo build the pixels and then joins them
 * with a type and the metadata. Writing goes through infoOf, which hands the image and metadata to
 * RQInfoWithPixelBuffer. The exported converters differ just in the class and in where the type
 * comes from.
 */
#include "Mediary/Mattes.h"

#include "Codexa/AuxiliaryData.h"
#include "Mediary/PicturePixels.h"

BW_CLASS_IMPLEMENT(RQMatte, BWObject)
BW_CLASS_IMPLEMENT(RQPortraitEffectsMatte, RQMatte)
BW_CLASS_IMPLEMENT(RQSemanticSegmentationMatte, RQMatte)

template <class T>
static Ref<T> matteFrom(const Ref<BWDictionary>& info, std::string_view type) {
  // Any format but 'L008' gives nil here, which keeps the rule that a matte has one 8-bit channel.
  const auto image = RQPixelBufferWithInfo(info, {'L008'});
  return image ? make<T>(std::string(type), image, (*info)[kLXImageAuxiliaryDataInfoMetadata]) : nullptr;
}
// Without a matte, *type keeps its old value. With one, it is set first, so it can be filled even
// when the result is nil.
static Ref<BWDictionary> infoOf(const Ref<RQMatte>& matte, std::string* type) {
  if (!matte) return nullptr;
  if (type) *type = matte->matteType();
  return RQInfoWithPixelBuffer(matte->mattingImage(), matte->metadata());
}

Ref<RQPortraitEffectsMatte> RQPortraitEffectsMatteFromDictionary(const Ref<BWDictionary>& info) {
  return matteFrom<RQPortraitEffectsMatte>(info, kLXImageAuxiliaryDataTypePortraitEffectsMatte);
}
Ref<RQSemanticSegmentationMatte> RQSemanticSegmentationMatteFromDictionary(const Ref<BWDictionary>& info,
                                                                           std::string_view type) {
  return matteFrom<RQSemanticSegmentationMatte>(info, type);
}
Ref<BWDictionary> RQPortraitEffectsMatteDictionaryRepresentation(const Ref<RQPortraitEffectsMatte>& matte,
                                                                 std::string* type) {
  return infoOf(matte, type);
}
Ref<BWDictionary> RQSemanticSegmentationMatteDictionaryRepresentationForAuxiliaryType(
    const Ref<RQSemanticSegmentationMatte>& matte, std::string* type) {
  return infoOf(matte, type);
}
Ref<DQPixelBuffer> RQFPortraitEffectsMatteImage(const Ref<RQPortraitEffectsMatte>& m) { return m->mattingImage(); }
Ref<DQPixelBuffer> RQSemanticSegmentationMatteImage(const Ref<RQSemanticSegmentationMatte>& m) {
  return m->mattingImage();
}
std::string RQSemanticSegmentationMatteType(const Ref<RQSemanticSegmentationMatte>& m) { return m->matteType(); }
uint32_t RQSemanticSegmentationMatteDataType(const Ref<RQSemanticSegmentationMatte>& m) {
  return PlexaGetPixelFormat(m->mattingImage()->plexa());
}
