// Lists of repairs as metadata properties, in which they travel with a photo.
#pragma once
#include <optional>

#include "Basework/Array.h"

namespace VL::RedEye {

struct Corrections {
  Ref<BWArray> repairs;  // dictionaries of either form
  Ref<BWString> cameraModel;
};

// Leaves out repairs that their engines refuse. Nil if none is left.
Ref<BWArray> propertiesOfCorrections(const Corrections&);
// Empty if the properties hold no list. Damaged structures are left out.
std::optional<Corrections> correctionsOfProperties(const Ref<BWArray>&);

}  // namespace VL::RedEye
