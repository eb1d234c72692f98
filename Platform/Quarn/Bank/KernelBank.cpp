// The base classes of the kernel bank, and its kernels with small neighbourhoods: convolution, median and thresholds.
#include "Quarn/KernelBank.h"

#include <cstring>

#include "Quarn/Bank/BankRows.h"
#include "Quarn/Image.h"

using namespace quarn;

// Turns the settings of a kernel into host commands that fill a clipped rectangle of the
// destination. encodeToCommandBuffer describes source and destination as a job, and the work that
// the kernel supplies then fills it. Kernels can be chained: a source behind first_ has no pixels
// of its own, but makes its rows from those of the kernel before it. The kernels here share
// fillByRows, which moves a window of source rows down a tile, and each supplies the function for
// one run of pixels.
BW_CLASS_IMPLEMENT(QKBKernel, BWObject)
BW_CLASS_IMPLEMENT(QKBUnaryImageKernel, QKBKernel)
BW_CLASS_IMPLEMENT(QKBImageConvolution, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageMedian, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageThresholdBinary, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageThresholdBinaryInverse, QKBImageThresholdBinary)

static bool overlap(const qrn_texture& a, const qrn_texture& b) {
  // Compares whole address ranges, padding included, so separate rectangles of one image whose
  // rows interleave count as overlapping; that costs only a copy. std::less orders even pointers
  // into unrelated memory, where a plain < need not.
  return std::less()(a.base, b.base + b.height * b.row) && std::less()(b.base, a.base + a.height * a.row);
}

// Copies the texture's pixels to new memory, and points `t` to it. The memory lives as long as the returned object.
static std::shared_ptr<Storage> moveToCopy(qrn_texture& t) {
  const size_t row = size_t{t.width} * QRNPixelFormatGetInfoForDevice(nullptr, t.format).bytesPerPixel;
  const auto copy = Storage::make(row * t.height);
  if (!copy) throw std::bad_alloc();
  for (long y = 0; y < t.height; y++) std::memcpy(copy->bytes() + y * row, t.base + y * t.row, row);
  t.base = copy->bytes(), t.row = static_cast<long>(row);
  return copy;
}

Source QKBKernel::sourceFor(const QRNTexture& texture) const {
  return {partOf(texture.image()->layout, sourceClip_),
          edgeMode_,
          {.opaque = sourceIsOpaque_, .gray = sourceIsGray_, .curved = sourceHasCurve_},
          static_cast<int64_t>(sourceClip_.origin.x),
          static_cast<int64_t>(sourceClip_.origin.y)};
}

// Follows the chain down to the kernel that reads the stored texture. Each level subtracts the
// same origin, as encodeToCommandBuffer does for the destination, so all share one coordinate
// system. With an origin of 5, an unclipped source begins at -5.
Source QKBUnaryImageKernel::sourceAt(const QRNTexture& texture, QKBOffset origin) const {
  Source s = first_ ? Source{.texture = {.width = width_, .height = height_},
                             .edgeMode = edgeMode(),
                             .left = place_.x,
                             .top = place_.y,
                             .making = first_->making(),
                             .madeOf = std::make_shared<Source>(first_->sourceAt(texture, origin))}
                    : sourceFor(texture);
  s.left -= origin.x, s.top -= origin.y;
  return s;
}

void QKBUnaryImageKernel::encodeToCommandBuffer(const Ref<QRNCommandBuffer>& commands, const Ref<QRNTexture>& source,
                                                const Ref<QRNTexture>& destination) const {
  Work f = work();
  if (!f || !source || !destination) return;
  // The destination's first pixel has the coordinate offset - origin. With an offset of 3 and an
  // origin of 5 this is -2, where an unclipped source, which begins at -5, has its pixel 3.
  Job job{sourceAt(*source, origin_),
          {partOf(destination->image()->layout, clip_),
           offset_.x - origin_.x,
           offset_.y - origin_.y,
           {.gray = destinationIsGray_, .clampsToAlpha = clampsToAlpha_, .curved = destinationHasCurve_}}};
  if (!job.destination.texture.width || !job.destination.texture.height) return;
  // The command holds references to both textures, so their pixels still exist when it runs.
  commands->addHostCommand([job, f = std::move(f), held = std::pair(source, destination)] {
    // If the source overlaps the destination, it is copied first: later pixels would otherwise read results.
    Job j = job;
    // In a chain, only the innermost source has stored pixels that a result could overwrite.
    Source* stored = &j.source;
    while (stored->madeOf) stored = stored->madeOf.get();
    const auto copy = overlap(stored->texture, j.destination.texture) ? moveToCopy(stored->texture) : nullptr;
    f(j);
  });
}

// Fills a tile by calls of f(rows, first, count, out), one for each run of pixels. The neighbourhoods of these pixels,
// `width` × `height` each, begin at column `first` of `rows`.
template <class T, class F>
static void fillByRows(const QKBUnaryImageKernel::Job& j, const Tile& tile, uint32_t width, uint32_t height,
                       const F& f) {
  constexpr uint32_t kRun = kRunLength * sizeof(float) / sizeof(T);
  // The window starts width / 2 pixels left of the tile, so its column x is where the
  // neighbourhood of the tile's pixel x begins. A tile of 64 pixels with a width of 5 needs 68
  // columns.
  auto window = windowOver<T>(j.source, tile.x - width / 2, tile.width + width - 1, height);
  const Rows<T> out(kRun, 1);
  for (int64_t y = tile.y; y < tile.bottom(); y++) {
    T* const* rows = window.at(y - height / 2);
    tile.eachRun(kRun, [&](uint32_t x, uint32_t count) {
      j.source.expect(tile.x + x, y + height / 2 + 2, count);
      f(rows, x, count, out[0]);
      j.destination.write(tile.x + x, y, count, out[0]);
    });
  }
}
template <class F>
static QKBUnaryImageKernel::Work byRows(uint32_t width, uint32_t height, F f) {
  return [=](const QKBUnaryImageKernel::Job& j) {
    eachTile(j.destination, kTileWidth, kTileHeight, [&](const Tile& t) { fillByRows<float>(j, t, width, height, f); });
  };
}

template <class F>
static RowMaking makingByRows(uint32_t width, uint32_t height, F f) {
  return [=](const Source& source, int64_t x, uint32_t count) -> RowMaker {
    const auto read = [read = Reader<>(source, x - width / 2, count + width - 1)](int64_t y, float* row) {
      read.ahead(y, row);
    };
    // The returned maker has to keep the window after this call ends, and copies of the maker
    // share it.
    const auto window = std::make_shared<Window<float, decltype(read)>>(count + width - 1, height, read);
    return [=](int64_t y, float* row) { f(window->at(y - height / 2), 0, count, row); };
  };
}

Ref<QKBImageConvolution> QKBImageConvolution::withDevice(const Ref<QRNDevice>& device, uint64_t width, uint64_t height,
                                                         const float* weights) {
  // An odd size has a middle pixel, which gets the result. Zero counts as even and fails too.
  const auto fits = [](uint64_t size) { return size % 2 && size <= kBankMostTaps; };
  if (!device || !fits(width) || !fits(height) || !weights) return nullptr;
  auto k = make<QKBImageConvolution>();
  k->width_ = static_cast<uint32_t>(width), k->height_ = static_cast<uint32_t>(height);
  k->weights_.assign(weights, weights + width * height);
  return k;
}
// Both work() and making() use this, so a convolution computes the same sums whether it fills a
// destination or feeds another kernel. The return type is deduced, so this must be defined before
// them.
auto QKBImageConvolution::weighing() const {
  return
      [w = width_, h = height_, weights = weights_, bias = bias_](auto rows, uint32_t x, uint32_t count, float* out) {
        bankFunctions().weigh(rows, x, w, h, weights.data(), bias, count, out);
      };
}
QKBUnaryImageKernel::Work QKBImageConvolution::work() const { return byRows(width_, height_, weighing()); }
RowMaking QKBImageConvolution::making() const { return makingByRows(width_, height_, weighing()); }

Ref<QKBImageMedian> QKBImageMedian::withDevice(const Ref<QRNDevice>& device, uint64_t diameter) {
  // An odd diameter gives an odd number of values, so one is in the middle: the fifth of 9 for a
  // diameter of 3.
  if (!device || diameter < minKernelDiameter() || diameter > maxKernelDiameter() || diameter % 2 == 0) return nullptr;
  auto k = make<QKBImageMedian>();
  k->diameter_ = static_cast<uint32_t>(diameter);
  return k;
}
QKBUnaryImageKernel::Work QKBImageMedian::work() const {
  return [d = diameter_](const Job& j) {
    eachTileToCompare(j.source, j.destination, kTileWidth, kTileHeight / 2, d / 2, d / 2,
                      [&]<class T>(const Tile& tile) {
                        fillByRows<T>(j, tile, d, d, [d](auto rows, uint32_t x, uint32_t count, T* out) {
                          rowFunctions<T>().median(rows, x, d, count, out);
                        });
                      });
  };
}

Ref<QKBImageThresholdBinary> QKBImageThresholdBinary::withDevice(const Ref<QRNDevice>& device, float threshold,
                                                                 float maximum) {
  if (!device) return nullptr;
  auto k = make<QKBImageThresholdBinary>();
  k->threshold_ = threshold, k->above_ = maximum;
  return k;
}
Ref<QKBImageThresholdBinaryInverse> QKBImageThresholdBinaryInverse::withDevice(const Ref<QRNDevice>& device,
                                                                               float threshold, float maximum) {
  if (!device) return nullptr;
  auto k = make<QKBImageThresholdBinaryInverse>();
  // The maximum goes to below_ instead of above_; the inherited work() does the rest.
  k->threshold_ = threshold, k->below_ = maximum;
  return k;
}
QKBUnaryImageKernel::Work QKBImageThresholdBinary::work() const {
  return byRows(
      1, 1, [limit = threshold_, above = above_, below = below_](auto rows, uint32_t x, uint32_t count, float* out) {
        // The neighbourhood is a single pixel, so rows[0] is its own row, with 4 floats for each
        // pixel.
        bankFunctions().threshold(rows[0] + 4 * x, count, limit, above, below, out);
      });
}
