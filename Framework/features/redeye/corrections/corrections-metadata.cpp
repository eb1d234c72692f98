/*
 * Turns a list of repairs into metadata properties and back. On the way out each repair is checked
 * and completed by its engine, flattened into a structure of short fields, and accompanied by a
 * text with the eye's position. Values that belong to the image are written once beside the list,
 * and a structure holds its own only where it differs. On the way in, the shared values are put
 * into each point repair first and the structure's own are laid over them. An older kind of list
 * is tried before the current one.
 */
#include "redeye/corrections/corrections-metadata.h"

#include "core/metadata-property.h"
#include "redeye/corrections/stored-fields.h"
#include "redeye/hull-engine/stored-repair.h"
#include "redeye/point-engine/stored-repair.h"

namespace VL::RedEye {
namespace {

constexpr std::string_view kList = "RedEyeCorrections", kModel = "RedEyeModel";
std::string structSpace() { return std::string(kAdjustmentSpace) + "sType/redeye"; }
// Lists in this namespace are read but not written.
std::string olderStructSpace() { return std::string(kAdjustmentSpace) + "sType/red-eye"; }
MetadataName adjustment(std::string_view name) { return {kAdjustmentSpace, kAdjustmentPrefix, name}; }
MetadataName cameraRaw(std::string_view name) { return {kCameraRawSpace, kCameraRawPrefix, name}; }

// Properties of the image that repairs in the point form know, such as its size. They are stored once for all repairs,
// and again with a repair that has other values because it was found in another copy of the photo. Lists of repairs
// in the hull form have some of them too.
struct ImageValue {
  // A null hullKey means that hull repairs don't have the value; withoutKey is then written if the
  // list has no point repair. A list of hull repairs alone thus gets an orientation of 1 and a
  // signal-to-noise ratio of 64.
  const char *property, *pointKey, *hullKey;
  double withoutKey = 0;
};
constexpr ImageValue kImageValues[] = {{"RedEyeW", "fullImageWidth", "xf"},
                                       {"RedEyeH", "fullImageHeight", "yf"},
                                       {"RedEyeISV", "imageSpecialValue", nullptr, 1},
                                       {"RedEyeOrt", "imageOrientation", nullptr, 1},
                                       {"RedEyeSNR", "imageSignalToNoiseRatio", nullptr, 64}};

// Returns the repair as its engine would write it; nil if the engine refuses it.
Ref<BWDictionary> completed(RepairForm form, const Any& repair) {
  const auto written = [](const auto& checked) { return checked ? repairDictionary(*checked) : nullptr; };
  if (form == RepairForm::Unknown) return nullptr;
  return form == RepairForm::Hull ? written(HullEngine::checkedRepair(repair))
                                  : written(PointEngine::checkedRepair(repair));
}

// The position of the eye, for other programs.
std::string redEyeInfo(RepairForm form, const BWDictionary& repair) {
  const bool isHull = form == RepairForm::Hull;
  const float x = repair[isHull ? "px" : "pointX"]->floatValue();
  // Repairs measure y from the bottom and this text from the top, so 0.25 becomes 0.75. A repair
  // in the hull form has no size of its own here and gets a fixed one.
  const auto y = float(1 - repair[isHull ? "py" : "pointY"]->doubleValue());
  const std::string size = isHull ? "10.0" : bwFormat("%.5f", repair["size"]->doubleValue());
  return bwFormat(
      "x = %.5f, y = %.5f, width = %s, height = %s, alpha = 0.0244, density = 0.86, strength = 0.0757, "
      "redBias = 0.253, pupilSize = 0.50, pupilDarkenAmount = 0.75",
      x, y, size, size);
}

}  // namespace

Ref<BWArray> propertiesOfCorrections(const Corrections& corrections) {
  const auto structs = make<BWArray>(), infos = make<BWArray>();
  Ref<BWDictionary> firstPoint, firstHull;
  for (const Ref<BWObject>& object : *corrections.repairs) {
    const Ref<BWDictionary> repair = as<BWDictionary>(object);
    const RepairForm form = formOfRepair(repair);
    const Ref<BWDictionary> complete = completed(form, repair);
    // Refused repairs are dropped before they can become the first of their form, so the shared
    // values come from a repair that is really in the list.
    if (!complete) continue;
    // The first repair of each form supplies the shared values. If the first point repair has a
    // width of 4000 and a later one 2000, "RedEyeW" is 4000 for the list and 2000 in the later
    // structure. The first equals itself and so adds nothing.
    Ref<BWDictionary>& first = form == RepairForm::Hull ? firstHull : firstPoint;
    if (!first) first = repair;
    const Ref<BWDictionary> fields = fieldsOfRepair(form, repair, complete);
    if (form == RepairForm::Point)
      for (const ImageValue& value : kImageValues)
        if (const Ref<BWObject> own = (*repair)[value.pointKey]; !bwEqual(own.get(), (*first)[value.pointKey].get()))
          fields->set(value.property, own->description());
    structs->push_back(fields);
    infos->push_back(redEyeInfo(form, *repair));
  }
  // Past this line at least one of firstPoint and firstHull is set, on which the loop below
  // depends when it reads firstHull without a test.
  if (!structs->count()) return nullptr;

  const auto properties = make<BWArray>();
  for (const auto& [property, pointKey, hullKey, withoutKey] : kImageValues) {
    // Point repairs take precedence over hull repairs in a mixed list, since only they are
    // compared with the shared values and read back with them.
    const double value = firstPoint ? (*firstPoint)[pointKey]->doubleValue()
                         : hullKey  ? (*firstHull)[hullKey]->doubleValue()
                                    : withoutKey;
    properties->push_back(metadataPropertyWithDouble(adjustment(property), value));
  }
  if (corrections.cameraModel)
    properties->push_back(metadataPropertyWithString(adjustment(kModel), corrections.cameraModel));
  properties->push_back(metadataPropertyWithArrayOfStructs(adjustment(kList), structSpace(), "re", structs));
  properties->push_back(metadataPropertyWithBool(cameraRaw("AlreadyApplied"), false));
  properties->push_back(metadataPropertyWithArray(cameraRaw("RedEyeInfo"), infos));
  return properties;
}

std::optional<Corrections> correctionsOfProperties(const Ref<BWArray>& properties) {
  const Ref<BWString> model = metadataPropertyArrayGetString(properties, kAdjustmentSpace, kModel);
  const auto older = metadataPropertyArrayGetArrayOfStructs(properties, kAdjustmentSpace, olderStructSpace(), kList);
  // One structure with content is enough to choose the older list. Its structures are passed on as
  // they are, without a conversion from short fields.
  if (std::ranges::any_of(*older, [](const auto& fields) { return as<BWDictionary>(fields)->count() > 0; }))
    return Corrections{older, model};

  const auto imageValues = make<BWDictionary>();
  for (const ImageValue& value : kImageValues) {
    const std::optional<double> number = metadataPropertyArrayGetDouble(properties, kAdjustmentSpace, value.property);
    // All five values are written with each list, so a missing one means that there is no list to
    // read.
    if (!number) return std::nullopt;
    imageValues->set(value.pointKey, *number);
  }
  const auto structs = metadataPropertyArrayGetArrayOfStructs(properties, kAdjustmentSpace, structSpace(), kList);
  const auto repairs = make<BWArray>();
  for (const Ref<BWObject>& fields : *structs) {
    const Ref<BWDictionary> repair = repairOfFields(*as<BWDictionary>(fields));
    // One damaged structure costs only its own repair; the others are still read.
    if (!repair) continue;
    if (formOfRepair(repair) == RepairForm::Point) {
      // The shared values go in first, so that the structure's own can replace them below. Hull
      // repairs need neither, as they carry their image size in their own fields.
      repair->addEntriesFrom(*imageValues);
      for (const ImageValue& value : kImageValues)
        if (const Ref<BWObject> own = (*as<BWDictionary>(fields))[value.property])
          repair->set(value.pointKey, own->doubleValue());
    }
    repairs->push_back(repair);
  }
  return Corrections{repairs, model};
}

}  // namespace VL::RedEye
