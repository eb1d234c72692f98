// Prints docs/filters.md from the filters' attributes, or docs/filter-steps.md if the argument is "steps".
// scripts/filter-reference runs it.
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <map>

#include "Velorin/filter/unlisted-filters.h"
#include "showcase/showcase.h"

namespace {

using Names = std::vector<std::string>;

// Each filter is listed once, under the first of these categories that it belongs to.
constexpr const char* kKinds[] = {
    kVLCategoryColorAdjustment,  kVLCategoryColorEffect, kVLCategoryBlur,
    kVLCategorySharpen,          kVLCategoryStylize,     kVLCategoryGeometryAdjustment,
    kVLCategoryDistortionEffect, kVLCategoryTileEffect,  kVLCategoryHalftoneEffect,
    kVLCategoryGradient,         kVLCategoryGenerator,   kVLCategoryCompositeOperation,
    kVLCategoryTransition,       kVLCategoryReduction,
};

// Tasks in the words that users search for, and their solutions. Filters' names become links.
constexpr const char* kWishes[][2] = {
    {"resize, or make a thumbnail",
     "VLLanczosScaleTransform; [recipe](recipes.md#a-thumbnail). If the image was cropped, move it to the origin "
     "first, "
     "or the result may be a pixel larger"},
    {"resize it to a width and a height, stretched",
     "VLLanczosScaleTransform. Its `inputScale` is the factor of the height, and its `inputAspectRatio` the factor of "
     "the width divided by that"},
    {"shrink it by averaging areas (box filter)",
     "`imageByApplyingTransform` with a scale of 1/2, 1/4, 1/8 and so on, of a clamped image; then crop to whole "
     "pixels. For other sizes, first use VLLanczosScaleTransform to make it four or eight times as large as the "
     "result"},
    {"enlarge (upscale)", "VLLanczosScaleTransform, or VLBicubicScaleTransform"},
    {"enlarge pixel art", "`imageBySamplingNearest()`, then `imageByApplyingTransform`"},
    {"crop, or fill a frame of other proportions",
     "VLCrop; VLStretchCrop with an `inputCropAmount` of 1, because smaller values stretch the sides"},
    {"crop to what matters (smart crop)",
     "VLCrop, around the faces that [detectors](features.md#detectors) find, or where VLSaliencyMapFilter is red"},
    {"trim empty borders",
     "VLCrop to the rectangle that VLAreaBoundsRed finds, which is in parts of the image's size. It looks at the red "
     "channel, so give it a mask. For transparent borders, copy alpha into red by VLColorMatrix with the "
     "`inputRVector` (0, 0, 0, 1). For coloured borders, apply VLColorAbsoluteDifference from an image of that colour, "
     "then VLMaximumComponent, then VLColorThreshold at 0.01"},
    {"round the corners, or make a round avatar",
     "VLRoundedRectangleGenerator as the background of VLSourceInCompositing; [recipe](recipes.md#round-corners)"},
    {"fade its edges out (feather)", "VLBlurredRectangleGenerator as the background of VLSourceInCompositing"},
    {"show it in letters or another shape", "VLSourceInCompositing, with an image of the shape as its background"},
    {"add a margin or black bars",
     "`imageByCompositingOverImage`, over white or black that is cropped to the new size"},
    {"rotate, move or mirror",
     "VLAffineTransform; `imageByApplyingOrientation` with 6 (clockwise), 8 (anticlockwise), 3 (upside down) or 2 "
     "(mirrored). If the image was cropped, move it to the origin first"},
    {"reflect it in water",
     "VLMirror with an `inputAngle` of `M_PI / 2` and an `inputPoint` on the waterline, as (0, 0) at the lower edge"},
    {"level a tilted horizon", "VLStraightenFilter"},
    {"straighten lines that a wide lens has bent (barrel distortion)",
     "a [warp kernel](kernels.md#the-four-kinds) that returns `c + d * (1.0 - 0.1 * dot(d, d) / (r * r))`, where `d` "
     "is `destCoord() - c`, `c` the centre and `r` half the width"},
    {"straighten a photographed page or house", "VLPerspectiveCorrection, VLKeystoneCorrectionCombined"},
    {"hang it on a photographed wall, or show it on a screen", "VLPerspectiveTransform, over the photo"},
    {"straighten a scanned page (deskew)",
     "[recipe](recipes.md#a-page-from-a-scanner), which measures the slope of its lines of text"},
    {"clean up a scanned page", "VLDocumentEnhancer"},
    {"make it brighter or darker", "VLExposureAdjust"},
    {"darken the sky (graduated filter)",
     "VLSmoothLinearGradient from white to gray, laid over the photo with VLMultiplyBlendMode"},
    {"make the sky bluer",
     "VLSkyAndGrassAdjust with a negative `inputSkyAmount`. To leave people unchanged, use the result as their [new "
     "background](recipes.md#a-new-background)"},
    {"change contrast or saturation",
     "VLColorControls, VLVibrance. For contrast apply VLLinearToSRGBToneCurve before it and VLSRGBToneCurveToLinear "
     "after it, or middle tones get darker"},
    {"set the black and the white point (levels)",
     "VLColorCurves with the floats 0, 0, 0, 1, 1, 1 as its data, sRGB as its space, and the two points as its domain, "
     "such as 0.1 and 0.9"},
    {"stretch the contrast (auto levels, normalize), or bring back a faded print",
     "VLAreaMinMaxNormalize with the photo's extent as its `inputExtent`, between VLLinearToSRGBToneCurve and "
     "VLSRGBToneCurveToLinear. VLContrastEnhancer does more, and clips the darkest and the brightest parts"},
    {"equalize the histogram", "[recipe](recipes.md#an-even-histogram)"},
    {"separate, swap or mix channels", "VLColorMatrix"},
    {"change the hue, or only that of a shirt or a car (recolour)",
     "VLHueAdjust; SKFHueSaturationFilter for a range of hues. Red lies at both ends of the range, so apply the filter "
     "twice: from 5.8 with an `inputAngleWidth` of 0.2, and from 0 with 0.1. A [kernel](recipes.md#a-single-colour) "
     "makes softer edges"},
    {"lighten shadows, darken highlights", "VLHighlightShadowAdjust"},
    {"make it warmer or cooler, correct the white balance",
     "VLTemperatureAndTint; [recipe](recipes.md#white-balance-and-high-dynamic-range)"},
    {"bend tone curves", "VLToneCurve, VLColorCurves"},
    {"apply a look-up table (LUT)",
     "VLColorCubeWithColorSpace. For a `.cube` file, its data are the rows of the file as floats, with a 1 after each "
     "row; its space is mostly sRGB"},
    {"tone map high dynamic range", "VLToneMapHeadroom; [recipe](recipes.md#white-balance-and-high-dynamic-range)"},
    {"let the library improve a photo", "[`autoAdjustmentFilters`](features.md#enhancement)"},
    {"make it grayscale, or black and white", "VLPhotoEffectTonal, VLPhotoEffectNoir, VLSmartBlackAndWhite"},
    {"make it vintage", "VLSepiaTone, VLPhotoEffectInstant, VLPhotoEffectTransfer, VLPhotoGrain"},
    {"keep a look for other photos (preset)", "an [archive](extending.md#documents) of its filters"},
    {"keep edits in the photo's own file, to undo them later",
     "[XMP](extending.md#edits-in-the-photos-own-file) of the filters, in the photo's metadata"},
    {"tint it, or print it in two colours (duotone)", "VLColorMonochrome, VLFalseColor"},
    {"keep one colour in a gray photo", "[recipe](recipes.md#a-single-colour)"},
    {"remove a green screen (chroma key)", "[recipe](recipes.md#a-green-screen)"},
    {"darken the corners (vignette)", "VLVignette"},
    {"invert it, or make a negative",
     "VLColorInvert, between VLLinearToSRGBToneCurve and VLSRGBToneCurveToLinear, or the result gets pale"},
    {"reduce the colours, or threshold",
     "VLColorPosterize, VLPalettize; VLColorThreshold makes a gray image black and white. Apply VLColorPosterize and "
     "VLColorThreshold between VLLinearToSRGBToneCurve and VLSRGBToneCurveToLinear to keep more of the dark parts"},
    {"keep a gradient or an edited sky free of bands (dither)",
     "VLDither with an `inputIntensity` of 0.01, between VLLinearToSRGBToneCurve and VLSRGBToneCurveToLinear"},
    {"blur", "VLGaussianBlur, VLBoxBlur, VLMotionBlur, VLZoomBlur, VLBokehBlur"},
    {"make it a miniature (tilt-shift)", "VLDepthOfField"},
    {"blur the background of a person (portrait)", "[portraits](features.md#portraits)"},
    {"sharpen", "VLUnsharpMask, VLSharpenLuminance"},
    {"add clarity (local contrast)", "VLLocalContrast"},
    {"dehaze", "VLContrastEnhancer with `inputLocal`"},
    {"smooth skin", "VLCheapBilateral"},
    {"denoise",
     "VLCheapBilateral; [recipe](recipes.md#less-noise). VLMedianFilter removes specks. VLNoiseReduction sharpens as "
     "well, and removes fine detail"},
    {"let lights glow", "VLBloom"},
    {"add a sun or a lens flare", "VLSunbeamsGenerator, VLStarShineGenerator, VLLenticularHaloGenerator"},
    {"pixelate (mosaic), or hide a face or a number plate",
     "VLPixellate, cropped and composited over the photo; [detectors](features.md#detectors) find the face. Use an "
     "`inputScale` of a fifth of a face's width, or half of a number plate's height. Smaller squares leave them "
     "readable"},
    {"make a sketch, a cartoon (comic) or a painting",
     "VLLineOverlay over white; VLComicEffect, VLPointillize, VLCrystallize. For a sketch of a face, lay a blurred "
     "copy over the gray photo with VLDivideBlendMode"},
    {"emboss it (relief)",
     "VLConvolutionRGB3X3 of a gray image, with the weights 1, 1, 0, 1, 0, -1, 0, -1, -1 and a bias of 0.2"},
    {"compare two images",
     "VLLabDeltaE, which is white where the difference is visible; VLDifferenceBlendMode, which is brighter where they "
     "differ more. `imageBySettingAlphaOneInExtent` makes the result opaque"},
    {"draw a heat map",
     "VLColorMap or VLThermal, after VLLinearToSRGBToneCurve, or all dark tones get nearly the same colour; "
     "VLSingleChannelColorMap for measurements"},
    {"print it in dots (halftone)", "VLCMYKHalftone, VLDotScreen"},
    {"find edges", "VLCannyEdgeDetector, VLSobelGradients"},
    {"thicken or thin light shapes (dilate, erode)",
     "VLMorphologyMaximum, VLMorphologyMinimum. Maximum, then minimum closes gaps; the other way round removes specks"},
    {"find a small image in a larger one (template matching)",
     "a [general kernel](kernels.md#the-four-kinds) that computes the mean square of their differences, which is "
     "smallest there"},
    {"bulge (fisheye), pinch or twirl", "VLBumpDistortion, VLPinchDistortion, VLTwirlDistortion"},
    {"repeat it as tiles or in a kaleidoscope", "VLSimpleTile, VLKaleidoscope"},
    {"write a caption",
     "VLTextImageGenerator, VLAttributedTextImageGenerator; [recipe](recipes.md#a-caption), which breaks long texts "
     "into lines. To use a font file of your own, call fontconfig's `FcConfigAppFontAddFile(nullptr, path)`"},
    {"write around a circle", "VLCircularWrap, which bends an image of the text"},
    {"lay a watermark or a logo over it", "VLSourceOverCompositing, VLOpacity; [recipe](recipes.md#a-watermark)"},
    {"make a collage or a contact sheet",
     "`imageByApplyingTransform` and `imageByCompositingOverImage`; [recipe](recipes.md#a-contact-sheet)"},
    {"blend as layers do, or make a double exposure",
     "VLMultiplyBlendMode, VLScreenBlendMode, VLOverlayBlendMode, VLSoftLightBlendMode"},
    {"combine shots of one scene",
     "VLLightenBlendMode for star trails. For less noise, add all by VLAdditionCompositing, then apply "
     "VLExposureAdjust with −log2 of their number. To remove passers-by, compute the median in a "
     "[kernel](kernels.md#the-four-kinds)"},
    {"merge a bracket of exposures (HDR)",
     "a [kernel](kernels.md#the-four-kinds), then VLToneMapHeadroom. In the kernel `t` is the exposure of a shot, 1 "
     "for the middle one. Begin with the darkest shot: `c = s.rgb / t`. For each brighter one `c = mix(s.rgb / t, c, "
     "smoothstep(0.7, 0.95, s.rgb))`. The `inputSourceHeadroom` is 1 / the smallest `t`"},
    {"merge shots of different focus (focus stacking)",
     "a [kernel](kernels.md#the-four-kinds) that takes each pixel from the shot with the strongest edges there: "
     "VLEdges, blurred"},
    {"draw a border or a frame",
     "VLRoundedRectangleStrokeGenerator, composited over the photo. If you have a frame as a PNG file, blend it [as "
     "paint programs do](images.md#colour), or its shadows get paler"},
    {"cast a drop shadow",
     "SKFOuterGlowOrShadowFilter with a colour and a size of up to 50 pixels, below the image. For a wider shadow, "
     "VLSourceInCompositing of the colour with the image as its background, then VLGaussianBlur"},
    {"make white paper transparent (signature)",
     "VLSourceInCompositing of the ink's colour, with VLMaskToAlpha of the inverted page as its background. First set "
     "the white point (levels, above) darker than the paper, or a gray veil remains"},
    {"show a part through a mask", "VLBlendWithMask; [recipe](recipes.md#a-mask)"},
    {"cut out people, or change or blur the background",
     "VLPersonSegmentation, VLBlendWithRedMask; [recipe](recipes.md#a-new-background)"},
    {"remove the white behind a product", "[recipe](recipes.md#a-product-on-white)"},
    {"find faces or pages, read codes and texts (OCR)", "[detectors](features.md#detectors)"},
    {"remove a spot, a pimple or a wire (retouch)", "[recipe](recipes.md#a-spot-to-remove)"},
    {"remove red eyes", "[`autoRedEyeFilterWithFeatures`](features.md#red-eyes)"},
    {"fill a rectangle, or draw a disc",
     "`imageWithColor`, cropped to it; VLRoundedRectangleGenerator, VLCircleGenerator"},
    {"draw a gradient",
     "VLLinearGradient, VLRadialGradient. They interpolate linear light. To interpolate as CSS does, give the colours "
     "in `kLXColorSpaceLinearSRGB`, and apply VLSRGBToneCurveToLinear to the result"},
    {"draw a QR code", "VLQRCodeGenerator, enlarged like pixel art"},
    {"paint with a brush, with undo", "[recipe](recipes.md#a-painting-with-undo)"},
    {"draw lines or a grid",
     "VLMeshGenerator. An `inputWidth` of 2 makes sharp lines of one pixel if they run through the centres of pixels, "
     "such as from (10.5, 0)"},
    {"draw polygons and curves", "Cairo or Qt, whose images are [read from memory](images.md#pixels-in-memory)"},
    {"make a distance field (SDF)", "VLDistanceGradientFromRedMask of the shape, minus that of its negative"},
    {"make a normal map",
     "a [general kernel](kernels.md#the-four-kinds) that computes the slopes; write its result as [plain "
     "numbers](images.md#colour)"},
    {"fade to another image",
     "VLDissolveTransition; VLSwipeTransition, with the photo's extent as its `inputExtent`. Fades mix linear light, "
     "so one to black ends with a jump. For an even fade apply VLLinearToSRGBToneCurve to both images, and "
     "VLSRGBToneCurveToLinear to the result"},
    {"read the colour of a pixel (pipette)",
     "[`render`](images.md#pixels-in-memory) its rectangle, `{x, y, 1, 1}`, into four bytes"},
    {"measure: average, histogram, main colours",
     "VLAreaAverage, VLAreaHistogram, VLKMeans. [Read their pixels as "
     "floats](recipes.md#white-balance-and-high-dynamic-range)"},
    {"find the sharpest of several photos",
     "the one whose VLEdges have the highest VLAreaAverage, divided by the square of the photo's own average, because "
     "brighter photos have stronger edges. [Read both as floats](recipes.md#white-balance-and-high-dynamic-range)"},
    {"draw a histogram",
     "VLHistogramDisplayFilter, of the result of VLAreaHistogram with an `inputScale` of 30. With less, a peak of "
     "black or white makes the rest too low. Cameras show the histogram of the image after VLLinearToSRGBToneCurve"},
    {"convert many files, in parallel too", "[recipe](recipes.md#a-batch-converter)"},
    {"export it for print (dpi), or in fewer bytes",
     "[files](images.md#files); [recipe](recipes.md#a-printed-card) for a page with bleed, in millimetres"},
    {"remove its location (GPS) before sharing, or change its date or copyright", "[metadata](images.md#metadata)"},
    {"give it a title and keywords", "[recipe](recipes.md#a-title-and-keywords)"},
    {"read a PDF file, or write one, or a TIFF file with several pages",
     "other programs: `pdftoppm -r 300 -png` makes PNG files of the pages; `img2pdf` and `tiffcp` join files to pages"},
    {"show a webcam", "[recipe](recipes.md#a-webcam)"},
    {"edit a video, or read a GIF or WebP file", "[recipe](recipes.md#a-video-or-an-animation), with ffmpeg"},
};

// Printed by main directly before the table of wishes. It ends with a line break and main adds
// another, because Markdown needs an empty line between a paragraph and a table. It is passed to
// printf as an argument, not as the format, so it may contain percent signs.
constexpr const char* kIntroduction = R"(# The filters
Apply a filter by its name, with the inputs that differ from their defaults; [images.md](images.md#filters) shows how. A filter
without a table takes only "inputImage". `scripts/filter-reference` writes this page from what `attributes()` returns.

- **Values:** A `BWNumber` is given as a plain number, and a `VLVector` also as an `LXPoint` or `LXRect`. Distances are in pixels,
  and angles in radians. The range is what a filter is made for, and the slider's range what is useful in a window.
- **Edges:** Filters that blur, glow or move pixels mix in the transparent pixels around an image, and may reach beyond it. JPEG files
  show this as dark edges: [clamp the image first, and crop it afterwards](images.md#coordinates-and-extents).
- **Infinite results:** Gradients, most generators and tiles are infinite. Crop them before you write a file.
- **Lines and dots:** Sketches, comics, edges and halftones have lines and dots of a few pixels, which turn gray when a large photo is
  shown small. [Scale the photo down](recipes.md#a-thumbnail) first.

[Filters that others are made of](filter-steps.md) have a page of their own.
)";

// Replaces kIntroduction on the page of steps. It contains the page's only heading of a chapter,
// because main prints no "##" line for the steps.
constexpr const char* kStepsIntroduction = R"(# Steps of other filters
`scripts/filter-reference` writes this page too. The [filters](filters.md) and the [features](features.md) are made of these.
You can apply them by their names like all others, but few are useful alone.
)";

// Serves both as the chapter's title and as its key in kNotes. Use this constant in both places,
// or printChapter won't find the note.
constexpr const char* kUnlistedTitle = "More Filters";
// Title of the chapter that receives the filters no other chapter took. kNotes has no text for it,
// because the page of steps has its own introduction.
constexpr const char* kStepsTitle = "Steps";

// The texts before the filters of a chapter.
const std::map<std::string, const char*> kNotes = {
    {kUnlistedTitle, "These filters are in no category, so menus don't list them."},
    {VLFilter::localizedNameForCategory(kVLCategoryColorAdjustment),
     R"(Numbers mean linear light, here as in most other chapters. The middle gray of a file, 0.5 or byte 128, is 0.21. So
VLColorThreshold at 0.5 divides an image at byte 188, and VLColorInvert turns that gray into byte 229. To work on the values that
files store, as other tools do, apply VLLinearToSRGBToneCurve first and VLSRGBToneCurveToLinear last, or use
[a context that does so](images.md#colour).
)"},
    {VLFilter::localizedNameForCategory(kVLCategoryCompositeOperation),
     R"(Blend modes return colours between black and white. The others keep values brighter than white.
)"},
    {VLFilter::localizedNameForCategory(kVLCategoryReduction),
     R"(These filters measure an image, and return small images with values of the working space. Give them an "inputExtent", such as
`photo->extent()`: the default is only an example.

- **The rectangle:** If it ends between pixels, averages and extremes use the pixels wholly within it, and histograms all that it
  touches. Only its part within the image counts. To learn how much of a photo a cut-out covers, composite the cut-out over
  `VLImage::clearImage()` first.
- **Transparent pixels** count as 0 in extremes, and so in VLAreaMinMaxNormalize.
- **The average within a mask:** Cut the masked part out by VLSourceInCompositing. The average's alpha is then the part that the mask
  covers: divide by it.
- **Histograms** count linear light. For those that cameras show, apply VLLinearToSRGBToneCurve first. The bins divide the range from
  0 to 1 evenly. Only 256 bins are those of bytes: bin i is centred on i/255, and the outermost are half as wide. Values beyond the
  range count in the outermost bins, so scale measurements first, by a kernel or VLAreaMinMaxNormalize.
- **"outputData"** of a histogram has four `uint32_t` for each bin: the number of pixels by red, green, blue and alpha. A histogram
  that is weighted by alpha has none.
- **Main colours:** The alpha of a colour is its share of the rectangle. Its red, green and blue aren't premultiplied. So render the
  shares without a colour space. For the colours, apply `imageBySettingAlphaOneInExtent` first, then render them as sRGB, for instance.)"},
};

// A part of a page, filled by chapters() and printed by printChapter. Its title is more than a
// label: printChapter looks up the note by it, and other chapters link to the heading that is made
// from it. So it must be the same text in all these places.
struct Chapter {
  std::string title;
  // The filters are in the order in which they are printed. The sheets are names of families,
  // which are also the names of their picture files. A chapter with sheets has no shownIn, so it
  // shows pictures of its own or refers to another chapter, but never both.
  Names filters, sheets;
  std::string shownIn;  // the chapter with their contact sheet, if it isn't in this one
};

// Turns the value of an attribute into the text of a table's cell by trying one class after
// another. A value of a class that isn't handled here becomes "built in". A missing value gives an
// empty text, which rangeOf takes as an open end and printFilter prints as an empty cell.
std::string spelled(const Ref<BWObject>& value) {
  // Five significant digits hide the noise of floats that were widened to doubles: 0.1f is printed
  // as 0.1, not as 0.10000000149. Pi becomes 3.1416.
  if (const auto number = as<BWNumber>(value)) return bwFormat("%.5g", number->doubleValue());
  if (const auto text = as<BWString>(value)) return '"' + text->description() + '"';
  if (const auto color = as<VLColor>(value))
    return bwFormat("rgba(%.3g, %.3g, %.3g, %.3g)", color->red(), color->green(), color->blue(), color->alpha());
  // The transform is converted to a vector, and the second call spells it in the vector's branch
  // below, so both look alike in the tables.
  if (const auto transform = as<BWAffineTransform>(value))
    return spelled(VLVector::vectorWithLXAffineTransform(transform->transform<LXAffineTransform>()));
  if (const auto vector = as<VLVector>(value)) {
    // Long vectors would make the table unreadable, so more than ten numbers are only counted:
    // nine weights are listed, but 25 become "25 numbers". A vector of four may be a rectangle. If
    // that is infinite, a word replaces its huge coordinates.
    if (vector->count() > 10) return bwFormat("%zu numbers", vector->count());
    if (vector->count() == 4 && LXRectIsInfinite(vector->LXRectValue())) return "everything";
    std::string text;
    // The separator belongs to the format of each number but the first, so 0.5 and 2 become "(0.5,
    // 2)".
    for (size_t i = 0; i < vector->count(); i++) text += bwFormat(i ? ", %.5g" : "%.5g", vector->valueAtIndex(i));
    return "(" + text + ")";
  }
  return value ? "built in" : "";
}

// Joins two limits, each of which may be missing. With the limits 0 and 1 the result is "0 to 1",
// with only the lower one "from 0", with only the upper one "up to 1", and with neither it is
// empty. printFilter uses it for the range and for the slider, with different keys.
std::string rangeOf(const BWDictionary& input, const char* minKey, const char* maxKey) {
  const std::string low = spelled(input[minKey]), high = spelled(input[maxKey]);
  if (low.empty()) return high.empty() ? "" : "up to " + high;
  return high.empty() ? "from " + low : low + " to " + high;
}

// Gives an empty text for a missing key, so that callers can test for emptiness instead of null.
// typeOf relies on this for inputs without a type.
std::string textOf(const BWDictionary& attributes, const char* key) {
  return attributes[key] ? attributes[key]->description() : "";
}

// Returns an input's class, followed by the kind of a number or a vector, such as "Distance".
std::string typeOf(const BWDictionary& input) {
  const std::string name = textOf(input, kVLAttributeClass), type = textOf(input, kVLAttributeType);
  // Cuts off as many characters as the prefix has, so "VLAttributeTypeDistance" leaves "Distance".
  // The smaller of the two lengths is needed for an input without a type: substr throws an
  // exception if it starts beyond the end, but at 0 of an empty text it returns an empty one.
  const std::string word = type.substr(std::min(type.size(), std::string_view("VLAttributeType").size()));
  // For classes other than these two, the kind is left out. "Scalar" is left out as well, because
  // it says no more than the class of a number does. So a number that is a distance becomes
  // "BWNumber, Distance", and a plain one stays "BWNumber".
  const bool telling = (name == "BWNumber" || name == "VLVector") && !word.empty() && word != "Scalar";
  return telling ? name + ", " + word : name;
}

// Returns an input's description, or an empty text for the usual input image.
std::string purposeOf(const BWDictionary& attributes, const std::string& key) {
  // Takes the attributes as a parameter because it is used for two filters: the one on the page,
  // and the one that provides the usual wording. The key must be one of the filter's inputs,
  // because its entry is dereferenced without a test.
  const auto purpose = [&](const BWDictionary& all) {
    return textOf(*as<BWDictionary>(all[key]), kVLAttributeDescription);
  };
  // VLColorInvert serves as the model of a filter whose image has the usual description. It is
  // static, so the filter is created at the first call and not again for each input of each
  // filter.
  static const auto plain = VLFilter::filterWithName("VLColorInvert")->attributes();
  const std::string text = purpose(attributes);
  // The key is compared first, and this order matters: for other inputs && skips the lookup in the
  // model's attributes, where they may have no entry. An input image with a description of its own
  // keeps it.
  return key == kVLInputImageKey && text == purpose(*plain) ? "" : text;
}

// Prints the section of one filter: heading, description, further outputs, and a table with a row
// for each input. The anchor in the heading is the exact name, capitals included, because the
// links from linked() and from main's list of categories point to it. The name must be one that
// filterWithName knows, as the result is used without a test.
void printFilter(const std::string& name) {
  const auto filter = VLFilter::filterWithName(name);
  const auto attributes = filter->attributes();
  std::printf("\n### <a name=\"%s\"></a>%s\n%s\n", name.c_str(), name.c_str(),
              VLFilter::localizedDescriptionForFilterName(name).c_str());
  // A single output is the normal case and isn't mentioned. The names are printed only if there is
  // a choice between several.
  if (filter->outputKeys().size() > 1) {
    std::string keys;
    for (const std::string& key : filter->outputKeys()) keys += (keys.empty() ? "" : ", ") + key;
    std::printf("Outputs: %s.\n", keys.c_str());
  }
  if (filter->inputKeys().empty()) std::printf("It has no inputs.\n");
  // A table that has nothing but the usual image would tell the reader nothing, and kIntroduction
  // explains why it is absent. The whole list of keys is compared, so a second input is enough to
  // bring the table back, as is an unusual description of the image. purposeOf is called only once
  // the key is known to exist.
  const bool plain = filter->inputKeys() == Names{kVLInputImageKey} && purposeOf(*attributes, kVLInputImageKey).empty();
  if (filter->inputKeys().empty() || plain) return;
  // The header has six columns, the last without a title. The list of cells below must keep the
  // same number and order. The line break at the start separates the table from the description,
  // as Markdown requires.
  std::printf("\n| input | is | default | range | slider | |\n|---|---|---|---|---|---|\n");
  for (const std::string& key : filter->inputKeys()) {
    const auto input = as<BWDictionary>((*attributes)[key]);
    const Names cells{key,
                      typeOf(*input),
                      spelled((*input)[kVLAttributeDefault]),
                      rangeOf(*input, kVLAttributeMin, kVLAttributeMax),
                      rangeOf(*input, kVLAttributeSliderMin, kVLAttributeSliderMax),
                      purposeOf(*attributes, key)};
    // Each cell brings the bar on its left, and the last bar is printed after the loop. An empty
    // cell gets no second space, so the cells "a", "" and "b" become "| a | | b |".
    for (const std::string& cell : cells) std::printf("| %s%s", cell.c_str(), cell.empty() ? "" : " ");
    std::printf("|\n");
  }
}

// Works in two passes. The first distributes the filters over the chapters; the second decides
// which chapter shows the contact sheet of each family, and needs the finished chapters for its
// counts. The result has the categories in the order of kKinds, then the filters outside them, and
// the steps last.
std::vector<Chapter> chapters() {
  // The filters that have no chapter yet. The list shrinks with each chapter, which is how a
  // filter in several categories gets printed just once.
  Names rest = showcase::allFilters();
  std::vector<Chapter> all;
  // std::erase returns how many elements it removed. It is 0 for a name that an earlier chapter
  // has taken, or that isn't among the showcase's filters, and such a name is skipped. So the
  // order of the calls decides where a filter goes: if it is in two categories, the one that comes
  // first in kKinds gets it.
  const auto take = [&](const std::string& title, const Names& names) {
    Chapter chapter{title};
    for (const std::string& name : names)
      if (std::erase(rest, name)) chapter.filters.push_back(name);
    // A category whose filters have all gone to earlier chapters gets no chapter, and so no empty
    // heading.
    if (!chapter.filters.empty()) all.push_back(chapter);
  };
  for (const char* kind : kKinds) take(VLFilter::localizedNameForCategory(kind), VLFilter::filterNamesInCategory(kind));
  // Must follow the categories of kKinds, so that it gets only what they left.
  take("Other", VLFilter::filterNamesInCategories({}));
  take(kUnlistedTitle, Names(std::begin(kUnlistedFilters), std::end(kUnlistedFilters)));
  // The copy is necessary: take erases names from the list while it goes through its argument, and
  // would otherwise change the vector under its own loop. This call must stay the last, because it
  // takes all that remains and main treats the last chapter as the steps. At least one filter must
  // remain for it, or main would remove another chapter.
  take(kStepsTitle, Names(rest));

  // A family's contact sheet is in the chapter with most of its filters. Chapters without a sheet refer to the chapter
  // that shows most of their filters.
  std::map<std::string, std::vector<int>> counts;
  for (const showcase::Line& line : showcase::lines())
    for (size_t i = 0; i < all.size(); i++) {
      // The first access creates the family's list, and resize fills it with zeros. Later calls
      // change nothing, because no chapters are added any more.
      counts[line.family].resize(all.size());
      // A filter is in one chapter at most, so each line adds 1 to a single count and 0 to the
      // others. A filter with several lines in a family counts once for each of them.
      counts[line.family][i] += std::ranges::count(all[i].filters, line.filter);
    }
  std::map<std::string, size_t> places;
  for (const auto& [family, count] : counts) {
    // max_element returns the first of equal counts, so the earlier chapter wins a tie. With
    // counts of 2, 5 and 5 the sheet goes to the chapter with index 1.
    places[family] = size_t(std::ranges::max_element(count) - count.begin());
    all[places[family]].sheets.push_back(family);
  }
  for (size_t i = 0; i < all.size(); i++) {
    // Here the counts are compared the other way round: for one chapter across all families, where
    // the loop above took one family across all chapters. The projection picks the number for
    // chapter i. The result is dereferenced below, so the showcase must have at least one line.
    const auto most = std::ranges::max_element(counts, {}, [&](const auto& family) { return family.second[i]; });
    // This needs the loop above to have finished, because it asks for chapters that got no sheet.
    // Such a chapter can't refer to itself: if the family's sheet were here, sheets wouldn't be
    // empty. If the highest count is 0, none of the chapter's filters is in a picture, and it gets
    // no reference.
    if (all[i].sheets.empty() && most->second[i]) all[i].shownIn = all[places[most->first]].title;
  }
  return all;
}

// Returns the link to a heading on the same page.
std::string anchor(std::string title) {
  // Changes the copy that was passed by value. "Color Effect" becomes "#color-effect", the form
  // that common Markdown viewers derive from a heading. Only spaces and capitals are converted, so
  // the titles should consist of words without punctuation.
  for (char& c : title) c = c == ' ' ? '-' : char(std::tolower(c));
  return "#" + title;
}

// Prints what follows a chapter's heading: its note, the pictures, the reference to another
// chapter, and the filters. The heading itself is left to main, because the page of steps has a
// different one.
void printChapter(const Chapter& chapter) {
  // Many chapters have no note. find leaves the constant map as it is, where operator[] would have
  // to add an entry and wouldn't compile.
  if (const auto note = kNotes.find(chapter.title); note != kNotes.end()) std::printf("%s\n", note->second);
  // The family's name is used twice, as the text of the picture and as its file name, so a renamed
  // family needs a renamed file. The path is relative to the page.
  for (const std::string& family : chapter.sheets)
    std::printf("\n![%s](pictures/filters/%s.jpg)\n", family.c_str(), family.c_str());
  if (!chapter.shownIn.empty())
    std::printf("Their images are under [%s](%s).\n", chapter.shownIn.c_str(), anchor(chapter.shownIn).c_str());
  // Each filter starts with a line break of its own, so nothing has to be printed between them.
  for (const std::string& name : chapter.filters) printFilter(name);
}

// Turns the names of filters into links. Ends the program if a filter isn't on the page.
std::string linked(const std::string& text, const Names& filters) {
  // Collects the text piece by piece. A piece is a run of letters and digits, or one other
  // character. Pieces that aren't filters are copied unchanged, so punctuation and Markdown around
  // the names survive.
  std::string all;
  for (size_t at = 0; at < text.size();) {
    size_t end = at;
    while (end < text.size() && std::isalnum(text[end])) end++;
    // The minimum of 1 keeps the loop going: at a space or a comma no letter is found, the length
    // would be 0, and the position would never advance. "VLCrop; a" is split into "VLCrop", ";", "
    // " and "a".
    const std::string word = text.substr(at, std::max<size_t>(end - at, 1));
    at += word.size();
    // The prefix alone decides what counts as a filter. So the answers in kWishes can't mention
    // other names that begin like this, such as a class of the library: the search below wouldn't
    // find them, and the program would end.
    const bool filter = word.starts_with("VL") || word.starts_with("SKF");
    if (filter && std::ranges::count(filters, word) == 0) {
      std::fprintf(stderr, "The page has no filter %s\n", word.c_str());
      // Part of the page has already been printed by then, so the exit status is what tells a
      // calling script that the page is incomplete.
      std::exit(1);
    }
    // The target is the anchor that printFilter writes, so "VLCrop" becomes "[VLCrop](#VLCrop)".
    all += filter ? "[" + word + "](#" + word + ")" : word;
  }
  return all;
}

}  // namespace

// Writes one of two pages to standard output. Both come from the same chapters, so a filter is
// described on one page or the other, but not on both.
int main(int count, char** words) {
  std::vector<Chapter> all = chapters();
  // This has to be a copy. A reference to the last chapter would be left dangling by pop_back in
  // the next line.
  const Chapter steps = all.back();
  all.pop_back();
  // The count is tested first, because without an argument words[1] is a null pointer. The
  // string_view makes this a comparison of texts; two plain pointers would be compared by their
  // addresses.
  if (count > 1 && words[1] == std::string_view("steps")) {
    std::printf("%s", kStepsIntroduction);
    printChapter(steps);
    return 0;
  }

  // Collects the filters of this page for linked(). The steps have already been removed, so an
  // answer in kWishes that names one of them ends the program instead of getting a link whose
  // target is on the other page.
  Names filters;
  for (const Chapter& chapter : all) filters.insert(filters.end(), chapter.filters.begin(), chapter.filters.end());
  std::printf("%s\n| I want to … | with |\n|---|---|\n", kIntroduction);
  // Only the answers are searched for names. The wishes are printed as they are.
  for (const auto& [wish, answer] : kWishes) std::printf("| %s | %s |\n", wish, linked(answer, filters).c_str());
  std::printf("\n## All by category\n");
  // A short list of links comes before the descriptions, so that readers can find a filter by its
  // category without scrolling through all tables. It goes through the same chapters in the same
  // order as the loop below.
  for (const Chapter& chapter : all) {
    std::printf("- **%s:**", chapter.title.c_str());
    for (const std::string& name : chapter.filters) std::printf(" [%s](#%s)", name.c_str(), name.c_str());
    std::printf("\n");
  }
  for (const Chapter& chapter : all) {
    // The links from anchor() lead to this heading, so it must be the plain title with nothing
    // added.
    std::printf("\n## %s\n", chapter.title.c_str());
    printChapter(chapter);
  }
}
