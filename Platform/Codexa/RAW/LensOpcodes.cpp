#include "Codexa/RAW/LensOpcodes.h"

namespace codexa {
namespace {

// Reads the centre of a correction. The circle's radius is the distance to the image's farthest corner.
LXLensCorrection::Circle readCircle(Fields& fields, const RAWShot& shot) {
  const double width = static_cast<double>(shot.width), height = static_cast<double>(shot.height);
  const double x = fields.real() * width, y = fields.real() * height;
  return {x, y, std::hypot(std::max(x, width - x), std::max(y, height - y))};
}

constexpr std::array<float, 4> kNoChange{1, 1, 1, 1};
constexpr size_t kGain = 3;  // index of the gain in a table's entries, after the factors for red, green and blue
float lookUp(const RadialTable& table, double radius, size_t column) {
  const double place = std::clamp<double>(radius * kRadialSteps, 0, kRadialSteps);
  const size_t before = std::min(static_cast<size_t>(place), kRadialSteps - 1);
  return std::lerp(table[before][column], table[before + 1][column],
                   static_cast<float>(place - static_cast<double>(before)));
}

double polynomial(double x, std::span<const double> coefficients) {
  double sum = 0;
  for (size_t k = coefficients.size(); k-- > 0;) sum = sum * x + coefficients[k];
  return sum;
}

// Return the factor by which a pixel's distance from the centre is multiplied to find its colour. `radius` is that
// distance as a fraction of the circle's radius.
double rectilinear(double radius, std::span<const double> coefficients) {
  return polynomial(radius * radius, coefficients);
}
double fisheye(double radius, std::span<const double> coefficients) {
  const double angle = std::atan(radius);
  return polynomial(angle * angle, coefficients) * (radius > 0 ? angle / radius : 1);
}

// This warp follows the earlier ones, so the position that it reads from is looked up in their table.
void warp(Fields fields, const RAWShot& shot, bool isFisheye, LXLensCorrection& lens) {
  constexpr size_t kRadialTerms = 4;
  const size_t planes = fields.whole();
  if (planes != 1 && planes != 3) return;
  double terms[3][kRadialTerms + 2]{};  // the radial terms, then two tangential ones
  for (size_t plane = 0; plane < planes; plane++)
    for (double& term : std::span(terms[plane]).first(kRadialTerms + (isFisheye ? 0 : 2))) term = fields.real();
  const auto circle = readCircle(fields, shot);
  if (!fields.sound) return;

  lens.table.resize(kRadialSteps + 1, kNoChange);
  const auto earlier = lens.table;
  for (size_t step = 0; step < lens.table.size(); step++) {
    const double radius = static_cast<double>(step) / kRadialSteps;
    const auto factor = [&](size_t color) {
      return (isFisheye ? fisheye : rectilinear)(radius, {terms[color % planes], kRadialTerms});
    };
    for (size_t c = 0; c < 3; c++)
      lens.table[step][c] = static_cast<float>(factor(c)) * lookUp(earlier, radius * factor(c), c);
    if (lens.vignetteIsLast) lens.table[step][kGain] = lookUp(earlier, radius * factor(1), kGain);
  }
  for (size_t i = 0; i < 2; i++) lens.tangential[i] += terms[1 % planes][kRadialTerms + i];
  lens.distortion = circle;
  lens.isWarped = true;
}

void brighten(Fields fields, const RAWShot& shot, LXLensCorrection& lens) {
  double terms[6] = {1};
  for (double& term : std::span(terms).subspan(1)) term = fields.real();
  const auto circle = readCircle(fields, shot);
  if (!fields.sound) return;
  lens.table.resize(kRadialSteps + 1, kNoChange);
  if (lens.isWarped && !std::exchange(lens.vignetteIsLast, true)) {
    const auto earlier = lens.table;
    for (size_t step = 0; step < lens.table.size(); step++)
      lens.table[step][kGain] = lookUp(earlier, earlier[step][1] * static_cast<double>(step) / kRadialSteps, kGain);
  }
  for (size_t step = 0; step < lens.table.size(); step++)
    lens.table[step][kGain] *= static_cast<float>(rectilinear(static_cast<double>(step) / kRadialSteps, terms));
  lens.vignette = circle;
}

}  // namespace

void correctLens(const Opcode& opcode, const RAWShot& shot, LXLensCorrection& lens) {
  if (opcode.id == kFixVignetteRadial) return brighten(opcode.parameters, shot, lens);
  warp(opcode.parameters, shot, opcode.id == kWarpFisheye, lens);
}

}  // namespace codexa
