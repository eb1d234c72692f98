#include "depth/tuning/tuning.h"

#include <cmath>

#include "depth/tuning/tables.h"

namespace {

const TuningValue* builtIn(std::string_view name, std::string_view key) {
  for (const TuningGroup& group : builtInGroups())
    if (group.name == name)
      for (const TuningValue& value : group.values)
        if (value.key == key) return &value;
  return nullptr;
}

float valueOf(const Ref<BWDictionary>& tuning, std::string_view group, std::string_view key,
              std::string_view builtInGroup = {}) {
  if (const auto stated = statedValue(tuning, group, key)) return stated->floatValue();
  return SDOFParameterValue(builtInGroup.empty() ? group : builtInGroup, key);
}

}  // namespace

Ref<BWObject> statedValue(const Ref<BWDictionary>& tuning, std::string_view group, std::string_view key) {
  const auto values = tuning ? as<BWDictionary>((*tuning)[group]) : nullptr;
  const auto value = values ? (*values)[key] : nullptr;
  return std::isfinite(value->floatValue()) ? value : nullptr;
}

float SDOFParameterValue(std::string_view group, std::string_view key) {
  if (const TuningValue* found = builtIn(group, key)) return found->value;
  return group == "RenderingV3" ? SDOFParameterValue("Rendering", key) : 0;
}

float SDOFBlurmapSmoothingParameterValue(std::string_view key, const Ref<BWDictionary>& tuning) {
  return valueOf(tuning, "BlurMapSmoothing", key);
}

float SDOFBlurMapRefinementValue(std::string_view key, const Ref<BWDictionary>& tuning) {
  return valueOf(tuning, "BlurMapRefinement", key);
}

float SDOFDisparityRefinementParameterValue(std::string_view key, const Ref<BWDictionary>& tuning) {
  return valueOf(tuning, "DisparityRefinement", key);
}

float SDOFDisparitySmoothingParameterValue(std::string_view key, const Ref<BWDictionary>& tuning) {
  return valueOf(tuning, "DisparitySmoothing", key);
}

float SDOFFusionValue(std::string_view key, const Ref<BWDictionary>& tuning) { return valueOf(tuning, "Fusion", key); }

float SDOFHighlightRecoveryValue(std::string_view key, const Ref<BWDictionary>& tuning) {
  return valueOf(tuning, "HighlightRecovery", key);
}

float SDOFRenderingValue(std::string_view key, const Ref<BWDictionary>& tuning) {
  return valueOf(tuning, "Rendering", key, renderingVersion(tuning) == 2 ? "RenderingV3" : "Rendering");
}

float SDOFFaceMaskValue(std::string_view key, const Ref<BWDictionary>& tuning) {
  return valueOf(tuning, "Rendering", "faces." + std::string(key));
}

float SDOFSimpleLensModelValue(std::string_view key, const Ref<BWDictionary>& tuning) {
  return valueOf(tuning, "SLM", key);
}

int renderingVersion(const Ref<BWDictionary>& tuning) {
  const auto version = tuning ? (*tuning)["Version"] : nullptr;
  return version ? version->intValue() : 1;
}

double apertureScaling(const Ref<BWDictionary>& tuning, float aperture) {
  const double standard = SDOFSimpleLensModelValue("defaultSimulatedAperture", tuning);
  return standard > 0 && aperture > 0 ? standard / aperture : 1;
}

Ref<BWDictionary> completedTuning(const Ref<BWDictionary>& tuning) {
  const int version = renderingVersion(tuning);
  if (!tuning->valueForKey("Version") || version < 1 || version > 3) return tuning;
  const auto whole = as<BWDictionary>(tuning->copy());
  for (const TuningGroup& group : version == 1 ? builtInGroups() : standardGroups()) {
    if (version < 3 && group.name == "BlurMapRefinement") continue;
    const auto values = make<BWDictionary>();
    if (const auto stated = as<BWDictionary>((*whole)[group.name])) values->addEntriesFrom(*stated);
    for (const auto& [key, value] : group.values)
      if (!statedValue(whole, group.name, key)) values->set(key, value);
    whole->set(group.name, values);
  }
  return whole;
}
