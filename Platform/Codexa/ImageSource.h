// Reads image files of all supported formats. Only the image that you ask for is decoded. A
// truncated file gives no image.
#pragma once
#include "Basework/URL.h"
#include "Codexa/AuxiliaryData.h"
#include "Codexa/FileError.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/ImageTypes.h"
#include "Codexa/Metadata.h"
#include "Lattix/Image.h"

// Options, for a source as a whole or for one call.
inline constexpr const char* kLXImageSourceSubsampleFactor =
    "kLXImageSourceSubsampleFactor";  // the factor by which the image is reduced: 2, 4 or 8
inline constexpr const char* kLXImageSourceThumbnailMaxPixelSize = "kLXImageSourceThumbnailMaxPixelSize";
// If ShouldCache is false, an image keeps the compressed file, and its pixels only for a while; they are decoded again
// when needed. If ShouldCacheImmediately is false as well, the first decoding also waits until the pixels are needed,
// and only then shows whether the file is damaged.
inline constexpr const char* kLXImageSourceShouldCache = "kLXImageSourceShouldCache";
inline constexpr const char* kLXImageSourceShouldCacheImmediately = "kLXImageSourceShouldCacheImmediately";
// Accepted, but without effect: the type is detected from the data, and images have straight alpha.
inline constexpr const char* kLXImageSourceTypeIdentifierHint = "kLXImageSourceTypeIdentifierHint";
inline constexpr const char* kLXImageSourceUseHardwareAcceleration = "kLXImageSourceUseHardwareAcceleration";
inline constexpr const char* kLXImageSourceCreateUnpremultipliedPNG = "kLXImageSourceCreateUnpremultipliedPNG";
inline constexpr const char* kLXImageSourceRasterizationDPI = "kLXImageSourceRasterizationDPI";
inline constexpr const char* kLXImageSourceAddJPEGQualityInformation = "kLXImageSourceAddJPEGQualityInformation";

class LXFileReader;

class LXImageSource : public BWObject {
  BW_CLASS(LXImageSource)
  LXImageSource();
  LXImageSource(std::string type, std::unique_ptr<LXFileReader> reader, Ref<BWDictionary> options);
  const std::string& type() const { return type_; }
  const LXFileReader& reader() const { return *reader_; }
  const Ref<BWDictionary>& options() const { return options_; }

 protected:
  ~LXImageSource() override;

 private:
  std::string type_;
  std::unique_ptr<const LXFileReader> reader_;
  Ref<BWDictionary> options_;
};

// Nil when the data are no image file that can be read. All functions may be called on any thread, also at once.
Ref<LXImageSource> LXImageSourceCreateWithData(const Ref<BWData>&, const Ref<BWDictionary>& options = nullptr,
                                               Ref<BWError>* error = nullptr);
Ref<LXImageSource> LXImageSourceCreateWithURL(const Ref<BWURL>&, const Ref<BWDictionary>& options = nullptr,
                                              Ref<BWError>* error = nullptr);

// If the source is nil, these functions return an empty string, 0 or nil.
std::string_view LXImageSourceGetType(const Ref<LXImageSource>&);
size_t LXImageSourceGetCount(const Ref<LXImageSource>&);
// Nil also if there is no memory, or if the image can't be read; the latter isn't reported as an error here.
Ref<BWDictionary> LXImageSourceCopyPropertiesAtIndex(const Ref<LXImageSource>&, size_t index,
                                                     const Ref<BWDictionary>& options = nullptr,
                                                     Ref<BWError>* error = nullptr);
Ref<LXImage> LXImageSourceCreateImageAtIndex(const Ref<LXImageSource>&, size_t index,
                                             const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
// The bytes of all decoded pixels that are still in use.
uint64_t LXImageSourceGetBytesInUse();
// Returns the image reduced so that no side is longer than kLXImageSourceThumbnailMaxPixelSize; JPEG and RAW
// files are decoded faster for that. Without that option, returns the thumbnail stored in the file, or nil;
// black bars that cameras add to it are cropped off. The orientation isn't applied.
Ref<LXImage> LXImageSourceCreateThumbnailAtIndex(const Ref<LXImageSource>&, size_t index,
                                                 const Ref<BWDictionary>& options = nullptr,
                                                 Ref<BWError>* error = nullptr);
// The description of an auxiliary image (AuxiliaryData.h). Nil if the file has none of that type, which is no
// error, or if there is no memory.
Ref<BWDictionary> LXImageSourceCopyAuxiliaryDataInfoAtIndex(const Ref<LXImageSource>&, size_t index,
                                                            std::string_view type, Ref<BWError>* error = nullptr);
