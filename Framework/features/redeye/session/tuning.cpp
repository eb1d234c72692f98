/*
 * Holds the parameters of session and repair as two tables, with a row for each parameter and a
 * column for each tuning that differs from the usual. A tuning object keeps one dictionary from
 * each table. For a new capture it picks the tuning from the metadata or the camera, reads both
 * columns afresh, and then lays the numbers of one capture setup over them, by port type.
 */
#include <cctype>
#include <span>

#include "Velorin/VLDualRedEyeRepairTuning.h"
#include "Velorin/VLFilterDeclaration.h"
#include "redeye/masks/repair-log.h"
#include "redeye/two-image/repair-numbers.h"

BW_CLASS_IMPLEMENT(VLDualRedEyeRepairTuning, BWObject)

using VL::RedEye::logRepair;

namespace {

// In setTuningParametersByPortType this number leaves the current dictionaries alone. Asked for
// directly, it gives the usual values.
constexpr uint64_t kPassThrough = 999;

// A parameter with its usual value, and with those of tunings 2 to 5 where they differ.
struct Row {
  const char* key;
  VLFilterValue usual, two{}, three{}, four{}, five{};

  // An empty entry falls back to the usual value: kMinLaplacianVariance is 3.0 for tunings 2 and
  // 3, but 14.0 for 4, which has no entry. Numbers other than 2 to 5 always get the usual value.
  const VLFilterValue& in(uint64_t tuning) const {
    const VLFilterValue& own = tuning == 2   ? two
                               : tuning == 3 ? three
                               : tuning == 4 ? four
                               : tuning == 5 ? five
                                             : usual;
    return own ? own : usual;
  }
};

// A setup can only override keys that exist already, so a new parameter needs a row here first.
constexpr Row kSessionRows[] = {
    {.key = "kMinPrimaryDimension", .usual = 16},
    {.key = "kMinLandmarkConfidenceThreshold", .usual = 0.1},
    {.key = "kMaxFaceJunkinessThreshold", .usual = 0.25, .five = 1},
    {.key = "kMinLandmarkArea", .usual = 200},
    {.key = "kMinIsotropy", .usual = 0.2},
    {.key = "kMaxFaceCount", .usual = 10},
    {.key = "kSessionTuningOutsetROILong", .usual = 0.2},
    {.key = "kSessionTuningOutsetROIShort", .usual = 0.5},
    {.key = "kRenderFullRect", .usual = true},
    {.key = "kMinLaplacianVariance", .usual = 14.0, .two = 3.0, .three = 3.0, .five = 0},
    {.key = "kRegionOutset", .usual = 0, .three = 0.5},
    {.key = "kUseFaceSegmentation", .usual = false, .five = true},
    {.key = "kUseFaceSegmentationMask", .usual = false, .five = true},
    {.key = "kForceFaceSegmentationPupils", .usual = false},
    {.key = "kAutoFlashOverrideSNRThreshold", .usual = 0},
};

// The second argument of the row stays empty, so tuning 2 repairs with the usual numbers. The
// description is dropped.
#define VL_ROW(key, usual, three, four, five, about) \
  {#key, usual, VLFilterValue(), VLFilterValue(three), VLFilterValue(four), VLFilterValue(five)},
constexpr Row kRepairRows[] = {VL_RED_EYE_REPAIR_NUMBERS(VL_ROW)};
#undef VL_ROW

// Makes a new dictionary for each call, so changing one tuning object's values leaves others
// alone.
Ref<BWDictionary> column(std::span<const Row> rows, uint64_t tuning) {
  const auto values = make<BWDictionary>();
  for (const Row& row : rows) values->set(row.key, row.in(tuning).object("BWNumber"));
  return values;
}

// Numbers beyond the list, which would read past its end, are called default.
const char* nameOf(uint64_t tuning) {
  constexpr const char* kNames[] = {"default", "A wide", "A tele", "A portrait", "B", "C"};
  return kNames[tuning < std::size(kNames) ? tuning : 0];
}

// Nil when the setup changes nothing.
Ref<BWDictionary> updatedTuningFromSetup(const Ref<BWDictionary>& tuning, const Ref<BWDictionary>& setup,
                                         std::string_view port, const char* prefix, const char* kind) {
  const auto overrides = as<BWDictionary>((*as<BWDictionary>((*setup)[port]))[kind]);
  const auto updated = make<BWDictionary>();
  // Works on a copy, so the dictionary in use stays unchanged if nothing applies.
  updated->addEntriesFrom(*tuning);
  bool applied = false;
  for (const auto& [key, value] : *overrides) {
    std::string name = key;
    // A key that isn't found as it stands is tried with the prefix and a capital: "maxFaceCount"
    // becomes "kMaxFaceCount". Keys of one or two characters are not extended.
    if (!(*updated)[key] && key.size() >= 3)
      name = prefix + std::string(1, char(std::toupper(uint8_t(key[0])))) + key.substr(1);
    if (!(*updated)[name]) {
      logRepair("updatedTuningFromSetup", "Unknown tuning key encountered: %s\n", key);
    } else if (as<BWNumber>(value)) {
      // Only numbers are taken; a known key with another kind of value is passed over without a
      // log line. A number equal to the old one still counts as applied.
      updated->set(name, value);
      applied = true;
    }
  }
  return applied ? updated : nullptr;
}

}  // namespace

VLDualRedEyeRepairTuning::VLDualRedEyeRepairTuning(uint64_t tuning)
    : sessionTuning(sessionParametersForTuning(tuning)), repairTuning(repairParametersForTuning(tuning)) {}

Ref<BWDictionary> VLDualRedEyeRepairTuning::defaultSessionParameters() { return column(kSessionRows, 0); }
Ref<BWDictionary> VLDualRedEyeRepairTuning::defaultRepairParameters() { return column(kRepairRows, 0); }

Ref<BWDictionary> VLDualRedEyeRepairTuning::sessionParametersForTuning(uint64_t tuning) {
  if (tuning != 5)
    logRepair("+[VLDualRedEyeRepairTuning sessionParametersForTuning:]", "Session tuning set to %s", nameOf(tuning));
  return column(kSessionRows, tuning);
}

Ref<BWDictionary> VLDualRedEyeRepairTuning::repairParametersForTuning(uint64_t tuning) {
  constexpr const char* kMethod = "+[VLDualRedEyeRepairTuning repairParametersForTuning:]";
  if (tuning == kPassThrough)
    logRepair(kMethod, "Repair tuning passing through");
  else
    logRepair(kMethod, "Repair tuning set to %s", nameOf(tuning));
  return column(kRepairRows, tuning);
}

// A number under "Tuning" in the metadata wins over the one derived from camera model and port.
void VLDualRedEyeRepairTuning::setTuningParametersByPortType(const Ref<BWDictionary>& setup,
                                                             const Ref<BWDictionary>& metadata) {
  if (isNil()) return;
  const auto port = as<BWString>((*metadata)[VLDualRedEyeRepairMetadataKey_PortType]);
  const auto model = as<BWString>((*metadata)[VLDualRedEyeRepairMetadataKey_DeviceModelName]);
  const auto given = as<BWNumber>((*metadata)["Tuning"]);
  const uint64_t tuning = given ? uint64_t(given->integerValue()) : tuningFromCameraModel(model->str(), port->str());
  if (tuning == kPassThrough) return;
  // Starting again from the tables keeps overrides of an earlier capture from piling up.
  repairTuning = repairParametersForTuning(tuning);
  sessionTuning = sessionParametersForTuning(tuning);

  // The first setup that exists is used alone, in this order: the caller's, then the two from the
  // metadata. They are not merged, even if the chosen one holds nothing for the port.
  for (const auto& candidate :
       {setup, as<BWDictionary>((*metadata)[VLDualRedEyeRepairMetadataKey_TuningParametersByPortType]),
        as<BWDictionary>((*metadata)["RedEye"])})
    if (candidate) return updateWithCaptureSetup(candidate, port->str());
}

void VLDualRedEyeRepairTuning::updateWithCaptureSetup(const Ref<BWDictionary>& setup, std::string_view port) {
  if (isNil()) return;
  // Takes the member by reference and replaces it only when something was applied, so session and
  // repair are updated independently.
  const auto update = [&](Ref<BWDictionary>& tuning, const char* prefix, const char* kind, const char* word) {
    if (const auto updated = updatedTuningFromSetup(tuning, setup, port, prefix, kind))
      tuning = updated;
    else
      logRepair("-[VLDualRedEyeRepairTuning updateWithCaptureSetup:portType:]",
                "No CaptureSetup %s tuning for port type %s\n", word, port);
  };
  update(sessionTuning, "k", "Session", "session");
  update(repairTuning, "input", "Repair", "repair");
}
