// Finds lines of text. A network marks the cores of lines; each line is cut out, straightened and made black
// on white for OCR.
#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/Network.h"
#include "Sightline/Vision/Picture.h"

namespace vision {
namespace {

constexpr int kStripHeight = 36;  // the height for which the OCR was trained

// The network needs sides that are multiples of 32. Small images are enlarged, or it would miss small print.
cv::Size inputSizeFor(cv::Size size) {
  constexpr double kGoodSide = 640;
  const double scale = std::clamp(kGoodSide / std::max(size.width, size.height), 1.0, 2.0);
  const auto side = [&](int length) { return 32 * std::max(1, cvRound(length * scale / 32)); };
  return {side(size.width), side(size.height)};
}

// The probability that a pixel belongs to the core of a line.
cv::Mat coreMap(const cv::Mat& gray) {
  static const Network& network = Network::builtIn("sightline-text.onnx");
  cv::Mat colors;
  cv::cvtColor(resized(gray, inputSizeFor(gray.size())), colors, cv::COLOR_GRAY2RGB);
  const cv::Mat output = network.run({planarInput(colors, -1.99f, 2.44f)})[0];
  return resized(planeOf(output, 0), gray.size());
}

bool isSure(const cv::Mat& map, const std::vector<cv::Point>& outline) {
  const cv::Rect box = cv::boundingRect(outline);
  cv::Mat inside = cv::Mat::zeros(box.size(), CV_8U);
  cv::fillPoly(inside, std::vector{outline}, 255, cv::LINE_8, 0, -box.tl());
  return cv::mean(map(box), inside)[0] >= 0.5;
}

// The whole line around a core, with text running to the right.
Window lineAround(const cv::RotatedRect& core) {
  Window line{core.center + cv::Point2f(0.5f, 0.5f), core.size + cv::Size2f(1, 1), core.angle / 360 * kFullTurn};
  const auto quarterTurn = [&] {
    line = {
        line.center, {line.size.height, line.size.width}, std::remainder(line.angle + kFullTurn / 4, kFullTurn / 2)};
  };
  line.angle = std::remainder(line.angle, kFullTurn / 2);
  if (std::abs(line.angle) > kFullTurn / 8) quarterTurn();
  // One or two letters may be taller than wide. Only much taller lines are vertical text.
  if (line.size.height > 3 * line.size.width) quarterTurn();
  // A short core has too few pixels to determine a slight slope.
  if (line.size.width < 3 * line.size.height && std::abs(line.angle) < kFullTurn / 24) line.angle = 0;

  // The network was trained with cores that are shrunk by about this much.
  const float growth = 1.6f * line.size.area() / (line.size.width + line.size.height);
  line.size += cv::Size2f(growth, growth);
  return line;
}

// Whether two windows are neighbouring words of one line, with at most a space between them. The network separates the
// words of large print.
bool areWordsOfOne(const Window& line, const Window& next) {
  constexpr float kLarge = 30, kSpace = 0.4f, kMostOffset = 0.25f, kMostGrowth = 1.6f;
  const auto [low, high] = std::minmax({line.size.height, next.size.height});
  if (low < kLarge || high > kMostGrowth * low ||
      std::abs(std::remainder(line.angle - next.angle, kFullTurn)) > kFullTurn / 24)
    return false;
  const cv::Point2f way = turned(next.center - line.center, -line.angle);
  const float gap = std::abs(way.x) - (line.size.width + next.size.width) / 2;
  return std::abs(way.y) < kMostOffset * high && gap > -high && gap < kSpace * low;
}

std::vector<Window> linesOf(const cv::Mat& map) {
  std::vector<std::vector<cv::Point>> outlines;
  cv::findContours(map > 0.3, outlines, cv::RETR_EXTERNAL, cv::CHAIN_APPROX_SIMPLE);
  std::vector<Window> lines;
  std::vector<std::vector<cv::Point>> cores;
  for (auto& outline : outlines) {
    const cv::RotatedRect core = cv::minAreaRect(outline);
    if (std::min(core.size.width, core.size.height) < 2 || !isSure(map, outline)) continue;
    Window line = lineAround(core);
    for (size_t i = 0; i < lines.size();) {
      if (!areWordsOfOne(lines[i], line)) {
        i++;
        continue;
      }
      outline.insert(outline.end(), cores[i].begin(), cores[i].end());
      line = lineAround(cv::minAreaRect(outline));
      cores.erase(cores.begin() + i), lines.erase(lines.begin() + i);
      i = 0;
    }
    lines.push_back(line);
    cores.push_back(std::move(outline));
  }
  return lines;
}

// From top to bottom, and from left to right for lines side by side.
void sortForReading(std::vector<Window>& lines) {
  std::ranges::sort(lines, {}, [](const Window& line) { return line.center.y; });
  for (auto row = lines.begin(); row != lines.end();) {
    const float bottom = row->center.y + row->size.height / 4;
    const auto next = std::find_if(row, lines.end(), [&](const Window& line) { return line.center.y > bottom; });
    std::ranges::sort(row, next, {}, [](const Window& line) { return line.center.x; });
    row = next;
  }
}

cv::Mat cutOut(const cv::Mat& gray, const Window& line, cv::Size size) {
  // Large print is supersampled.
  cv::Mat strip(size * std::clamp(cvCeil(line.size.height / size.height), 1, 4), CV_8U);
  line.sample(gray, strip, cv::INTER_CUBIC, cv::BORDER_REPLICATE);
  return resized(strip, size);
}

// Whether the text is lighter than its background. Text covers less area, so it differs more from the local mean.
bool hasLightInk(const cv::Mat& strip) {
  cv::Mat values, mean;
  strip.convertTo(values, CV_32F);
  cv::blur(values, mean, {2 * strip.rows, strip.rows});
  cv::pow(values - mean, 3, values);
  return cv::sum(values)[0] > 0;
}

// Bold capitals fill most of their line, so some background around it is included.
Window withGround(Window line) {
  const float margin = line.size.height / 4;
  line.size += cv::Size2f(2 * margin, 2 * margin);
  return line;
}

// Divides by the background, which may be lit unevenly.
cv::Mat blackOnWhite(cv::Mat strip, bool isLight) {
  if (isLight) strip = 255 - strip;
  cv::Mat ground;
  cv::morphologyEx(strip, ground, cv::MORPH_CLOSE, cv::Mat::ones(strip.rows / 2 + 1, strip.rows / 2 + 1, CV_8U));
  cv::divide(strip, cv::max(ground, 1), strip, 255);
  cv::normalize(strip, strip, 0, 255, cv::NORM_MINMAX);
  return strip;
}

// Erases print of a neighbouring line from the rows between an edge and the middle: everything that isn't connected to
// the row next to the middle.
void wipeLoosePrint(cv::Mat band, bool isTop) {
  cv::Mat parts, own = cv::Mat::zeros(band.size(), CV_8U);
  const int count = cv::connectedComponents(band < 128, parts);
  std::vector<bool> reaches(count);
  const int last = isTop ? band.rows - 1 : 0;
  for (int x = 0; x < band.cols; x++) reaches[parts.at<int>(last, x)] = true;
  for (int y = 0; y < band.rows; y++)
    for (int x = 0; x < band.cols; x++)
      if (const int part = parts.at<int>(y, x); part && reaches[part]) own.at<uint8_t>(y, x) = 255;
  cv::dilate(own, own, cv::Mat());  // include antialiased pixels
  own.row(last) = 255;
  band.setTo(255, own == 0);
}

// Neighbouring lines may extend into the strip. It is wiped from each edge to the first of the emptiest rows. If that
// row has more than a little ink, it runs through capital letters, and nothing is wiped. A little ink may belong to the
// line's only descender, which stays.
void wipeNeighbours(cv::Mat& strip) {
  cv::Mat_<float> ink;
  cv::reduce(strip < 128, ink, 1, cv::REDUCE_AVG, CV_32F);
  const int reach = strip.rows / 3;
  const double most = 0.4 * cv::mean(ink)[0];
  const auto depth = [&](auto edge) {
    const auto emptiest = std::min_element(edge, edge + reach);
    return *emptiest <= most ? static_cast<int>(emptiest - edge) : 0;
  };
  const float* rows = ink[0];
  const int top = depth(rows), bottom = depth(std::reverse_iterator(rows + strip.rows));
  if (top) wipeLoosePrint(strip.rowRange(0, top + 1), true);
  if (bottom) wipeLoosePrint(strip.rowRange(strip.rows - bottom - 1, strip.rows), false);
}

// The slope of the text, as how far it falls for each pixel to the right. The core's outline gives it only to about a
// degree. At the exact slope, the contrast between rows of ink is largest.
float slopeOf(const cv::Mat& print) {
  constexpr int kFiner = 4, kColumns = 8;
  if (print.cols < 2 * print.rows) return 0;  // the slants of a few letters would be mistaken for a slope
  cv::Mat_<float> ink = 255 - print;
  cv::resize(ink, ink, {print.cols / kColumns, print.rows}, 0, 0, cv::INTER_AREA);
  cv::resize(ink, ink, {ink.cols, kFiner * print.rows}, 0, 0, cv::INTER_LINEAR);
  const auto contrastAt = [&](int fall) {
    std::vector<float> rows(ink.rows + std::abs(fall) + 1);
    for (int x = 0; x < ink.cols; x++) {
      const int down = std::max(fall, 0) - cvRound((x + 0.5) / ink.cols * fall);
      for (int y = 0; y < ink.rows; y++) rows[y + down] += ink(y, x);
    }
    double contrast = 0;
    for (size_t y = kFiner; y < rows.size(); y++) contrast += std::pow(rows[y] - rows[y - kFiner], 2);
    return contrast;
  };
  const int most = kFiner * std::min(print.cols / 16, print.rows / 3);
  int best = 0;
  double contrast = contrastAt(0);
  for (int fall = -most; fall <= most; fall++)
    if (const double other = contrastAt(fall); other > contrast) best = fall, contrast = other;
  return static_cast<float>(best) / kFiner / print.cols;
}

TextLine textLineOf(const cv::Mat& gray, Window line) {
  const cv::Size size(std::max(1, cvRound(kStripHeight * line.size.aspectRatio())), kStripHeight);
  const bool isLight = hasLightInk(cutOut(gray, withGround(line), size));
  line.angle += std::atan(slopeOf(blackOnWhite(cutOut(gray, line, size), isLight)));
  cv::Mat print = blackOnWhite(cutOut(gray, line, size), isLight), strip;
  wipeNeighbours(print);
  cv::copyMakeBorder(print, strip, TextLine::kMargin, TextLine::kMargin, TextLine::kMargin, TextLine::kMargin,
                     cv::BORDER_CONSTANT, 255);
  const cv::Point2f across = turned({line.size.width / size.width, 0}, line.angle),
                    down = turned({0, line.size.height / size.height}, line.angle);
  const cv::Point2f origin = line.at({0, 0}) - TextLine::kMargin * (across + down);
  return {strip.cols,           strip.rows,           {strip.datastart, strip.dataend},
          {origin.x, origin.y}, {across.x, across.y}, {down.x, down.y}};
}

}  // namespace

std::vector<TextLine> findTextLines(const Plane<const uint8_t>& plane) {
  const cv::Mat gray(plane.height, plane.width, CV_8U, const_cast<uint8_t*>(plane.values), plane.rowBytes);
  std::vector<Window> windows = linesOf(coreMap(gray));
  sortForReading(windows);
  std::vector<TextLine> lines(windows.size());
  inParallel(lines.size(), [&](size_t i) { lines[i] = textLineOf(gray, windows[i]); });
  return lines;
}

}  // namespace vision
