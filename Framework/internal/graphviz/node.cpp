/*
 * Measures a box and places its parts. Images and regions are converted from pixels to points, and
 * their bands grow as they are added. updateSize() then measures the texts and adds up the bands,
 * the gaps and the insets. The frames are computed on request from these sizes and the origin, so
 * content, texts and shape must be complete before updateSize() runs.
 */
#include "graphviz/node.h"

#include <algorithm>
#include <cmath>

#include "Glyphon/Page.h"

// The gap between two bands, 10 points. It is also the sum of the margins on two opposite sides of
// the content.
constexpr double kGap = 2 * kVLPWNodeContentMargin;

static LXRect inPoints(const LXRect& r) {
  if (LXRectIsInfinite(r) || LXRectIsNull(r)) return LXRectNull;
  return LXRectApplyAffineTransform(r, LXAffineTransformMakeScale(kVLPWNodeContentScale, kVLPWNodeContentScale));
}

VLPWNode::VLPWNode(const LXRect& extent) : extent_(inPoints(extent)) {}

void VLPWNode::addImage(Ref<LXImage> image) {
  constexpr double kLongestSide = 512;
  if (!image) return;
  const auto width = static_cast<double>(image->width()), height = static_cast<double>(image->height());
  // Images are only ever scaled down. One of 2048 x 1024 gets the scale 0.25 and is drawn with 512
  // x 256 pixels, which take 256 x 128 points. For 4096 x 2 the height would round to 0, so at
  // least one pixel is kept.
  const double scale = std::min(1.0, kLongestSide / std::max(width, height));
  const LXSize pixels{std::max(1.0, std::round(width * scale)), std::max(1.0, std::round(height * scale))};
  imagesSize_.width += pixels.width * kVLPWNodeContentScale + (images_.empty() ? 0 : kVLPWNodeContentMargin);
  imagesSize_.height = std::max(imagesSize_.height, pixels.height * kVLPWNodeContentScale);
  images_.push_back({std::move(image), pixels});
}

void VLPWNode::addRoi(const LXRect& roi) {
  if (LXRectIsNull(inPoints(roi))) return;
  rois_.push_back(inPoints(roi));
  // Measured anew each time, because a region may reach beyond the extent and enlarge the sketch.
  const LXRect bounds = sketchBounds();
  roisSize_ = {bounds.width, bounds.height};
}

LXRect VLPWNode::sketchBounds() const {
  LXRect bounds = extent_;
  for (const LXRect& roi : rois_) bounds = LXRectUnion(bounds, roi);
  return bounds;
}

static glyphon::Run fixedPitch(const std::string& text) { return {.text = text, .font = "Monospace", .size = 12}; }
glyphon::Paragraph VLPWNode::titleText() const { return {.run = fixedPitch(title), .centered = true}; }
glyphon::Paragraph VLPWNode::labelText() const { return {.run = fixedPitch(label), .lineHeight = 1.25}; }

void VLPWNode::updateSize() {
  titleSize_ = title.empty() ? LXSize{} : GYParagraphGetSize(titleText());
  badgeSize_ = title.empty() ? LXSize{} : LXSize{titleSize_.width + 20, titleSize_.height + 4};
  contentSize_ = labelSize_ = label.empty() ? LXSize{} : GYParagraphGetSize(labelText());
  // Each band adds a gap below itself, even if there is no label. aboveLabel() and roisFrame()
  // count the same gaps, so a change here must be made there too.
  const auto stack = [&](LXSize band) {
    contentSize_ = {std::max(contentSize_.width, band.width), contentSize_.height + band.height + kGap};
  };
  if (!images_.empty()) stack(imagesSize_);
  if (!rois_.empty()) stack(roisSize_);
  // The inset of a hexagon depends on contentSize_, so the bands must be stacked before this.
  const LXSize inset = contentInsertSize();
  size = {contentSize_.width + kGap + 2 * inset.width,
          contentSize_.height + badgeSize_.height + kGap + 2 * inset.height};
}

LXRect VLPWNode::roisFrame() const {
  return centered(roisSize_, aboveLabel() + (images_.empty() ? 0 : imagesSize_.height + kGap));
}

LXSize VLPWNode::contentCornerSize() const {
  // Content of 200 x 80 points gives a corner 8 points wide, and contentInsertSize() makes that an
  // inset of 12.
  if (shape == VLPWShape::Hexagon) return {0.1 * std::min(contentSize_.width, contentSize_.height), 4};
  return shape == VLPWShape::Rectangle ? LXSize{} : LXSize{8, 8};
}

LXSize VLPWNode::contentInsertSize() const {
  return {4 + (shape == VLPWShape::Hexagon ? contentCornerSize().width : 0), 4};
}
