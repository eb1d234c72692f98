// Mosaics that come straight from a camera, in pixel buffers.
#include <cstring>

#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/RAW/Development.h"
#include "Codexa/RAWDecoding.h"

// The site is {column, row}, so {1, 0} is the upper right pixel of each 2 × 2. Both functions
// below refuse a buffer for which this returns nothing.
static std::optional<codexa::Site> redSiteOf(const Ref<DQPixelBuffer>& buffer) {
  switch (PlexaGetPixelFormat(buffer->plexa())) {
    case 'rgg4': return codexa::Site{0, 0};
    case 'grb4': return codexa::Site{1, 0};
    case 'gbr4': return codexa::Site{0, 1};
    case 'bgg4': return codexa::Site{1, 1};
    default: return {};
  }
}

// Copies the pixels, because cameras reuse their buffers.
Ref<LXImage> LXRAWCreateSensorImage(const Ref<DQPixelBuffer>& buffer) {
  if (!redSiteOf(buffer)) return nullptr;
  const auto& surface = buffer->plexa();
  const LXDecodedPixels pixels(PlexaGetWidth(surface), PlexaGetHeight(surface), {LXSample::Integer16, true});
  if (!pixels) return nullptr;
  PlexaLock(surface, kPlexaLockReadOnly);
  const auto* rows = static_cast<const uint8_t*>(PlexaGetBaseAddress(surface));
  // Goes row by row, because the two images may have different distances between rows. Without a
  // base address nothing is copied, but the buffer still gets unlocked before null is returned.
  for (size_t y = 0; rows && y < pixels.height(); y++)
    std::memcpy(pixels.row(y), rows + y * PlexaGetBytesPerRow(surface), 2 * pixels.width());
  PlexaUnlock(surface, kPlexaLockReadOnly);
  return rows ? pixels.image(nullptr) : nullptr;
}

Ref<BWDictionary> LXRAWCopyProperties(const Ref<DQPixelBuffer>& buffer, const Ref<BWDictionary>& properties,
                                      const Ref<BWDictionary>& options) {
  LXDevelopment d;
  auto& shot = d.shot;
  if (!(shot.red = redSiteOf(buffer))) return nullptr;
  shot.width = PlexaGetWidth(buffer->plexa());
  shot.height = PlexaGetHeight(buffer->plexa());
  shot.crop = {0, 0, shot.width, shot.height};
  const auto numbers = [&](const char* dictionary, const char* name) {
    const auto inside = (*as<BWDictionary>((*properties)[dictionary]))[name];
    return LXNumbersOf(inside ? inside : (*properties)[name]);
  };
  // The first number of a list, or `otherwise` if the list is empty.
  const auto first = [](const std::vector<double>& all, double otherwise) { return all.empty() ? otherwise : all[0]; };
  shot.sensitivity = first(numbers(kLXImagePropertyExifDictionary, "ISOSpeedRatings"), 0);
  // Without a white level, 14-bit values are assumed, up to 16383.
  d.white = first(numbers("{DNG}", "WhiteLevel"), (1 << 14) - 1);
  // Reorders the levels: the buffer's first 2 × 2 pixels may begin with any colour, `black` begins with red.
  const auto black = numbers("{DNG}", "BlackLevel");
  // The index of the red pixel within the 2 × 2, from 0 to 3. XOR with it swaps columns, rows or
  // both: with red at column 1, row 0 it is 1, and `d.black` takes the buffer's levels 1, 0, 3, 2.
  // A list that doesn't have four levels gives its first to all, or 0 if it is empty.
  const auto red = static_cast<size_t>(2 * shot.red->row + shot.red->column);
  for (size_t i = 0; i < 4; i++) d.black[i] = black.size() == 4 ? black[i ^ red] : first(black, 0);
  d.readValues([&](uint16_t, const char* name) { return numbers("{DNG}", name); });

  const auto all = d.described(properties, options);
  // The size is that of the buffer, whatever `properties` says.
  all->set(kLXImagePropertyPixelWidth, shot.width);
  all->set(kLXImagePropertyPixelHeight, shot.height);
  return all;
}
