/*
 * Each getter asks one shared template for the function table of its library and passes on the
 * pointer, or null once the error is filled in.
 */
#include "Codexa/ModuleAccess.h"

#include "Basework/Process/Module.h"

template <class Module>
static const Module* open(const char* file, const char* kind, Ref<BWError>* error) {
  std::string problem;
  // Every library exports its table under this same symbol, so a getter's file name and type must
  // belong together; the compiler can't check that.
  const auto* module = bwModuleFunctions<Module>(file, codexa::kModuleSymbol, problem);
  if (!module)
    LXImageFail(error, kLXImageErrorMissingModule,
                bwFormat("The module for %s files can't be opened: %s", kind, problem));
  return module;
}

const codexa::TIFFModule* LXGetTIFFModule(Ref<BWError>* error) {
  return open<codexa::TIFFModule>("codexa-tiff.so", "TIFF", error);
}
const codexa::HEIFModule* LXGetHEIFModule(Ref<BWError>* error) {
  return open<codexa::HEIFModule>("codexa-heif.so", "HEIF", error);
}
const codexa::EXRModule* LXGetEXRModule(Ref<BWError>* error) {
  return open<codexa::EXRModule>("codexa-exr.so", "OpenEXR", error);
}
const codexa::RAWModule* LXGetRAWModule(Ref<BWError>* error) {
  return open<codexa::RAWModule>("codexa-raw.so", "RAW", error);
}
