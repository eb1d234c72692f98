/*
 * Corrects the unpacked values in place, then linearizes them. takeLinearization has to run before
 * LibRaw reads the pixels, and correctStored afterwards, with the table that was returned.
 */
#include "Stored.h"

#include <algorithm>
#include <numeric>

#include "BadPixels.h"
#include "Unpacked.h"

std::vector<uint16_t> takeLinearization(libraw_colordata_t& color) {
  std::vector<uint16_t> same(std::size(color.curve)), linearization(std::begin(color.curve), std::end(color.curve));
  std::iota(same.begin(), same.end(), 0);
  // A table that maps each value to itself counts as none, so a second call returns an empty one.
  if (linearization == same) return {};
  std::ranges::copy(same, color.curve);
  return linearization;
}

void correctStored(libraw_rawdata_t& data, const codexa::RAWDecoder::StoredCorrections& corrections,
                   const std::vector<uint16_t>& linearization) {
  const auto& sizes = data.sizes;
  // `pitch` counts 16-bit values, but LibRaw's raw_pitch counts bytes.
  const codexa::SensorValues stored{.values = valuesOf(data),
                                    .width = sizes.raw_width,
                                    .height = sizes.raw_height,
                                    .samples = samplesOf(data),
                                    .pitch = sizes.raw_pitch / 2,
                                    .black = 0};
  if (!stored.values) return;
  for (const auto& correction : corrections) {
    if (const auto* bad = std::get_if<codexa::BadPixels>(&correction))
      fillBadPixels(data, *bad);
    else
      std::get<codexa::RAWDecoder::Correct>(correction)(stored);
  }
  // This comes last, because the corrections expect stored values. The table has an entry for each
  // 16-bit number, so no value can exceed it.
  for (size_t y = 0; !linearization.empty() && y < stored.height; y++)
    for (uint16_t& value : std::span(stored.row(y), stored.width * stored.samples)) value = linearization[value];
}
