// Lays out text and draws it into bitmaps. The module that does this is loaded when the first text is laid out.
#pragma once
#include <set>

#include "Basework/AttributedString.h"
#include "Basework/Error.h"
#include "Glyphon/DrawModule.h"
#include "Lattix/BitmapContext.h"

class GYFont : public BWObject {
  BW_CLASS(GYFont)
  GYFont() = default;
  GYFont(std::string name, double size) : name_(std::move(name)), size_(size) {}
  const std::string& name() const { return name_; }
  double size() const { return size_; }
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override { return std::hash<std::string>{}(name_); }
  std::string description() const override { return bwFormat("%s %g", name_, size_); }
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  std::string name_;
  double size_ = 12;
};
// If there is no font of that name, the nearest one is used. Programs can register font files of their own with
// fontconfig, by FcConfigAppFontAddFile. Returns nil unless the size is above 0 and at most 100000.
Ref<GYFont> GYFontCreateWithName(std::string_view name, double size);

// Attributes of text. Lengths are in points.
inline constexpr const char* kGYFontAttributeName = "GYFont";  // a GYFont; the default is Helvetica in 12 points
inline constexpr const char* kGYForegroundColorAttributeName = "GYForegroundColor";  // an LXColor; the default is black
inline constexpr const char* kGYBackgroundColorAttributeName = "GYBackgroundColor";
inline constexpr const char* kGYUnderlineAttributeName = "GYUnderline";  // the number of lines, up to 2
// A length that is added to the width of each letter.
inline constexpr const char* kGYLetterSpacingAttributeName = "GYLetterSpacing";
// A factor on the font's own line height.
inline constexpr const char* kGYLineHeightAttributeName = "GYLineHeight";
// Width of the outline, half of which lies outside the letters. Letters are hollow, unless the outline has a colour of
// its own: then they are filled, and lie on top of it.
inline constexpr const char* kGYOutlineWidthAttributeName = "GYOutlineWidth";
inline constexpr const char* kGYOutlineColorAttributeName = "GYOutlineColor";
// "left", "center" or "right", for all lines of the text. If its runs differ, the last one counts.
inline constexpr const char* kGYAlignmentAttributeName = "GYAlignment";

// A text that has been laid out. Lines only break where the text has line breaks. Any thread may draw it.
class GYFrame : public BWObject {
  BW_CLASS(GYFrame)
  GYFrame() = default;
  GYFrame(glyphon::Passage passage, Ref<LXColorSpace> colorSpace, const glyphon::Measure& m)
      : passage_(std::move(passage)), colorSpace_(std::move(colorSpace)), measure_(m) {}
  LXSize size() const { return {measure_.width, measure_.height}; }
  // Bounds of the glyphs' ink, which may exceed the size. The origin is the text's top left corner, and y
  // grows downwards.
  double left() const { return measure_.inkLeft; }
  double right() const { return measure_.inkRight; }
  double top() const { return measure_.inkTop; }
  double bottom() const { return measure_.inkBottom; }
  const glyphon::Passage& passage() const { return passage_; }
  const Ref<LXColorSpace>& colorSpace() const { return colorSpace_; }  // colour space of the colours in passage()
  // The text and everything else that decides how it looks, except the colour space.
  std::string description() const override;

 private:
  glyphon::Passage passage_;
  Ref<LXColorSpace> colorSpace_;
  glyphon::Measure measure_;
};

enum GYError : int64_t { kGYErrorMissingModule = 1, kGYErrorNoLayout = 2 };
inline constexpr const char* kGYErrorDomain = "GYErrorDomain";

// Returns nil for more than 5,000 lines, and for more than 500 fonts and sizes, because the time of a layout grows
// faster than its text: 50,000 lines take more than a minute. `ignored` receives a sentence for each attribute that is
// unknown, or whose value has the wrong type or is out of range.
Ref<GYFrame> GYFrameCreate(const Ref<BWAttributedString>&, Ref<BWError>* error = nullptr,
                           std::set<std::string>* ignored = nullptr);
// Draws the text with its bottom left corner at the point, which is relative to that of the context.
bool GYFrameDraw(const Ref<GYFrame>&, const Ref<LXContext>&, LXPoint at, double scale);
