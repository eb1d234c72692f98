/*
 * Paints over a white pupil in a copy of its planes. `whiteEyeCancellation` casts rays from the
 * middle of the region to find dark points, and fills the rays with their colours. It then blends
 * a dark, noisy level into the luma and grey into the chroma, as far as the alpha allows. The
 * catch-light goes on last, so that the darkening doesn't cover it.
 */
#include "redeye/point-engine/white-cancel.h"

#include "core/seeded-random.h"
#include "redeye/bitmap/lookup.h"
#include "redeye/point-engine/rays.h"

namespace VL::RedEye::PointEngine {
namespace {

// Divides by 256, so an alpha of 255 stops just short of the goal: from 200 to 0 it gives 1.
int32_t mixed(int32_t from, int32_t to, int32_t alpha) { return from + (((to - from) * alpha + 128) >> 8); }

struct Mass {
  int32_t pixels = 0;
  IPoint center;
};
Mass massOf(const Bitmap& alpha) {
  double sum = 0, columns = 0, rows = 0;
  for (int32_t y = 0; y < alpha.height; y++)
    for (int32_t x = 0; x < alpha.width; x++) {
      const double a = alpha.at(x, y);
      sum += a, columns += a * x, rows += a * y;
    }
  // Alpha is the weight, so two half-transparent pixels count as one.
  return {roundToInt(sum / 255), {roundToInt(columns / sum), roundToInt(rows / sum)}};
}

// Fills the pixels along each ray with the colour of the ray's darkest point.
void fillDark(Planes& mended, const Planes& planes, const std::vector<Ray>& rays) {
  for (const Ray& ray : rays) {
    const auto [cb, cr] = bilinearCbCrLookup(planes.chroma, ray.extremeAt.x / 2, ray.extremeAt.y / 2);
    for (int32_t i = 0; i < ray.steps; i++) {
      const IPoint p = nearestPixel(ray.at(i)), half = nearestPixel(ray.at(i) / 2);
      mended.luma.at(p.x, p.y) = uint8_t(ray.extreme);
      // Halves can round past the edge of the chroma: column 99 gives 49.5, which may become 50 in
      // a plane of 50 columns.
      if (!mended.chroma.bounds().contains(half.x, half.y)) continue;
      uint8_t* pair = mended.chroma.pixel(half.x, half.y);
      pair[0] = uint8_t(cb), pair[1] = uint8_t(cr);
    }
  }
}

int32_t halfOfDarkest(const std::vector<Ray>& rays) {
  int32_t sum = 0;
  for (const Ray& ray : rays) sum += ray.extreme;
  return (sum / int32_t(rays.size()) + 1) >> 1;
}

void darken(Bitmap& luma, const Bitmap& alpha, int32_t level, float SNR) {
  // The seed is fixed, so that the same repair gets the same noise each time.
  SeededRandom random(75838567);
  const int32_t gain = roundToInt(2 / SNR * 4096);
  for (int32_t y = 0; y < alpha.height; y++)
    for (int32_t x = 0; x < alpha.width; x++) {
      if (alpha.at(x, y) == 0) continue;
      // An SNR of 20 makes the gain 410, and the noise runs from -13 to 13 levels.
      const int32_t noise = ((((random.next() >> 7) & 255) - 128) * gain + 2048) >> 12;
      luma.at(x, y) = clampToByte(mixed(luma.at(x, y), level + noise, alpha.at(x, y)));
    }
}

void decolor(Bitmap& chroma, const Bitmap& alpha) {
  for (int32_t row = 0; row < chroma.height; row++)
    for (int32_t column = 0; column < chroma.width; column++) {
      const int32_t a = (coverageOfBlock(alpha, column, row) + 2) >> 2;
      uint8_t* pair = chroma.pixel(column, row);
      for (const int s : {0, 1}) pair[s] = uint8_t(mixed(pair[s], 128, a));
    }
}

void drawCatchLight(Bitmap& luma, const Mass& pupil, int32_t level, const RepairData& data) {
  const float diameter = 2 * radiusOfDisc(pupil.pixels);
  const float IOD = data.IOD != 0 ? data.IOD : data.O.phoneModel ? 10.4f * diameter : (diameter - 4.1f) * 10.75f;
  const float softness = !data.O.phoneModel ? 0.1f : diameter >= 4.7f ? 1.6f / (diameter - 1.5f) : 0.5f;
  const float size = IOD * 0.0266667f * 0.5f, inner = size * (1 - softness), outer = 4 * size;
  const int32_t peak = roundToInt(((1 - softness) * 0.67 + 0.33) * (250 - level) + level);

  const BitmapRect reach = intersectBitmapRects(
      alignedBitmapRectAroundPoint(pupil.center.x, pupil.center.y, truncateToInt(std::ceil(outer))), luma.bounds());
  for (int32_t y = reach.minrow; y < reach.maxrow; y++)
    for (int32_t x = reach.mincol; x < reach.maxcol; x++) {
      const float distance = distanceBetween(toVector(IPoint{x, y}), toVector(pupil.center));
      if (distance >= outer) continue;
      // The weight is 1 up to `inner` and falls to 0 at `outer`, more gradually if `softness` is
      // larger. For an IOD of 100 and a softness of 0.1, these lie at 1.2 and 5.3 pixels.
      const float t = std::min((outer - distance) / (outer - inner), 1.f), steep = t * t * t * t * t * t;
      const int32_t weight = roundToInt(4096 * (((3 - 2 * t) * t * t - steep) * softness + steep));
      luma.at(x, y) = clampToByte(luma.at(x, y) + (((peak - luma.at(x, y)) * weight + 2048) >> 12));
    }
}

}  // namespace

std::optional<Planes> whiteEyeCancellation(const Candidate& pupil, const Bitmap& alpha, const RepairData& data) {
  if (!pupil.region) return std::nullopt;
  const Bitmask& mask = pupil.region->mask;
  const Bitmap& luma = pupil.planes.luma;
  const std::vector<Ray> rays = castRays(luma, mask, toVector(bitmaskCentroid(mask)), Surroundings::Darker);
  const Mass mass = massOf(alpha);
  // An alpha without any weight has no center, so it must not get as far as the catch-light.
  if (mass.pixels == 0 || bitmaskArea(pixelsOfRays(luma, rays)) > 3 * mass.pixels) return std::nullopt;

  Planes mended = pupil.planes.copy();
  // Comes before the darkening, so that where the alpha is partial, the dark fill shows through
  // and not the glow.
  fillDark(mended, pupil.planes, rays);
  const int32_t level = data.align ? data.mTemplate.lo : halfOfDarkest(rays);
  darken(mended.luma, alpha, level, data.O.SNR);
  decolor(mended.chroma, alpha);

  const BitmaskInfo& shape = pupil.region->info;
  const bool isSlit = shape.ovalness > 0.7f && shape.IR.height() > 2 * shape.IR.width();  // like the pupil of a cat
  if (!isSlit) drawCatchLight(mended.luma, mass, level, data);
  return mended;
}

}  // namespace VL::RedEye::PointEngine
