// Writes one picture as an image file in memory. BWData::writeToFile puts it under its name in one step.
#pragma once
#include "Codexa/AuxiliaryData.h"
#include "Codexa/FileError.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/ImageTypes.h"
#include "Lattix/Image.h"

// Settings, given among the image's properties.
inline constexpr const char* kLXImageDestinationLossyCompressionQuality =
    "kLXImageDestinationLossyCompressionQuality";                                                      // from 0 to 1
inline constexpr const char* kLXImageDestinationEmbedThumbnail = "kLXImageDestinationEmbedThumbnail";  // JPEG and HEIF
inline constexpr const char* kLXImageDestinationUseHardwareAcceleration =
    "kLXImageDestinationUseHardwareAcceleration";  // taken from callers that state it; nothing depends on it

class LXImageDestination : public BWObject {
  BW_CLASS(LXImageDestination)
  LXImageDestination() = default;
  explicit LXImageDestination(std::string type) : type_(std::move(type)) {}
  const std::string& type() const { return type_; }

  Ref<LXImage> image;
  Ref<BWDictionary> properties;
  struct Auxiliary {
    std::string type;
    Ref<BWDictionary> info;
  };
  std::vector<Auxiliary> auxiliaries;

 private:
  std::string type_;
};

Ref<LXImageDestination> LXImageDestinationCreate(std::string_view type);  // nil when no such file can be written
// The properties may be those of the file that the picture came from: what no longer holds is left out.
void LXImageDestinationAddImage(const Ref<LXImageDestination>&, const Ref<LXImage>&,
                                const Ref<BWDictionary>& properties);
// Pictures beside the main one, in JPEG and HEIF files. What can't be understood is left out.
void LXImageDestinationAddAuxiliaryDataInfo(const Ref<LXImageDestination>&, std::string_view type,
                                            const Ref<BWDictionary>& info);
// The whole file. Pixels that are made on demand are made now.
Ref<BWData> LXImageDestinationFinalize(const Ref<LXImageDestination>&, Ref<BWError>* error = nullptr);
