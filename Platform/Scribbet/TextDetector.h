// Detects lines of text in pictures, and recognises their text.
#pragma once
#include <array>
#include <vector>

#include "Basework/Error.h"
#include "Dequel/PixelBuffer.h"
#include "Lattix/Geometry.h"

namespace scribbet {

// A line or a word. Coordinates run from 0 to 1 over the buffer, with the origin in its top left corner.
struct Feature {
  LXRect boundingBox;
  std::array<LXPoint, 4> corners;  // top left, bottom left, bottom right and top right, as seen by a reader
  std::string text;
  std::vector<Feature> subFeatures;  // the words of a line
};

struct Options {
  int64_t minimumCharacterHeight = 0;  // in pixels, for the tallest character of a line
  bool detectDiacritics = true;
  bool returnSubFeatures = true;
  bool minimizeFalseDetections = false;
  // Either empty, "ASCII" or a code such as "en". With "ASCII", only ASCII characters are recognised. After any of
  // them, ";" and more characters may follow: then only these, ASCII and the language's own characters are recognised.
  std::string recognitionLanguage;
};

// Whether the modules that detect and recognise text can be opened.
bool isAvailable();

// Takes a buffer with 8-bit Y'CbCr planes, and returns the lines within the rectangle from top to bottom. Thread-safe.
std::vector<Feature> detectFeaturesInBuffer(const Ref<DQPixelBuffer>&, const LXRect& regionOfInterest, const Options&,
                                            Ref<BWError>*);

inline constexpr const char* kErrorDomain = "ScribbetErrorDomain";
enum : int64_t { kErrorMissingModule = 1, kErrorInvalidArgument, kErrorOperationFailed };

}  // namespace scribbet
