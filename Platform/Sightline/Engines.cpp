/*
 * Opens the vision module through one static singleton, hands it this side's parallel loops before
 * a caller can use it, and reports a failure both in the log and through the caller's error.
 */
#include "Sightline/Engines.h"

#include "Basework/Log.h"
#include "Basework/Process/LeakedSingleton.h"
#include "Basework/Process/Module.h"
#include "Sightline/Request.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

const vision::Module* sightline::engines(Ref<BWError>* error) {
  static BWLeakedSingleton<const vision::Module> singleton;
  std::string problem;
  const auto open = [&]() -> const vision::Module* {
    const auto* module =
        static_cast<const vision::Module*>(bwOpenModule("sightline-vision.so", vision::kModuleSymbol, problem));
    if (!module) problem = "The vision module can't be opened: " + problem;
    // Captures nothing, so it can be passed as a plain function pointer; the state of a loop's
    // body travels in f.
    const auto forEach = [](size_t count, void (*call)(const void* f, size_t i), const void* f) {
      work::forEach(count, count, call, f);
    };
    if (module) module->setLoops(work::processorCount(), forEach);
    return module;
  };
  const vision::Module* found =
      singleton.get(open, [&] { BWLog("org.velorin", "vision").log(BWLog::Error, "%s", problem); });
  if (!found) BWError::fill(error, kOQErrorDomain, kOQErrorMissingModule, problem);
  return found;
}
