#include "Sightline/Vision/People.h"

#include "Sightline/Vision/FaceFitting.h"
#include "Sightline/Vision/Faces.h"
#include "Sightline/Vision/Network.h"

namespace vision {
namespace {

constexpr int kInputSide = 256;

cv::Mat1f lookAt(const cv::Mat& colors) {
  static const Network& network = Network::builtIn("sightline-person.onnx");
  const cv::Mat output = network.run({planarInput(resized(colors, {kInputSide, kInputSide}), 0, 1)})[0];
  return planeOf(output, 0).clone();
}

// The network has learnt from pictures of one person, and overlooks many in a group. So everybody whose face is seen is
// framed as in those pictures, unless the whole picture does that. Passers-by, whose faces are small, get no frame.
// A frame is a part of the picture, whose sides count as 1.
std::vector<cv::Rect2f> framesOf(const cv::Mat& colors, float pixelAspect, int depth) {
  constexpr float kFacesAcross = 6, kAboveFace = 0.35f, kWhole = 0.8f, kPasserBy = 0.5f;
  const Pyramid picture(
      resized(colors, cv::Size2f(colors.cols * std::min(pixelAspect, 1.f), colors.rows / std::max(pixelAspect, 1.f))));
  const cv::Size2f size = picture.size();
  std::vector<cv::Rect2f> frames;
  float largest = 0;
  for (const Face& found : findFaces(picture, {.depth = depth, .refinesEyes = false})) {
    const Window face = windowOf(found.mesh).squared();
    largest = std::max(largest, face.size.width);
    if (face.size.width < kPasserBy * largest) continue;
    const float side = kFacesAcross * face.size.width;
    const cv::Rect2f frame =
        cv::Rect2f(face.center.x - side / 2, face.center.y - side * kAboveFace, side, side) & cv::Rect2f({}, size);
    if (frame.area() < kWhole * size.area())
      frames.push_back(
          {frame.x / size.width, frame.y / size.height, frame.width / size.width, frame.height / size.height});
  }
  return frames;
}

cv::Rect placeOf(const cv::Rect2f& frame, cv::Size size) {
  const auto pixel = [&](cv::Point2f p) { return cv::Point(cvRound(p.x * size.width), cvRound(p.y * size.height)); };
  return cv::Rect(pixel(frame.tl()), pixel(frame.br())) & cv::Rect({}, size);
}

// Whom a frame cuts off ends there softly, but for the edges of the picture.
void fadeOut(cv::Mat1f& part, const cv::Rect& place, cv::Size whole) {
  const float reach = std::max(place.width, place.height) / 10.f;
  const auto kept = [&](int i, int first, int count, int end) {
    const float before = first > 0 ? i + 0.5f : reach, after = first + count < end ? count - i - 0.5f : reach;
    return std::min({before, after, reach}) / reach;
  };
  for (int y = 0; y < part.rows; y++)
    for (int x = 0; x < part.cols; x++)
      part(y, x) *= kept(x, place.x, place.width, whole.width) * kept(y, place.y, place.height, whole.height);
}

}  // namespace

cv::Mat1f sightPeople(const cv::Mat& colors, float pixelAspect, bool inGroups) {
  const cv::Mat1f map = lookAt(colors);
  if (!inGroups) return map;
  // Frames tell of smaller things than the whole does, and a large picture has the pixels for them.
  const bool isLarge = std::min(colors.cols, colors.rows) >= 2 * kInputSide;
  const std::vector<cv::Rect2f> frames = framesOf(colors, pixelAspect, isLarge ? 1 : 0);
  if (frames.empty()) return map;
  std::vector<cv::Mat1f> seen(frames.size());
  inParallel(frames.size(), [&](size_t i) {
    const cv::Rect place = placeOf(frames[i], colors.size());
    if (!place.empty()) seen[i] = lookAt(colors(place));
  });

  const int side = isLarge ? 2 * kInputSide : kInputSide;
  const cv::Mat all = resized(map, {side, side});
  for (size_t i = 0; i < frames.size(); i++) {
    const cv::Rect place = placeOf(frames[i], all.size());
    if (place.empty() || seen[i].empty()) continue;
    cv::Mat1f part = resized(seen[i], place.size());
    fadeOut(part, place, all.size());
    cv::Mat known = all(place);
    cv::max(known, cv::Mat(part), known);
  }
  return all;
}

}  // namespace vision
