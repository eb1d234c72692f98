/*
 * Cuts a picture into strips of whole rows, has them encoded in parallel, and joins the encoded
 * pieces to one block of data. The constructor fixes the strip height, from which `encode` derives
 * what each thread works on. Pixels are fetched band by band, and the next band begins only when
 * the strips of the last are finished.
 */
#include "Codexa/Strips.h"

#include <algorithm>
#include <atomic>

#include "Codexa/FileError.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

// Large enough that restarting the compression hardly enlarges the file, and small enough for a core's cache.
constexpr size_t kStripPixels = 1 << 17;

LXStrips::LXStrips(const Ref<LXImage>& image, const LXPixelKind& kind, size_t step) : image_(image), kind_(kind) {
  const size_t band = LXBandHeightOf(image), wanted = std::min(kStripPixels / image->width(), band);
  // Rounds down to a multiple of `step`, but up if one strip can hold the picture: with a step of
  // 8, 131 wanted rows become 128, while a picture of 100 rows gets one strip of 104.
  height_ = std::max<size_t>(1, wanted >= image->height() ? (wanted + step - 1) / step : wanted / step) * step;
}

bool LXStrips::encode(const std::function<bool(LXStrip&)>& encodeStrip) const {
  const size_t bandHeight = LXBandHeightOf(image_);
  const size_t inBand = bandHeight == image_->height() ? count() : std::max<size_t>(1, bandHeight / height_);
  std::atomic<bool> done = true;
  for (size_t first = 0; first < count() && done; first += inBand) {
    const LXImageBand band(image_, first * height_, inBand * height_);
    if (!band.has(first * height_)) return false;
    work::forEach(std::min(inBand, count() - first), work::processorCount(), [&](size_t i) {
      const size_t top = (first + i) * height_;
      LXStrip strip{first + i, std::min(height_, image_->height() - top), {image_, kind_, top, band}};
      // Strips of this band already under way still finish; the flag only keeps further bands from
      // starting.
      if (!encodeStrip(strip)) done = false;
    });
  }
  return done;
}

Ref<BWData> LXDataByJoining(const std::vector<std::span<const uint8_t>>& pieces, Ref<BWError>* error) {
  std::vector<size_t> places{0};
  for (const auto& piece : pieces) places.push_back(places.back() + piece.size());
  uint8_t* bytes;
  const auto data = BWData::withLength(places.back(), &bytes);
  if (!data) return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the file.");
  // The first write to new memory pages is slow, so several cores copy, if each has at least this many bytes.
  constexpr size_t kLeastStretch = 2 << 20;
  const size_t threads = std::min<size_t>(work::processorCount(), 1 + places.back() / kLeastStretch);
  work::forEach(threads, threads, [&](size_t t) {
    // Pieces are shared out by number: of 10 pieces on 4 threads, the second takes 2 to 4.
    for (size_t i = pieces.size() * t / threads; i < pieces.size() * (t + 1) / threads; i++)
      std::ranges::copy(pieces[i], bytes + places[i]);
  });
  return data;
}
