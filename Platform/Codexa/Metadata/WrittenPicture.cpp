/*
 * Tells how an image about to be written was turned or cropped since its file was read. What the
 * properties say outright comes first; otherwise the two sizes and the old orientation tag decide.
 * Without a record and such properties, the image counts as unturned and whole.
 */
#include "Codexa/Metadata/WrittenPicture.h"

#include <algorithm>
#include <cmath>

LXWrittenPicture LXPictureOf(const LXImageDestination& d) {
  return {d.properties, d.image->width(), d.image->height(), d.image->colorSpace()};
}

Ref<LXFileRecord> LXWrittenPicture::record() const {
  return as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
}

bool LXWrittenPicture::hasItsFirstSize() const {
  const auto first = record();
  return first && first->width == width && first->height == height;
}

int LXWrittenPicture::turn() const {
  const auto told = (*properties)[kLXImagePropertyTurn]->integerValue();
  if (told >= 1 && told <= 8) return static_cast<int>(told);
  constexpr uint16_t kOrientation = 0x0112;
  const auto first = record();
  if (!first || !first->tags.main.contains(kOrientation)) return 1;
  const int old = static_cast<int>(first->tags.main.at(kOrientation).number());
  if (old < 2 || old > 8 || LXOrientationOf(*properties) > 1) return 1;
  // Orientations 5 to 8 exchange the sides: with tag 6, 4000×3000 that is now 3000×4000 was
  // turned, but if it is still 4000×3000, it wasn't. A square can't show this, so the old tag is
  // believed.
  const bool liesAsBefore = (width > height) == (first->width > first->height);
  return old < 5 || !liesAsBefore || width == height ? old : 1;
}

bool LXWrittenPicture::isCropped() const {
  if ((*properties)[kLXImagePropertyIsCropped]->boolValue()) return true;
  const auto first = record();
  if (!first || !first->width || !first->height) return false;
  const auto [low, high] = std::minmax(width, height);
  const auto [oldLow, oldHigh] = std::minmax(first->width, first->height);
  // From 4000×3000, 1000×750 is whole, as 1000 · 3000 / 4000 = 750; 1000×740 is 10 off, so it is
  // cropped. Long sides are compared with long sides, so a turn doesn't matter.
  const double expected = static_cast<double>(high) * static_cast<double>(oldLow) / static_cast<double>(oldHigh);
  return std::fabs(static_cast<double>(low) - expected) > 1;
}

Ref<BWDictionary> LXPropertiesAsItLies(const LXWrittenPicture& p) {
  const auto record = p.record();
  if (!record || record->dotsPerInchX == record->dotsPerInchY || !record->hasResolutionOf(*p.properties) ||
      p.turn() < 5)
    return p.properties;
  // The exchange is made in a copy, so the picture's own properties keep their values.
  auto properties = make<BWDictionary>();
  properties->addEntriesFrom(*p.properties);
  properties->set(kLXImagePropertyDPIWidth, record->dotsPerInchY);
  properties->set(kLXImagePropertyDPIHeight, record->dotsPerInchX);
  return properties;
}
