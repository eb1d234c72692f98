#pragma once
#include <array>
#include <functional>
#include <optional>
#include <vector>

#include "Basework/Data.h"
#include "Basework/URL.h"
#include "Lattix/ColorSpace.h"
#include "Lattix/Geometry.h"
#include "Velorin/VLFormat.h"
#include "Velorin/VLImageOptions.h"
#include "Velorin/VLVector.h"

class BWArray;
class BWAttributedString;
class DQPixelBuffer;
class LXImage;
class LXImageSource;
class LXLayer;
class Plexa;
class QRNTexture;
class RQDepthData;
class RQPortraitEffectsMatte;
class RQSemanticSegmentationMatte;
class VLColor;
class VLContext;
class VLFilter;
class VLFilterShape;
class VLImageProvider;
class VLImageProcessorInput;
class VLImageProcessorOutput;
namespace VL {
class Image;
enum class Alpha : int32_t;
}  // namespace VL

// The recipe of a picture. Images never change: each operation answers a new one that holds what it is made of, or the
// image itself where there is nothing to do. Nothing is computed before a VLContext renders an image. Any thread may
// use any image. Coordinates grow to the right and upwards.
//
// Operations on no image give no image, so a chain of them needs one check at its end.
class VLImage : public BWObject {
  BW_CLASS(VLImage)
  VLImage();  // the stand-in for no image; withEmptyClearColor() makes an empty one
  ~VLImage() override;

  // One colour, everywhere.
  static Ref<VLImage> imageWithColor(const Ref<VLColor>&);
  static Ref<VLImage> withColorR(double r, double g, double b, double a);  // empty when all are 0
  static Ref<VLImage> withEmptyClearColor();
  // Always the same objects.
  static const Ref<VLImage>& emptyImage();
  static const Ref<VLImage>& nullImage() { return emptyImage(); }
  static const Ref<VLImage>& blackImage();
  static const Ref<VLImage>& whiteImage();
  static const Ref<VLImage>& grayImage();
  static const Ref<VLImage>& redImage();
  static const Ref<VLImage>& greenImage();
  static const Ref<VLImage>& blueImage();
  static const Ref<VLImage>& cyanImage();
  static const Ref<VLImage>& magentaImage();
  static const Ref<VLImage>& yellowImage();
  static const Ref<VLImage>& clearImage();  // transparent everywhere, where emptyImage() is nowhere

  // 256 x 256 random colours, always the same ones. The padded one has a border of a pixel that repeats the other side.
  static const Ref<VLImage>& noiseImage();
  static const Ref<VLImage>& noiseImageNearest();
  static const Ref<VLImage>& noiseImagePadded();

  // From pixels, which must not change while the image is used. The options are those of VLImageOptions.h. Nil, with a
  // message in the log, when the source can't be read.
  static Ref<VLImage> imageWithPlexa(const Ref<Plexa>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithPlexa(const Ref<Plexa>&, size_t plane, VLFormat,  // no longer supported: always nil
                                     const Ref<BWDictionary>& options);
  static Ref<VLImage> imageWithBitmapData(const Ref<BWData>&, size_t bytesPerRow, LXSize, VLFormat,
                                          const Ref<BWDictionary>& options = nullptr);
  // No colour space: values are taken as they are.
  static Ref<VLImage> imageWithBitmapData(const Ref<BWData>&, size_t bytesPerRow, LXSize, VLFormat,
                                          const Ref<LXColorSpace>&);
  // Here and below a plain nullptr means no options.
  static Ref<VLImage> imageWithBitmapData(const Ref<BWData>& data, size_t bytesPerRow, LXSize size, VLFormat format,
                                          std::nullptr_t) {
    return imageWithBitmapData(data, bytesPerRow, size, format);
  }
  // Writes the pixels of a rectangle whenever a render needs them; rows count from the top, and what isn't written is
  // clear.
  using ProviderBlock =
      std::function<void(void* memory, size_t bytesPerRow, size_t x, size_t y, size_t width, size_t height)>;
  static Ref<VLImage> withImageProvider(ProviderBlock, size_t width, size_t height, VLFormat, const Ref<LXColorSpace>&,
                                        const Ref<BWDictionary>& options = nullptr);
  // The same from an object, which the image keeps. No colour space: values are taken as they are.
  static Ref<VLImage> imageWithImageProvider(const Ref<VLImageProvider>&, size_t width, size_t height, VLFormat,
                                             const Ref<LXColorSpace>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithImageProvider(const Ref<VLImageProvider>&, const Any& userInfo, LXSize, VLFormat,
                                             bool flipped, const Ref<LXColorSpace>&);
  // Small pictures that make their pixels on demand do so now, others when they are rendered. A picture whose provider
  // has a VLImage as its property "VLImage" gives that image.
  static Ref<VLImage> imageWithLXImage(const Ref<LXImage>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithLXLayer(const Ref<LXLayer>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithDQPixelBuffer(const Ref<DQPixelBuffer>&, const Ref<BWDictionary>& options = nullptr);
  // A frame of video as it comes; those that are no pixel buffers are refused.
  static Ref<VLImage> imageWithDQImageBuffer(const Ref<BWObject>&, const Ref<BWDictionary>& options = nullptr);
  // Reads the texture as it is when a render's work runs. Unless the options say otherwise its first row is the bottom
  // one, and its values are taken as they are: those of a format that decodes sRGB are light, in a linear space.
  static Ref<VLImage> imageWithQRNTexture(const Ref<QRNTexture>&, const Ref<BWDictionary>& options = nullptr);
  // The same for an OpenGL texture, which the caller keeps. Only contexts that share its objects can read it. Nil for a
  // kVLImageTextureTarget that won't do.
  static Ref<VLImage> imageWithTexture(uint32_t name, LXSize, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithTexture(uint32_t name, LXSize, bool flipped, const Ref<BWDictionary>& options);
  static Ref<VLImage> imageWithTexture(uint32_t name, LXSize, bool flipped, const Ref<LXColorSpace>&);
  static Ref<VLImage> imageWithTexture(uint32_t name, LXSize size, bool flipped, std::nullptr_t) {
    return imageWithTexture(name, size, flipped, Ref<BWDictionary>());
  }

  // From image files. The options also ask for the pictures that some files carry beside the main one. Nil for what is
  // no image file, and for pictures that a file doesn't have.
  static Ref<VLImage> imageWithContentsOfURL(const Ref<BWURL>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithContentsOfFile(std::string_view path, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithData(const Ref<BWData>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithLXImageSource(const Ref<LXImageSource>&, size_t index,
                                             const Ref<BWDictionary>& options = nullptr);

  // Lines of text, drawn when they are rendered, with fonts and colours as Glyphon/Text.h names them, on nothing, or on
  // black in a format without alpha. Nil, with a message in the log, without the module that draws them.
  static Ref<VLImage> imageWithAttributedString(const Ref<BWAttributedString>&, VLFormat,
                                                const Ref<BWDictionary>& options = nullptr);

  // Depth and mattes as pictures of their own. Those of an image file are read with it, by the options above.
  static Ref<VLImage> imageWithDepthData(const Ref<RQDepthData>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithPortraitEffectsMatte(const Ref<RQPortraitEffectsMatte>&,
                                                    const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithPortaitEffectsMatte(const Ref<RQPortraitEffectsMatte>&,  // the older spelling
                                                   const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithSemanticSegmentationMatte(const Ref<RQSemanticSegmentationMatte>&,
                                                         const Ref<BWDictionary>& options = nullptr);
  Ref<RQDepthData> depthData() const;
  Ref<RQPortraitEffectsMatte> portraitEffectsMatte() const;
  Ref<RQSemanticSegmentationMatte> semanticSegmentationMatte() const;

  // One of several, which each render chooses: the selector is asked with what there is to know of the context. Numbers
  // outside the list leave the picture clear.
  using Selector = std::function<int(const BWDictionary* context)>;
  static Ref<VLImage> imageWithArrayOfImages(const std::vector<Ref<VLImage>>&, Selector);
  static Ref<VLImage> imageForRenderingWithQuarn(const Ref<VLImage>& quarn, const Ref<VLImage>& other);
  static Ref<VLImage> imageForRenderingWithQuarnContext(const Ref<VLImage>& quarn, const Ref<VLImage>& openGLUsingQuarn,
                                                        const Ref<VLImage>& other);
  static Ref<VLImage> imageForRenderingWithQKB(const Ref<VLImage>& bank, const Ref<VLImage>& other);

  // Where it has pixels, in whole ones. Infinite for a colour or a clamped image.
  LXRect extent() const;
  Ref<VLFilterShape> definition() const;     // the same as a shape
  Ref<BWDictionary> properties() const;      // a copy to change and hand back; nil where there are none
  Ref<LXColorSpace> colorSpace() const;      // nil when it isn't known to be in one
  Ref<LXColorSpace> baseColorSpace() const;  // that of the source, if need be
  float contentHeadroom() const;             // 1 is standard range, 0 not known
  float headroom() const { return contentHeadroom(); }
  bool isOpaque() const;  // known to be
  VLFormat outputFormat() const;
  Ref<BWURL> url() const;        // of the file that it was read from
  Ref<LXImage> lxImage() const;  // what it was made from, without options that change how it looks
  Ref<DQPixelBuffer> pixelBuffer() const;
  Ref<QRNTexture> quarnTexture() const;
  Ref<BWObject> userInfo() const;
  void setUserInfo(const Any&);   // the one thing that can be changed, for all images of the same recipe
  uint64_t digest() const;        // in one process, equal ones mean equal pixels, which may differ in theirs
  uint64_t recipeDigest() const;  // equal for equal operations on sources of one size and format

  // Geometry.
  Ref<VLImage> imageByApplyingTransform(const LXAffineTransform&) const;
  Ref<VLImage> imageByApplyingTransform(const LXAffineTransform&, bool highQualityDownsample) const;
  LXAffineTransform imageTransformForOrientation(int orientation) const;
  Ref<VLImage> imageByApplyingOrientation(int orientation) const;  // 1 to 8, as image files have it
  // The 2-D graphics layer numbers orientations alike.
  LXAffineTransform imageTransformForLXOrientation(int o) const { return imageTransformForOrientation(o); }
  Ref<VLImage> imageByApplyingLXOrientation(int o) const { return imageByApplyingOrientation(o); }
  Ref<VLImage> imageByCroppingToRect(const LXRect&) const;
  Ref<VLImage> imageByClampingToExtent() const;
  Ref<VLImage> imageByClampingToRect(const LXRect&) const;  // its edge pixels go on for ever

  // Colours.
  Ref<VLImage> imageByPremultiplyingAlpha() const;
  Ref<VLImage> imageByUnpremultiplyingAlpha() const;
  Ref<VLImage> imageBySettingAlphaOneInExtent(const LXRect&) const;
  // Between a colour space and the working space of whichever context renders. Nil for spaces that can't be used so.
  Ref<VLImage> imageByColorMatchingWorkingSpaceToColorSpace(const Ref<LXColorSpace>&) const;
  Ref<VLImage> imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace(const Ref<LXColorSpace>&) const;
  Ref<VLImage> imageByColorMatchingColorSpaceToWorkingSpace(const Ref<LXColorSpace>&) const;
  Ref<VLImage> imageByToneMappingColorSpaceToWorkingSpace(const Ref<LXColorSpace>&) const;  // down to standard range
  Ref<VLImage> imageByTaggingWithColorSpace(const Ref<LXColorSpace>&) const;                // converts nothing

  // Y'CbCr values, one in each channel, and back. The matrix is 601, 709, 2020 or 240; the precision is the bits of the
  // codes that the values stand for: 8, 10, 12, 16, or 0 for chroma around 0. Nil for other numbers. The space is that
  // of the colours, none for the working space.
  static Ref<VLImage> imageWithYCCImage(const Ref<VLImage>&, int matrix, bool fullRange, int precision,
                                        const Ref<LXColorSpace>&);
  static Ref<VLImage> imageWithYImage(const Ref<VLImage>& luma, const Ref<VLImage>& chroma, int chromaScale, int matrix,
                                      bool fullRange, int precision, const Ref<LXColorSpace>&);
  static Ref<VLImage> imageYCC444(const Ref<VLImage>&, int matrix, bool fullRange, int precision,
                                  const Ref<LXColorSpace>&);
  // With 8 bits.
  static Ref<VLImage> imageWithYCCImage(const Ref<VLImage>&, int matrix, bool fullRange, const Ref<LXColorSpace>&);
  static Ref<VLImage> imageWithYImage(const Ref<VLImage>& luma, const Ref<VLImage>& chroma, int chromaScale, int matrix,
                                      bool fullRange, const Ref<LXColorSpace>&);
  static Ref<VLImage> imageYCC444(const Ref<VLImage>&, int matrix, bool fullRange, const Ref<LXColorSpace>&);
  Ref<VLImage> imageByConvertingWorkingSpaceToLab() const;  // L*, a* and b* as they are, up to 100 and more
  Ref<VLImage> imageByConvertingLabToWorkingSpace() const;

  // The picture with the light that its gain map, one of the pictures in its file, adds: up to `headroom` times white,
  // or as bright as it gets for 0. The image itself when the map doesn't tell what it means.
  Ref<VLImage> imageByApplyingGainMap(const Ref<VLImage>& gainMap, float headroom = 0) const;

  // Filters, by name. The receiver becomes the filter's "inputImage". Nil when there is no such filter.
  Ref<VLImage> imageByApplyingFilter(std::string_view name, const Ref<BWDictionary>& inputs = nullptr) const;
  // The same; a key given with nil unsets that input.
  Ref<VLImage> filteredImage(std::string_view name, std::initializer_list<BWDictionary::Entry> keysAndValues) const;
  Ref<VLImage> imageByApplyingGaussianBlurWithSigma(double) const;
  Ref<VLImage> imageByCompositingOverImage(const Ref<VLImage>& background) const;

  // A step of the caller's own code over this image, as VLImageProcessorKernel.h describes it. Blocks of one
  // description and digest are taken to compute the same; 0 is the digest of blocks that are like no other. A format of
  // 0 is the context's. Nil, with a message in the log, without a block and for formats that processors can't have.
  using ProcessorRegionBlock = std::function<LXRect(int input, const LXRect& outputRect)>;
  using ProcessorBlock = std::function<void(const Ref<VLImageProcessorInput>&, const Ref<VLImageProcessorOutput>&)>;
  Ref<VLImage> imageWithExtent(const LXRect& extent, std::string_view processorDescription, uint64_t argumentDigest,
                               VLFormat inputFormat, VLFormat outputFormat, const Ref<BWDictionary>& options,
                               ProcessorRegionBlock, ProcessorBlock) const;

  // The VLFilters that would improve a photo, set up for it, to be applied in this order: red eyes, straightening,
  // crop, the colour of faces, vibrance, tone curve, shadows. Those that would change nothing are left out. The options
  // are the kVLImageAutoAdjust ones of VLImageOptions.h and VLDetectorImageOrientation; the properties (the image's
  // own, unless given) tell of the camera and its flash. Nil for an empty or infinite image, when all is switched off,
  // and with a message in the log when the image can't be rendered, as for lack of memory.
  BW_EXPORT Ref<BWArray> autoAdjustmentFilters() const;
  BW_EXPORT Ref<BWArray> autoAdjustmentFiltersWithOptions(const Ref<BWDictionary>& options) const;
  BW_EXPORT Ref<BWArray> autoAdjustmentFiltersWithImageProperties(const Ref<BWDictionary>& imageProperties,
                                                                  const Ref<BWDictionary>& options) const;
  // From a picture that was stored in this orientation and now is this upright one, back to how it was stored.
  BW_EXPORT LXAffineTransform inverseImageTransformForOrientation(int orientation) const;
  // For debugging: with the mesh between 63 points of a face (VLVectors) drawn over it. Itself for fewer points.
  BW_EXPORT Ref<VLImage> imageWithMesh(const Ref<BWArray>& points, const LXAffineTransform&) const;
  // For the library: reduced, by halves at first, until no side is longer.
  BW_EXPORT Ref<VLImage> _scaleImageToMaxDimension(uint32_t) const;

  // Finds the red eyes of these faces: a VLRedEyeCorrections filter over this image that repairs them. Nil when there
  // are none, and when the properties (the image's own, unless given) say that no flash fired. A face is a
  // VLFaceFeature, or a dictionary with the points "leftEye", "rightEye" and "mouthCenter". Options:
  // VLDetectorImageOrientation, and "fullSizeImage", a larger version of this image to look at in its place; points in
  // a dictionary are then in its pixels.
  BW_EXPORT Ref<VLFilter> autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces,
                                                       const Ref<BWDictionary>& options = nullptr) const;
  BW_EXPORT Ref<VLFilter> autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces,
                                                       const Ref<BWDictionary>& imageProperties,
                                                       const Ref<BWDictionary>& options) const;
  // For the library: detects the faces when none are given.
  BW_EXPORT Ref<VLFilter> _autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces,
                                                        const Ref<BWDictionary>& imageProperties, const Ref<VLContext>&,
                                                        const Ref<BWDictionary>& options) const;

  // Finds from the straight lines of this upright image how the camera was turned: a VLPerspectiveRotate filter over it
  // that undoes it. An angle that can't be measured, or is beyond its limit, is 0. The options are the
  // kVLAutoPerspective ones of VLImageOptions.h. All angles are 0 for most portraits and landscapes, whose lines tell
  // little of the camera. Nil for a focal length that is not positive and finite.
  BW_EXPORT Ref<VLFilter> autoPerspectiveFilterWithOptions(const Ref<BWDictionary>& options = nullptr) const;
  // Returns the angles that were measured, in a "filter", and a "confidence" from 0 to 1: how well they suit the lines.
  // Also a "debugImage" if one was asked for, a "pitchFailureReason" and a "yawFailureReason": 0 none, 1 beyond its
  // limit, 2 too few lines, 3 they cover too little of the picture, 4 their roll is beyond its limit. Version 1 adds
  // "pitchCorrectionAreaCoverage" and "yawCorrectionAreaCoverage"; version 2 "unlimitedPitch", "unlimitedYaw" and
  // "unlimitedRoll".
  BW_EXPORT Ref<BWDictionary> autoPerspectiveResultWithOptions(const Ref<BWDictionary>& options = nullptr) const;

  // One slider for many settings. The statistics read all pixels once and can be stored; the adjustments turn them and
  // a slider's value, from -1 to 1, into the inputs of a filter, without looking at pixels. An infinite image counts as
  // one without pixels.
  // For VLSmartToneFilter. The statistics' "autoValue" is the value that suits the picture. The longer form leaves a
  // part of the work to local light, and also answers "inputLocalLight" and "inputRawHighlights".
  BW_EXPORT Ref<BWDictionary> smartToneStatistics() const;
  BW_EXPORT static Ref<BWDictionary> smartToneAdjustmentsForValue(double, const Ref<BWDictionary>& statistics);
  BW_EXPORT static Ref<BWDictionary> smartToneAdjustmentsForValue(double, double localLightAutoValue,
                                                                  const Ref<BWDictionary>& statistics);
  // For VLSmartColorFilter; "satAutoValue" suits the picture.
  BW_EXPORT Ref<BWDictionary> smartColorStatistics() const;
  BW_EXPORT static Ref<BWDictionary> smartColorAdjustmentsForValue(double, const Ref<BWDictionary>& statistics);
  // For VLLocalLightFilter: "lightMap", "lightMapWidth" and "lightMapHeight" are its inputs, and "localAutoValue" is
  // the amount that suits the picture. The proxy is the map at the picture's size, for those who can't enlarge it:
  // "proxyLightMap", "proxyLightMapWidth" and "proxyLightMapHeight".
  BW_EXPORT Ref<BWDictionary> localLightStatisticsWithProxy(bool) const;
  Ref<BWDictionary> localLightStatistics() const { return localLightStatisticsWithProxy(false); }
  Ref<BWDictionary> localLightStatisticsNoProxy() const { return localLightStatisticsWithProxy(false); }
  // VLSmartBlackAndWhite needs neither, as they log: no statistics, and fixed inputs with the value as the hue.
  BW_EXPORT Ref<BWDictionary> smartBlackAndWhiteStatistics() const;
  BW_EXPORT Ref<BWDictionary> smartBlackAndWhiteAdjustmentsForValue(double, const Ref<BWDictionary>& statistics) const;

  // The rectangle of an image below this one that a rectangle of this one needs; null when it isn't there.
  LXRect regionOfInterestForImage(const Ref<VLImage>& input, const LXRect&) const;

  // What renders do with it.
  Ref<VLImage> imageBySamplingNearest() const;
  Ref<VLImage> imageBySamplingLinear() const;
  Ref<VLImage> imageByInsertingIntermediate() const;  // computed by itself, and kept with the image
  Ref<VLImage> imageByInsertingIntermediate(bool cache) const;
  // For callers that make these calls; the hint that counts is the option kVLImageCacheHint.
  void setCacheHint(const void*) {}
  const void* cacheHint() const { return nullptr; }
  Ref<VLImage> imageBySettingProperties(const Ref<BWObject>& dictionary) const;
  Ref<VLImage> imageBySettingPropertiesNoCopy(const Ref<BWObject>& dictionary) const;

  std::string description() const override;
  std::string debugDescription() const;  // with the recipe as a tree
  void printTree() const;                // that, to the stream that VL_LOG_FILE names
  // The recipe as boxes and arrows; the document shows a small picture of the result too. Nil without the module that
  // draws.
  Ref<BWData> _pdfDataRepresentation() const;
  Ref<LXImage> _lxImageGraphRepresentation() const;
  Ref<BWData> TIFFRepresentation() const;  // 1024 pixels to a side where there is no end
  bool writeToTIFF(std::string_view path) const;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;  // the pixels, so the extent must be finite
  bool initWithCoder(BWCoder&) override;
  void setValue(Any value, std::string_view key) override;  // only logs: images don't change

  // For the library.
  static Ref<VLImage> imageWithInternalRepresentation(Ref<VL::Image>);  // nil for none
  VL::Image* _internalRepresentation() const { return image_.get(); }
  // The extent; of a clamped image that of the picture whose edge pixels go on for ever, also below a blur. Infinite
  // for a colour or a pattern.
  LXRect _extentOfPicture() const;
  // The same, with the pixels that a blur has changed around: all beyond are equal to the outermost ones.
  LXRect _extentThatRepeats() const;
  Ref<VLImage> _imageByClampingToRect(const LXRect&, const LXRect& picture) const;
  static Ref<VLImage> _withPlexa(const Ref<Plexa>&, const Ref<BWDictionary>& options, const Ref<BWObject>& owner);
  Ref<VLImage> _imageByClampingAlpha() const;
  // The light that displays without high dynamic range make room for, in multiples of white; the same picture with
  // another measure of it; and one on its way from a picture to another (nil: from none), with a measure between
  // theirs, so that white doesn't jump at the end.
  float _light() const;
  Ref<VLImage> _imageWithLightUpTo(float) const;
  Ref<VLImage> _imageWithLightBetween(const Ref<VLImage>& from, const Ref<VLImage>& to, double share) const;
  // Whether a film's values are logarithms of its light from here on. Those end at 1 without an end to the light.
  Ref<VLImage> _imageHoldingLogarithms(bool) const;
  Ref<VLImage> _imageByApplyingGamma(double) const;
  Ref<VLImage> _imageByApplyingSRGBCurve(bool encode) const;  // of linear colours, or back
  struct Vector3 {
    float x = 0, y = 0, z = 0;
  };
  // Rows: what red, green and blue give to each channel.
  Ref<VLImage> _imageByApplyingColorMatrix(
      const std::array<std::array<double, 4>, 5>&) const;  // with alpha's, and bias
  Ref<VLImage> _imageByApplyingColorMatrixRed(Vector3 red, Vector3 green, Vector3 blue, Vector3 bias) const;
  Ref<VLImage> _imageByToneMappingColorSpaceToWorkingSpace(const Ref<LXColorSpace>&, float targetHeadroom) const;
  Ref<VLImage> _imageByRenderingToIntermediate() const;
  float _makernoteCindralHeadroom() const;  // how bright a camera says that its picture gets; NaN if it doesn't

 private:
  explicit VLImage(Ref<VL::Image>);
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  Ref<VLImage> self() const;
  Ref<VLImage> empty() const;
  Ref<VLImage> over(Ref<VL::Image>) const;
  template <class T, class... A>
  Ref<VLImage> append(const A&...) const;
  Ref<VLImage> transformed(const LXAffineTransform&, char quality) const;
  Ref<VLImage> withAlpha(VL::Alpha) const;
  Ref<VLImage> withIntermediate(std::optional<bool> cached, bool whole) const;
  Ref<VLImage> matchedToSpace(const Ref<LXColorSpace>&, const char* caller) const;

  Ref<VL::Image> image_;
};
