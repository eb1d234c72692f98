// Reads image files of every kind that is known here. Only what is asked for is decoded, and whole: a file that ends
// too early gives no image.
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
    "kLXImageSourceSubsampleFactor";  // 2, 4 or 8: so much smaller
inline constexpr const char* kLXImageSourceThumbnailMaxPixelSize = "kLXImageSourceThumbnailMaxPixelSize";
// When false, an image keeps no pixels of its own for long: it keeps the file, and decodes that again when they are
// asked for. With the second false too, it isn't decoded before that, so that damage shows only then.
inline constexpr const char* kLXImageSourceShouldCache = "kLXImageSourceShouldCache";
inline constexpr const char* kLXImageSourceShouldCacheImmediately = "kLXImageSourceShouldCacheImmediately";
// Taken from callers that state them: the bytes tell their type, and images have straight alpha.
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

// No source answers nothing, 0 or nil.
std::string_view LXImageSourceGetType(const Ref<LXImageSource>&);
size_t LXImageSourceGetCount(const Ref<LXImageSource>&);
// Nil also for a picture of a kind that can't be read, which is no error here, and when there is no memory for them.
Ref<BWDictionary> LXImageSourceCopyPropertiesAtIndex(const Ref<LXImageSource>&, size_t index,
                                                     const Ref<BWDictionary>& options = nullptr,
                                                     Ref<BWError>* error = nullptr);
Ref<LXImage> LXImageSourceCreateImageAtIndex(const Ref<LXImageSource>&, size_t index,
                                             const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
// Memory of all pixels that files were decoded into and that somebody still has.
uint64_t LXImageSourceGetBytesInUse();
// A picture no larger than asked for, which costs little of a large one. Without a size, the small picture that the
// file itself carries, or nil. Neither is turned upright.
Ref<LXImage> LXImageSourceCreateThumbnailAtIndex(const Ref<LXImageSource>&, size_t index,
                                                 const Ref<BWDictionary>& options = nullptr,
                                                 Ref<BWError>* error = nullptr);
// The description of a picture beside the main one (AuxiliaryData.h); nil when the file has none of that type, which is
// no error, and when there is no memory for it.
Ref<BWDictionary> LXImageSourceCopyAuxiliaryDataInfoAtIndex(const Ref<LXImageSource>&, size_t index,
                                                            std::string_view type, Ref<BWError>* error = nullptr);
