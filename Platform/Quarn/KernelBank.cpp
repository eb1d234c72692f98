/*
 * Runs image filters on the processor, as host commands in a command buffer. withDevice() checks
 * the arguments and returns null if they are unusable. work() packs a kernel's settings into a
 * function, which encodeToCommandBuffer() stores in the command together with the textures. When
 * the command runs, that function goes through the area in tiles of four separate components.
 * Convolution, median and threshold compute each output row through byRows(), while the mean,
 * maximum and minimum share aroundEach(), which uses its input tiles as working memory and
 * overwrites them.
 */
#include "Quarn/KernelBank.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Quarn/Image.h"
#include "Quarn/Tile.h"

using namespace quarn;
using Join = QuarnBankFunctions::Join;
using Work = std::function<void(const QKBUnaryImageKernel::Job&)>;

BW_CLASS_IMPLEMENT(QKBUnaryImageKernel, BWObject)
BW_CLASS_IMPLEMENT(QKBImageConvolution, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageBox, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageMedian, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageAreaMax, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageAreaMin, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageThresholdBinary, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageThresholdBinaryInverse, QKBImageThresholdBinary)

void QKBUnaryImageKernel::encodeToCommandBuffer(const Ref<QRNCommandBuffer>& commands, const Ref<QRNTexture>& source,
                                                const Ref<QRNTexture>& destination) const {
  // The settings are read now, not when the command runs, so later changes to the kernel don't
  // affect a command that is already encoded. Without work or one of the textures, nothing is
  // encoded.
  Work f = work();
  if (!f || !source || !destination) return;
  commands->addHostCommand([=, f = std::move(f), clip = clip_, offset = offset_, mode = edgeMode_] {
    qrn_texture from = source->image()->layout;
    const qrn_texture& to = destination->image()->layout;
    Area area = covered(to, clip);
    area.sourceX = offset.x, area.sourceY = offset.y;
    if (!area.width || !area.height) return;
    // What still reads the pixels around must not find new ones there.
    std::shared_ptr<Storage> copy;
    if (from.base == to.base) {
      const size_t size = size_t{1} * from.height * static_cast<size_t>(from.row);
      if (!(copy = Storage::make(size))) return;
      for (size_t y = 0; y < from.height; y++)
        std::memcpy(copy->bytes() + y * from.row, from.base + y * from.row,
                    size_t{1} * from.width * QRNPixelFormatGetInfoForDevice(nullptr, from.format).bytesPerPixel);
      // The copy has the same distance between rows as the original, so the layout needs only a
      // new base. `copy` must live until f returns, since the base points into it.
      from.base = copy->bytes();
    }
    f({from, to, area, mode});
  });
}

namespace {

constexpr uint64_t kLargest = 4096;  // width or height of what lies around a pixel
// The limit also keeps width * height within 2^24, so neither the product nor the casts to 32 bits
// can overflow.
bool isSize(uint64_t width, uint64_t height) { return width && height && width <= kLargest && height <= kLargest; }

// Calls f(input row, output row) for each row of each component.
template <class F>
Work byRows(uint32_t width, uint32_t height, F f) {
  // The function captures copies, because it runs long after byRows() has returned. Row y of the
  // input tile is the first of the rows around output row y, as the input has the margins in
  // addition.
  return [=](const QKBUnaryImageKernel::Job& j) {
    eachTile(j.source, j.destination, j.area, marginsFor(width, height), j.edgeMode, [&](Tile& in, Tile& out) {
      for (int k = 0; k < 4; k++)
        for (uint32_t y = 0; y < out.height; y++) f(in.at(k, y), in.row, out.width, out.at(k, y));
    });
  };
}

// Some columns or a row of a tile: few enough to stay near the processor while they are gone over several times.
struct Strip {
  // `row` is the distance between the starts of two rows, counted in floats. It can be larger than
  // `width`, since a strip may be a part of a tile.
  float* first;
  uint32_t width, height, row;
};

// Joins each number with the size - 1 that follow it to the right or below, in as many steps as the size has digits:
// each number comes to stand for 2, 4, 8… of them.
void joinAlong(Join how, const Strip& s, uint32_t size, bool down, std::vector<float>& sums) {
  const auto& f = bankFunctions();
  const uint32_t length = down ? s.height : s.width;
  const size_t step = down ? s.row : 1;
  // to[i] becomes the join of itself and from[i + shift].
  const auto join = [&](float* to, size_t row, uint32_t shift) {
    // No number has a partner that far away. Numbers near the end therefore stand for fewer than
    // `size` numbers, and callers must not use them as results.
    if (shift >= length) return;
    const uint32_t rows = down ? length - shift : s.height, count = down ? s.width : length - shift;
    // `to` may be the strip itself. Going from the first row down, each row is read before this
    // step changes it, because its partner lies further on.
    for (size_t y = 0; y < rows; y++)
      f.join(how, to + y * row, s.first + y * s.row + shift * step, count, to + y * row);
  };
  if (how != Join::Sum) {  // these may see a number twice
    // For size 5 the shifts are 1, 2 and 1, after which each number stands for 2, 4 and 5. The
    // last step joins numbers 0 to 3 with 1 to 4. The overlap does no harm to a minimum or
    // maximum.
    for (uint32_t reach = 1, shift; reach < size; reach += shift)
      join(s.first, s.row, shift = std::min(reach, size - reach));
    return;
  }
  sums.assign(size_t{1} * s.height * s.width, 0.f);
  // A sum must take each number once, so it is put together from the binary digits of the size.
  // For size 5, `sums` first takes the number itself. The strip is then doubled to sums of 2 and
  // of 4, and the sum of 4 is added from one place further on: 0, then 1 to 4. `taken` is the
  // count of numbers covered so far, and thus the next shift.
  for (uint32_t reach = 1, taken = 0; reach <= size; reach *= 2) {
    if (size & reach) {
      join(sums.data(), s.width, taken);
      taken += reach;
    }
    if (2 * reach <= size) join(s.first, s.row, reach);
  }
  // Rows lie close together in `sums`, but `row` floats apart in the strip.
  for (size_t y = 0; y < s.height; y++) std::copy_n(&sums[y * s.width], s.width, s.first + y * s.row);
}

Work aroundEach(Join how, uint64_t width, uint64_t height) {
  return [=, w = static_cast<uint32_t>(width), h = static_cast<uint32_t>(height)](const QKBUnaryImageKernel::Job& j) {
    // The sum over the rectangle becomes a mean. The product is at most 2^24, which a float holds
    // exactly.
    const float scale = how == Join::Sum ? 1.f / (static_cast<float>(w) * static_cast<float>(h)) : 1;
    eachTile(j.source, j.destination, j.area, marginsFor(w, h), j.edgeMode, [&](Tile& in, Tile& out) {
      // Each thread keeps its own buffer, so that tiles can be processed at the same time and the
      // memory is used again for the next strip.
      static thread_local std::vector<float> sums;
      for (int k = 0; k < 4; k++) {
        // The columns of the margins are joined as well, because the rows need them afterwards. A
        // width of 150 gives strips of 64, 64 and 22 columns.
        for (uint32_t x = 0; x < in.width; x += 64)
          joinAlong(how, {in.at(k, 0) + x, std::min(64u, in.width - x), in.height, in.row}, h, true, sums);
        // Each number now stands for h numbers of its column, so joining w of them along the row
        // covers the whole rectangle. The input rows beyond the output's height have already been
        // taken in and need no pass of their own.
        for (uint32_t y = 0; y < out.height; y++) joinAlong(how, {in.at(k, y), in.width, 1, in.row}, w, false, sums);
        for (uint32_t y = 0; y < out.height; y++) {
          const float* from = in.at(k, y);
          float* to = out.at(k, y);
          for (uint32_t x = 0; x < out.width; x++) to[x] = from[x] * scale;
        }
      }
    });
  };
}

}  // namespace

Ref<QKBImageConvolution> QKBImageConvolution::withDevice(const Ref<QRNDevice>& device, uint64_t width, uint64_t height,
                                                         const float* weights) {
  if (!device || !isSize(width, height) || !weights) return nullptr;
  auto k = make<QKBImageConvolution>();
  k->width_ = width, k->height_ = height;
  // The weights are copied, so the caller's array is needed only during this call. It must hold
  // width * height numbers: 15 for 3 by 5.
  k->weights_.assign(weights, weights + width * height);
  return k;
}
Work QKBImageConvolution::work() const {
  const auto w = static_cast<uint32_t>(width_), h = static_cast<uint32_t>(height_);
  // The function gets its own copy of the weights, so that it can run after the kernel is gone.
  return byRows(w, h, [=, weights = weights_, bias = bias_](const float* in, long row, uint32_t count, float* out) {
    bankFunctions().weigh(in, row, count, weights.data(), w, h, out);
    if (bias != 0)
      for (uint32_t x = 0; x < count; x++) out[x] += bias;
  });
}

Ref<QKBImageBox> QKBImageBox::withDevice(const Ref<QRNDevice>& device, uint64_t width, uint64_t height) {
  if (!device || !isSize(width, height)) return nullptr;
  auto k = make<QKBImageBox>();
  k->width_ = width, k->height_ = height;
  return k;
}
Work QKBImageBox::work() const { return aroundEach(Join::Sum, width_, height_); }

Ref<QKBImageAreaMax> QKBImageAreaMax::withDevice(const Ref<QRNDevice>& device, uint64_t width, uint64_t height) {
  if (!device || !isSize(width, height)) return nullptr;
  auto k = make<QKBImageAreaMax>();
  k->width_ = width, k->height_ = height;
  return k;
}
Work QKBImageAreaMax::work() const { return aroundEach(Join::Maximum, width_, height_); }

Ref<QKBImageAreaMin> QKBImageAreaMin::withDevice(const Ref<QRNDevice>& device, uint64_t width, uint64_t height) {
  if (!device || !isSize(width, height)) return nullptr;
  auto k = make<QKBImageAreaMin>();
  k->width_ = width, k->height_ = height;
  return k;
}
Work QKBImageAreaMin::work() const { return aroundEach(Join::Minimum, width_, height_); }

Ref<QKBImageMedian> QKBImageMedian::withDevice(const Ref<QRNDevice>& device, uint64_t diameter) {
  // An even diameter has no pixel in the middle, so 3, 5, 7 and 9 remain.
  if (!device || diameter < minKernelDiameter() || diameter > maxKernelDiameter() || diameter % 2 == 0) return nullptr;
  auto k = make<QKBImageMedian>();
  k->diameter_ = diameter;
  return k;
}
Work QKBImageMedian::work() const {
  const auto d = static_cast<uint32_t>(diameter_);
  return byRows(d, d, [=](const float* in, long row, uint32_t count, float* out) {
    bankFunctions().median(in, row, count, d, out);
  });
}

Ref<QKBImageThresholdBinary> QKBImageThresholdBinary::withDevice(const Ref<QRNDevice>& device, float threshold,
                                                                 float maximum) {
  if (!device) return nullptr;
  auto k = make<QKBImageThresholdBinary>();
  // `below_` keeps its 0, which is what components get that aren't above the threshold.
  k->threshold_ = threshold, k->above_ = maximum;
  return k;
}
Ref<QKBImageThresholdBinaryInverse> QKBImageThresholdBinaryInverse::withDevice(const Ref<QRNDevice>& device,
                                                                               float threshold, float maximum) {
  if (!device) return nullptr;
  auto k = make<QKBImageThresholdBinaryInverse>();
  // Here `above_` keeps its 0 instead. This swap is the whole difference, so the inherited work()
  // serves both classes.
  k->threshold_ = threshold, k->below_ = maximum;
  return k;
}
// Each result depends on a single pixel, hence the size of 1 by 1 and the unused distance between
// rows.
Work QKBImageThresholdBinary::work() const {
  return byRows(
      1, 1, [limit = threshold_, above = above_, below = below_](const float* in, long, uint32_t count, float* out) {
        bankFunctions().threshold(in, count, limit, above, below, out);
      });
}
