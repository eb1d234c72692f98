// Objects of the classes that VLPortraitBundle.h describes, by name. Nil when one refuses to be made.
#pragma once
#include "Velorin/VLPortraitBundle.h"

inline constexpr float kBundleMaxBlur = 0.03f;  // relative to the width

Ref<VLPortraitMetadata> portraitMetadata();
Ref<VLPortraitValues> portraitValues(std::string_view className, const Ref<BWDictionary>&);
Ref<VLPortraitRenderer> portraitRenderer(std::string_view className);
