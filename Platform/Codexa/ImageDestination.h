// Encodes an image as a file in memory. BWData::writeToFile saves it, and replaces an old file in one step.
#pragma once
#include "Codexa/AuxiliaryData.h"
#include "Codexa/FileError.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/ImageTypes.h"
#include "Lattix/Image.h"

// Settings for the encoder, given among the image's properties.
inline constexpr const char* kLXImageDestinationLossyCompressionQuality =
    "kLXImageDestinationLossyCompressionQuality";  // from 0 to 1
// Only for JPEG and HEIF files.
inline constexpr const char* kLXImageDestinationEmbedThumbnail = "kLXImageDestinationEmbedThumbnail";
inline constexpr const char* kLXImageDestinationUseHardwareAcceleration =
    "kLXImageDestinationUseHardwareAcceleration";  // accepted, but without effect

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
// Adds an auxiliary image (AuxiliaryData.h), for JPEG and HEIF files. It is left out if its description is wrong.
void LXImageDestinationAddAuxiliaryDataInfo(const Ref<LXImageDestination>&, std::string_view type,
                                            const Ref<BWDictionary>& info);
// Encodes the image and returns the whole file. Pixels that are computed on demand are computed now.
Ref<BWData> LXImageDestinationFinalize(const Ref<LXImageDestination>&, Ref<BWError>* error = nullptr);
