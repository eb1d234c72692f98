// A box in a drawing. From bottom to top it has a label, thumbnails, a sketch of regions, and on its top edge a badge
// with the title. The frames are valid after the layout.
#pragma once
#include "Glyphon/PageModule.h"
#include "graphviz/graphviz.h"

inline constexpr double kVLPWNodeContentScale = 0.5;  // points for each pixel
inline constexpr double kVLPWNodeContentMargin = 5;

class VLPWNode final : public PWNode {
 public:
  explicit VLPWNode(const LXRect& extent = LXRectNull);

  VLPWColor color = VLPWColor::Gray;
  VLPWShape shape = VLPWShape::Rectangle;
  std::string title, label;  // without a title there is no badge

  struct Thumbnail {
    Ref<LXImage> image;
    LXSize pixels;  // the size at which the image is drawn
  };
  void addImage(Ref<LXImage>);
  const std::vector<Thumbnail>& images() const { return images_; }

  // Adds a region, in pixels. extent() and rois() return points: an infinite extent becomes null, and infinite regions
  // are left out.
  void addRoi(const LXRect&);
  const LXRect& extent() const { return extent_; }
  const std::vector<LXRect>& rois() const { return rois_; }
  LXRect sketchBounds() const;

  glyphon::Paragraph titleText() const;
  glyphon::Paragraph labelText() const;
  void updateSize() override;

  LXRect contentFrame() const { return {origin.x, origin.y, size.width, size.height - badgeSize_.height / 2}; }
  LXRect badgeFrame() const { return centered(badgeSize_, size.height - badgeSize_.height); }
  LXRect titleFrame() const { return centered(titleSize_, size.height - (badgeSize_.height + titleSize_.height) / 2); }
  LXRect labelFrame() const { return centered(labelSize_, contentInsertSize().height + kVLPWNodeContentMargin); }
  LXRect imagesFrame() const { return centered(imagesSize_, aboveLabel()); }
  LXRect roisFrame() const;
  LXSize contentCornerSize() const;
  LXSize contentInsertSize() const;

 private:
  LXRect centered(LXSize s, double y) const {
    return {origin.x + (size.width - s.width) / 2, origin.y + y, s.width, s.height};
  }
  double aboveLabel() const { return contentInsertSize().height + labelSize_.height + 2 * kVLPWNodeContentMargin; }

  const LXRect extent_;
  std::vector<Thumbnail> images_;
  std::vector<LXRect> rois_;
  LXSize titleSize_, labelSize_, imagesSize_, roisSize_, badgeSize_, contentSize_;
};
