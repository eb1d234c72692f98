// Numbers of whole pictures. Rows are taken together in bands of fixed size, so that sums don't depend on the machine.
#include <algorithm>
#include <limits>
#include <thread>

#include "Quarn/Image.h"
#include "Quarn/KernelBank.h"
#include "Quarn/Tile.h"
#include "Work/ForEach.h"

using namespace quarn;
using Work = std::function<void(const QKBUnaryImageKernel::Job&)>;

BW_CLASS_IMPLEMENT(QKBImageIntegral, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageStatisticsMean, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageStatisticsMinAndMax, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageHistogram, BWObject)

namespace {

constexpr uint32_t kBand = 32;

// Calls f(result of the band, planes, count) for runs of the area's pixels, and returns the bands' results.
template <class Result, class F>
std::vector<Result> byBands(const qrn_texture& t, const Area& a, const Result& start, F f) {
  std::vector<Result> results((a.height + kBand - 1) / kBand, start);
  work::forEach(results.size(), std::thread::hardware_concurrency(), [&](size_t band) {
    alignas(64) float planes[4 * QRN_RUN];
    for (uint32_t y = static_cast<uint32_t>(band) * kBand;
         y < std::min(a.height, (static_cast<uint32_t>(band) + 1) * kBand); y++)
      for (uint32_t x = 0; x < a.width; x += QRN_RUN) {
        const uint32_t count = std::min<uint32_t>(QRN_RUN, a.width - x);
        quarnTextureFunctions().loadRow(t, 0, a.x + x, a.y + y, count, planes, QRN_RUN);
        f(results[band], planes, count);
      }
  });
  return results;
}

// The limits start at the infinities so that the first pixel replaces them. After an empty area
// they are still infinite and the sums are zero.
struct Measure {
  float least[4], most[4];
  double sum[4] = {};
  Measure() {
    std::fill_n(least, 4, std::numeric_limits<float>::infinity());
    std::fill_n(most, 4, -std::numeric_limits<float>::infinity());
  }
};
Measure measure(const qrn_texture& t, const Area& a) {
  Measure all;
  for (auto& m : byBands(t, a, Measure(), [](Measure&m, const float*planes, uint32_t count) {
         for (int k = 0; k < 4; k++)
           bankFunctions().measure(planes + k * QRN_RUN, count, m.least[k], m.most[k], m.sum[k]);
       }))
    for (int k = 0; k < 4; k++) {
      all.least[k] = std::min(all.least[k], m.least[k]);
      all.most[k] = std::max(all.most[k], m.most[k]);
      // Added in the order of the bands, whichever thread finished first, so the rounding is the
      // same on each run.
      all.sum[k] += m.sum[k];
    }
  return all;
}

// Writes one pixel in the first row of the job's area. A place beyond its width is skipped, so a
// destination one pixel wide gets the minimum but not the maximum.
void put(const QKBUnaryImageKernel::Job& j, uint32_t place, const float (&colour)[4]) {
  if (place >= j.area.width) return;
  float planes[4 * QRN_RUN];
  // Components lie QRN_RUN floats apart, and a single pixel uses the first float of each plane.
  for (int k = 0; k < 4; k++) planes[k * QRN_RUN] = colour[k];
  quarnTextureFunctions().storeRow(j.destination, 0, j.area.x + place, j.area.y, 1, planes, QRN_RUN);
}

}  // namespace

Ref<QKBImageStatisticsMean> QKBImageStatisticsMean::withDevice(const Ref<QRNDevice>& device) {
  return device ? make<QKBImageStatisticsMean>() : nullptr;
}
Work QKBImageStatisticsMean::work() const {
  // The region is copied into the function, so changing the kernel later doesn't affect work
  // already handed out.
  return [region = source_](const Job& j) {
    const Area a = covered(j.source, region);
    const Measure m = measure(j.source, a);
    float mean[4] = {};
    // An empty region gives zeroes instead of 0 / 0. Dividing twice in double avoids the 32-bit
    // product of width and height, which would wrap to 0 for 65536 by 65536.
    if (a.width && a.height)
      for (int k = 0; k < 4; k++) mean[k] = static_cast<float>(m.sum[k] / a.width / a.height);
    put(j, 0, mean);
  };
}

Ref<QKBImageStatisticsMinAndMax> QKBImageStatisticsMinAndMax::withDevice(const Ref<QRNDevice>& device) {
  return device ? make<QKBImageStatisticsMinAndMax>() : nullptr;
}
Work QKBImageStatisticsMinAndMax::work() const {
  return [region = source_](const Job& j) {
    const Measure m = measure(j.source, covered(j.source, region));
    put(j, 0, m.least);
    put(j, 1, m.most);
  };
}

Ref<QKBImageHistogram> QKBImageHistogram::withDevice(const Ref<QRNDevice>& device, const QKBImageHistogramInfo& info) {
  if (!device || !info.numberOfHistogramEntries || info.numberOfHistogramEntries > 1 << 20) return nullptr;
  auto h = make<QKBImageHistogram>();
  h->info_ = info;
  return h;
}
uint64_t QKBImageHistogram::histogramSizeForSourceFormat(uint32_t) const {
  // The format plays no part, as counts are always 32 bits wide: 256 entries take 4096 bytes with
  // alpha and 3072 without.
  return info_.numberOfHistogramEntries * (info_.histogramForAlpha ? 4 : 3) * sizeof(uint32_t);
}
void QKBImageHistogram::encodeToCommandBuffer(const Ref<QRNCommandBuffer>& commands, const Ref<QRNTexture>& source,
                                              const Ref<QRNBuffer>& histogram, uint64_t offset) const {
  // The offset is compared first because the subtraction is unsigned and would wrap if the offset
  // were past the end. When the counts don't fit, no command is added and the buffer stays as it
  // was.
  if (!source || offset > histogram->length() || histogram->length() - offset < histogramSizeForSourceFormat(0)) return;
  // Texture, buffer and settings are captured by value, since the command may run after this
  // method has returned.
  commands->addHostCommand([=, info = info_, region = source_] {
    const qrn_texture& t = source->image()->layout;
    const auto bins = static_cast<uint32_t>(info.numberOfHistogramEntries);
    const int components = info.histogramForAlpha ? 4 : 3;
    auto* all = reinterpret_cast<uint32_t*>(static_cast<char*>(histogram->contents()) + offset);
    // The counts replace what the buffer held; they aren't added to it.
    std::fill_n(all, size_t{1} * bins * components, 0u);
    for (auto& counts :
         byBands(t, covered(t, region), std::vector<uint32_t>(), [&](auto&counts, const float*planes, uint32_t count) {
           // Only the first run of a band allocates and zeroes its counts; later calls find the
           // size unchanged. Component k starts at k * bins, so with 256 bins the second one
           // starts at 256.
           counts.resize(size_t{1} * bins * components);
           for (int k = 0; k < components; k++)
             bankFunctions().bin(planes + k * QRN_RUN, count, info.minPixelValue[k], info.maxPixelValue[k], bins,
                                 &counts[size_t{1} * k * bins]);
         }))
      for (size_t i = 0; i < counts.size(); i++) all[i] += counts[i];
  });
}

Ref<QKBImageIntegral> QKBImageIntegral::withDevice(const Ref<QRNDevice>& device) {
  return device ? make<QKBImageIntegral>() : nullptr;
}
// Bands first find what they add to the columns below them. With that from all bands above, each makes its rows.
Work QKBImageIntegral::work() const {
  return [](const Job& j) {
    const Area& a = j.area;
    struct Band {
      std::vector<double> columns;  // four components of each column: the sums along the rows, added up
    };
    // A height of 70 makes three bands, of 32, 32 and 6 rows.
    std::vector<Band> bands((a.height + kBand - 1) / kBand);
    // Runs twice for each band. The first time, columns starts at zero and ends as the band's own
    // totals. The second time, it starts with the totals of the bands above, so the rows come out
    // final and are stored.
    const auto run = [&](size_t band, bool store) {
      static thread_local Tile in;
      const uint32_t first = static_cast<uint32_t>(band) * kBand, rows = std::min(kBand, a.height - first);
      in.resize(a.sourceX, a.sourceY + first, a.width, rows);
      // The second pass has to read again, because the sums overwrite the tile's rows and a thread
      // reuses its tile for other bands.
      in.read(j.source, j.edgeMode);
      auto& columns = bands[band].columns;
      columns.resize(size_t{4} * a.width);
      for (uint32_t y = 0; y < rows; y++) {
        for (int k = 0; k < 4; k++) {
          // Each pixel becomes the sum of all pixels above and to the left, itself included: rows
          // 1 2 and 3 4 become 1 3 and 4 10. The totals are kept in double and rounded only when
          // written to the row, so rounding errors don't pile up in float.
          double along = 0;
          float* row = in.at(k, y);
          for (uint32_t x = 0; x < a.width; x++)
            row[x] = static_cast<float>(columns[size_t{1} * k * a.width + x] += along += row[x]);
        }
        if (store)
          quarnTextureFunctions().storeRow(j.destination, 0, a.x, a.y + first + y, a.width, in.at(0, y),
                                           static_cast<long>(in.plane()));
      }
    };
    // All bands must be finished before the loop below reads their columns.
    work::forEach(bands.size(), std::thread::hardware_concurrency(), [&](size_t i) { run(i, false); });
    std::vector<double> above(size_t{4} * a.width);
    for (auto& band : bands) {
      for (size_t i = 0; i < above.size(); i++) {
        // Saved before it is overwritten. Bands with own totals of 5, 7 and 2 in a column end up
        // with 0, 5 and 12.
        const double own = band.columns[i];
        band.columns[i] = above[i];
        above[i] += own;
      }
    }
    work::forEach(bands.size(), std::thread::hardware_concurrency(), [&](size_t i) { run(i, true); });
  };
}
