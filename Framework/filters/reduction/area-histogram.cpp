// How many pixels of a region fall into each of some bins of equal width, for each channel by itself.
#include "filters/reduction/area-histogram.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "Pixway/Pixway.h"
#include "Velorin/VLContext.h"
#include "core/geometry.h"
#include "core/hash.h"
#include "core/log.h"
#include "filters/processor-pixels.h"
#include "filters/reduction/histogram-processor.h"

namespace {

// The calculation for bytes takes no number of bins, so its tables need an entry for each value of
// a byte, even if there are fewer bins.
constexpr size_t kByteValues = 256;

// Counts pixels whose values are the numbers of their bins: bytes for up to 256 bins, else floats.
class Counts {
 public:
  using Bin = std::array<uint32_t, 4>;
  // The default of no bins exists for the vector in resultsOfBands, which creates its elements
  // before it assigns the real results. With 64 bins a table has 256 entries, with 1000 it has
  // 1000. The initialisation of part_ reads entries_, so entries_ must stay declared before it.
  explicit Counts(size_t bins = 0) : bins_(bins), entries_(std::max(bins, kByteValues)), part_(4 * entries_) {}
  const std::vector<Bin>& bins() const { return bins_; }

  // Counts the pixels in bands of rows, on all cores.
  void add(const Pixway_Buffer& pixels, VLFormat format) {
    // Each band counts into an object of its own, so the threads share nothing that they write to.
    // The totals are added afterwards, on the calling thread.
    const auto bands = resultsOfBands(pixels.height, [&](size_t first, size_t end) {
      const Pixway_Buffer band{static_cast<char*>(pixels.data) + first * pixels.rowBytes, end - first, pixels.width,
                               pixels.rowBytes};
      // Needs the same number of bins as this object, because the totals are added index by index.
      Counts counts(bins_.size());
      if (format == kVLFormatRGBAf)
        counts.addFloats(band);
      else if (format == kVLFormatRGBAh)
        counts.addHalves(band);
      else
        counts.addBytes(band, format == kVLFormatBGRA8 ? 2 : 0);
      return counts;
    });
    // The sums fit into 32 bits for the largest region allowed: 32768 * 32768 is 2^30.
    for (const Counts& band : bands)
      for (size_t i = 0; i < 4 * bins_.size(); ++i) bins_[i / 4][i % 4] += band.bins_[i / 4][i % 4];
  }

 private:
  // `red` is where that channel is stored: first or third.
  void addBytes(const Pixway_Buffer& pixels, size_t red) {
    // The tables are listed in the order in which the channels are stored. With red third, the
    // first stored channel goes to table 2, which is blue, and the third to table 0.
    PixwayHistogramCalculation_ARGB8888(pixels, std::array{table(red), table(1), table(2 - red), table(3)}.data());
    gather();
  }
  void addFloats(const Pixway_Buffer& pixels) {
    // The range makes each entry one unit wide with a whole number in its middle: a 7 falls
    // between 6.5 and 7.5 and so into entry 7.
    PixwayHistogramCalculation_ARGBFFFF(pixels, std::array{table(0), table(1), table(2), table(3)}.data(),
                                        static_cast<uint32_t>(entries_), -0.5f, static_cast<float>(entries_) - 0.5f);
    gather();
  }
  // Converts one row at a time to floats and counts it, so only a single row needs extra memory. A
  // row is treated as one plane with four numbers for each pixel.
  void addHalves(const Pixway_Buffer& pixels) {
    const size_t numbers = 4 * pixels.width;
    std::vector<float> row(numbers);
    for (size_t y = 0; y < pixels.height; ++y) {
      PixwayConvert_Planar16FtoPlanarF({static_cast<char*>(pixels.data) + y * pixels.rowBytes, 1, numbers, 2 * numbers},
                                       {row.data(), 1, numbers, 4 * numbers});
      addFloats({row.data(), 1, pixels.width, 4 * numbers});
    }
  }

  uint32_t* table(size_t channel) { return &part_[channel * entries_]; }
  // Adds the counts of this part to the bins. Values beyond the last bin are counted in that one.
  void gather() {
    // Needs at least one bin, as the index of the last would wrap around otherwise. With 64 bins,
    // entry 200 is added to bin 63. The tables are not cleared here, so a calculation has to fill
    // them anew before each call.
    for (size_t k = 0; k < 4; ++k)
      for (size_t i = 0; i < entries_; ++i) bins_[std::min(i, bins_.size() - 1)][k] += table(k)[i];
  }

  std::vector<Bin> bins_;
  size_t entries_;
  // Four tables of entries_ counts, one after the other: red, green, blue, alpha.
  std::vector<uint32_t> part_;
};

// If pixels are missing, all counts stay zero.
Counts countsOf(VLImageProcessorInput& input, const LXRect& area, size_t bins) {
  Counts counts(bins);
  if (const PixelsInMemory pixels(input, area); pixels) {
    // Row 0 is the bottom one and may have the highest address. The buffer has to begin at the
    // lowest, since its rows are stepped through with a positive distance. The order of rows makes
    // no difference to the counts.
    void* first = std::min(pixels.row<void>(0), pixels.row<void>(pixels.height() - 1));
    counts.add({first, pixels.height(), pixels.width(), input.bytesPerRow()}, pixels.format());
  }
  return counts;
}

void writeRow(const Counts& counts, double scale, VLImageProcessorOutput& output) {
  // Bin 0 is written to the start of the memory, so only an output that spans all bins can be
  // filled. Otherwise nothing is written.
  if (output.region().width != static_cast<double>(counts.bins().size())) return;
  const auto row = static_cast<float*>(output.baseAddress());
  for (size_t i = 0; i < 4 * counts.bins().size(); ++i)
    row[i] = static_cast<float>(counts.bins()[i / 4][i % 4] * scale);
}

Ref<VLImage> countedInMemory(const Ref<VLImage>& image, const LXRect& area, size_t bins, double scale) {
  // The digest covers the values that the processor's functions capture, so that results for
  // another region, number of bins or scale can be told apart.
  VL::XXHashHelper hash;
  hash.add(IRectFromLXRect(area));
  hash.add(static_cast<int32_t>(bins));
  hash.add(scale);
  // Up to 256 bins, bytes can hold the numbers of the bins. Above that half floats are used, which
  // represent whole numbers exactly up to 2048, the most bins allowed. Any part of the output
  // depends on the whole area.
  return inNumbersOfBins(image, static_cast<int>(bins))
      ->imageWithExtent(
          {0, 0, static_cast<double>(bins), 1}, bwFormat("VLAreaHistogram_%dbins", bins), hash.digest(),
          bins > kByteValues ? kVLFormatRGBAh : kVLFormatBGRA8, kVLFormatRGBAf,
          {{kVLImageProcessorAllowPartialOutputRegion, false}}, [=](int, const LXRect&) { return area; },
          [=](const Ref<VLImageProcessorInput>& input, const Ref<VLImageProcessorOutput>& output) {
            writeRow(countsOf(*input, area, bins), scale, *output);
          });
}

// Renders a band of rows at a time, since the largest region has a billion pixels.
bool countRendered(const Ref<VLImage>& image, const LXRect& area, Counts& counts) {
  constexpr size_t kMostBytes = 16 << 20;
  const bool floats = counts.bins().size() > kByteValues;
  const VLFormat format = floats ? kVLFormatRGBAf : kVLFormatRGBA8;
  const auto width = static_cast<size_t>(area.width), height = static_cast<size_t>(area.height);
  // The area must not be empty, or this divides by zero. The widest row of floats takes 32768 * 16
  // = 524288 bytes, of which 32 fit into the 16 MiB, so a band has at least one row.
  const size_t row = width * (floats ? 16 : 4), band = std::min(height, kMostBytes / row);
  const std::unique_ptr<void, decltype(&std::free)> memory(std::calloc(band, row), &std::free);
  if (!memory) return false;
  for (size_t y = 0; y < height; y += band) {
    // The last band may be shorter: 100 rows in bands of 32 leave 4.
    const size_t rows = std::min(band, height - y);
    // Asks for the working colour space because the values are numbers of bins, which a colour
    // conversion would change.
    VLContext::_singletonContext()->render(
        image, memory.get(), static_cast<ptrdiff_t>(row),
        {area.x, area.y + static_cast<double>(y), area.width, static_cast<double>(rows)}, format,
        VLContext::defaultWorkingColorSpace());
    counts.add({memory.get(), rows, width, row}, format);
  }
  return true;
}

}  // namespace

// The image and the region must not be null. A region from x = 0.5 to 2.2 inside the image yields
// the columns from 0 to 3.
LXRect netExtent(const Ref<VLImage>& image, const Ref<VLVector>& region) {
  const LXRect r = LXRectIntersection(image->extent(), region->LXRectValue());
  return LXRectIsEmpty(r) ? LXRectNull : LXRectIntegral(r);
}

// A missing image fails silently, the other cases are logged. An empty area passes, as its sides
// are 0, and is left to the callers.
bool VLAreaHistogram::_inputsAreOK() const {
  constexpr double kLargest = 32768;
  if (!inputImage) return false;
  if (const int bins = inputCount->intValue(); bins < 1 || bins > 2048)
    return vl_logger_filter().log(BWLog::Error, "VLAreaHistogram requires inputCount >= 1 and <= 2048"), false;
  if (const LXRect area = netExtent(inputImage, inputExtent); area.width > kLargest || area.height > kLargest)
    return vl_logger_filter().log(BWLog::Error, "VLAreaHistogram area width or height is greater than 32768."), false;
  return true;
}

Ref<VLImage> VLAreaHistogram::output() {
  if (!_inputsAreOK()) return nullptr;
  const LXRect area = netExtent(inputImage, inputExtent);
  const int bins = inputCount->intValue();
  // Also keeps the division below from meeting an area of zero. The answer still has one pixel for
  // each bin, all of them clear.
  if (LXRectIsEmpty(area) || inputScale->doubleValue() < 1e-6)
    return VLImage::imageWithColor(VLColor::clearColor())->imageByCroppingToRect(LXRectMake(0, 0, bins, 1));
  // With a scale of 1 and a region of 100 by 50, each pixel adds 1 / 5000, so 250 pixels in a bin
  // give 0.05.
  const double scale = inputScale->doubleValue() / (area.width * area.height);
  return withBankForm(countedInMemory(inputImage, area, bins, scale),
                      [&] { return bankHistogram(inputImage, area, bins, scale); });
}

// Ignores the scale and returns plain counts, 16 bytes for each bin. An empty area is not rendered
// and yields zeros, whereas invalid inputs or a lack of memory yield null.
Ref<BWData> VLAreaHistogram::countsAsData() const {
  if (!_inputsAreOK()) return nullptr;
  const LXRect area = netExtent(inputImage, inputExtent);
  Counts counts(inputCount->intValue());
  const size_t bins = counts.bins().size();
  if (!LXRectIsEmpty(area) && !countRendered(inNumbersOfBins(inputImage, static_cast<int>(bins)), area, counts))
    return vl_logger_filter().log(BWLog::Error, "VLAreaHistogram failed to allocate memory."), nullptr;
  return BWData::withBytes(counts.bins().data(), bins * sizeof(Counts::Bin));
}
