// Text as an image at the origin, as large as its lines.
#include "Glyphon/Text.h"

#include "core/log.h"
#include "filters/filter-kit.h"

namespace {

// Returns null, so that a caller can log and leave in one statement. The message holds the names
// of the method and the class but not the value that was set; the public marks keep these names
// readable where a log hides strings by default.
Ref<VLImage> wrongText(const char* method, const char* className) {
  vl_logger_api().log(BWLog::Error, "%{public}s inputText must be a %{public}s.", method, className);
  return nullptr;
}

// Both filters end here. They differ in the attributes of the text, the pixel format and the
// colour space, which stays null for plain text.
Ref<VLImage> textImage(const Ref<BWAttributedString>& text, float scale, float padding, VLFormat format,
                       const Ref<LXColorSpace>& space = nullptr) {
  // A scale of NaN also fails the comparison. Without letters or size the result is null, not an
  // empty image.
  if (text->string().empty() || !(scale > 0)) return nullptr;
  return VLImage::imageWithAttributedString(
      text, format, {{kVLImageTextScaleFactor, scale}, {kVLImageTextPadding, padding}, {kVLImageColorSpace, space}});
}

class VLTextImageGenerator final : public VLFilter {
  VL_FILTER(VLTextImageGenerator, VLFilter, "11", "10.13", {Generator, Video, StillImage, BuiltIn},
            "Draws a text in black, in one font and size.")
  VL_INPUT(BWString, inputText);
  VL_INPUT(BWString, inputFontName, .def = "HelveticaNeue");
  VL_INPUT(BWNumber, inputFontSize, .type = Scalar, .def = 12, .min = 0, .sliderMin = 9, .sliderMax = 128);
  VL_INPUT(BWNumber, inputScaleFactor, .type = Scalar, .def = 1, .min = 0, .sliderMin = 1, .sliderMax = 4,
           .about = "The pixels in a point.");
  VL_INPUT(BWNumber, inputPadding, .type = Integer, .def = 0, .min = 0, .max = 200, .sliderMin = 0, .sliderMax = 50,
           .about = "Clear pixels on each side of the text.");

  Ref<VLImage> output() override {
    // True when a value was set but isn't a string; a text that was not set is not reported.
    if (inputText.object() && !inputText) return wrongText("-[VLTextImageGenerator outputImage]", "BWString");
    const auto font = GYFontCreateWithName(inputFontName->str(), inputFontSize->floatValue());
    // The font is the only attribute, so the text brings no colour of its own, and a format
    // without colour channels is enough.
    return textImage(make<BWAttributedString>(inputText->str(), BWDictionary::of({{kGYFontAttributeName, font}})),
                     inputScaleFactor->floatValue(), inputPadding->floatValue(), kVLFormatLA8);
  }
};

class VLAttributedTextImageGenerator final : public VLFilter {
  VL_FILTER(VLAttributedTextImageGenerator, VLFilter, "11", "10.13", {Generator, Video, StillImage, BuiltIn},
            "Draws a text in the fonts and colours that its parts carry.")
  VL_INPUT(BWAttributedString, inputText);
  VL_INPUT(BWNumber, inputScaleFactor, .type = Scalar, .def = 1, .min = 0, .sliderMin = 1, .sliderMax = 4,
           .about = "The pixels in a point.");
  VL_INPUT(BWNumber, inputPadding, .type = Integer, .def = 0, .min = 0, .max = 200, .sliderMin = 0, .sliderMax = 50,
           .about = "Clear pixels on each side of the text.");

  Ref<VLImage> output() override {
    // The same check for the other class: a plain string is refused here, not converted.
    if (inputText.object() && !inputText)
      return wrongText("-[VLAttributedTextImageGenerator outputImage]", "BWAttributedString");
    // With 8 bits in this space, saturated colours of sRGB would be off by several levels.
    return textImage(inputText, inputScaleFactor->floatValue(), inputPadding->floatValue(), kVLFormatRGBA16,
                     LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3));
  }
};

}  // namespace
