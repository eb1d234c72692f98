#pragma once
#include "Basework/Error.h"
#include "Sightline/VisionModule.h"

namespace sightline {

// Returns the vision module, which the first call loads. Layers that read text or run an application's
// models use it too.
const vision::Module* engines(Ref<BWError>*);

}  // namespace sightline
