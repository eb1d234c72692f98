#pragma once
#include "Basework/Error.h"
#include "Sightline/VisionModule.h"

namespace sightline {

// The vision module, which the first call opens; also for the layers that read text and run clients' models.
const vision::Module* engines(Ref<BWError>*);

}  // namespace sightline
