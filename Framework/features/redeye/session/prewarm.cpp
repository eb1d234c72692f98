// Compiles the programs of a repair before there is a capture: by repairing made-up ones.
#include <cmath>

#include "Basework/Null.h"
#include "filters/filter-kit.h"
#include "redeye/masks/mask-graph.h"
#include "redeye/masks/repair-log.h"
#include "redeye/session/capture.h"
#include "redeye/session/face-rendering.h"

using namespace VL::RedEye;

namespace {

Ref<DQPixelBuffer> blankBuffer(double width, double height, uint32_t format) {
  return DQPixelBufferCreate(uint64_t(width), uint64_t(height), format);
}

// All properties of a capture that the compiled programs depend on. One capture for each value will do, and not for
// each combination, because a session first renders all that it reads into copies.
struct MadeUpCapture {
  int tuning = 5;
  double axis = 40;  // from the middle of an eye to its corner, in pixels

  // Distance between the eyes, in axes; if it is small, the close-ups end within the eyes' rectangles.
  double distance = 4.4;
  // Left edge of the segments, in pixels from that of the left eye; from 0 on, the edge crosses the eye.
  double segmentsBegin = -40;
  bool isAsLargeAsMaps = false;  // whether the face is as large as its segment maps, so that these aren't scaled

  uint32_t format = 'BGRA';
  bool isOdd = false;  // whether the image has odd sides: then its last chroma belongs to half as many pixels
  bool isAtEdge = false;
  bool fullRect = true;

  RedEyeFace face() const;
  double width() const { return 2048 - isOdd; }
  double height() const { return 1024 - isOdd; }
};

std::vector<MadeUpCapture> madeUpCaptures() {
  std::vector<MadeUpCapture> captures;
  // Images of bytes are copied as bytes, all others as half floats.
  for (const uint32_t format : {uint32_t('BGRA'), uint32_t('420f')}) {
    const auto add = [&](MadeUpCapture capture) {
      capture.format = format;
      captures.push_back(capture);
    };
    // The axes are those of two small, two medium and two large eyes.
    for (const int tuning : {0, 3, 4, 5})
      for (const double axis : {17, 30, 40, 80, 135, 270}) add({.tuning = tuning, .axis = axis});
    add({.distance = 3.2});
    for (const bool isAsLargeAsMaps : {false, true})
      for (const double begin : {-40.0, -2.3, -1.0, -0.3, 0.3, 1.3, 20.0})
        add({.segmentsBegin = begin, .isAsLargeAsMaps = isAsLargeAsMaps});
    for (const bool isOdd : {false, true})
      for (const bool isAtEdge : {false, true})
        for (const bool fullRect : {false, true}) add({.isOdd = isOdd, .isAtEdge = isAtEdge, .fullRect = fullRect});
  }
  return captures;
}

// The size of the maps that detected faces have.
constexpr double kMapSide = 256;
ImageRef blankSegment() {
  return VLImage::imageWithDQPixelBuffer(blankBuffer(kMapSide, kMapSide, 'L00f'),
                                         {{kVLImageColorSpace, BWNull::null()}});
}

RedEyeFace MadeUpCapture::face() const {
  const LXPoint size{2 * std::round(1.2 * axis), 2 * std::round(0.75 * axis)};
  const double half = std::round(distance * axis / 2);
  const LXPoint middle = isAtEdge ? LXPoint{half, 0} : LXPoint{std::round(width() / 2), std::round(height() / 2)};
  const auto eyeAt = [&](double x) {
    return EyeGeometry{
        {x - size.x / 2, middle.y - size.y / 2, size.x, size.y}, vec(axis, 0), vec(0, 0.4 * axis), vec(x, middle.y)};
  };
  const double side = isAsLargeAsMaps ? kMapSide : 10.3 * axis;
  const double left = middle.x - half - size.x / 2 + segmentsBegin, bottom = std::round(middle.y - side / 2);
  const auto placed = [&](const ImageRef& segment) {
    return segment->imageByApplyingTransform({side / kMapSide, 0, 0, side / kMapSide, left, bottom});
  };
  return {.eyes = {eyeAt(middle.x - half), eyeAt(middle.x + half)},
          .segmentation = {placed(blankSegment()), placed(RRmaximumRh(blankSegment(), blankSegment())),
                           placed(RRmaximumRh(blankSegment(), blankSegment()))}};
}

template <class... A>
bool failed(const std::string& why, const A&... a) {
  logRepair("-[VLDualRedEyeRepairSession prewarm]", "Prewarming failed: " + why, a...);
  return false;
}

}  // namespace

bool VLDualRedEyeRepairSession::prewarm() {
  if (!context) return failed("no context available");
  // Programs from an archive need no compiling, but the first repair still waits for them to be read and linked: one
  // capture does that.
  const bool isCompiled = context->addArchive(kVLRedEyeRepairBinaryArchive);
  for (const MadeUpCapture& made : isCompiled ? std::vector<MadeUpCapture>(1) : madeUpCaptures()) {
    const auto buffer = [&] { return blankBuffer(made.width(), made.height(), made.format); };
    const Ref<DQPixelBuffer> primary = buffer(), secondary = buffer();
    if (!primary || !secondary) return failed("could not allocate the pixel buffers");
    RepairSources sources{capture_->imageOf(primary, nullptr), capture_->imageOf(secondary, nullptr)};
    const RepairTarget target{.context = context, .buffer = primary, .fullRect = made.fullRect};
    const RedEyeFace face = made.face();
    focusStatsForRegion(primary, context, sources.primary, face.aroundEyes());
    if (!repairFace(face, sources, repairFilter(*make<VLDualRedEyeRepairTuning>(made.tuning)), target))
      return failed("a face was not repaired");
  }
  return true;
}
