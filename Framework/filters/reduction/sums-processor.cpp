/*
 * Sums up a region tile by tile and leaves the totals in a row of pixels. The region and the
 * factor travel as arguments, since the processor itself keeps no state. Each tile is split into
 * bands with sums of their own, which are then joined. Between the calls the totals stay in the
 * output row, so every later tile adds to what the earlier ones left there.
 */
#include "filters/reduction/sums-processor.h"

#include "filters/within-reach.h"

namespace {

LXRect rectOf(const Ref<BWDictionary>& arguments, const char* key) {
  return as<VLVector>((*arguments)[key])->LXRectValue();
}

}  // namespace

Ref<VLImage> SumsProcessor::sumsOver(const LXRect& region, const std::vector<Ref<VLImage>>& images, size_t count,
                                     double factor) const {
  if (!isWithinReach(region)) return nullptr;
  return applyWithExtent({0, 0, static_cast<double>(count), 1}, images,
                         {{"region", VLVector::vectorWithLXRect(region)}, {"factor", factor}});
}

VLFormat SumsProcessor::formatForInputAtIndex(int input, const Ref<BWDictionary>&) const {
  return input ? kVLFormatRGBAf : 0;
}

// The first image is needed in the whole region, whichever part of the row is asked for; further
// images are rows themselves and are read where the result is written.
LXRect SumsProcessor::roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect& row) const {
  return input ? row : rectOf(arguments, "region");
}

// The calls for one result are sequential, and begin with the first tile.
bool SumsProcessor::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                      const Ref<VLImageProcessorOutput>& output, Ref<BWError>*) const {
  const LXRect region = rectOf(arguments, "region");
  const LXRect rect = inputs[0]->_part();
  const PixelsInMemory tile(*inputs[0], rect), result(*output);
  if (!tile || !tile.holdsColors() || !result) return false;

  std::vector<vec4> row;
  if (inputs.size() > 1) {
    const PixelsInMemory second(*inputs[1], output->region());
    if (!second) return false;
    row.resize(second.width());
    second.read(0, 0, row.size(), row.data());
  }

  const auto bands = resultsOfBands(tile.height(), [&](size_t first, size_t end) {
    Sums sums(result.width());
    add({tile, first, end, {rect.x - region.x, rect.y - region.y}, {region.width, region.height}, row}, sums);
    return sums;
  });
  const double factor = (*arguments)["factor"]->doubleValue();
  const bool isFirst = inputs[0]->roiTileIndex() == 0;
  float* totals = result.row<float>(0);
  // Counts floats, four to a pixel: i = 6 is channel 2 of pixel 1.
  for (size_t i = 0; i < 4 * result.width(); ++i) {
    double sum = 0;
    for (const Sums& band : bands) sum += band[i / 4][i % 4];
    // The first tile overwrites what the row holds. The factor is applied to each tile's sum,
    // never to totals that already contain it.
    totals[i] = static_cast<float>(sum * factor + (isFirst ? 0 : totals[i]));
  }
  return true;
}
