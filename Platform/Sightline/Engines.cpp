#include "Sightline/Engines.h"

#include "Basework/Module.h"
#include "Sightline/Request.h"

const vision::Module* sightline::engines(Ref<BWError>* error) {
  static auto& problem = *new std::string;
  static const auto* const found =
      static_cast<const vision::Module*>(bwOpenModule("sightline-vision.so", vision::kModuleSymbol, problem));
  if (!found)
    BWError::set(error, kOQErrorDomain, kOQErrorMissingModule, "The vision module can't be opened: " + problem);
  return found;
}
