/*
 * Computes colour cubes from two tables of settings. For each table entry, allCubes has
 * addVersions derive the settings of every version from those of the newest, then sample the
 * resulting colour function on a regular grid and store it as bytes. Entries of the depth table
 * yield a second set of cubes for the background, made from darker and paler settings. Nothing is
 * kept between calls, so the same tables give the same cubes.
 */
#include "looks.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

// 17 points a side leave 16 equal steps, and 17 × 17 × 17 × 4 bytes are 19652.
constexpr int kDimension = 17;  // 20 KB a cube, which stays in the first-level cache

using Color = std::array<double, 3>;

// What is done to a colour, in this order. Values are those of a display, not linear light.
struct Look {
  // The weights should add up to 1, as all those below do; otherwise white and the grays would
  // change in brightness.
  Color gray = {0.299, 0.587, 0.114};  // what each channel gives to the gray that is left without saturation
  double saturation = 1;
  double gamma = 1;                     // below 1 lightens the middle tones
  double contrast = 0;                  // the share of an S-curve
  Color cast = {};                      // added to the middle tones
  Color black = {}, white = {1, 1, 1};  // what those become
};

constexpr Color kRedFilter = {0.5, 0.45, 0.05};
constexpr Color kWarm = {0.06, 0.015, -0.07}, kCool = {-0.06, 0, 0.065};

struct Effect {
  const char* name;
  // Versions count from 0, so 2 here means three cubes. The look beside it is that of the newest.
  int newestVersion;
  Look look;
};
constexpr Effect kEffects[] = {
    {"Noir", 1, {.gray = kRedFilter, .saturation = 0, .gamma = 1.2, .contrast = 0.9}},
    {"Mono", 2, {.saturation = 0, .gamma = 0.95, .contrast = -0.2, .black = {0.04, 0.04, 0.04}}},
    {"Tonal", 1, {.saturation = 0, .contrast = 0.1}},
    {"StageMono",
     0,
     {.gray = {0.4, 0.5, 0.1}, .saturation = 0, .gamma = 1.3, .contrast = 1, .black = {-0.06, -0.06, -0.06}}},
    {"Instant",
     1,
     {.saturation = 0.75,
      .gamma = 0.92,
      .contrast = 0.3,
      .cast = {0.03, 0.03, -0.02},
      .black = {0.13, 0.11, 0.17},
      .white = {0.98, 0.94, 0.83}}},
    {"Transfer",
     1,
     {.saturation = 1.1,
      .contrast = 0.35,
      .cast = {0.08, 0.025, -0.06},
      .black = {0.08, 0.04, 0.03},
      .white = {1, 0.96, 0.86}}},
    {"Chrome", 0, {.saturation = 1.35, .gamma = 0.97, .contrast = 0.45}},
    {"Fade", 0, {.saturation = 0.55, .gamma = 0.9, .black = {0.13, 0.13, 0.14}, .white = {0.95, 0.95, 0.94}}},
    {"Process",
     0,
     {.saturation = 0.9,
      .contrast = 0.4,
      .cast = {-0.08, 0.025, 0.04},
      .black = {0, 0.05, 0.14},
      .white = {0.95, 1, 0.93}}},
};
constexpr Effect kDepthEffects[] = {
    {"Vivid", 1, {.saturation = 1.35, .gamma = 0.92, .contrast = 0.3}},
    {"VividWarm", 1, {.saturation = 1.3, .gamma = 0.92, .contrast = 0.3, .cast = kWarm}},
    {"VividCool", 1, {.saturation = 1.3, .gamma = 0.92, .contrast = 0.3, .cast = kCool}},
    {"Dramatic", 1, {.saturation = 0.7, .gamma = 1.15, .contrast = 0.6}},
    {"DramaticWarm", 1, {.saturation = 0.65, .gamma = 1.15, .contrast = 0.6, .cast = kWarm}},
    {"DramaticCool", 1, {.saturation = 0.65, .gamma = 1.15, .contrast = 0.6, .cast = kCool}},
    {"Silverplate",
     1,
     {.saturation = 0, .gamma = 0.88, .contrast = 0.55, .cast = {0.008, 0.004, -0.012}, .black = {0.04, 0.04, 0.05}}},
    {"Noir", 1, {.gray = kRedFilter, .saturation = 0, .gamma = 1.2, .contrast = 0.9}},
    {"Commercial", 0, {.saturation = 1.1, .gamma = 0.8, .contrast = 0.25}},
};
// Holds for all backgrounds, whatever the version of the effect itself: "Commercial" has one cube,
// but its background has two.
constexpr int kNewestBackground = 1;

// Each version is a little gentler than the one before.
Look older(Look look, int versions) {
  // "Mono" has a contrast of -0.2 in version 2, hence -0.1 in version 1 and 0 in version 0.
  look.contrast += 0.1 * versions;
  return look;
}
// Darker and paler, so that the subject stands out.
Look asBackground(Look look) {
  look.saturation *= 0.75;
  look.gamma *= 1.25;
  return look;
}

double unit(double v) { return std::clamp(v, 0.0, 1.0); }

Color applied(const Look& look, Color c) {
  const double gray = look.gray[0] * c[0] + look.gray[1] * c[1] + look.gray[2] * c[2];
  for (size_t i = 0; i < 3; ++i) {
    // A saturation above 1 can push a channel out of range: with 1.35, a gray of 0.3 and a channel
    // of 0 give -0.105. It is clamped first because a fractional power of a negative number is
    // NaN.
    double v = std::pow(unit(std::lerp(gray, c[i], look.saturation)), look.gamma);
    // The curve keeps 0, 0.5 and 1 in place. With a contrast of 0.4, 0.25 falls to 0.2125; a
    // negative contrast flattens instead.
    v = std::lerp(v, v * v * (3 - 2 * v), look.contrast);
    // The factor 4v(1 - v) is 1 at 0.5 and 0 at both ends, so black and white take no tint.
    v += look.cast[i] * 4 * v * (1 - v);
    // A black below 0 cuts off the shadows: with -0.06 and a white of 1, values up to about 0.057
    // become 0.
    c[i] = unit(std::lerp(look.black[i], look.white[i], v));
  }
  return c;
}

void addVersions(std::vector<Cube>& cubes, const std::string& name, int newest, const Look& newestLook) {
  constexpr double kLast = kDimension - 1;
  for (int version = 0; version <= newest; ++version) {
    const Look look = older(newestLook, newest - version);
    // Version 0 has the bare name; later ones get a suffix such as ".1".
    Cube cube{version ? name + "." + std::to_string(version) : name, {}};
    for (int b = 0; b < kDimension; ++b)
      for (int g = 0; g < kDimension; ++g)
        for (int r = 0; r < kDimension; ++r) {
          // The result of applied lies between 0 and 1, so the rounded value fits in a byte. Red
          // is the innermost loop, which puts a colour at byte 4 × (r + 17 × (g + 17 × b)).
          for (const double v : applied(look, {r / kLast, g / kLast, b / kLast}))
            cube.entries.push_back(static_cast<uint8_t>(std::lround(255 * v)));
          cube.entries.push_back(255);
        }
    cubes.push_back(std::move(cube));
  }
}

}  // namespace

std::vector<Cube> allCubes() {
  std::vector<Cube> cubes;
  for (const Effect& e : kEffects) addVersions(cubes, std::string("VLPhotoEffect") + e.name, e.newestVersion, e.look);
  for (const Effect& e : kDepthEffects) {
    const std::string name = std::string("VLPhotoEffect3D") + e.name;
    addVersions(cubes, name, e.newestVersion, e.look);
    // "BG" comes before the version, as in "VLPhotoEffect3DVividBG.1".
    addVersions(cubes, name + "BG", kNewestBackground, asBackground(e.look));
  }
  return cubes;
}
