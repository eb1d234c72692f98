/*
 * Searches an image for QR codes and returns them as features. The image is cut into overlapping
 * pieces that fit into a pixel buffer, and each piece is rendered and searched by Strixel. The
 * symbols found are turned from the piece's coordinates into those of the whole image, and a code
 * that an earlier piece has already shown is dropped.
 */
#include "detectors/barcode-detector.h"

#include "Strixel/Strixel.h"
#include "detectors/working-image.h"

BW_CLASS_IMPLEMENT(VLBarcodeDetector, VLDetector)

static Ref<VLQRCodeDescriptor> descriptorOf(const BWDictionary& symbol) {
  const auto properties = as<BWDictionary>(symbol[kSTXBCodeProperties]);
  // Strixel gives the error correction level as a number, which picks its letter here: 0 is M, 1
  // is L, 2 is H and 3 is Q. This is the order of the level bits in a QR code, not the order of
  // strength.
  return VLQRCodeDescriptor::descriptorWithPayload(as<BWData>(symbol[kSTXBBarcodeRawData]),
                                                   (*properties)[kSTXBSymbolVersion]->integerValue(),
                                                   static_cast<uint8_t>((*properties)[kSTXBQRMask]->intValue()),
                                                   "MLHQ"[(*properties)[kSTXBErrorCorrectionLevel]->intValue()]);
}

// Converts a symbol that was found in `piece`, a rectangle that counts from the corner of the image.
static Ref<VLQRCodeFeature> featureOf(const BWDictionary& symbol, const LXRect& piece) {
  LXPoint p[4];
  for (size_t i = 0; i < 4; i++) {
    const auto point = as<BWDictionary>((*as<BWArray>(symbol[kSTXBCodeLocation]))[i]);
    // Strixel counts y downwards from the top of the piece, features count upwards. In a piece
    // with y 100 and height 200, a point at Y 50 comes to 300 - 50 = 250.
    p[i] = {piece.x + (*point)["X"]->floatValue(), LXRectGetMaxY(piece) - (*point)["Y"]->floatValue()};
  }
  const auto [left, right] = std::minmax({p[0].x, p[1].x, p[2].x, p[3].x});
  const auto [bottom, top] = std::minmax({p[0].y, p[1].y, p[2].y, p[3].y});
  // The corners come counterclockwise from the top left, but the feature wants top left, top
  // right, bottom left, bottom right.
  return VLQRCodeFeature::featureWithInternalRepresentation(
      {{left, bottom, right - left, top - bottom}, p[0], p[3], p[1], p[2], descriptorOf(symbol)});
}

// An image that is longer than any buffer is searched in tiles, which overlap by the largest size that a code can have.
static std::vector<LXRect> piecesOf(LXSize size) {
  constexpr double kMost = kPlexaMaximumWidth;
  // No code is larger than the image's shorter side, so that much overlap is enough; the cap of
  // half a piece keeps the step above zero. If kMost were 1000, an image of 2500 by 300 would get
  // a step of 700 and pieces at x 0, 700, 1400 and 2100.
  const double step = kMost - std::ceil(std::min({size.width, size.height, kMost / 2}));
  // A further piece is needed only if the one before it, which ends at `at + kMost - step`, stops
  // short of the edge.
  const auto isNeeded = [&](double at, double length) { return at == 0 || at + kMost - step < length; };
  std::vector<LXRect> pieces;
  for (double y = 0; isNeeded(y, size.height); y += step)
    for (double x = 0; isNeeded(x, size.width); x += step)
      pieces.push_back({x, y, std::min(kMost, size.width - x), std::min(kMost, size.height - y)});
  return pieces;
}

// Pieces that overlap show the same code twice.
static bool isSame(const VLQRCodeFeature& a, const VLQRCodeFeature& b) {
  // Both tests are needed: separate codes in one picture may carry the same payload.
  const LXRect there = b.bounds();
  return LXRectContainsPoint(a.bounds(), {LXRectGetMidX(there), LXRectGetMidY(there)}) &&
         a.symbolDescriptor()->errorCorrectedPayload()->isEqual(*b.symbolDescriptor()->errorCorrectedPayload());
}

VLBarcodeDetector::VLBarcodeDetector(const Ref<VLContext>& context, const Ref<BWDictionary>& options)
    : RenderingDetector(context) {
  // Called only to log an unknown value; the result has no use here.
  isCheckedAccuracy((*options)[VLDetectorAccuracy], VLDetectorAccuracyHigh);
}

Ref<BWArray> VLBarcodeDetector::featuresInImage(const Ref<VLImage>& image, const Ref<BWDictionary>&) {
  const VL::Signpost search = interval();
  auto features = make<BWArray>();
  const std::unique_ptr<STXBConfig, void (*)(STXBConfig*)> config(STXBConfigCreate(), STXBConfigFree);
  if (!config) return features;
  STXBConfigSetSymbologiesEnabled(config.get(), {kSTXBSymbologyQR});
  STXBConfigSetMaxQRModuleSamples(config.get(), 5000);

  if (!hasFiniteArea(image)) return features;
  const LXRect extent = image->extent();
  // Limits the area, not the sides, so a long and narrow image passes and is searched in pieces.
  constexpr double kMostPixels = double{kPlexaMaximumWidth} * kPlexaMaximumHeight;
  if (extent.width * extent.height > kMostPixels)
    return vl_logger_api().log(BWLog::Error, "The picture is too large to be searched for codes."), features;
  for (const LXRect& piece : piecesOf({extent.width, extent.height})) {
    // Pieces count from the image's corner, but its extent may start elsewhere.
    const auto pixels = videoPixels(image->imageByCroppingToRect(LXRectOffset(piece, extent.x, extent.y)), context());
    const auto frame = STXBCreateFrameInfoBySearchingForBarcodesInDQPixelBuffer(config.get(), pixels,
                                                                                {0, 0, piece.width, piece.height});
    for (const auto& one : *as<BWArray>((*frame)[kSTXBSymbolDescriptionArray])) {
      const auto symbol = as<BWDictionary>(one);
      // Without raw data there is no payload to build a descriptor from or to compare in isSame().
      if (!(*symbol)[kSTXBBarcodeRawData]) continue;
      const auto found = featureOf(*symbol, piece);
      const auto isFound = [&](const auto& known) { return isSame(*as<VLQRCodeFeature>(known), *found); };
      if (std::ranges::none_of(*features, isFound)) features->push_back(found);
    }
  }
  return features;
}
