#pragma once
#include "Basework/LibraryUse.h"

using OpenCVUse = BWLibraryUse<class OpenCV>;
