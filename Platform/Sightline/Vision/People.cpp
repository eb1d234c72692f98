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

// What the network is shown, and where its answer counts: parts of the picture, whose sides count as 1.
struct Frame {
  cv::Rect2f seen, used;
};

// Of a crowd so few, evenly spread, that a look around each takes in the others.
std::vector<Sighting> thinnedOut(std::vector<Sighting> faces) {
  constexpr size_t kMost = 16;
  std::ranges::sort(faces, std::greater(), [](const Sighting& s) { return s.face.size.width; });
  for (float distance = 1; faces.size() > kMost; distance *= 1.25f) {
    std::vector<Sighting> apart;
    for (const Sighting& s : faces)
      if (std::ranges::none_of(apart, [&](const Sighting& other) {
            return cv::norm(s.face.center - other.face.center) < distance * other.face.size.width;
          }))
        apart.push_back(s);
    faces = apart;
  }
  return faces;
}

cv::Rect2f partOf(const cv::Rect2f& r, cv::Size2f whole) {
  return {r.x / whole.width, r.y / whole.height, r.width / whole.width, r.height / whole.height};
}

// The network has learnt from pictures of one person, and overlooks many in a group. So everybody whose face is seen is
// framed as in those pictures, unless the whole picture does that. Passers-by, whose faces are small, get no frame.
std::vector<Frame> framesOf(const cv::Mat& colors, float pixelAspect, int depth) {
  constexpr float kWhole = 0.8f, kPasserBy = 0.5f;
  constexpr float kNarrowest = 1 / 16.f;  // a strip of which nothing would be left shows nobody
  const cv::Size2f upright(colors.cols * std::clamp(pixelAspect, kNarrowest, 1.f),
                           colors.rows * std::clamp(1 / pixelAspect, kNarrowest, 1.f));
  const Pyramid picture(resized(colors, upright));
  const cv::Size2f size = picture.size();
  std::vector<Frame> frames;
  float largest = 0;
  for (const Face& found : confirmFaces(picture, thinnedOut(sightFaces(picture, depth, 1)), false)) {
    const Window face = windowOf(found.mesh).squared();
    largest = std::max(largest, face.size.width);
    if (face.size.width < kPasserBy * largest) continue;
    const float unit = face.size.width;
    const auto add = [&](float side, float aboveFace, const cv::Rect2f& used) {
      const cv::Rect2f seen =
          cv::Rect2f(face.center.x - side / 2, face.center.y - aboveFace, side, side) & cv::Rect2f({}, size);
      if (seen.area() < kWhole * size.area()) frames.push_back({partOf(seen, size), partOf(seen & used, size)});
      return seen.br().y < size.height;
    };
    // Whom the frame cuts off, but not the picture, may be seen from head to foot. A wider one is for the legs alone:
    // it tells less well what lies between heads.
    const cv::Rect2f legs(face.center.x - 2 * unit, face.center.y + 2 * unit, 4 * unit, size.height);
    if (add(6 * unit, 2.1f * unit, {{}, size})) add(12 * unit, 1.8f * unit, legs);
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
  const std::vector<Frame> frames = framesOf(colors, pixelAspect, isLarge ? 1 : 0);
  if (frames.empty()) return map;
  std::vector<cv::Mat1f> seen(frames.size());
  inParallel(frames.size(), [&](size_t i) {
    const cv::Rect place = placeOf(frames[i].seen, colors.size());
    if (!place.empty()) seen[i] = lookAt(colors(place));
  });

  const int side = isLarge ? 2 * kInputSide : kInputSide;
  const cv::Mat all = resized(map, {side, side});
  for (size_t i = 0; i < frames.size(); i++) {
    const cv::Rect whole = placeOf(frames[i].seen, all.size()), place = placeOf(frames[i].used, all.size()) & whole;
    if (place.empty() || seen[i].empty()) continue;
    cv::Mat1f part = resized(seen[i], whole.size())(place - whole.tl());
    fadeOut(part, place, all.size());
    cv::Mat known = all(place);
    cv::max(known, cv::Mat(part), known);
  }
  return all;
}

}  // namespace vision
