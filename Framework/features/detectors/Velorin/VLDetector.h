#pragma once
#include "Velorin/VLContext.h"
#include "Velorin/VLFeature.h"

// Finds things of one type in images:
//
//   auto detector = VLDetector::detectorOfType(VLDetectorTypeFace);
//   auto features = detector->featuresInImage(photo, {{VLDetectorSmile, true}});
//   for (auto& feature : *features) mark(as<VLFaceFeature>(feature)->bounds());
//
// One thread uses a detector at a time; separate detectors are independent. The libraries that detectors need are
// loaded by the first search that uses them.
//
// Positions are pixels of the image as it is given, whatever its orientation, and count from the origin of its extent.
// Only text and the legacy detector's faces count from the origin of the plane.
class BW_EXPORT VLDetector : public BWObject {
  BW_CLASS(VLDetector)
  // The context renders the images; without one a shared context does. Nil for an unknown type. Invalid options are
  // ignored. Both are reported on standard error.
  static Ref<VLDetector> detectorOfType(std::string_view type, const Ref<VLContext>& = nullptr,
                                        const Ref<BWDictionary>& options = nullptr);
  // VLFeatures of the detector's type. Empty also when the search can't run, as in an infinite image, for lack of
  // memory or after an abort() of its context. An error in the log tells this from an image without faces.
  virtual Ref<BWArray> featuresInImage(const Ref<VLImage>&, const Ref<BWDictionary>& options = nullptr);

 protected:
  VLDetector() = default;
  template <class T>
  friend T* bwNil();
};

#define VL_TEXT(name) inline constexpr const char* name = #name;

// Faces come the largest first, with landmarks. Their eyes are reported as both open or both closed. Tracking chooses
// the legacy detector instead, and so does low accuracy without better eye locations. The legacy detector finds no
// landmarks, but judges each eye by itself. Only it uses the options marked "legacy". The options "ForceSightline" and
// "ForceVisagen" (true) choose the usual and the legacy detector.
VL_TEXT(VLDetectorTypeFace)
VL_TEXT(VLDetectorTypeRectangle)  // the clearest and largest first
VL_TEXT(VLDetectorTypeQRCode)
VL_TEXT(VLDetectorTypeText)  // lines from the top down, of Latin letters; nil if text recognition isn't installed

// Options of a detector. Switches are true or false, not 1 or 0.
VL_TEXT(VLDetectorAccuracy)  // one of the next two; also an option of a search, except with the legacy detector
VL_TEXT(VLDetectorAccuracyLow)
VL_TEXT(VLDetectorAccuracyHigh)
VL_TEXT(VLDetectorTracking)       // faces keep an ID from one image to the next
VL_TEXT(VLDetectorBetterEyeLocs)  // true or false: locates eyes more accurately
// Legacy: how many rotations of the head are searched, evenly spaced over 360°: 1, 3, 5, 7, 9 or 11.
VL_TEXT(VLDetectorNumberOfAngles)
// Least size of faces and rectangles, as a fraction of the image's shorter side; that of rectangles must be from 0.2 to
// 1. For text see below. Also an option of a search, except with the legacy detector. Without this option, faces are
// found down to 1/26 of the longer side, or 1/13 with low accuracy. For smaller ones, down to 1/57, the search looks
// closer and takes thrice as long: ask for them in photos of groups.
VL_TEXT(VLDetectorMinFeatureSize)
// Most rectangles that are returned, 1 by default. Also an option of a search.
VL_TEXT(VLDetectorMaxFeatureCount)

// Options of a search.
VL_TEXT(VLDetectorImageOrientation)  // faces and text: 1 to 8, as image files have it
VL_TEXT(VLDetectorEyeBlink)          // true or false: whether eyes are closed
VL_TEXT(VLDetectorSmile)             // true or false: whether faces smile
VL_TEXT(VLDetectorAspectRatio)       // aspect ratio of rectangles, within 7 %; upright or on their side
VL_TEXT(VLDetectorFocalLength)       // ignored

// Options of a search for text. VLDetectorMinFeatureSize is one too: the height of a line, as a part of the upright
// image's. Images with a side of over 1228 pixels are read at 1024: search small print in parts.
VL_TEXT(VLDetectorReturnSubFeatures)            // false: lines come without their words
VL_TEXT(VLDetectorDetectDiacritics)             // false: letters are read without their accents
VL_TEXT(VLDetectorExtraCharacters)              // with a language: only its own characters and these are read
VL_TEXT(VLTextDetectorMinimizeFalseDetections)  // true: without lines that are hard to read or have only marks
VL_TEXT(VLDetectorLanguage)  // one of those that follow; read as English where Tesseract's data for it are missing
VL_TEXT(VLDetectorLanguageNone)
VL_TEXT(VLDetectorLanguageASCII)
VL_TEXT(VLDetectorLanguageEnglish)
VL_TEXT(VLDetectorLanguageDanish)
VL_TEXT(VLDetectorLanguageDutch)
VL_TEXT(VLDetectorLanguageFrench)
VL_TEXT(VLDetectorLanguageGerman)
VL_TEXT(VLDetectorLanguageIcelandic)
VL_TEXT(VLDetectorLanguageItalian)
VL_TEXT(VLDetectorLanguageNorwegian)
VL_TEXT(VLDetectorLanguagePortuguese)
VL_TEXT(VLDetectorLanguageSpanish)
VL_TEXT(VLDetectorLanguageSwedish)

#undef VL_TEXT
