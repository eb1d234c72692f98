/*
 * Writes rectangles and points to a coder as separate doubles and reads them back, joining the
 * caller's key and the name of a part into each key.
 */
#include "Lattix/GeometryCoding.h"

// Encoding and decoding both walk this table, so their keys can't drift apart. Renaming a part
// makes existing archives unreadable.
static constexpr std::pair<const char*, double LXRect::*> kRectParts[] = {
    {"x", &LXRect::x}, {"y", &LXRect::y}, {"width", &LXRect::width}, {"height", &LXRect::height}};

void encodeRectForKey(BWCoder& coder, std::string_view key, const LXRect& rect) {
  for (const auto& [name, part] : kRectParts) coder.encodeDouble(rect.*part, bwFormat("%s.%s", key, name));
}

LXRect decodeRectForKey(BWCoder& coder, std::string_view key) {
  LXRect rect;
  for (const auto& [name, part] : kRectParts) rect.*part = coder.decodeDouble(bwFormat("%s.%s", key, name));
  return rect;
}

void encodePointForKey(BWCoder& coder, std::string_view key, LXPoint point) {
  coder.encodeDouble(point.x, bwFormat("%s.x", key));
  coder.encodeDouble(point.y, bwFormat("%s.y", key));
}

LXPoint decodePointForKey(BWCoder& coder, std::string_view key) {
  return {coder.decodeDouble(bwFormat("%s.x", key)), coder.decodeDouble(bwFormat("%s.y", key))};
}
