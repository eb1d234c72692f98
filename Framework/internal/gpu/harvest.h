// Records what was compiled, so that it can be shipped. "VL_HARVEST_BIN_ARCHIVE" says what: 1 native code, in one
// archive for the process; 2 every library, in a file of its own.
#pragma once
#include "device/render-types.h"
#include "gpu/quarn-utilities.h"

// In mode 2 writes the library beside a line that names its program.
void ArchiveLibrary(const Ref<QRNLibrary>&, VL::ProgramDigest, const std::string& programName);

namespace VL {

bool harvests_libraries();  // mode 2

// Where the kernels of a program come from. "VL_HARVEST_BIN_ARCHIVE_PROGRAM_TYPE" chooses programs by that.
struct KernelOrigins {
  bool onlyBuiltin = true;
  bool fromHarvestList = false;  // one is from a library that "VL_HARVESTING_SPECIFIC_LIBRARY_LIST" names
};
bool is_harvested(const KernelOrigins&);

inline bool harvestsForEveryProcessor = false;  // not only for the one at hand
void finish_harvest();                          // writes what the archive's file lacks

// In mode 1 adds a program's code to the archive, which is written soon after; unless the given archives have it.
void harvest_pipeline(const Ref<QRNFunction>&, const QRNBinaryArchives&, ProgramDigest, const std::string& programName);

}  // namespace VL
