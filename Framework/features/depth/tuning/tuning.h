// A tuning holds the numbers that a portrait is rendered with: a dictionary of groups, each from key to number, and a
// "Version". What it lacks comes from built-in tables, and what those lack is 0. A number that isn't finite counts as
// missing. Tunings come from files, so counts are read with `countOf`.
#pragma once
#include <string_view>

#include "Basework/Dictionary.h"

// Reads only the built-in table. "RenderingV3" falls back on "Rendering".
float SDOFParameterValue(std::string_view group, std::string_view key);

// Each function reads the group after which it is named. The tuning may be nil.
float SDOFBlurmapSmoothingParameterValue(std::string_view key, const Ref<BWDictionary>& tuning);
float SDOFBlurMapRefinementValue(std::string_view key, const Ref<BWDictionary>& tuning);
float SDOFDisparityRefinementParameterValue(std::string_view key, const Ref<BWDictionary>& tuning);
float SDOFDisparitySmoothingParameterValue(std::string_view key, const Ref<BWDictionary>& tuning);
float SDOFFusionValue(std::string_view key, const Ref<BWDictionary>& tuning);
float SDOFHighlightRecoveryValue(std::string_view key, const Ref<BWDictionary>& tuning);
// Rendering version 2 has its own table of defaults.
float SDOFRenderingValue(std::string_view key, const Ref<BWDictionary>& tuning);
// Reads "faces.<key>" of "Rendering"
float SDOFFaceMaskValue(std::string_view key, const Ref<BWDictionary>& tuning);
float SDOFSimpleLensModelValue(std::string_view key, const Ref<BWDictionary>& tuning);  // reads the group "SLM"

// The value in the tuning itself; nil if it has none.
Ref<BWObject> statedValue(const Ref<BWDictionary>& tuning, std::string_view group, std::string_view key);

// The version selects the chain of filters. It is 1 if the tuning doesn't say.
int renderingVersion(const Ref<BWDictionary>& tuning);

// The amount of blur at an f-number, relative to the blur at the tuning's "defaultSimulatedAperture". 1 unless both
// f-numbers are above 0.
double apertureScaling(const Ref<BWDictionary>& tuning, float aperture);

// A copy of a tuning that states version 1, 2 or 3, with every value of that version: the standard one where it was
// silent. Other tunings come back as they are. completedTuning({{"Version", 3}}) is the standard tuning.
Ref<BWDictionary> completedTuning(const Ref<BWDictionary>& tuning);

// Upper limits for what tunings and calibrations ask for.
inline constexpr int kMostRings = 16, kMostSmoothingPasses = 32, kMostRadius = 64, kMostRounds = 256,
                     kMostSamples = 256, kMostReferenceSize = 16384;
// The integer part, limited to the range from 0 to `most`.
inline int countOf(double value, int most) { return value >= most ? most : value > 0 ? static_cast<int>(value) : 0; }
