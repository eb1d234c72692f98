// Statistics of whole images. Rows are summed in bands of fixed height, so that rounding doesn't depend on the number
// of cores.
#include <array>
#include <limits>
#include <mutex>

#include "Quarn/Bank/BankRows.h"
#include "Quarn/Image.h"
#include "Work/Limits.h"

using namespace quarn;

// Computes means, extremes, moments, histograms and running sums of images. Bands of rows run in
// parallel; their results are kept apart by band or row and joined afterwards, except in the
// histogram, which adds whole numbers under a lock. The statistics go to the destination's first
// row through `put`. If an image comes in several parts, each later part is joined with what is
// there, so the part at the start has to run first. The integral writes a whole image instead, in
// two passes over the bands.
BW_CLASS_IMPLEMENT(QKBImageIntegral, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageStatistics, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageStatisticsMean, QKBImageStatistics)
BW_CLASS_IMPLEMENT(QKBImageStatisticsMinAndMax, QKBImageStatistics)
BW_CLASS_IMPLEMENT(QKBImageStatisticsMoments, QKBImageStatistics)
BW_CLASS_IMPLEMENT(QKBImageStatisticsColumnMeans, QKBImageStatistics)
BW_CLASS_IMPLEMENT(QKBImageStatisticsRowMeans, QKBImageStatistics)
BW_CLASS_IMPLEMENT(QKBImageHistogram, QKBKernel)

namespace {

constexpr uint32_t kBand = 32;

// The rows from `top` up to, but not including, `bottom`. The index selects a band's slot in the
// results. Bands made for a single row have 0 there, as the functions that get them don't use it.
struct Band {
  size_t index;
  uint32_t top, bottom;
};
// Rounds up: 70 rows make three bands, the last with rows 64 to 69.
size_t bandCount(const qrn_texture& t) { return (t.height + kBand - 1) / kBand; }
// f runs for several bands at once, so it must write only to what belongs to its band, or take a
// lock.
template <class F>
void eachBand(const qrn_texture& t, const F& f) {
  work::forEach(bandCount(t), work::processorCount(), [&](size_t i) {
    const uint32_t top = static_cast<uint32_t>(i) * kBand;
    f(Band{i, top, std::min(top + kBand, t.height)});
  });
}

// Calls f(pixels, count) for the band's pixels, a run at a time.
template <class F>
void eachRun(const Source& s, const Band& band, const F& f) {
  const Rows run(kTileWidth, 1);
  for (uint32_t y = band.top; y < band.bottom; y++)
    for (uint32_t x = 0; x < s.texture.width; x += kTileWidth) {
      const uint32_t count = std::min(kTileWidth, s.texture.width - x);
      prefetch(s.texture, x, y + 1, count);
      bankFunctions().load(s.texture, x, y, count, s.coding, run[0]);
      f(run[0], count);
    }
}

bool isBlueFirst(const qrn_texture& t) {
  return t.format == QRNPixelFormatBGRA8Unorm || t.format == QRNPixelFormatBGRA8Unorm_sRGB;
}
const uint8_t* bytesOf(const qrn_texture& t, uint32_t y) { return t.base + y * t.row; }

using Sums = std::array<double, 4>;
Sums sumOf(const Source& s, const Band& band) {
  Sums sums{};
  // Values that need decoding are summed after loading. Other bytes are summed as stored and
  // divided by 255 once at the end.
  if (!isBytes(s.texture) || hasCurve(s.texture, s.coding)) {
    eachRun(s, band, [&](const float* pixels, uint32_t count) { bankFunctions().sum(pixels, count, sums.data()); });
    return sums;
  }
  for (uint32_t y = band.top; y < band.bottom; y++)
    bankFunctions().sumBytes(bytesOf(s.texture, y), s.texture.width, sums.data());
  for (double& sum : sums) sum /= 255;
  if (isBlueFirst(s.texture)) std::swap(sums[0], sums[2]);
  // Replaces the sum of the stored alpha: each pixel counts as 1, so 100 columns and 32 rows give
  // 3200. This has to follow the division by 255.
  if (s.coding.opaque) sums[3] = static_cast<double>(s.texture.width) * (band.bottom - band.top);
  return sums;
}

// Calls f(x, sums, count) with the sums down the band's columns, a run of them at a time; and before that
// g(y, pixels, count) with each row of the run.
template <class F, class G>
void sumColumns(const Source& s, const Band& band, const F& f, const G& g) {
  const Rows rows(kTileWidth, 2);
  for (uint32_t x = 0; x < s.texture.width; x += kTileWidth) {
    const uint32_t count = std::min(kTileWidth, s.texture.width - x);
    for (uint32_t y = band.top; y < band.bottom; y++) {
      // The first row goes straight to rows[0] and begins the sums; later rows go to rows[1] and
      // are added. g gets each row before that, as the first row's memory turns into the sums.
      float* pixels = rows[y > band.top];
      prefetch(s.texture, x, y + 1, count);
      bankFunctions().load(s.texture, x, y, count, s.coding, pixels);
      g(y, pixels, count);
      if (y > band.top) bankFunctions().join(QuarnBankJoin::Sum, rows[0], pixels, count, rows[0]);
    }
    f(x, rows[0], count);
  }
}

// Counts the byte values of each component. Incrementing a counter that was written just before is slow, and
// neighbouring pixels are often equal: so these use different tables.
struct ByteCounts {
  static constexpr uint32_t kTables = 4;
  uint32_t counts[kTables][4][256 + 16] = {};

  // With three places alpha isn't counted, and the caller has to add it. Pixels left over after
  // the groups of four go to the first table.
  template <uint32_t Places>
  void add(const uint8_t* pixels, uint32_t count) {
    const auto one = [&](uint32_t table, const uint8_t* pixel) {
      for (uint32_t k = 0; k < Places; k++) counts[table][k][pixel[k]]++;
    };
    for (; count >= kTables; count -= kTables)
      for (uint32_t table = 0; table < kTables; table++, pixels += 4) one(table, pixels);
    for (; count; count--, pixels += 4) one(0, pixels);
  }
  uint32_t of(uint32_t place, uint32_t byte) const {
    uint32_t all = 0;
    for (const auto& table : counts) all += table[place][byte];
    return all;
  }
};

// The histogram bin of each byte value, for each component.
using BytePlaces = std::array<std::array<uint32_t, 4>, 256>;
// Sends a ramp of all byte values through `load`, so that each gets the bin of its decoded value.
// The result is in the order red, green, blue, alpha even if the source has blue first.
BytePlaces placesOfBytes(const Source& s, const QKBImageHistogramInfo& info) {
  const uint32_t format = hasCurve(s.texture, s.coding) ? QRNPixelFormatRGBA8Unorm_sRGB : QRNPixelFormatRGBA8Unorm;
  uint8_t ramp[4 * 256];
  for (uint32_t i = 0; i < sizeof ramp; i++) ramp[i] = static_cast<uint8_t>(i / 4);
  const Rows values(256, 1);
  bankFunctions().load({ramp, 256, 1, 1, format, sizeof ramp, 0}, 0, 0, 256, {}, values[0]);
  const auto bins = static_cast<float>(info.numberOfHistogramEntries);
  BytePlaces places;
  for (uint32_t i = 0; i < sizeof ramp; i++) {
    const float low = info.minPixelValue[i % 4],
                bin = (values[0][i] - low) * (bins / (info.maxPixelValue[i % 4] - low));
    // With 256 bins from 0 to 1, byte 128 gives 128.5 and thus bin 128, while byte 255 gives 256
    // and is cut to 255. NaN, which an empty range can give, fails the comparison and goes to bin
    // 0. The components' bins follow each other, so bin 3 of green is at 259.
    places[i / 4][i % 4] =
        i % 4 * static_cast<uint32_t>(bins) + static_cast<uint32_t>(std::min(bin > 0 ? bin : 0, bins - 1));
  }
  return places;
}

// Counts rows by their stored bytes. If a row isn't opaque and the curve applies to colours divided by alpha, single
// bytes don't determine the colours: then other(band) must count that row.
template <class F>
void countBytes(const Source& s, const Band& band, const BytePlaces& places, uint32_t* counts, const F& other) {
  ByteCounts bytes;
  for (uint32_t y = band.top; y < band.bottom; y++) {
    const uint8_t* row = bytesOf(s.texture, y);
    // Alpha is 255 in the whole row or is taken as such, so the row's width is added to that one
    // counter.
    if (s.coding.opaque || bankFunctions().isOpaque(row, s.texture.width))
      bytes.add<3>(row, s.texture.width), bytes.counts[0][3][255] += s.texture.width;
    else if (s.coding.curved)
      other(Band{0, y, y + 1});
    else
      bytes.add<4>(row, s.texture.width);
  }
  // Bytes are turned into bins only here, with 1024 additions per band. If blue is first, red is
  // taken from place 2 and blue from place 0; green and alpha keep theirs.
  for (uint32_t k = 0; k < 4; k++)
    for (uint32_t byte = 0; byte < 256; byte++)
      counts[places[byte][k]] += bytes.of(isBlueFirst(s.texture) && k % 2 == 0 ? 2 - k : k, byte);
}

using Part = QKBImageStatistics::Part;
// A size of 0 stands for an image that is the source alone.
double widthOfAll(const Part& p, const qrn_texture& t) { return p.width > 0 ? p.width : t.width; }
double heightOfAll(const Part& p, const qrn_texture& t) { return p.height > 0 ? p.height : t.height; }

// Writes pixels to the destination's first row, from `place` on. If this isn't the first part of an image, they are
// joined with what earlier parts have written there.
void put(const Destination& d, double place, uint32_t count, const float* pixels, bool isFirst,
         QuarnBankJoin join = QuarnBankJoin::Sum) {
  if (place >= d.texture.width) return;
  const auto x = static_cast<uint32_t>(place);
  // Results beyond the right edge are dropped: a destination one pixel wide gets the minimum, but
  // not the maximum.
  count = std::min(count, d.texture.width - x);
  const Rows rows(count, 2);
  std::copy_n(pixels, size_t{4} * count, rows[0]);
  if (!isFirst) {
    // `load` counts from the texture's first pixel, whereas `write` takes positions in the image;
    // hence d.left and d.top below.
    bankFunctions().load(d.texture, x, 0, count, {}, rows[1]);
    bankFunctions().join(join, rows[0], rows[1], count, rows[0]);
  }
  d.write(d.left + x, d.top, count, rows[0]);
}

// Writes sums / pixels. `pixels` is the number of pixels that each sum covers in all parts of the image together.
void putMeans(const Destination& d, double place, const std::vector<double>& sums, double pixels, bool isFirst) {
  std::vector<float> means(sums.size());
  // Dividing by the size of the whole image lets the parts simply add up: two halves of 5000
  // pixels each divide by 10000. The lower limit of 1 avoids a division by 0.
  for (size_t i = 0; i < sums.size(); i++) means[i] = static_cast<float>(sums[i] / std::max(pixels, 1.0));
  put(d, place, static_cast<uint32_t>(means.size() / 4), means.data(), isFirst);
}

}  // namespace

Ref<QKBImageStatisticsMean> QKBImageStatisticsMean::withDevice(const Ref<QRNDevice>& device) {
  return device ? make<QKBImageStatisticsMean>() : nullptr;
}
QKBUnaryImageKernel::Work QKBImageStatisticsMean::work() const {
  return [part = part_](const Job& j) {
    const qrn_texture& t = j.source.texture;
    std::vector<Sums> bands(bandCount(t));
    // Each band has its own element, so no lock is needed, and the loop below adds them in a fixed
    // order.
    eachBand(t, [&](const Band& band) { bands[band.index] = sumOf(j.source, band); });
    std::vector<double> sums(4);
    for (const Sums& band : bands)
      for (size_t k = 0; k < 4; k++) sums[k] += band[k];
    putMeans(j.destination, 0, sums, widthOfAll(part, t) * heightOfAll(part, t), part.x + part.y == 0);
  };
}

Ref<QKBImageStatisticsMinAndMax> QKBImageStatisticsMinAndMax::withDevice(const Ref<QRNDevice>& device) {
  return device ? make<QKBImageStatisticsMinAndMax>() : nullptr;
}
QKBUnaryImageKernel::Work QKBImageStatisticsMinAndMax::work() const {
  return [isFirst = part_.x + part_.y == 0](const Job& j) {
    constexpr float kEnd = std::numeric_limits<float>::infinity();
    struct Extremes {
      // Every finite value lies between these, so the first one becomes both least and most.
      float least[4] = {kEnd, kEnd, kEnd, kEnd}, most[4] = {-kEnd, -kEnd, -kEnd, -kEnd};
    } all;
    std::vector<Extremes> bands(bandCount(j.source.texture));
    eachBand(j.source.texture, [&](const Band& band) {
      Extremes& e = bands[band.index];
      eachRun(j.source, band,
              [&](const float* pixels, uint32_t n) { bankFunctions().extremes(pixels, n, e.least, e.most); });
    });
    for (const Extremes& e : bands)
      for (int k = 0; k < 4; k++)
        all.least[k] = std::min(all.least[k], e.least[k]), all.most[k] = std::max(all.most[k], e.most[k]);
    // The least values go to pixel 0 and the greatest to pixel 1. Each needs its own join with the
    // earlier parts.
    put(j.destination, 0, 1, all.least, isFirst, QuarnBankJoin::Minimum);
    put(j.destination, 1, 1, all.most, isFirst, QuarnBankJoin::Maximum);
  };
}

Ref<QKBImageStatisticsMoments> QKBImageStatisticsMoments::withDevice(const Ref<QRNDevice>& device, bool yFromLastRow) {
  if (!device) return nullptr;
  auto k = make<QKBImageStatisticsMoments>();
  k->yFromLastRow_ = yFromLastRow;
  return k;
}
QKBUnaryImageKernel::Work QKBImageStatisticsMoments::work() const {
  return [fromLast = yFromLastRow_, part = part_](const Job& j) {
    const qrn_texture& t = j.source.texture;
    struct Moments {
      double x = 0, y = 0, weight = 0;
    } all;
    std::vector<Moments> bands(bandCount(t));
    eachBand(t, [&](const Band& band) {
      Moments m;
      const auto columns = [&](uint32_t first, const float* sums, uint32_t count) {
        // The first component is the weight. Positions are those of pixel centres, so the first
        // column is at 0.5. As x is the same all down a column, the column's sum is enough.
        for (uint32_t i = 0; i < count; i++) m.x += (part.x + first + i + 0.5) * sums[4 * i], m.weight += sums[4 * i];
      };
      sumColumns(j.source, band, columns, [&](uint32_t y, const float* pixels, uint32_t count) {
        Sums row{};
        bankFunctions().sum(pixels, count, row.data());
        // y is the same along a row, so the row's sum is enough. Counted from the last of 10 rows,
        // row 9 is at 0.5 and row 0 at 9.5.
        m.y += (part.y + (fromLast ? t.height - 0.5 - y : y + 0.5)) * row[0];
      });
      bands[band.index] = m;
    });
    for (const Moments& m : bands) all.x += m.x, all.y += m.y, all.weight += m.weight;
    const double width = widthOfAll(part, t), height = heightOfAll(part, t);
    // Positions become fractions of the image's size before all is divided by the number of
    // pixels. The first two components divided by the third therefore give the weighted mean
    // position as fractions.
    putMeans(j.destination, 0, {all.x / width, all.y / height, all.weight, all.weight}, width * height,
             part.x + part.y == 0);
  };
}

Ref<QKBImageStatisticsColumnMeans> QKBImageStatisticsColumnMeans::withDevice(const Ref<QRNDevice>& device) {
  return device ? make<QKBImageStatisticsColumnMeans>() : nullptr;
}
QKBUnaryImageKernel::Work QKBImageStatisticsColumnMeans::work() const {
  return [part = part_](const Job& j) {
    const qrn_texture& t = j.source.texture;
    // One row of sums per band, so bands never write to the same memory.
    const Rows bands(t.width, static_cast<uint32_t>(bandCount(t)));
    eachBand(t, [&](const Band& band) {
      const auto keep = [&](uint32_t x, const float* sums, uint32_t count) {
        std::copy_n(sums, 4 * count, bands[band.index] + 4 * x);
      };
      sumColumns(j.source, band, keep, [](auto...) {});
    });
    std::vector<double> sums(size_t{4} * t.width);
    for (size_t band = 0; band < bandCount(t); band++)
      for (size_t i = 0; i < sums.size(); i++) sums[i] += bands[band][i];
    // Parts side by side fill different columns. So a part is the first for its columns if it is
    // at the top, whatever its x.
    putMeans(j.destination, part.x, sums, heightOfAll(part, t), part.y == 0);
  };
}

Ref<QKBImageStatisticsRowMeans> QKBImageStatisticsRowMeans::withDevice(const Ref<QRNDevice>& device,
                                                                       bool lastRowFirst) {
  if (!device) return nullptr;
  auto k = make<QKBImageStatisticsRowMeans>();
  k->lastRowFirst_ = lastRowFirst;
  return k;
}
QKBUnaryImageKernel::Work QKBImageStatisticsRowMeans::work() const {
  return [reversed = lastRowFirst_, part = part_](const Job& j) {
    const qrn_texture& t = j.source.texture;
    std::vector<double> sums(size_t{4} * t.height);
    eachBand(t, [&](const Band& band) {
      // A band of one row makes sumOf return that row's sums. Reversed, row 0 of 10 goes to place
      // 9.
      for (uint32_t y = band.top; y < band.bottom; y++)
        std::ranges::copy(sumOf(j.source, {0, y, y + 1}), &sums[size_t{4} * (reversed ? t.height - 1 - y : y)]);
    });
    // The means of the rows lie side by side, so the part's y is the place to write to, and parts
    // further right add to the same pixels.
    putMeans(j.destination, part.y, sums, widthOfAll(part, t), part.x == 0);
  };
}

Ref<QKBImageHistogram> QKBImageHistogram::withDevice(const Ref<QRNDevice>& device, const QKBImageHistogramInfo& info) {
  // Numbers of bins up to this limit are exact as floats, which the computation of bins uses.
  if (!device || !info.numberOfHistogramEntries || info.numberOfHistogramEntries > 1 << 20) return nullptr;
  auto h = make<QKBImageHistogram>();
  h->info_ = info;
  return h;
}
// The format has no influence: 256 bins without alpha take 256 * 3 * 4 = 3072 bytes.
uint64_t QKBImageHistogram::histogramSizeForSourceFormat(uint32_t) const {
  return info_.numberOfHistogramEntries * (info_.histogramForAlpha ? 4 : 3) * sizeof(uint32_t);
}
void QKBImageHistogram::encodeToCommandBuffer(const Ref<QRNCommandBuffer>& commands, const Ref<QRNTexture>& texture,
                                              const Ref<QRNBuffer>& histogram, uint64_t offset) const {
  const uint64_t size = histogramSizeForSourceFormat(0);
  // An offset past the end is ruled out first, as the subtraction would wrap around. In all these
  // cases no command is added and the buffer stays as it is.
  if (!texture || offset % sizeof(uint32_t) || offset > histogram->length() || histogram->length() - offset < size)
    return;
  // The command has its own copies of the settings and doesn't refer to the kernel when it runs.
  commands->addHostCommand([texture, histogram, offset, size, info = info_, source = sourceFor(*texture)] {
    auto* all = reinterpret_cast<uint32_t*>(static_cast<char*>(histogram->contents()) + offset);
    std::fill_n(all, size / sizeof(uint32_t), 0u);
    const auto bins = static_cast<uint32_t>(info.numberOfHistogramEntries);
    const bool bytes = isBytes(source.texture);
    const BytePlaces places = bytes ? placesOfBytes(source, info) : BytePlaces();
    std::mutex lock;
    eachBand(source.texture, [&](const Band& band) {
      // There is room for alpha even if it isn't wanted, because countBytes counts it regardless.
      // Its bins come last, so the final loop just stops before them.
      std::vector<uint32_t> counts(4 * bins);
      const auto countFloats = [&](const Band& rows) {
        eachRun(source, rows, [&](const float* pixels, uint32_t n) {
          bankFunctions().bin(pixels, n, info.minPixelValue, info.maxPixelValue, bins, counts.data());
        });
      };
      bytes ? countBytes(source, band, places, counts.data(), countFloats) : countFloats(band);
      const std::lock_guard guard(lock);
      for (size_t i = 0; i < size / sizeof(uint32_t); i++) all[i] += counts[i];
    });
  });
}

Ref<QKBImageIntegral> QKBImageIntegral::withDevice(const Ref<QRNDevice>& device) {
  return device ? make<QKBImageIntegral>() : nullptr;
}
// Two passes: the first finds what each band adds to the rows below it, the second computes the rows, beginning with
// the totals of the bands above.
QKBUnaryImageKernel::Work QKBImageIntegral::work() const {
  return [](const Job& j) {
    const Destination& d = j.destination;
    const size_t numbers = size_t{4} * d.texture.width;
    // For each band and column: the sum of the band's pixels up to that column.
    const auto memory = Storage::make(bandCount(d.texture) * numbers * sizeof(double));
    if (!memory) throw std::bad_alloc();
    const auto columnsOf = [&](size_t band) { return reinterpret_cast<double*>(memory->bytes()) + band * numbers; };
    const auto run = [&](const Band& band, bool store) {
      const Reader<> read(j.source, d.left, d.texture.width);
      const Rows rows(d.texture.width, 1);
      float* row = rows[0];
      double* columns = columnsOf(band.index);
      // Bands count rows from the destination's top, while reading and writing take positions in
      // the image.
      for (int64_t y = d.top + band.top; y < d.top + band.bottom; y++) {
        read(y, row);
        double along[4] = {};
        // `along` is the row's sum up to and including this pixel; `columns` adds the rows above.
        // The rows 1 2 and 3 4 become 1 3 and 4 10.
        for (size_t x = 0; x < numbers; x += 4)
          for (size_t k = 0; k < 4; k++) row[x + k] = static_cast<float>(columns[x + k] += along[k] += row[x + k]);
        if (store) d.write(d.left, y, d.texture.width, row);
      }
    };
    eachBand(d.texture, [&](const Band& band) { run(band, false); });
    // Exchanges each band's total for that of the bands above it: 5, 7 and 2 become 0, 5 and 12.
    // With these as starting values the bands of the second pass don't depend on each other.
    std::vector<double> above(numbers);
    for (size_t band = 0; band < bandCount(d.texture); band++)
      for (size_t i = 0; i < numbers; i++) above[i] += std::exchange(columnsOf(band)[i], above[i]);
    eachBand(d.texture, [&](const Band& band) { run(band, true); });
  };
}
