#include "Sightline/Vision/People.h"

#include <array>
#include <ranges>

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

// The crop that the network gets, and the part of it whose result is used. Coordinates run from 0 to 1 over the image.
struct Frame {
  cv::Rect2f seen, used;
};

// Of a crowd, selects a few faces that are evenly spread, so that the crops around them cover the others.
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

// The network was trained with images of one person, and misses many in a group. So there is a crop around each face,
// framed as in the training images, unless the whole image is framed like that. Small faces of passers-by get none.
std::vector<Frame> framesOf(const cv::Mat& colors, float pixelAspect, int depth) {
  constexpr float kWhole = 0.8f, kPasserBy = 0.5f;
  constexpr float kNarrowest = 1 / 16.f;  // avoids an empty image if the aspect is extreme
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
    // If the crop cuts a person off, but the image doesn't, a wider one may show the whole body. Only its legs are
    // used, since it is less accurate between heads.
    const cv::Rect2f legs(face.center.x - 2 * unit, face.center.y + 2 * unit, 4 * unit, size.height);
    if (add(6 * unit, 2.1f * unit, {{}, size})) add(12 * unit, 1.8f * unit, legs);
  }
  return frames;
}

cv::Rect placeOf(const cv::Rect2f& frame, cv::Size size) {
  const auto pixel = [&](cv::Point2f p) { return cv::Point(cvRound(p.x * size.width), cvRound(p.y * size.height)); };
  return cv::Rect(pixel(frame.tl()), pixel(frame.br())) & cv::Rect({}, size);
}

cv::Rect widened(const cv::Rect& r, int margin, cv::Size whole) {
  return cv::Rect(r.x - margin, r.y - margin, r.width + 2 * margin, r.height + 2 * margin) & cv::Rect({}, whole);
}

// Adds the people in a crop to the map. They fade out towards the crop's edges, except at the edges of the image.
void add(cv::Mat1f seen, const cv::Rect& place, cv::Mat1f& people) {
  const float reach = std::max(place.width, place.height) / 10.f;
  const auto kept = [&](int i, int first, int count, int end) {
    const float before = first > 0 ? i + 0.5f : reach, after = first + count < end ? count - i - 0.5f : reach;
    return std::min({before, after, reach}) / reach;
  };
  for (int y = 0; y < place.height; y++)
    for (int x = 0; x < place.width; x++) {
      float& known = people(place.y + y, place.x + x);
      const float fade = kept(x, place.x, place.width, people.cols) * kept(y, place.y, place.height, people.rows);
      known = std::max(known, seen(y, x) * fade);
    }
}

void addThoseInFrames(const std::vector<Frame>& frames, const cv::Mat& colors, cv::Mat1f& people) {
  std::vector<cv::Mat1f> seen(frames.size());
  inParallel(frames.size(), [&](size_t i) {
    const cv::Rect place = placeOf(frames[i].seen, colors.size());
    if (!place.empty()) seen[i] = lookAt(colors(place));
  });
  for (size_t i = 0; i < frames.size(); i++) {
    const cv::Rect whole = placeOf(frames[i].seen, people.size()),
                   place = placeOf(frames[i].used, people.size()) & whole;
    if (!place.empty() && !seen[i].empty()) add(resized(seen[i], whole.size())(place - whole.tl()), place, people);
  }
}

// Regions where the map is uncertain, next to or inside a person that is certain: a hand that hangs down, or an
// earring. Returns the largest ones.
std::vector<cv::Rect> doubtsIn(const cv::Mat1f& people) {
  constexpr float kSure = 0.9f, kNobody = 0.1f, kLongest = 0.4f;
  constexpr size_t kMost = 3;
  constexpr int kWeightOfHole = 10;
  const cv::Mat1b sure = people > kSure;
  cv::Mat1b holes;
  cv::copyMakeBorder(~sure, holes, 1, 1, 1, 1, cv::BORDER_CONSTANT, 255);
  cv::floodFill(holes, {}, 0);
  holes = holes(cv::Rect({1, 1}, people.size()));
  // All outlines are uncertain, especially those of hair, but they are thin.
  const int unit = people.cols / kInputSide;
  const auto broadIn = [&](const cv::Mat1b& places, int outline) {
    cv::Mat1b broad;
    cv::morphologyEx(places, broad, cv::MORPH_OPEN, cv::Mat1b::ones(outline * unit + 1, outline * unit + 1));
    return broad;
  };
  const cv::Mat1b open = broadIn(holes, 2) | broadIn((people > kNobody) & ~sure, 3);

  struct Doubt {
    cv::Rect place;
    int weight;
  };
  std::vector<Doubt> doubts;
  cv::Mat labels, stats, centers;
  const int count = cv::connectedComponentsWithStats(open, labels, stats, centers);
  for (int i = 1; i < count; i++) {
    const int* s = stats.ptr<int>(i);
    const cv::Rect place(s[cv::CC_STAT_LEFT], s[cv::CC_STAT_TOP], s[cv::CC_STAT_WIDTH], s[cv::CC_STAT_HEIGHT]);
    if (std::max(place.width, place.height) > kLongest * people.cols ||
        !cv::countNonZero(sure(widened(place, 3 * unit, people.size()))))
      continue;
    const bool isHole = cv::mean(holes(place), labels(place) == i)[0] > 0;
    doubts.push_back({place, s[cv::CC_STAT_AREA] * (isHole ? kWeightOfHole : 1)});
  }
  std::ranges::sort(doubts, std::greater(), &Doubt::weight);
  std::vector<cv::Rect> places;
  for (const Doubt& doubt : doubts | std::views::take(kMost)) places.push_back(doubt.place);
  return places;
}

// Small things have enough pixels only in a close crop. But the less of a person a crop shows, the more often the
// network takes background for a person, such as the gap between two legs. So a close and a wider crop must agree.
void settleDoubts(const cv::Mat& colors, cv::Mat1f& people) {
  constexpr std::array kSides{0.7f, 0.3f};
  struct Look {
    cv::Rect frame;
    cv::Mat1f seen;
  };
  const std::vector<cv::Rect> doubts = doubtsIn(people);
  std::vector<Look> looks(doubts.size() * kSides.size());
  inParallel(looks.size(), [&](size_t i) {
    const cv::Rect2f doubt = partOf(doubts[i / kSides.size()], people.size());
    const float side = kSides[i % kSides.size()];
    const auto start = [&](float from, float length) { return std::clamp(from + (length - side) / 2, 0.f, 1 - side); };
    const cv::Rect2f seen(start(doubt.x, doubt.width), start(doubt.y, doubt.height), side, side);
    const cv::Rect frame = placeOf(seen, people.size()), pixels = placeOf(seen, colors.size());
    looks[i] = {frame, pixels.empty() ? cv::Mat1f::zeros(frame.size()) : resized(lookAt(colors(pixels)), frame.size())};
  });
  for (size_t i = 0; i < doubts.size(); i++) {
    const Look &wide = looks[i * kSides.size()], &close = looks[i * kSides.size() + 1];
    const int margin = people.cols / 64 + std::max(doubts[i].width, doubts[i].height) / 4;
    const cv::Rect place = widened(doubts[i], margin, people.size()) & wide.frame & close.frame;
    const cv::Mat1f both = cv::min(wide.seen(place - wide.frame.tl()), close.seen(place - close.frame.tl()));
    add(cv::min(2 * both - 0.5f, 1), place, people);  // if both say "likely", the result is certain
  }
}

}  // namespace

cv::Mat1f sightPeople(const cv::Mat& colors, float pixelAspect, bool inGroups) {
  cv::Mat1f people = lookAt(colors);
  if (!inGroups) return people;
  // Crops show smaller things than the whole image, so the map needs more pixels.
  const bool isLarge = std::min(colors.cols, colors.rows) >= 2 * kInputSide;
  const std::vector<Frame> frames = framesOf(colors, pixelAspect, isLarge ? 1 : 0);
  if (isLarge && !frames.empty()) people = resized(people, people.size() * 2);
  addThoseInFrames(frames, colors, people);
  settleDoubts(colors, people);
  return people;
}

}  // namespace vision
