// Text in fonts, measured and drawn into bitmaps. What draws it is a module that is opened when the first text is laid
// out.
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
// Whichever font is nearest when there is none of that name. Programs with font files of their own tell fontconfig of
// them, by FcConfigAppFontAddFile.
Ref<GYFont> GYFontCreateWithName(std::string_view name, double size);

// The attributes of text. Lengths are numbers of points.
inline constexpr const char* kGYFontAttributeName = "GYFont";  // a GYFont; without it Helvetica in 12 points
inline constexpr const char* kGYForegroundColorAttributeName = "GYForegroundColor";  // an LXColor; without it black
inline constexpr const char* kGYBackgroundColorAttributeName = "GYBackgroundColor";
inline constexpr const char* kGYUnderlineAttributeName = "GYUnderline";          // the number of lines, up to 2
inline constexpr const char* kGYLetterSpacingAttributeName = "GYLetterSpacing";  // a length, added to each letter
inline constexpr const char* kGYLineHeightAttributeName = "GYLineHeight";        // times the font's own
// A length, half of which lies outside of the letters. These are hollow, unless the outline has a colour of its own:
// then it lies behind them.
inline constexpr const char* kGYOutlineWidthAttributeName = "GYOutlineWidth";
inline constexpr const char* kGYOutlineColorAttributeName = "GYOutlineColor";
// "left", "center" or "right", for the lines of a whole text; the last one that it has counts.
inline constexpr const char* kGYAlignmentAttributeName = "GYAlignment";

// A text laid out in lines as it has them. Any thread may draw it.
class GYFrame : public BWObject {
  BW_CLASS(GYFrame)
  GYFrame() = default;
  GYFrame(glyphon::Passage passage, Ref<LXColorSpace> colorSpace, const glyphon::Measure& m)
      : passage_(std::move(passage)), colorSpace_(std::move(colorSpace)), measure_(m) {}
  LXSize size() const { return {measure_.width, measure_.height}; }
  // How far the glyphs reach, which can be outside of the size. Counted from its top left corner, downwards.
  double left() const { return measure_.inkLeft; }
  double right() const { return measure_.inkRight; }
  double top() const { return measure_.inkTop; }
  double bottom() const { return measure_.inkBottom; }
  const glyphon::Passage& passage() const { return passage_; }
  const Ref<LXColorSpace>& colorSpace() const { return colorSpace_; }  // of its colours
  // The text and all that decides how it looks, beside that space.
  std::string description() const override;

 private:
  glyphon::Passage passage_;
  Ref<LXColorSpace> colorSpace_;
  glyphon::Measure measure_;
};

enum GYError : int64_t { kGYErrorMissingModule = 1, kGYErrorNoLayout = 2 };
inline constexpr const char* kGYErrorDomain = "GYErrorDomain";

// `ignored` gets a sentence for each attribute that is none of the above, or whose value is of the wrong kind.
Ref<GYFrame> GYFrameCreate(const Ref<BWAttributedString>&, Ref<BWError>* error = nullptr,
                           std::set<std::string>* ignored = nullptr);
// The bottom left corner of its size comes to the point, counted from that of the context.
bool GYFrameDraw(const Ref<GYFrame>&, const Ref<LXContext>&, LXPoint at, double scale);
