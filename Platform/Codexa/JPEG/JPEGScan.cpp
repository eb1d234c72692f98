/*
 * Walks the segments up to the first scan header, noting where the frame segment lies so that its
 * height can be overwritten.
 */
#include "Codexa/JPEG/JPEGScan.h"

void LXJPEGScan::setHeight(std::span<uint8_t> file, size_t height) const {
  file[frame + 5] = static_cast<uint8_t>(height >> 8);
  file[frame + 6] = static_cast<uint8_t>(height);
}

std::optional<LXJPEGScan> LXFindJPEGScan(std::span<const uint8_t> file) {
  constexpr uint8_t kBaseline = 0xC0, kExtended = 0xC1, kFirstBare = 0xD0, kScan = 0xDA;
  LXJPEGScan scan;
  for (size_t at = 2; at + 4 <= file.size() && file[at] == 0xFF;) {
    const uint8_t marker = file[at + 1];
    if (marker < kBaseline || (marker >= kFirstBare && marker < kScan) || marker == 0xFF)
      break;  // no marker, or one without a length
    // The length includes its own two bytes, but not the marker.
    const size_t end = at + 2 + (size_t{file[at + 2]} << 8 | file[at + 3]);
    if ((marker == kBaseline || marker == kExtended) && end >= at + 10) scan.frame = at;
    if (marker == kScan) {
      scan.data = end;
      // Segments start at 2 or later, so a frame of 0 means that none was found.
      return scan.frame && end < file.size() ? std::optional(scan) : std::nullopt;
    }
    at = end;
  }
  return {};
}
