/*
 * Fits an alpha to a guide in three stages: encodeStateOn shrinks the inputs and inverts the
 * guide's covariance, encodeCoefficientsOn solves for the linear coefficients and averages them,
 * and encodeApplyCoefficientsOn evaluates them on a guide. encodeStepOn writes its result back to
 * alpha_, from which the next round starts. Between stages, ofWindows_ and coefficients_ also hold
 * averaged products, so their contents depend on how far the work has come. Flags keep track of
 * that, and a stage called before the one it needs returns TooEarly.
 */
#include "depth/matting/guided-filter.h"

#include <algorithm>

#include "depth/device-work.h"

namespace {

// The covariance of a flat window has no inverse, and that of a nearly flat one is lost in the rounding of floats.
constexpr float kLeastEpsilon = 1e-6f;

// Up to this radius, adding up the pixels of each window is faster than box means of products.
constexpr uint32_t kMostSmallRadius = 3;

bool isPlain(const Ref<QRNTexture>& texture) { return texture && texture->textureType() == QRNTextureType2D; }
bool isPlainOrNil(const Ref<QRNTexture>& texture) { return !texture || isPlain(texture); }

void downsample(ComputePass& pass, const Ref<QRNTexture>& from, const Ref<QRNTexture>& stack) {
  pass.function("nearestNeighborDownsampling").textures({from, sliceOf(stack, 0)}).cover(stack);
}

}  // namespace

DeviceStatus XMattingFilter::allocateResources(const Configuration& config) {
  releaseResources();
  config_ = config;
  // One failure is enough to clear this, and everything is then released. A guide_ that isn't nil
  // therefore stands for a complete set of textures. A count of 0 slices fails too.
  bool complete = !failed(boxTensorFilter_.allocateResources({config.radius, config.depthRadius}));
  const auto stack = [&](uint32_t format) {
    auto texture = config.slices ? scratchTexture(format, config.width, config.height, config.slices) : nullptr;
    complete = complete && texture;
    return texture;
  };
  for (auto* member : {&guide_, &meanGuide_}) *member = stack(QRNPixelFormatRGBA32Float);
  for (auto* member : {&alpha_, &meanAlpha_, &constraints_}) *member = stack(QRNPixelFormatR32Float);
  // A symmetric 4 x 4 matrix has 10 distinct values, which need three textures of four channels. A
  // 3 x 3 one has 6, which fit in two.
  inverseCovariance_.resize(usesDisparity_ ? 3 : 2);
  // Each guide channel has a factor, and there is one offset: 4 + 1 values need two textures, and
  // 3 + 1 fit in one.
  for (auto* stacks : {&ofWindows_, &coefficients_}) stacks->resize(usesDisparity_ ? 2 : 1);
  for (auto* stacks : {&inverseCovariance_, &ofWindows_, &coefficients_})
    std::ranges::generate(*stacks, [&] { return stack(QRNPixelFormatRGBA32Float); });
  if (complete) return DeviceStatus::Success;
  releaseResources();
  return DeviceStatus::NoResource;
}

// Clears the configuration and the flags along with the textures, but keeps the kind of filter,
// which decides how many textures the next allocation makes.
void XMattingFilter::releaseResources() { *this = XMattingFilter(usesDisparity_); }

bool XMattingFilter::hasLargeWindows() const { return config_.radius > kMostSmallRadius; }

DeviceStatus XMattingFilter::encodeMeansOn(Commands commands, const std::vector<Ref<QRNTexture>>& stacks,
                                           const std::vector<Ref<QRNTexture>>& means) const {
  for (size_t i = 0; i < stacks.size(); ++i)
    if (const auto status = boxTensorFilter_.encodeOnCommandBuffer(commands, stacks[i], means[i]); failed(status))
      return status;
  return DeviceStatus::Success;
}

DeviceStatus XMattingFilter::encodeStateOn(Commands commands, Texture color, Texture disparity, Texture segmentation,
                                           Texture constraints) {
  if (!guide_) return DeviceStatus::NoResource;
  const bool hasDisparity = isPlain(disparity) && (disparity->pixelFormat() == QRNPixelFormatR16Float ||
                                                   disparity->pixelFormat() == QRNPixelFormatR8Unorm);
  if (!isPlain(color) || !isPlainOrNil(segmentation) || !isPlainOrNil(constraints) || (usesDisparity_ && !hasDisparity))
    return DeviceStatus::WrongTexture;

  ComputePass shrinking(commands);
  downsample(shrinking, color, guide_);
  // Has to follow the colour, since it adds the disparity to the alpha of the same slice.
  if (usesDisparity_) shrinking.function("halfToAlphaBL_RWS").textures({disparity, sliceOf(guide_, 0)}).cover(guide_);
  // Without a segmentation, alpha_ keeps what it held before.
  if (segmentation) downsample(shrinking, segmentation, alpha_);
  if (constraints) downsample(shrinking, constraints, constraints_);
  if (const auto status = statusOf(shrinking); failed(status)) return status;
  if (const auto status = encodeMeansOn(commands, {guide_}, {meanGuide_}); failed(status)) return status;

  coefficientsComputed_ = false;  // until the coefficients are computed, their textures hold intermediates
  // For small windows these stay nil, and the covariance kernel has only the guide, its mean and
  // the radius to work from.
  std::vector<Ref<QRNTexture>> squares(3);
  if (hasLargeWindows()) {
    squares = {coefficients_[0], ofWindows_[0]};
    if (usesDisparity_) squares.push_back(ofWindows_[1]);
    ComputePass squaring(commands);
    if (usesDisparity_)
      squaring.function("squared4DGuide").textures({guide_, squares[0], squares[1], squares[2]});
    else
      squaring.function("squared3DGuide").textures({guide_, squares[0], squares[1]});
    if (const auto status = statusOf(squaring.cover(guide_)); failed(status)) return status;
    if (const auto status = encodeMeansOn(commands, squares, squares); failed(status)) return status;
  }

  const auto& inverse = inverseCovariance_;
  ComputePass pass(commands);
  if (usesDisparity_)
    pass.function("computeInverted4DGuideCovarianceMatrix")
        .textures({guide_, meanGuide_, inverse[0], inverse[1], inverse[2], squares[0], squares[1], squares[2]});
  else
    pass.function("computeInverted3DGuideCovarianceMatrix")
        .textures({guide_, meanGuide_, inverse[0], inverse[1], squares[0], squares[1]});
  // A NaN fails the comparison too, so it becomes 1e-6 just as 0 does, while 1e-4 passes
  // unchanged.
  pass.bytes(config_.epsilon > kLeastEpsilon ? config_.epsilon : kLeastEpsilon, 0).bytes(config_.radius, 1);
  // encodeStepOn takes no constraints of its own, and learns from this whether constraints_ was
  // filled for the current state.
  constrained_ = static_cast<bool>(constraints);
  stateComputed_ = true;
  return statusOf(pass.cover(guide_));
}

DeviceStatus XMattingFilter::encodeCoefficientsOn(Commands commands) {
  if (!stateComputed_) return DeviceStatus::TooEarly;
  if (const auto status = encodeMeansOn(commands, {alpha_}, {meanAlpha_}); failed(status)) return status;
  if (hasLargeWindows()) {
    // Borrowed until the end of this method: the products are averaged in place, read as values
    // below, and only then overwritten with the averaged coefficients.
    const auto& products = coefficients_[0];
    ComputePass multiplying(commands);
    multiplying.function("guideTimesAlpha").textures({guide_, alpha_, products}).cover(guide_);
    if (const auto status = statusOf(multiplying); failed(status)) return status;
    if (const auto status = encodeMeansOn(commands, {products}, {products}); failed(status)) return status;
  }

  // A radius of 4 picks compute3DCoefficientsOfMeans, which gets the averaged products. A radius
  // of 3 picks compute3DCoefficients, which gets the guide itself and needs the radius to go
  // through the window.
  const char* ofMeans = hasLargeWindows() ? "OfMeans" : "";
  const auto& values = hasLargeWindows() ? coefficients_[0] : guide_;
  const auto& inverse = inverseCovariance_;
  ComputePass pass(commands);
  if (usesDisparity_)
    pass.function(bwFormat("compute4DCoefficients%s", ofMeans))
        .textures(
            {values, alpha_, meanGuide_, meanAlpha_, inverse[0], inverse[1], inverse[2], ofWindows_[0], ofWindows_[1]});
  else
    pass.function(bwFormat("compute3DCoefficients%s", ofMeans))
        .textures({values, alpha_, meanGuide_, meanAlpha_, inverse[0], inverse[1], ofWindows_[0]});
  if (const auto status = statusOf(pass.bytes(config_.radius, 0).cover(guide_)); failed(status)) return status;
  // A pixel lies in many windows, each with a solution of its own, so the solutions are averaged
  // before they are applied.
  if (const auto status = encodeMeansOn(commands, ofWindows_, coefficients_); failed(status)) return status;
  coefficientsComputed_ = true;
  return DeviceStatus::Success;
}

DeviceStatus XMattingFilter::encodeApplyCoefficientsOn(Commands commands, Texture color, Texture disparity,
                                                       Texture constraints, Texture destination) {
  if (!coefficientsComputed_) return DeviceStatus::TooEarly;
  if (!isPlain(color) || !isPlain(destination) || !isPlainOrNil(constraints) ||
      (usesDisparity_ && !isPlainOrNil(disparity)))
    return DeviceStatus::WrongTexture;

  // One texture of another size than the destination is enough to select the sampling variant, and
  // nil ones don't count. A colour 4000 wide with a matte 1000 wide gives
  // applyCoefficientsSampling.
  const auto fits = [&](Texture texture) { return !texture || sameSize(texture, destination); };
  const char* sampling = fits(color) && fits(constraints) && (!usesDisparity_ || fits(disparity)) ? "" : "Sampling";
  const auto a = sliceOf(coefficients_.front(), 0), b = sliceOf(coefficients_.back(), 0);
  ComputePass pass(commands);
  if (!usesDisparity_)
    pass.function(bwFormat("applyCoefficients%s", sampling)).textures({a, color, constraints, destination});
  else if (constraints)
    pass.function(bwFormat("applyDepthAwareCoefficients%s", sampling))
        .textures({a, b, color, disparity, constraints, destination});
  else
    pass.function(bwFormat("applyDepthAwareCoefficients%sNoConstraints", sampling))
        .textures({a, b, color, disparity, destination});
  return statusOf(pass.cover(destination));
}

DeviceStatus XMattingFilter::encodeStepOn(Commands commands) {
  if (const auto status = encodeCoefficientsOn(commands); failed(status)) return status;
  // The guide already has the disparity in its alpha, so none is passed. The coefficients stay in
  // place after the last step, and applying them to a larger colour carries out that step's
  // filtering at the larger size.
  return encodeApplyCoefficientsOn(commands, sliceOf(guide_, 0), nullptr,
                                   constrained_ ? sliceOf(constraints_, 0) : nullptr, sliceOf(alpha_, 0));
}

DeviceStatus XMattingFilter::encodeUpsampleOn(Commands commands, Texture segmentation, Texture color, Texture disparity,
                                              Texture matte) {
  // Runs a single round without constraints, and leaves the small alpha as it was shrunk from the
  // segmentation.
  if (const auto status = encodeStateOn(commands, color, disparity, segmentation, nullptr); failed(status))
    return status;
  if (const auto status = encodeCoefficientsOn(commands); failed(status)) return status;
  return encodeApplyCoefficientsOn(commands, color, disparity, nullptr, matte);
}

void XMattingFilter::encodePushOn(Commands commands, Texture stack, Texture newest) {
  if (!stack) return;
  const QRNSize size{stack->width(), stack->height()};
  const auto copier = commands->blitCommandEncoder();
  // Goes upwards so that each slice is copied before it is overwritten: of three slices, 1 goes to
  // 0, 2 goes to 1, and the newest becomes 2. With a single slice, only the copy after the loop
  // runs.
  for (uint64_t i = 1; i < stack->arrayLength(); ++i) copier->copyFromTexture(stack, i, {}, size, stack, i - 1, {});
  copier->copyFromTexture(newest, 0, {}, size, stack, stack->arrayLength() - 1, {});
  copier->endEncoding();
}
