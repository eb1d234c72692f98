// Draws a face of ellipses at any size, and paints red pupils on this or another face. Also measures the redness that a
// repair has left.
//
//   const RedEyedFace face(120);
//   … repair a copy of face.photo …
//   EXPECT_LT(face.rednessLeftIn(repaired), 0.15);
//
// Lengths are in units of the distance between the eyes; the point (x, y) is the centre of pixel (x, y), y downward.
#pragma once
#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "Velorin/VLImage.h"
#include "redeye/bitmap/face-record.h"
#include "redeye/bitmap/fill-polygon.h"

namespace VL::RedEye {

using RGB = std::array<float, 3>;     // 0 to 255
using Coverage = std::vector<float>;  // 0 to 1 for each pixel of a photo

// Opaque R, G, B, A bytes in sRGB, rows from the top and without padding.
struct Photo {
  int width = 0, height = 0;
  std::vector<uint8_t> bytes;

  size_t rowBytes() const { return size_t(width) * 4; }
  size_t index(int x, int y) const { return size_t(y) * size_t(width) + size_t(x); }
  uint8_t* pixel(int x, int y) { return &bytes[4 * index(x, y)]; }
  const uint8_t* pixel(int x, int y) const { return &bytes[4 * index(x, y)]; }
  Bitmap bitmap() { return constructBitmap(bytes.data(), width, height, 4, 1, rowBytes()); }
  Ref<VLImage> image() const {
    return VLImage::imageWithBitmapData(BWData::withBytes(bytes.data(), bytes.size()), rowBytes(),
                                        {double(width), double(height)}, ::kVLFormatRGBA8,
                                        LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  }
};

inline Photo blankPhoto(int width, int height) {
  return {width, height, std::vector<uint8_t>(size_t(width) * size_t(height) * 4)};
}
inline LXSize sizeOf(const Photo& photo) { return {double(photo.width), double(photo.height)}; }

struct DrawnFace {
  Photo photo;
  FaceRecord record;
};

inline double distanceBetween(LXPoint a, LXPoint b) { return std::hypot(a.x - b.x, a.y - b.y); }
inline double distanceOfEyes(const FaceRecord& f) { return distanceBetween(f.leftEye.center, f.rightEye.center); }

namespace Drawing {

inline void mixInto(RGB& color, const RGB& other, double share) {
  for (size_t c = 0; c < 3; c++) color[c] += (other[c] - color[c]) * float(share);
}

// Returns how much an ellipse around the origin covers the point (x, y), from 0 to 1. Its edge is a ramp of the given
// width.
inline double ellipse(double x, double y, double a, double b, double edge) {
  if (std::abs(x) > a + edge || std::abs(y) > b + edge) return 0;
  const double u = x / a, v = y / b, r = std::sqrt(u * u + v * v);
  if (r < 1e-9) return 1;
  const double outside = (r - 1) * r / std::sqrt(u * u / (a * a) + v * v / (b * b));
  return std::clamp(0.5 - outside / edge, 0.0, 1.0);
}

// Returns how much the catch light covers a point, relative to the pupil's centre.
inline double catchLight(double x, double y, double pixel) {
  const double radius = std::max(0.011, pixel);
  return ellipse(x + 0.007, y + 0.009, radius, radius, pixel);
}

inline RGB faceColor(double x, double y, double pixel, double pupilDiameter) {
  RGB color{90, 100, 110};
  mixInto(color, {50, 35, 25}, ellipse(x, y + 0.2, 1.25, 1.35, pixel));
  mixInto(color, {205, 160, 135}, ellipse(x, y - 0.3, 1.1, 1.5, pixel));
  mixInto(color, {143.5f, 112, 94.5f}, ellipse(x, y - 0.62, 0.2, 0.07, 0.1));
  mixInto(color, {160, 80, 80}, ellipse(x, y - 1.08, 0.4, 0.1, pixel));
  x -= x < 0 ? -0.5 : 0.5;
  mixInto(color, {60, 40, 35}, ellipse(x, y + 0.3, 0.27, 0.045, pixel));
  mixInto(color, {60, 40, 35}, ellipse(x, y + 0.008, 0.245, 0.1, pixel));
  RGB eye{225, 220, 215};
  mixInto(eye, {70, 90, 110}, ellipse(x, y, 0.095, 0.095, pixel));
  mixInto(eye, {15, 15, 15}, ellipse(x, y, pupilDiameter / 2, pupilDiameter / 2, pixel));
  mixInto(eye, {255, 255, 255}, catchLight(x, y, pixel));
  mixInto(color, eye, ellipse(x, y, 0.23, 0.08, pixel));
  return color;
}

// Blurs along rows if `stride` is 1, along columns if it is the width. The sigma is 0.6 pixels.
inline void blur(std::vector<RGB>& colors, size_t stride) {
  const std::vector<RGB> sharp = colors;
  for (size_t i = stride; i + stride < colors.size(); i++)
    for (size_t c = 0; c < 3; c++)
      colors[i][c] = 0.64f * sharp[i][c] + 0.18f * (sharp[i - stride][c] + sharp[i + stride][c]);
}

}  // namespace Drawing

struct FacePose {
  double roll = 0;  // in degrees, clockwise
  double pupilDiameter = 0.09;
};

// Draws a face without red eyes. Its eyes are `iod` pixels apart, and the photo's size is 3.4 × 4 times that.
inline DrawnFace drawFace(double iod, const FacePose& pose = {}) {
  const double angle = pose.roll * std::numbers::pi / 180, cosine = std::cos(angle), sine = std::sin(angle);
  const double origin = 1.7 * iod + 0.25;
  Photo photo{int(3.4 * iod + 0.5), int(4 * iod + 0.5)};

  std::vector<RGB> colors;
  for (int row = 0; row < photo.height; row++)
    for (int column = 0; column < photo.width; column++) {
      const double x = (column - origin) / iod, y = (row - origin) / iod;
      colors.push_back(Drawing::faceColor(x * cosine + y * sine, y * cosine - x * sine, 1 / iod, pose.pupilDiameter));
    }
  Drawing::blur(colors, 1);
  Drawing::blur(colors, size_t(photo.width));

  std::mt19937 random(1);
  const auto noise = [&] {  // the sum of four bytes is nearly normal; this has a deviation of 2
    const auto bits = uint32_t(random());
    return (float((bits & 255) + (bits >> 8 & 255) + (bits >> 16 & 255) + (bits >> 24)) - 510) / 74;
  };
  for (const RGB& color : colors) {
    for (const float c : color) photo.bytes.push_back(clampToByte(roundToInt(c + noise())));
    photo.bytes.push_back(255);
  }

  const auto place = [&](double x, double y) {
    return LXPoint{origin + iod * (x * cosine - y * sine), origin + iod * (x * sine + y * cosine)};
  };
  const auto eyeAt = [&](double x) {
    EyeLandmarks eye{place(x, 0)};
    for (size_t i = 0; i < eye.contour.size(); i++) {
      const double around = double(i) * std::numbers::pi / 4;
      eye.contour[i] = place(x - 0.23 * std::cos(around), -0.08 * std::sin(around));
    }
    return eye;
  };
  return {std::move(photo),
          {.leftEye = eyeAt(-0.5), .rightEye = eyeAt(0.5), .mouthCenter = place(0, 1.08), .noseTip = place(0, 0.6)}};
}

struct RedPupil {
  double diameter = 0.09;
  RGB color{200, 30, 40};
  double gleam = 1;  // the redness of the right half, which a flash from the left lights less
};

// Paints a red disc on each eye: darker at its edge, cut by the lids, and with a catch light. Returns the discs'
// coverage.
inline Coverage paintRedEyes(Photo& photo, const FaceRecord& face, const RedPupil& pupil = {}) {
  Coverage coverage(photo.bytes.size() / 4);
  const double iod = distanceOfEyes(face), radius = pupil.diameter / 2, edge = std::max(0.008, 1 / iod);
  for (const EyeLandmarks& eye : {face.leftEye, face.rightEye}) {
    Bitmap open = initBitmap(photo.width, photo.height);
    const BitmapRect r = fillPolygon(eye.contour, open);
    for (int row = r.minrow; row < r.maxrow; row++)
      for (int column = r.mincol; column < r.maxcol; column++) {
        const double x = (column - eye.center.x) / iod, y = (row - eye.center.y) / iod;
        const double covered = Drawing::ellipse(x, y, radius, radius, edge) * open.at(column, row) / 255;
        if (covered == 0) continue;
        RGB disc = pupil.color;
        Drawing::mixInto(disc, {0, 0, 0}, 0.25 * std::min((x * x + y * y) / (radius * radius), 1.0));
        Drawing::mixInto(disc, {15, 15, 15}, (1 - pupil.gleam) * std::clamp(0.5 + x / edge, 0.0, 1.0));
        Drawing::mixInto(disc, {255, 255, 255}, Drawing::catchLight(x, y, 1 / iod));
        uint8_t* p = photo.pixel(column, row);
        for (size_t c = 0; c < 3; c++) p[c] = clampToByte(roundToInt(p[c] + (disc[c] - p[c]) * covered));
        coverage[photo.index(column, row)] = float(covered);
      }
  }
  return coverage;
}

// Returns by how much red exceeds the average of green and blue, as a mean over the covered pixels.
inline double redness(const Photo& photo, const Coverage& coverage) {
  double sum = 0, weight = 0;
  for (size_t i = 0; i < coverage.size(); i++) {
    const uint8_t* p = &photo.bytes[4 * i];
    sum += coverage[i] * std::max(p[0] - (p[1] + p[2]) / 2.0, 0.0);
    weight += coverage[i];
  }
  return sum / weight;
}

struct RedEyedFace : DrawnFace {
  Coverage pupils;

  explicit RedEyedFace(double iod, const RedPupil& pupil = {}, double roll = 0)
      : DrawnFace(drawFace(iod, {roll, pupil.diameter})), pupils(paintRedEyes(photo, record, pupil)) {}
  double rednessLeftIn(const Photo& after) const { return redness(after, pupils) / redness(photo, pupils); }
};

// Returns the largest distance of a changed pixel from the nearer eye. Changes by a single step don't count.
inline double reachOfChanges(const Photo& before, const Photo& after, const FaceRecord& face) {
  double reach = 0;
  for (size_t i = 0; i < before.bytes.size(); i++) {
    if (std::abs(before.bytes[i] - after.bytes[i]) <= 1) continue;
    const LXPoint p{double(i / 4 % size_t(before.width)), double(i / before.rowBytes())};
    reach =
        std::max(reach, std::min(distanceBetween(p, face.leftEye.center), distanceBetween(p, face.rightEye.center)));
  }
  return reach / distanceOfEyes(face);
}

}  // namespace VL::RedEye
