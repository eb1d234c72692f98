// Makes a filter that repairs the red eyes of faces. An engine searches a bitmap of the faces, and only its list of
// repairs is kept. The filter applies this list whenever it is rendered.
#include "Velorin/VLDetector.h"
#include "core/settings.h"
#include "detectors/group-photos.h"
#include "enhance/face-dictionary.h"
#include "enhance/faces-around.h"
#include "enhance/flash.h"
#include "enhance/red-eye-search.h"
#include "filters/filter-kit.h"

using namespace VL::Enhance;
using namespace VL::RedEye;

namespace {

// Lets a PairJudge decide on the repairs of each pair of eyes. For this it may have the engines search again.
class Settlement {
 public:
  Settlement(const RedEyeSearch& search, PairJudge judge, FacesAround around, bool mayTrace)
      : search_(search), judge_(std::move(judge)), around_(std::move(around)), mayTrace_(mayTrace) {}

  void settle(SearchedPair& pair) {
    if (const auto pointedAt = pair.pointedAt) around_.complete(pair, *pointedAt);
    // An eye that was pointed at, without a pair being meant, is judged alone. All other pairs are
    // settled as faces, where the judge may ask for further searches.
    if (pair.pointedAt && !pair.meant)
      settleOnlyEye(pair);
    else
      settleFace(pair);
  }

 private:
  // The judge gets an empty callback, so it has to decide on what was found. If neither side has a
  // repair after that, a search for a wide pupil replaces the whole pair, and its second verdict
  // is final.
  void settleOnlyEye(SearchedPair& pair) const {
    judge_.settle(pair, {});
    if (pair.repairs[0] || pair.repairs[1]) return;
    pair = search_.widePupil(pair);
    judge_.settle(pair, {});
  }

  void settleFace(SearchedPair& pair) const {
    // The judge calls this to have one eye searched again, from the outline and colour that it
    // passes. The callback may change `pair` while the judge is settling it.
    judge_.settle(pair, [&](size_t side, const Points& outline, const MeanColor& color) {
      // The face is looked up only when a search first needs it, and kept in the pair for the
      // other eye. This takes the places of both eyes. Without a face, or where tracing isn't
      // allowed, the search starts from the mean point of the outline instead.
      if (mayTrace_ && !pair.face && pair.places[0] && pair.places[1]) pair.face = search_.faceOf(pair);
      return pair.face && mayTrace_ ? search_.tracedAlong(outline, *pair.face, side, color)
                                    : search_.pupilOf(pair, side, HullEngine::meanOf(outline));
    });
  }

  // Held by reference, so the search must outlive the settlement.
  const RedEyeSearch& search_;
  const PairJudge judge_;
  FacesAround around_;
  const bool mayTrace_;
};

}  // namespace

Ref<VLFilter> VLImage::_autoRedEyeFilterWithFeatures(const Ref<BWArray>& givenFaces,
                                                     const Ref<BWDictionary>& imageProperties,
                                                     const Ref<VLContext>& givenContext,
                                                     const Ref<BWDictionary>& options) const {
  const int version = VL_EDIT_RED_EYE_VERSION();
  // The full-size image is only used from version 2 on. The search then runs in it, while the
  // faces still refer to this image.
  const Ref<VLImage> fullSize = version >= 2 ? as<VLImage>((*options)["fullSizeImage"]) : nullptr;
  const Ref<VLImage> searched = fullSize ? fullSize : self();
  // A photo that doesn't tell whether the flash fired is searched; only a clear no ends the work
  // here.
  if (!flashFired(imageProperties).value_or(true) || !hasFiniteArea(self()) || !hasFiniteArea(searched)) return nullptr;

  const Ref<VLContext> context = givenContext ? givenContext : VLContext::_singletonContext();
  const Ref<BWObject> orientation = (*options)[VLDetectorImageOrientation];
  // Only null starts a detection. An empty array from the caller means that there are no faces,
  // and ends in null below.
  const Ref<BWArray> faces =
      givenFaces
          ? givenFaces
          : VLDetector::detectorOfType(VLDetectorTypeFace, context,
                                       {{VLDetectorBetterEyeLocs, true}, {VLDetectorMinFeatureSize, kSmallFaces}})
                ->featuresInImage(self(), {{VLDetectorImageOrientation, orientation}});
  if (!faces->count()) return nullptr;

  // Only the hull engine needs upright faces, and only it turns its repairs back.
  const bool byHulls = version == 3 && hasFullForm((*faces)[0]);
  // Carries faces from this image's extent to that of the searched one. Orientation 1 means
  // upright, so that nothing is turned for the search by points.
  const FaceFrames frames{extent(), searched->extent(), byHulls && orientation ? orientation->intValue() : 1};
  FaceArray records;
  for (const Ref<BWObject>& face : *faces) records.push_back(faceRecordFromDictionary(*faceDictionary(face, frames)));

  const Ref<BWDictionary> tiff = as<BWDictionary>((*imageProperties)[kLXImagePropertyTIFFDictionary]);
  const Ref<BWString> cameraModel = as<BWString>((*tiff)[kLXImagePropertyTIFFModel]);
  const Ref<VLImage> picture = atOrigin(searched);
  const RedEyeSearch search(context, picture, cameraModel);
  Settlement settlement(search, {context, picture, cameraModel}, {context, picture, orientation}, version == 3);
  const auto repairs = make<BWArray>();
  for (SearchedPair& pair : byHulls ? search.byHulls(records, frames.orientation, options) : search.byPoints(records)) {
    settlement.settle(pair);
    for (const Ref<BWObject>& repair : pair.repairs)
      if (repair) repairs->push_back(repair);
  }
  if (!repairs->count()) return nullptr;
  // The filter works on this image even if the repairs were found in the full-size one.
  return VLFilter::filterWithName(
      "VLRedEyeCorrections",
      {{kVLInputImageKey, self()}, {"inputCameraModel", cameraModel}, {"inputCorrectionInfo", repairs}});
}

Ref<VLFilter> VLImage::autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces, const Ref<BWDictionary>& imageProperties,
                                                    const Ref<BWDictionary>& options) const {
  // Null faces give no filter here, whereas the method above would detect them itself.
  return faces ? _autoRedEyeFilterWithFeatures(faces, imageProperties, nullptr, options) : nullptr;
}

Ref<VLFilter> VLImage::autoRedEyeFilterWithFeatures(const Ref<BWArray>& faces, const Ref<BWDictionary>& options) const {
  return autoRedEyeFilterWithFeatures(faces, properties(), options);
}
