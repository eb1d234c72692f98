// Finds lines of text in pictures and reads them.
#pragma once
#include <array>
#include <vector>

#include "Basework/Error.h"
#include "Dequel/PixelBuffer.h"
#include "Lattix/Geometry.h"

namespace scribbet {

// A line or a word. Positions run from 0 to 1 over the buffer, from its top left corner.
struct Feature {
  LXRect boundingBox;
  std::array<LXPoint, 4> corners;  // its own top left, bottom left, bottom right and top right
  std::string text;
  std::vector<Feature> subFeatures;  // the words of a line
};

struct Options {
  int64_t minimumCharacterHeight = 0;  // in pixels, of the tallest in a line
  bool detectDiacritics = true;
  bool returnSubFeatures = true;
  bool minimizeFalseDetections = false;
  // Empty, "ASCII" or a code such as "en"; then perhaps ";" and characters to which, with its own, reading is limited.
  std::string recognitionLanguage;
};

// Opens the modules that find and read lines.
bool isAvailable();

// The lines within a rectangle of an 8-bit Y'CbCr buffer in planes, from the top down. Any thread may call this.
std::vector<Feature> detectFeaturesInBuffer(const Ref<DQPixelBuffer>&, const LXRect& regionOfInterest, const Options&,
                                            Ref<BWError>*);

inline constexpr const char* kErrorDomain = "ScribbetErrorDomain";
enum : int64_t { kErrorMissingModule = 1, kErrorInvalidArgument, kErrorOperationFailed };

}  // namespace scribbet
