/*
 * Writes depth data and two kinds of mattes into an archive as dictionaries, and turns these back
 * into options from which a picture can be made. Both directions share the keys below. Each
 * dictionary also carries its type, which the segmentation matte needs when it is read.
 */
#include "Velorin/image/stored-companions.h"

#include "Basework/Coder.h"
#include "Codexa/AuxiliaryData.h"
#include "Codexa/Metadata.h"
#include "Mediary/DepthData.h"
#include "Mediary/Mattes.h"

static constexpr const char *kDepth = "VLLXImageDepthData", *kPortraitMatte = "VLLXImagePortraitEffectsMatte",
                            *kSegmentationMatte = "VLLXImageSemanticSegmentationMatte", *kType = "Type";

// As Codexa describes it, with the name of its type.
static void encode(BWCoder& coder, const char* key, const Ref<BWDictionary>& info, const std::string& type) {
  // A picture without this companion leaves no entry under the key.
  if (!info) return;
  const auto metadata = as<LXImageMetadata>((*info)[kLXImageAuxiliaryDataInfoMetadata]);
  // Metadata that yield no XMP aren't stored; the rest of the dictionary still is.
  if (!LXImageMetadataCreateXMPData(metadata)) info->set(kLXImageAuxiliaryDataInfoMetadata, nullptr);
  info->set(kType, type);
  coder.encodeObject(info, key);
}

void encodeCompanions(const VLImage& image, BWCoder& coder) {
  // Shared by the three calls that fill it, so each companion must be encoded before the next one
  // overwrites it.
  std::string type;
  const auto depth = RQFDepthDataDictionaryRepresentation(image.depthData(), &type);
  encode(coder, kDepth, depth, type);
  const auto matte = RQPortraitEffectsMatteDictionaryRepresentation(image.portraitEffectsMatte(), &type);
  encode(coder, kPortraitMatte, matte, type);
  const auto segmentation =
      RQSemanticSegmentationMatteDictionaryRepresentationForAuxiliaryType(image.semanticSegmentationMatte(), &type);
  encode(coder, kSegmentationMatte, segmentation, type);
}

void decodeCompanions(BWCoder& coder, BWDictionary& options) {
  const auto info = [&](const char* key) {
    // The classes that the coder is told to expect. If encode() stores a value of another class,
    // it has to be listed here.
    return as<BWDictionary>(coder.decodeObject(
        {&BWDictionary::class_, &BWString::class_, &BWNumber::class_, &BWData::class_, &LXImageMetadata::class_}, key));
  };
  options.set(kVLImageRQDepthData, RQFDepthDataFromDictionary(info(kDepth)));
  options.set(kVLImageRQPortraitEffectsMatte, RQPortraitEffectsMatteFromDictionary(info(kPortraitMatte)));
  const auto segmentation = info(kSegmentationMatte);
  options.set(kVLImageRQSemanticSegmentationMatte,
              RQSemanticSegmentationMatteFromDictionary(segmentation, (*segmentation)[kType]->description()));
}
