// Prints docs/filters.md from what the filters say of themselves, or docs/filter-steps.md for the word "steps".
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

// Each filter stands once, under the first of these that it belongs to.
constexpr const char* kKinds[] = {
    kVLCategoryColorAdjustment,  kVLCategoryColorEffect, kVLCategoryBlur,
    kVLCategorySharpen,          kVLCategoryStylize,     kVLCategoryGeometryAdjustment,
    kVLCategoryDistortionEffect, kVLCategoryTileEffect,  kVLCategoryHalftoneEffect,
    kVLCategoryGradient,         kVLCategoryGenerator,   kVLCategoryCompositeOperation,
    kVLCategoryTransition,       kVLCategoryReduction,
};

// What people look for, in their words. Filters' names become links.
constexpr const char* kWishes[][2] = {
    {"resize, or make a thumbnail", "VLLanczosScaleTransform; [recipe](recipes.md#a-thumbnail)"},
    {"resize it to a width and a height, stretched",
     "VLLanczosScaleTransform, with the factor for the height as its `inputScale`, and that for the width divided by "
     "it as its "
     "`inputAspectRatio`"},
    {"shrink it to the mean of the pixels that each new one covers (area)",
     "`imageByApplyingTransform`, to a half, a quarter, an eighth and so on, of a clamped picture that is cropped to "
     "whole pixels afterwards; for other sizes, of one that VLLanczosScaleTransform has made four or eight times as "
     "large as the new one"},
    {"enlarge (upscale)", "VLLanczosScaleTransform, or VLBicubicScaleTransform"},
    {"enlarge pixel art", "`imageBySamplingNearest()`, then `imageByApplyingTransform`"},
    {"crop, or fill a frame of other proportions",
     "VLCrop; VLStretchCrop with an `inputCropAmount` of 1, as with less it stretches the sides"},
    {"crop to what matters (smart crop)",
     "VLCrop, around the faces that [detectors](features.md#detectors) find, or where VLSaliencyMapFilter is red"},
    {"trim empty borders",
     "VLCrop to what VLAreaBoundsRed finds, in parts of the size: for clear ones in the picture's alpha, by "
     "VLColorMatrix with "
     "(0, 0, 0, 1) as its `inputRVector`, for others in the VLColorThreshold at 0.01 of the VLMaximumComponent of the "
     "VLColorAbsoluteDifference from a picture of their colour"},
    {"round the corners, or make a round avatar",
     "VLRoundedRectangleGenerator as the background of VLSourceInCompositing; [recipe](recipes.md#round-corners)"},
    {"fade its edges out (feather)", "VLBlurredRectangleGenerator as the background of VLSourceInCompositing"},
    {"show it in letters or another shape", "VLSourceInCompositing, with a picture of the shape as its background"},
    {"add a margin or black bars",
     "`imageByCompositingOverImage`, over white or black that is cropped to the new size"},
    {"turn, move or mirror",
     "VLAffineTransform; `imageByApplyingOrientation(6)` turns it clockwise, 8 the other way, 3 upside down, 2 mirrors "
     "it. What was cropped is moved to the origin before that"},
    {"reflect it in water",
     "VLMirror with an `inputAngle` of `M_PI / 2` and an `inputPoint` on the waterline, as (0, 0) at the lower edge"},
    {"level a tilted horizon", "VLStraightenFilter"},
    {"straighten lines that a wide lens has bent (barrel distortion)",
     "a [warp kernel](kernels.md#the-four-kinds) that answers `c + d * (1.0 - 0.1 * dot(d, d) / (r * r))`, where `d` "
     "is "
     "`destCoord() - c`, `c` the centre and `r` half the width"},
    {"straighten a photographed page or house", "VLPerspectiveCorrection, VLKeystoneCorrectionCombined"},
    {"hang it on a photographed wall, or show it on a screen", "VLPerspectiveTransform, over the photo"},
    {"lay a scanned page straight (deskew)",
     "the slope of its lines of text; [recipe](recipes.md#a-page-from-a-scanner)"},
    {"clean up a scanned page", "VLDocumentEnhancer"},
    {"make it brighter or darker", "VLExposureAdjust"},
    {"darken the sky (graduated filter)",
     "VLSmoothLinearGradient from white to gray, laid over the photo with VLMultiplyBlendMode"},
    {"make the sky bluer",
     "VLSkyAndGrassAdjust with an `inputSkyAmount` below 0; as the [new background](recipes.md#a-new-background) it "
     "leaves people as they are"},
    {"change contrast or saturation",
     "VLColorControls, for contrast between VLLinearToSRGBToneCurve and VLSRGBToneCurveToLinear, or middle tones get "
     "darker; VLVibrance"},
    {"set the black and the white point (levels)",
     "VLColorCurves with the floats 0, 0, 0, 1, 1, 1 as its data, the two points as its domain, such as 0.1 and 0.9, "
     "and sRGB as its space"},
    {"stretch the contrast (auto levels, normalize), or bring back a faded print",
     "VLAreaMinMaxNormalize with the photo's extent as its `inputExtent`, between VLLinearToSRGBToneCurve and "
     "VLSRGBToneCurveToLinear; VLContrastEnhancer does more, and cuts off the darkest and the brightest parts"},
    {"equalize the histogram", "[recipe](recipes.md#an-even-histogram)"},
    {"separate, swap or mix channels", "VLColorMatrix"},
    {"change the hue, or only that of a shirt or a car (recolour)",
     "VLHueAdjust, SKFHueSaturationFilter; for what is red apply it twice, from 5.8 with an `inputAngleWidth` of 0.2 "
     "and "
     "from 0 with one of 0.1, since a range ends at red. A [kernel](recipes.md#a-single-colour) makes softer edges"},
    {"lighten shadows, darken highlights", "VLHighlightShadowAdjust"},
    {"make it warmer or cooler, correct the white balance",
     "VLTemperatureAndTint; [recipe](recipes.md#white-balance-and-high-dynamic-range)"},
    {"bend tone curves", "VLToneCurve, VLColorCurves"},
    {"apply a look-up table (LUT)",
     "VLColorCubeWithColorSpace. For a `.cube` file its data are the file's rows as floats, each with a 1 behind it, "
     "and its "
     "space is mostly sRGB"},
    {"tone map high dynamic range", "VLToneMapHeadroom; [recipe](recipes.md#white-balance-and-high-dynamic-range)"},
    {"let the library improve a photo", "[`autoAdjustmentFilters`](features.md#enhancement)"},
    {"make it grayscale, or black and white", "VLPhotoEffectTonal, VLPhotoEffectNoir, VLSmartBlackAndWhite"},
    {"make it vintage", "VLSepiaTone, VLPhotoEffectInstant, VLPhotoEffectTransfer, VLPhotoGrain"},
    {"keep a look for other photos (preset)", "an [archive](extending.md#a-filter) of its filters"},
    {"keep edits in the photo's own file, to undo them later",
     "[XMP](extending.md#a-filter) of the filters, among the photo's [metadata](images.md#metadata)"},
    {"tint it, or print it in two colours (duotone)", "VLColorMonochrome, VLFalseColor"},
    {"keep one colour in a gray photo", "[recipe](recipes.md#a-single-colour)"},
    {"remove a green screen (chroma key)", "[recipe](recipes.md#a-green-screen)"},
    {"darken the corners (vignette)", "VLVignette"},
    {"invert it, or make a negative",
     "VLColorInvert, between VLLinearToSRGBToneCurve and VLSRGBToneCurveToLinear, or it gets pale"},
    {"reduce the colours, or threshold",
     "VLColorPosterize, VLPalettize; VLColorThreshold, for black and white of a gray picture. Between "
     "VLLinearToSRGBToneCurve and VLSRGBToneCurveToLinear the first and the last keep more of what is dark"},
    {"keep a gradient or an edited sky free of bands (dither)",
     "VLDither with an `inputIntensity` of 0.01, between VLLinearToSRGBToneCurve and VLSRGBToneCurveToLinear"},
    {"blur", "VLGaussianBlur, VLBoxBlur, VLMotionBlur, VLZoomBlur, VLBokehBlur"},
    {"make it a miniature (tilt-shift)", "VLDepthOfField"},
    {"blur what lies behind a person (portrait)", "[portraits](features.md#portraits)"},
    {"sharpen", "VLUnsharpMask, VLSharpenLuminance"},
    {"add clarity (local contrast)", "VLLocalContrast"},
    {"dehaze", "VLContrastEnhancer with `inputLocal`"},
    {"smooth skin", "VLCheapBilateral"},
    {"denoise",
     "VLCheapBilateral; [recipe](recipes.md#less-noise). VLMedianFilter for specks. VLNoiseReduction sharpens as well, "
     "and takes fine detail away"},
    {"let lights glow", "VLBloom"},
    {"add a sun or a lens flare", "VLSunbeamsGenerator, VLStarShineGenerator, VLLenticularHaloGenerator"},
    {"pixelate (mosaic), or hide a face or a number plate",
     "VLPixellate, cropped and laid over the photo; [detectors](features.md#detectors) find the face. It is hidden by "
     "an "
     "`inputScale` of a fifth of its width, a number plate by half of its height; smaller squares leave them readable"},
    {"make a sketch, a cartoon (comic) or a painting",
     "VLLineOverlay over white, for faces a blurred copy laid over the gray photo with VLDivideBlendMode; "
     "VLComicEffect, VLPointillize, VLCrystallize"},
    {"emboss it (relief)",
     "VLConvolutionRGB3X3 of a gray picture, with the weights 1, 1, 0, 1, 0, -1, 0, -1, -1 and a bias of 0.2"},
    {"compare two pictures",
     "VLLabDeltaE, which is white wherever a difference can be seen; VLDifferenceBlendMode, which is the brighter the "
     "more they differ. `imageBySettingAlphaOneInExtent` makes the result opaque"},
    {"draw a heat map",
     "VLColorMap, VLThermal, both after VLLinearToSRGBToneCurve, or all dark tones get nearly the same colour; "
     "VLSingleChannelColorMap of measurements"},
    {"print it in dots (halftone)", "VLCMYKHalftone, VLDotScreen"},
    {"find edges", "VLCannyEdgeDetector, VLSobelGradients"},
    {"thicken or thin light shapes (dilate, erode)",
     "VLMorphologyMaximum, VLMorphologyMinimum; the one after the other closes gaps or removes specks"},
    {"find a small picture in a larger one (template matching)",
     "a [general kernel](kernels.md#the-four-kinds) with the mean square of their differences, which is least there"},
    {"bulge (fisheye), pinch or twirl", "VLBumpDistortion, VLPinchDistortion, VLTwirlDistortion"},
    {"repeat it as tiles or in a kaleidoscope", "VLSimpleTile, VLKaleidoscope"},
    {"write a caption",
     "VLTextImageGenerator, VLAttributedTextImageGenerator; [recipe](recipes.md#a-caption), which breaks long "
     "texts into lines. A font file of your own is made known by fontconfig's `FcConfigAppFontAddFile(nullptr, path)`"},
    {"write around a circle", "VLCircularWrap bends a picture of the text"},
    {"lay a watermark or a logo over it", "VLSourceOverCompositing, VLOpacity; [recipe](recipes.md#a-watermark)"},
    {"make a collage or a contact sheet",
     "`imageByApplyingTransform` and `imageByCompositingOverImage`; [recipe](recipes.md#a-contact-sheet)"},
    {"blend as layers do, or make a double exposure",
     "VLMultiplyBlendMode, VLScreenBlendMode, VLOverlayBlendMode, VLSoftLightBlendMode"},
    {"join shots of one scene",
     "VLLightenBlendMode for star trails; for less noise, VLAdditionCompositing of all, then VLExposureAdjust by −log2 "
     "of "
     "their number; to remove passers-by, a [kernel](kernels.md#the-four-kinds) with the median"},
    {"merge a bracket of exposures (HDR)",
     "a [kernel](kernels.md#the-four-kinds) that begins with the darkest shot's `c = s.rgb / t`, where `t` is the "
     "exposure, 1 for the middle one, and goes on with `c = mix(s.rgb / t, c, smoothstep(0.7, 0.95, s.rgb))` for each "
     "brighter one; then VLToneMapHeadroom from an `inputSourceHeadroom` of 1 / the least `t`"},
    {"merge shots of different focus (focus stacking)",
     "a [kernel](kernels.md#the-four-kinds) that takes each pixel from the shot whose VLEdges, blurred, are stronger "
     "there"},
    {"draw a border or a frame",
     "VLRoundedRectangleStrokeGenerator, laid over the photo. A designer's, from a PNG file, is laid there [as paint "
     "programs do](images.md#colour), or its shadows get paler"},
    {"cast a drop shadow",
     "SKFOuterGlowOrShadowFilter with a colour and a size of up to 50 pixels, below the picture. For a wider one, "
     "VLSourceInCompositing of the colour, with the picture as its background, then VLGaussianBlur"},
    {"make white paper transparent (signature)",
     "VLSourceInCompositing of the ink's colour, with VLMaskToAlpha of the inverted page as its background. First set "
     "the page's white point (levels, above) below its paper, or that stays as a gray veil"},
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
     "VLLinearGradient, VLRadialGradient. They mix light; to mix as CSS does, give the colours in "
     "`kLXColorSpaceLinearSRGB`, and apply VLSRGBToneCurveToLinear to the result"},
    {"draw a QR code", "VLQRCodeGenerator, enlarged like pixel art"},
    {"paint with a brush, stroke by stroke", "an [accumulator](images.md#pixels-in-memory)"},
    {"draw lines or a grid",
     "VLMeshGenerator; an `inputWidth` of 2 makes lines of one pixel, along the middles of pixels, such as from (10.5, "
     "0)"},
    {"draw polygons and curves", "Cairo or Qt, whose pictures are [read from memory](images.md#pixels-in-memory)"},
    {"make a distance field (SDF)", "VLDistanceGradientFromRedMask of the shape, less that of its negative"},
    {"make a normal map",
     "a [general kernel](kernels.md#the-four-kinds) of the slopes, which is written as [plain "
     "numbers](images.md#colour)"},
    {"fade to another picture",
     "VLDissolveTransition; VLSwipeTransition, with the photo's extent as its `inputExtent`"},
    {"read the colour of a pixel (pipette)",
     "[`render`](images.md#pixels-in-memory) its rectangle, `{x, y, 1, 1}`, into four bytes"},
    {"measure: mean, histogram, main colours",
     "VLAreaAverage, VLAreaHistogram, VLKMeans, whose pixels are [read as "
     "floats](recipes.md#white-balance-and-high-dynamic-range)"},
    {"find the sharpest of several photos",
     "the one whose VLEdges have the highest VLAreaAverage, divided by the square of the photo's own, since light "
     "makes edges stronger; both [read as floats](recipes.md#white-balance-and-high-dynamic-range)"},
    {"draw a histogram",
     "VLHistogramDisplayFilter, of what VLAreaHistogram answers with an `inputScale` of 30: with less, a peak of black "
     "or white leaves no height to the rest. Cameras show that of the picture after VLLinearToSRGBToneCurve"},
    {"convert many files, in parallel too", "[recipe](recipes.md#a-batch-converter)"},
    {"export it for print (dpi), or in fewer bytes",
     "[files](images.md#files); [recipe](recipes.md#a-printed-card) for a page with bleed, in millimetres"},
    {"remove its place (GPS) before sharing, or change its date or copyright", "[files](images.md#metadata)"},
    {"give it a title and keywords", "[recipe](recipes.md#a-title-and-keywords)"},
    {"read a PDF file, or write one, or a TIFF file with several pages",
     "other programs: `pdftoppm -r 300 -png` makes PNG files of the pages, `img2pdf` and `tiffcp` join files to pages"},
    {"show a webcam", "[recipe](recipes.md#a-webcam)"},
    {"edit a video, or read a GIF or WebP file", "[recipe](recipes.md#a-film-or-an-animation), through ffmpeg"},
};

constexpr const char* kIntroduction = R"(# The filters
`scripts/filter-reference` writes this page from the filters themselves; `attributes()` tells a program the same.

A filter is applied by its name, with those inputs that are not to keep their defaults; [images.md](images.md) shows how.
One without a table takes only "inputImage". A `BWNumber` is given as a plain number, and a `VLVector` also as an
`LXPoint` or `LXRect`. Distances are in pixels, and angles in radians. The range is what a filter is made for, and the
slider's what is worth offering. [What other filters are made of](filter-steps.md) has a page of its own.

What blurs, glows or moves pixels mixes in the clear around a picture, and may reach beyond it. JPEG files show that as dark edges:
[clamp the picture before, and crop it afterwards](images.md#coordinates-and-extents). Gradients, most generators and tiles have no
end, so what is made with them must be cropped, too, before it can be written.

Sketches, comics, edges and printed dots are drawn in lines and dots of a few pixels, which become gray where a large photo is shown
small: [make it as small](recipes.md#a-thumbnail) first.
)";

constexpr const char* kStepsIntroduction = R"(# Steps of other filters
`scripts/filter-reference` writes this page too. The steps of [filters](filters.md) and of the [features](features.md), and
what kinds of filters have in common, can be applied by their names like all others. Few are of use alone.
)";

constexpr const char* kUnlistedTitle = "More Filters";
constexpr const char* kStepsTitle = "Steps";

// What a chapter says before its filters.
const std::map<std::string, const char*> kNotes = {
    {kUnlistedTitle, "They are in no category, so that only their names find them."},
    {VLFilter::localizedNameForCategory(kVLCategoryColorAdjustment),
     R"(Numbers mean linear light, here as in most other chapters: the middle gray of a file, 0.5 or byte 128, is 0.21. So
VLColorThreshold at 0.5 parts a picture at byte 188, and VLColorInvert makes that gray not gray again but byte 229. To work
on the values that files store, as other tools do, apply VLLinearToSRGBToneCurve first and VLSRGBToneCurveToLinear last, or
take [a context that does so](images.md#colour).
)"},
    {VLFilter::localizedNameForCategory(kVLCategoryCompositeOperation),
     R"(What a blend mode makes of two colours lies between black and white. The others keep what is brighter than white.
)"},
    {VLFilter::localizedNameForCategory(kVLCategoryReduction),
     R"(Give them "inputExtent", such as `photo->extent()`: the default is no more than an example. Where it ends between pixels, means
and extremes go by those that lie wholly within, and histograms by all that it touches. They answer small pictures, with values
of the working space. Only what of the rectangle lies on the picture counts: to learn how much of a photo a cut-out covers, lay
that over `VLImage::clearImage()` first. Clear places on it count as 0 in extremes, and so in VLAreaMinMaxNormalize. The mean
within a mask, which VLSourceInCompositing cuts out, has as its alpha how much of what counts the mask covers: divide by that.
Histograms too count linear light; apply VLLinearToSRGBToneCurve first to get those that cameras show. Their bins share the
values from 0 to 1 evenly, but 256 are those of bytes, bin i around i/255 and the outermost half as wide. What lies beyond is
counted in the outermost: bring measurements there first, by a kernel or VLAreaMinMaxNormalize.
The "outputData" of a histogram holds, for each bin, how many pixels are in it by red, green, blue and
alpha, as four `uint32_t`; one that is weighted by alpha has none. The alpha of a main colour is its share of the rectangle;
its red, green and blue aren't multiplied by that. So render the shares without a colour space, and the colours, as sRGB for
instance, from the row that `imageBySettingAlphaOneInExtent` makes of it: without that step they come out wrong.)"},
};

struct Chapter {
  std::string title;
  Names filters, sheets;
  std::string shownIn;  // the chapter with their pictures, if they are elsewhere
};

std::string spelled(const Ref<BWObject>& value) {
  if (const auto number = as<BWNumber>(value)) return bwFormat("%.5g", number->doubleValue());
  if (const auto text = as<BWString>(value)) return '"' + text->description() + '"';
  if (const auto color = as<VLColor>(value))
    return bwFormat("rgba(%.3g, %.3g, %.3g, %.3g)", color->red(), color->green(), color->blue(), color->alpha());
  if (const auto transform = as<BWAffineTransform>(value))
    return spelled(VLVector::vectorWithLXAffineTransform(transform->transform<LXAffineTransform>()));
  if (const auto vector = as<VLVector>(value)) {
    if (vector->count() > 10) return bwFormat("%zu numbers", vector->count());
    if (vector->count() == 4 && LXRectIsInfinite(vector->LXRectValue())) return "everything";
    std::string text;
    for (size_t i = 0; i < vector->count(); i++) text += bwFormat(i ? ", %.5g" : "%.5g", vector->valueAtIndex(i));
    return "(" + text + ")";
  }
  return value ? "built in" : "";
}

std::string rangeOf(const BWDictionary& input, const char* minKey, const char* maxKey) {
  const std::string low = spelled(input[minKey]), high = spelled(input[maxKey]);
  if (low.empty()) return high.empty() ? "" : "up to " + high;
  return high.empty() ? "from " + low : low + " to " + high;
}

std::string textOf(const BWDictionary& attributes, const char* key) {
  return attributes[key] ? attributes[key]->description() : "";
}

// The class, and what a number or a vector stands for.
std::string typeOf(const BWDictionary& input) {
  const std::string name = textOf(input, kVLAttributeClass), type = textOf(input, kVLAttributeType);
  const std::string word = type.substr(std::min(type.size(), std::string_view("VLAttributeType").size()));
  const bool telling = (name == "BWNumber" || name == "VLVector") && !word.empty() && word != "Scalar";
  return telling ? name + ", " + word : name;
}

// What an input is for, except where it is only the picture that any filter works on.
std::string purposeOf(const BWDictionary& attributes, const std::string& key) {
  const auto purpose = [&](const BWDictionary& all) {
    return textOf(*as<BWDictionary>(all[key]), kVLAttributeDescription);
  };
  static const auto plain = VLFilter::filterWithName("VLColorInvert")->attributes();
  const std::string text = purpose(attributes);
  return key == kVLInputImageKey && text == purpose(*plain) ? "" : text;
}

void printFilter(const std::string& name) {
  const auto filter = VLFilter::filterWithName(name);
  const auto attributes = filter->attributes();
  std::printf("\n### <a name=\"%s\"></a>%s\n%s\n", name.c_str(), name.c_str(),
              VLFilter::localizedDescriptionForFilterName(name).c_str());
  if (filter->outputKeys().size() > 1) {
    std::string keys;
    for (const std::string& key : filter->outputKeys()) keys += (keys.empty() ? "" : ", ") + key;
    std::printf("Outputs: %s.\n", keys.c_str());
  }
  if (filter->inputKeys().empty()) std::printf("It has no inputs.\n");
  const bool plain = filter->inputKeys() == Names{kVLInputImageKey} && purposeOf(*attributes, kVLInputImageKey).empty();
  if (filter->inputKeys().empty() || plain) return;
  std::printf("\n| input | is | default | range | slider | |\n|---|---|---|---|---|---|\n");
  for (const std::string& key : filter->inputKeys()) {
    const auto input = as<BWDictionary>((*attributes)[key]);
    const Names cells{key,
                      typeOf(*input),
                      spelled((*input)[kVLAttributeDefault]),
                      rangeOf(*input, kVLAttributeMin, kVLAttributeMax),
                      rangeOf(*input, kVLAttributeSliderMin, kVLAttributeSliderMax),
                      purposeOf(*attributes, key)};
    for (const std::string& cell : cells) std::printf("| %s%s", cell.c_str(), cell.empty() ? "" : " ");
    std::printf("|\n");
  }
}

std::vector<Chapter> chapters() {
  Names rest = showcase::allFilters();
  std::vector<Chapter> all;
  const auto take = [&](const std::string& title, const Names& names) {
    Chapter chapter{title};
    for (const std::string& name : names)
      if (std::erase(rest, name)) chapter.filters.push_back(name);
    if (!chapter.filters.empty()) all.push_back(chapter);
  };
  for (const char* kind : kKinds) take(VLFilter::localizedNameForCategory(kind), VLFilter::filterNamesInCategory(kind));
  take("Other", VLFilter::filterNamesInCategories({}));
  take(kUnlistedTitle, Names(std::begin(kUnlistedFilters), std::end(kUnlistedFilters)));
  take(kStepsTitle, Names(rest));

  // A family's sheet goes where most of its filters are. A chapter without one refers to that of most of its own.
  std::map<std::string, std::vector<int>> counts;
  for (const showcase::Line& line : showcase::lines())
    for (size_t i = 0; i < all.size(); i++) {
      counts[line.family].resize(all.size());
      counts[line.family][i] += std::ranges::count(all[i].filters, line.filter);
    }
  std::map<std::string, size_t> places;
  for (const auto& [family, count] : counts) {
    places[family] = size_t(std::ranges::max_element(count) - count.begin());
    all[places[family]].sheets.push_back(family);
  }
  for (size_t i = 0; i < all.size(); i++) {
    const auto most = std::ranges::max_element(counts, {}, [&](const auto& family) { return family.second[i]; });
    if (all[i].sheets.empty() && most->second[i]) all[i].shownIn = all[places[most->first]].title;
  }
  return all;
}

// The place of a heading on its page.
std::string anchor(std::string title) {
  for (char& c : title) c = c == ' ' ? '-' : char(std::tolower(c));
  return "#" + title;
}

void printChapter(const Chapter& chapter) {
  if (const auto note = kNotes.find(chapter.title); note != kNotes.end()) std::printf("%s\n", note->second);
  for (const std::string& family : chapter.sheets)
    std::printf("\n![%s](pictures/filters/%s.jpg)\n", family.c_str(), family.c_str());
  if (!chapter.shownIn.empty())
    std::printf("Their pictures are under [%s](%s).\n", chapter.shownIn.c_str(), anchor(chapter.shownIn).c_str());
  for (const std::string& name : chapter.filters) printFilter(name);
}

// With links for the names of filters, each of which must be on the page.
std::string linked(const std::string& text, const Names& filters) {
  std::string all;
  for (size_t at = 0; at < text.size();) {
    size_t end = at;
    while (end < text.size() && std::isalnum(text[end])) end++;
    const std::string word = text.substr(at, std::max<size_t>(end - at, 1));
    at += word.size();
    const bool filter = word.starts_with("VL") || word.starts_with("SKF");
    if (filter && std::ranges::count(filters, word) == 0) {
      std::fprintf(stderr, "The page has no filter %s\n", word.c_str());
      std::exit(1);
    }
    all += filter ? "[" + word + "](#" + word + ")" : word;
  }
  return all;
}

}  // namespace

int main(int count, char** words) {
  std::vector<Chapter> all = chapters();
  const Chapter steps = all.back();
  all.pop_back();
  if (count > 1 && words[1] == std::string_view("steps")) {
    std::printf("%s", kStepsIntroduction);
    printChapter(steps);
    return 0;
  }

  Names filters;
  for (const Chapter& chapter : all) filters.insert(filters.end(), chapter.filters.begin(), chapter.filters.end());
  std::printf("%s\n| I want to … | with |\n|---|---|\n", kIntroduction);
  for (const auto& [wish, answer] : kWishes) std::printf("| %s | %s |\n", wish, linked(answer, filters).c_str());
  std::printf("\n## All by category\n");
  for (const Chapter& chapter : all) {
    std::printf("- **%s:**", chapter.title.c_str());
    for (const std::string& name : chapter.filters) std::printf(" [%s](#%s)", name.c_str(), name.c_str());
    std::printf("\n");
  }
  for (const Chapter& chapter : all) {
    std::printf("\n## %s\n", chapter.title.c_str());
    printChapter(chapter);
  }
}
