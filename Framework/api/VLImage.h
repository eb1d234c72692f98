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

// An image as a recipe: an immutable graph of operations on its sources. Each operation returns a new image, or the
// same one if there is nothing to do. No pixel is computed until a VLContext renders the image. All functions are
// thread-safe. Coordinates are in pixels and grow to the right and upwards.
//
// Operations on nil return nil, so check once at the end of a chain.
class VLImage : public BWObject {
  BW_CLASS(VLImage)
  VLImage();  // internal, for calls through an empty Ref; use emptyImage() instead
  ~VLImage() override;

  // Infinite images of one colour.
  static Ref<VLImage> imageWithColor(const Ref<VLColor>&);
  static Ref<VLImage> withColorR(double r, double g, double b, double a);  // the empty image if all are 0
  static Ref<VLImage> withEmptyClearColor();
  // Shared images: each of these functions always returns the same object.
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
  static const Ref<VLImage>& clearImage();  // infinite and transparent; emptyImage() has no pixels

  // 256 × 256 random colours, the same in every process. Outside, noiseImage() and noiseImageNearest() repeat their
  // edge pixels; noiseImageNearest() is never interpolated. noiseImagePadded() has a border of one pixel, copied from
  // the opposite edge, so that it can be tiled and interpolated.
  static const Ref<VLImage>& noiseImage();
  static const Ref<VLImage>& noiseImageNearest();
  static const Ref<VLImage>& noiseImagePadded();

  // Make an image from pixels, which must not change while the image is used. VLImageOptions.h has the options. Nil,
  // with a message in the log, if the source can't be read.
  static Ref<VLImage> imageWithPlexa(const Ref<Plexa>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithPlexa(const Ref<Plexa>&, size_t plane, VLFormat,  // no longer supported: always nil
                                     const Ref<BWDictionary>& options);
  static Ref<VLImage> imageWithBitmapData(const Ref<BWData>&, size_t bytesPerRow, LXSize, VLFormat,
                                          const Ref<BWDictionary>& options = nullptr);
  // If the colour space is nil, values aren't converted.
  static Ref<VLImage> imageWithBitmapData(const Ref<BWData>&, size_t bytesPerRow, LXSize, VLFormat,
                                          const Ref<LXColorSpace>&);
  // An overload for a literal `nullptr`, which means no options. Functions below have the same overload.
  static Ref<VLImage> imageWithBitmapData(const Ref<BWData>& data, size_t bytesPerRow, LXSize size, VLFormat format,
                                          std::nullptr_t) {
    return imageWithBitmapData(data, bytesPerRow, size, format);
  }
  // Writes a rectangle of the image into `memory`. Renders call it on their threads when they need the pixels. `y`
  // counts from the top row; pixels that it leaves out are transparent.
  using ProviderBlock =
      std::function<void(void* memory, size_t bytesPerRow, size_t x, size_t y, size_t width, size_t height)>;
  static Ref<VLImage> withImageProvider(ProviderBlock, size_t width, size_t height, VLFormat, const Ref<LXColorSpace>&,
                                        const Ref<BWDictionary>& options = nullptr);
  // Makes an image whose pixels a VLImageProvider delivers; the image keeps that object alive. If the colour space is
  // nil, values aren't converted.
  static Ref<VLImage> imageWithImageProvider(const Ref<VLImageProvider>&, size_t width, size_t height, VLFormat,
                                             const Ref<LXColorSpace>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithImageProvider(const Ref<VLImageProvider>&, const Any& userInfo, LXSize, VLFormat,
                                             bool flipped, const Ref<LXColorSpace>&);
  // If the LXImage has a provider, its pixels are requested now; those of more than 128 MB when they are rendered. The
  // option kVLImageCacheImmediately overrides that. If the provider's property "VLImage" is an image, that is returned.
  static Ref<VLImage> imageWithLXImage(const Ref<LXImage>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithLXLayer(const Ref<LXLayer>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithDQPixelBuffer(const Ref<DQPixelBuffer>&, const Ref<BWDictionary>& options = nullptr);
  // Takes a video frame of any kind: a DQPixelBuffer or a texture of <Dequel/TextureBuffer.h>.
  static Ref<VLImage> imageWithDQImageBuffer(const Ref<BWObject>&, const Ref<BWDictionary>& options = nullptr);
  // Renders read the texture when the device runs them, not before. By default the first row is the bottom one, and
  // values aren't converted. Formats that decode sRGB give linear values.
  static Ref<VLImage> imageWithQRNTexture(const Ref<QRNTexture>&, const Ref<BWDictionary>& options = nullptr);
  // Makes an image from an OpenGL texture, which you must keep. Only contexts that share its objects can read it. Nil
  // if the kVLImageTextureTarget isn't supported.
  static Ref<VLImage> imageWithTexture(uint32_t name, LXSize, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithTexture(uint32_t name, LXSize, bool flipped, const Ref<BWDictionary>& options);
  static Ref<VLImage> imageWithTexture(uint32_t name, LXSize, bool flipped, const Ref<LXColorSpace>&);
  static Ref<VLImage> imageWithTexture(uint32_t name, LXSize size, bool flipped, std::nullptr_t) {
    return imageWithTexture(name, size, flipped, Ref<BWDictionary>());
  }

  // Read an image file, or one of the auxiliary images in it, such as a depth map, as the options say. Nil if it is no
  // image file or has no such auxiliary image.
  static Ref<VLImage> imageWithContentsOfURL(const Ref<BWURL>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithContentsOfFile(std::string_view path, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithData(const Ref<BWData>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithLXImageSource(const Ref<LXImageSource>&, size_t index,
                                             const Ref<BWDictionary>& options = nullptr);

  // Lays out lines of text, with the fonts and colours that Glyphon/Text.h describes; renders draw them. The background
  // is transparent, or black in a format without alpha. Nil, with a message in the log, if the module that draws text
  // isn't installed.
  static Ref<VLImage> imageWithAttributedString(const Ref<BWAttributedString>&, VLFormat,
                                                const Ref<BWDictionary>& options = nullptr);

  // Make images of depth data and mattes. To read those of an image file, use the kVLImageAuxiliary options above.
  static Ref<VLImage> imageWithDepthData(const Ref<RQDepthData>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithPortraitEffectsMatte(const Ref<RQPortraitEffectsMatte>&,
                                                    const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithPortaitEffectsMatte(const Ref<RQPortraitEffectsMatte>&,  // older, misspelt name
                                                   const Ref<BWDictionary>& options = nullptr);
  static Ref<VLImage> imageWithSemanticSegmentationMatte(const Ref<RQSemanticSegmentationMatte>&,
                                                         const Ref<BWDictionary>& options = nullptr);
  Ref<RQDepthData> depthData() const;
  Ref<RQPortraitEffectsMatte> portraitEffectsMatte() const;
  Ref<RQSemanticSegmentationMatte> semanticSegmentationMatte() const;

  // Returns an image that stands for one of several: each render passes a description of its context to the selector,
  // which returns an index. For an index outside the list the image is transparent.
  using Selector = std::function<int(const BWDictionary* context)>;
  static Ref<VLImage> imageWithArrayOfImages(const std::vector<Ref<VLImage>>&, Selector);
  static Ref<VLImage> imageForRenderingWithQuarn(const Ref<VLImage>& quarn, const Ref<VLImage>& other);
  static Ref<VLImage> imageForRenderingWithQuarnContext(const Ref<VLImage>& quarn, const Ref<VLImage>& openGLUsingQuarn,
                                                        const Ref<VLImage>& other);
  static Ref<VLImage> imageForRenderingWithQKB(const Ref<VLImage>& bank, const Ref<VLImage>& other);

  // The rectangle that holds all pixels, rounded out to whole ones. Infinite for colours and clamped images.
  LXRect extent() const;
  Ref<VLFilterShape> definition() const;  // the extent as a shape
  // A copy, which you can change and pass to imageBySettingProperties(); nil if there are none.
  Ref<BWDictionary> properties() const;
  Ref<LXColorSpace> colorSpace() const;      // nil if it isn't known
  Ref<LXColorSpace> baseColorSpace() const;  // colorSpace(), or if that is nil, the source's colour space
  float contentHeadroom() const;  // the peak brightness relative to white: 1 for standard range, 0 if unknown
  float headroom() const { return contentHeadroom(); }
  bool isOpaque() const;  // true only if all pixels are known to be opaque
  VLFormat outputFormat() const;
  Ref<BWURL> url() const;  // the file that the image was read from
  // The LXImage that this image was made from. Nil after any operation, or if options changed how it looks.
  Ref<LXImage> lxImage() const;
  Ref<DQPixelBuffer> pixelBuffer() const;
  Ref<QRNTexture> quarnTexture() const;
  Ref<BWObject> userInfo() const;
  void setUserInfo(const Any&);  // the only part of an image that can change; images that share a recipe share it
  // Equal digests mean equal pixels; equal pixels may have different digests. Valid in this process only.
  uint64_t digest() const;
  // Equal for equal operations on sources of the same size and format.
  uint64_t recipeDigest() const;

  // Geometric operations.
  Ref<VLImage> imageByApplyingTransform(const LXAffineTransform&) const;
  Ref<VLImage> imageByApplyingTransform(const LXAffineTransform&, bool highQualityDownsample) const;
  LXAffineTransform imageTransformForOrientation(int orientation) const;
  Ref<VLImage> imageByApplyingOrientation(int orientation) const;  // 1 to 8, as in Exif
  // Orientations of the 2-D graphics layer have the same numbers.
  LXAffineTransform imageTransformForLXOrientation(int o) const { return imageTransformForOrientation(o); }
  Ref<VLImage> imageByApplyingLXOrientation(int o) const { return imageByApplyingOrientation(o); }
  Ref<VLImage> imageByCroppingToRect(const LXRect&) const;
  Ref<VLImage> imageByClampingToExtent() const;
  Ref<VLImage> imageByClampingToRect(const LXRect&) const;  // repeats the edge pixels infinitely

  // Operations on colours and alpha.
  Ref<VLImage> imageByPremultiplyingAlpha() const;
  Ref<VLImage> imageByUnpremultiplyingAlpha() const;
  Ref<VLImage> imageBySettingAlphaOneInExtent(const LXRect&) const;
  // Convert between a colour space and the working space of the context that renders. Nil if the space is neither RGB
  // nor gray, or if colours can't be converted into it.
  Ref<VLImage> imageByColorMatchingWorkingSpaceToColorSpace(const Ref<LXColorSpace>&) const;
  Ref<VLImage> imageByColorMatchingWorkingSpaceToRGBorGrayColorSpace(const Ref<LXColorSpace>&) const;
  Ref<VLImage> imageByColorMatchingColorSpaceToWorkingSpace(const Ref<LXColorSpace>&) const;
  // Compresses HDR to standard range; nil for other spaces.
  Ref<VLImage> imageByToneMappingColorSpaceToWorkingSpace(const Ref<LXColorSpace>&) const;
  Ref<VLImage> imageByTaggingWithColorSpace(const Ref<LXColorSpace>&) const;  // only changes the tag, not the values

  // Convert from and to Y'CbCr, whose values are in the red, green and blue channels. `matrix` is 601, 709, 2020 or
  // 240; `precision` is the number of bits of the encoded values: 8, 10, 12, 16, or 0 for chroma around 0. Nil for
  // other numbers. The colour space is that of the RGB colours, nil for the working space. `chroma` is enlarged by
  // `chromaScale`.
  static Ref<VLImage> imageWithYCCImage(const Ref<VLImage>&, int matrix, bool fullRange, int precision,
                                        const Ref<LXColorSpace>&);
  static Ref<VLImage> imageWithYImage(const Ref<VLImage>& luma, const Ref<VLImage>& chroma, int chromaScale, int matrix,
                                      bool fullRange, int precision, const Ref<LXColorSpace>&);
  static Ref<VLImage> imageYCC444(const Ref<VLImage>&, int matrix, bool fullRange, int precision,
                                  const Ref<LXColorSpace>&);
  // Overloads with a precision of 8 bits.
  static Ref<VLImage> imageWithYCCImage(const Ref<VLImage>&, int matrix, bool fullRange, const Ref<LXColorSpace>&);
  static Ref<VLImage> imageWithYImage(const Ref<VLImage>& luma, const Ref<VLImage>& chroma, int chromaScale, int matrix,
                                      bool fullRange, const Ref<LXColorSpace>&);
  static Ref<VLImage> imageYCC444(const Ref<VLImage>&, int matrix, bool fullRange, const Ref<LXColorSpace>&);
  // L* (0 to 100), a* and b* in the colour channels, not scaled.
  Ref<VLImage> imageByConvertingWorkingSpaceToLab() const;
  Ref<VLImage> imageByConvertingLabToWorkingSpace() const;

  // Applies the gain map of a photo, an auxiliary image of its file that makes the image HDR. `headroom` limits the
  // peak brightness relative to white; 0 for no limit. Returns the image itself if the map's metadata are incomplete.
  Ref<VLImage> imageByApplyingGainMap(const Ref<VLImage>& gainMap, float headroom = 0) const;

  // Applies the filter of that name, whose "inputImage" is this image. Nil if there is no such filter.
  Ref<VLImage> imageByApplyingFilter(std::string_view name, const Ref<BWDictionary>& inputs = nullptr) const;
  // Like imageByApplyingFilter(), with a list of keys and values. A nil value unsets that input.
  Ref<VLImage> filteredImage(std::string_view name, std::initializer_list<BWDictionary::Entry> keysAndValues) const;
  Ref<VLImage> imageByApplyingGaussianBlurWithSigma(double) const;
  // Composites this image over the background (source over). Called on nil, it returns the background.
  Ref<VLImage> imageByCompositingOverImage(const Ref<VLImage>& background) const;

  // Appends a step that runs your own code on whole rectangles of pixels, as VLImageProcessorKernel.h describes. Blocks
  // with equal descriptions and digests must compute the same, since results are cached; 0 is never equal. A format of
  // 0 is the context's. Nil, with a message in the log, without a block and for unsupported formats.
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
  // Returns the transform from this upright image back to the orientation in which it was stored.
  BW_EXPORT LXAffineTransform inverseImageTransformForOrientation(int orientation) const;
  // For debugging: draws the mesh between 63 landmarks of a face (VLVectors) over the image. With fewer points it
  // returns the image itself.
  BW_EXPORT Ref<VLImage> imageWithMesh(const Ref<BWArray>& points, const LXAffineTransform&) const;
  // For the library: scales the image down, first by halves, until no side is longer than the given number of pixels.
  BW_EXPORT Ref<VLImage> _scaleImageToMaxDimension(uint32_t) const;

  // Finds the red eyes of these faces. Returns a VLRedEyeCorrections filter that repairs them in this image; nil if
  // there are none, or if the properties (the image's own, unless given) say that no flash fired. A face is a
  // VLFaceFeature, or a dictionary with the points "leftEye", "rightEye" and "mouthCenter". Options:
  // VLDetectorImageOrientation, and "fullSizeImage", a larger version of this image that is searched instead; the
  // points of dictionaries then refer to that.
  BW_EXPORT Ref<VLFilter> autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces,
                                                       const Ref<BWDictionary>& options = nullptr) const;
  BW_EXPORT Ref<VLFilter> autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces,
                                                       const Ref<BWDictionary>& imageProperties,
                                                       const Ref<BWDictionary>& options) const;
  // For the library: the same correction, but detects the faces when none are given.
  BW_EXPORT Ref<VLFilter> _autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces,
                                                        const Ref<BWDictionary>& imageProperties, const Ref<VLContext>&,
                                                        const Ref<BWDictionary>& options) const;

  // Estimates from straight lines how the camera was rotated. Returns a VLPerspectiveRotate filter that corrects this
  // upright image. An angle that can't be measured, or exceeds its limit, is 0. So are all angles in doubt: in most
  // portraits and landscapes, and with a yaw above 16° or a roll above 10°. The options are the kVLAutoPerspective ones
  // of VLImageOptions.h. Nil unless the focal length is positive and finite.
  BW_EXPORT Ref<VLFilter> autoPerspectiveFilterWithOptions(const Ref<BWDictionary>& options = nullptr) const;
  // Returns a "filter" that also corrects angles in doubt, and a "confidence" from 0 to 1, which says how well the
  // angles fit the lines; in version 1, how much of the image the lines span. Also a "debugImage" on request, a
  // "pitchFailureReason" and a "yawFailureReason": 0 none, 1 the angle exceeds its limit, 2 too few lines, 3 the lines
  // cover too little of the image, 4 their roll exceeds its limit. Version 1 adds "pitchCorrectionAreaCoverage" and
  // "yawCorrectionAreaCoverage"; version 2 "unlimitedPitch", "unlimitedYaw" and "unlimitedRoll".
  BW_EXPORT Ref<BWDictionary> autoPerspectiveResultWithOptions(const Ref<BWDictionary>& options = nullptr) const;

  // One slider for many inputs. The statistics functions read all pixels once; you can store what they return. The
  // adjustments functions turn it and a slider's value, from -1 to 1, into the inputs of a filter, without reading
  // pixels. Infinite images count as empty.
  //
  // For VLSmartToneFilter. The statistics' "autoValue" is the suggested slider value. The overload with
  // `localLightAutoValue` leaves part of the work to local light adjustment, and also returns "inputLocalLight" and
  // "inputRawHighlights".
  BW_EXPORT Ref<BWDictionary> smartToneStatistics() const;
  BW_EXPORT static Ref<BWDictionary> smartToneAdjustmentsForValue(double, const Ref<BWDictionary>& statistics);
  BW_EXPORT static Ref<BWDictionary> smartToneAdjustmentsForValue(double, double localLightAutoValue,
                                                                  const Ref<BWDictionary>& statistics);
  // For VLSmartColorFilter. "satAutoValue" is the suggested slider value.
  BW_EXPORT Ref<BWDictionary> smartColorStatistics() const;
  BW_EXPORT static Ref<BWDictionary> smartColorAdjustmentsForValue(double, const Ref<BWDictionary>& statistics);
  // For VLLocalLightFilter. "lightMap", "lightMapWidth" and "lightMapHeight" are its inputs; "localAutoValue" is the
  // suggested amount. With a proxy the result also has the map at the size of the image, for callers that can't enlarge
  // it: "proxyLightMap", "proxyLightMapWidth" and "proxyLightMapHeight".
  BW_EXPORT Ref<BWDictionary> localLightStatisticsWithProxy(bool) const;
  Ref<BWDictionary> localLightStatistics() const { return localLightStatisticsWithProxy(false); }
  Ref<BWDictionary> localLightStatisticsNoProxy() const { return localLightStatisticsWithProxy(false); }
  // VLSmartBlackAndWhite needs no statistics. These functions return an empty dictionary, and fixed inputs with the
  // value as the hue. They log that.
  BW_EXPORT Ref<BWDictionary> smartBlackAndWhiteStatistics() const;
  BW_EXPORT Ref<BWDictionary> smartBlackAndWhiteAdjustmentsForValue(double, const Ref<BWDictionary>& statistics) const;

  // Returns the region of interest: the rectangle of `input` that is read to render a rectangle of this image. Null if
  // `input` is no part of this image.
  LXRect regionOfInterestForImage(const Ref<VLImage>& input, const LXRect&) const;

  // Sampling, intermediates and properties.
  Ref<VLImage> imageBySamplingNearest() const;
  Ref<VLImage> imageBySamplingLinear() const;
  // Renders store the pixels of this step, and keep them while the image lives.
  Ref<VLImage> imageByInsertingIntermediate() const;
  Ref<VLImage> imageByInsertingIntermediate(bool cache) const;
  // These two functions do nothing. Use the option kVLImageCacheHint instead.
  void setCacheHint(const void*) {}
  const void* cacheHint() const { return nullptr; }
  Ref<VLImage> imageBySettingProperties(const Ref<BWObject>& dictionary) const;
  Ref<VLImage> imageBySettingPropertiesNoCopy(const Ref<BWObject>& dictionary) const;

  std::string description() const override;
  std::string debugDescription() const;  // includes the recipe as a tree
  void printTree() const;                // writes the recipe as a tree to the file that VL_LOG_FILE names
  // Draw the recipe as a graph. The PDF also shows a thumbnail of the result. Nil if the module that draws isn't
  // installed.
  Ref<BWData> _pdfDataRepresentation() const;
  Ref<LXImage> _lxImageGraphRepresentation() const;
  Ref<BWData> TIFFRepresentation() const;  // crops an infinite image to 1024 × 1024 pixels
  bool writeToTIFF(std::string_view path) const;
  Ref<BWObject> copy() const override;
  void encodeWithCoder(BWCoder&) const override;  // stores pixels, so the extent must be finite
  bool initWithCoder(BWCoder&) override;
  void setValue(Any value, std::string_view key) override;  // only logs an error: images don't change

  // For the library.
  static Ref<VLImage> imageWithInternalRepresentation(Ref<VL::Image>);
  VL::Image* _internalRepresentation() const { return image_.get(); }
  // The extent; of a clamped image that of the picture whose edge pixels go on for ever, also below a blur. Infinite
  // for a colour or a pattern.
  LXRect _extentOfPicture() const;
  // Like _extentOfPicture(), but includes the pixels around the picture that a blur has changed. All pixels farther out
  // are equal to the outermost ones.
  LXRect _extentThatRepeats() const;
  Ref<VLImage> _imageByClampingToRect(const LXRect&, const LXRect& picture) const;
  static Ref<VLImage> _withPlexa(const Ref<Plexa>&, const Ref<BWDictionary>& options, const Ref<BWObject>& owner);
  Ref<VLImage> _imageByClampingAlpha() const;
  // The peak brightness, relative to white, that tone mapping assumes when an HDR image is rendered for a standard
  // display; 1 if nothing is compressed. The second function returns the same pixels with another peak. The third is
  // for transitions: it interpolates between the peaks of two images (1 for nil), so that white doesn't jump at the
  // end.
  float _light() const;
  Ref<VLImage> _imageWithLightUpTo(float) const;
  Ref<VLImage> _imageWithLightBetween(const Ref<VLImage>& from, const Ref<VLImage>& to, double share) const;
  Ref<VLImage> _imageByApplyingGamma(double) const;
  // Encodes linear colours with the sRGB curve, or decodes them.
  Ref<VLImage> _imageByApplyingSRGBCurve(bool encode) const;
  struct Vector3 {
    float x = 0, y = 0, z = 0;
  };
  // Apply a colour matrix. Each vector has the coefficients of red, green, blue (and alpha) for one output channel; the
  // last vector, the bias, is added.
  Ref<VLImage> _imageByApplyingColorMatrix(const std::array<std::array<double, 4>, 5>&) const;
  Ref<VLImage> _imageByApplyingColorMatrixRed(Vector3 red, Vector3 green, Vector3 blue, Vector3 bias) const;
  Ref<VLImage> _imageByToneMappingColorSpaceToWorkingSpace(const Ref<LXColorSpace>&, float targetHeadroom) const;
  Ref<VLImage> _imageByRenderingToIntermediate() const;
  float _makernoteCindralHeadroom() const;  // the gain map's headroom, from the camera's maker note; NaN if it has none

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
