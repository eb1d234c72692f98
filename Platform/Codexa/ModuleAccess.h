// The modules, opened on first need. Null with an error when one is missing. Internal to Codexa.
#pragma once
#include "Codexa/FileError.h"
#include "Codexa/Modules.h"
#include "Codexa/RAW/RAWModule.h"

const codexa::TIFFModule* LXGetTIFFModule(Ref<BWError>*);
const codexa::HEIFModule* LXGetHEIFModule(Ref<BWError>*);
const codexa::EXRModule* LXGetEXRModule(Ref<BWError>*);
const codexa::RAWModule* LXGetRAWModule(Ref<BWError>*);
