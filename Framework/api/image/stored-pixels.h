// In which formats and colour spaces an archive holds the pixels of an image.
#pragma once
#include "Lattix/Image.h"
#include "Velorin/VLImage.h"
#include "format/pixel-format.h"

// The space, if it isn't device RGB, whose codes the picture's source has. None once its colours were changed, which
// the space may have no codes for.
Ref<LXColorSpace> spaceOfCodes(const VL::Image*);
// That of the files that are written of it, or by which displays compress the light of what it was made from.
Ref<LXColorSpace> taggedSpace(const VLImage&);

// Of the pixels that every reader looks for: device RGB, whatever space the image says that it is in.
VL::PixelFormat archivedFormat(const VLImage&);

// Pixels that device RGB would change. Archives hold them as they are beside the picture that older readers look for.
struct PixelKeys {
  const char *data, *format;
};
// Masks, maps and other numbers that are no colours. Of device RGB they would become others in each working space, and
// where alpha is 0 they would be lost.
inline constexpr PixelKeys kStoredNumbers{"VLLXImagePlainData", "VLLXImagePlainFormat"};
// The codes of colours in a space of their own.
inline constexpr PixelKeys kStoredCodes{"VLLXImageOwnData", "VLLXImageOwnFormat"};
struct StoredPixels {
  Ref<BWData> data;  // nil when they can't be rendered
  VL::PixelFormat format = VL::kVLFormatNil;
};
StoredPixels renderedPixels(const Ref<VLImage>&, const LXRect& all, const Ref<LXColorSpace>&);
void encodePixels(BWCoder&, const PixelKeys&, const StoredPixels&);
Ref<VLImage> decodedPixels(BWCoder&, const PixelKeys&, const LXImageDescription&, const Ref<BWDictionary>& options,
                           const Any& space);
