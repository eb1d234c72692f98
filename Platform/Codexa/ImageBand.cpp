/*
 * Gives access to some rows of an image, in place where the source allows it and otherwise by a
 * copy. The shared pointer's deleter holds on to whatever owns the memory, so the rows outlive the
 * constructor. On failure the pointer stays null, and has() then denies every row.
 */
#include "Codexa/ImageBand.h"

#include <algorithm>

#include "Lattix/BlockBytes.h"

size_t LXBandHeightOf(const Ref<LXImage>& image) {
  constexpr size_t kBandBytes = 8 << 20;
  const size_t preferred = image->imageProvider()->property(kLXImageProviderPreferedBandHeight)->integerValue();
  // Rows of 16,000 bytes give bands of 524 rows. A row longer than 8 MiB would give 0, which is
  // raised to 1.
  return std::clamp<size_t>(preferred ? preferred : kBandBytes / image->bytesPerRow(), 1, image->height());
}

LXImageBand::LXImageBand(const Ref<LXImage>& image, size_t first, size_t count)
    : first_(first), count_(std::min(count, image->height() - first)), rowBytes_(image->bytesPerRow()) {
  if (image->imageProvider())
    takeBlocks(image->imageProvider());
  else
    takeBytes(image->dataProvider());
}

void LXImageBand::takeBlocks(const Ref<LXImageProvider>& provider) {
  const LXRect rect{0, static_cast<double>(first_), provider->size().width, static_cast<double>(count_)};
  const auto set = LXImageProviderCopyImageBlockSet(provider, rect);
  if (!set) return;
  // Only a single block that covers exactly this band can be used in place.
  if (const auto block = (*set)[0]; set->count() == 1 && block->rect() == rect) {
    base_ = {block->data(), [set](const uint8_t*) {}};
    rowBytes_ = block->bytesPerRow();
    return;
  }
  const auto bytes = std::make_shared_for_overwrite<uint8_t[]>(count_ * rowBytes_);
  if (LXImageBlockSetCopyBytes(*set, *provider, bytes.get(), first_ * rowBytes_, count_ * rowBytes_))
    base_ = {bytes, bytes.get()};
}

void LXImageBand::takeBytes(const Ref<LXDataProvider>& provider) {
  const size_t start = first_ * rowBytes_;
  if (const uint8_t* all = LXDataProviderRetainBytePtr(provider)) {
    base_ = {all + start, [provider, all](const uint8_t*) { LXDataProviderReleaseBytePtr(provider, all); }};
    return;
  }
  if (!provider->callbacks().getBytesAtPosition) return;
  const auto bytes = std::make_shared_for_overwrite<uint8_t[]>(count_ * rowBytes_);
  const size_t size = std::min(count_ * rowBytes_, provider->size() - start);
  for (size_t done = 0; done < size;) {
    const size_t n = provider->callbacks().getBytesAtPosition(bytes.get() + done, start + done, size - done);
    // No progress, or more bytes than were asked for, leaves the band empty.
    if (n == 0 || n > size - done) return;
    done += n;
  }
  base_ = {bytes, bytes.get()};
}
