// Lists of repairs as metadata properties, in which they travel with a photo.
#pragma once
#include <optional>

#include "Basework/Array.h"

namespace VL::RedEye {

struct Corrections {
  Ref<BWArray> repairs;  // dictionaries of either form
  Ref<BWString> cameraModel;
};

// Of the repairs that their engines accept; nil when there are none.
Ref<BWArray> propertiesOfCorrections(const Corrections&);
// Nothing when the properties hold no list. Damaged structures are left out of it.
std::optional<Corrections> correctionsOfProperties(const Ref<BWArray>&);

}  // namespace VL::RedEye
