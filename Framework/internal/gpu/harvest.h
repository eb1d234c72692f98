// Records compiled programs, so that they can be shipped. "VL_HARVEST_BIN_ARCHIVE" chooses the form: 1 is native code,
// in one archive for the process, 2 every library, in a file of its own.
#pragma once
#include "device/render-types.h"
#include "gpu/quarn-utilities.h"

// In mode 2, writes the library, and beside it a text file with the program's digest and name.
void ArchiveLibrary(const Ref<QRNLibrary>&, VL::ProgramDigest, const std::string& programName);

namespace VL {

bool harvests_libraries();  // whether "VL_HARVEST_BIN_ARCHIVE" is 2

// Where the kernels of a program come from. "VL_HARVEST_BIN_ARCHIVE_PROGRAM_TYPE" selects programs by that.
struct KernelOrigins {
  bool onlyBuiltin = true;
  bool fromHarvestList = false;  // whether a kernel is from a library that "VL_HARVESTING_SPECIFIC_LIBRARY_LIST" names
};
bool is_harvested(const KernelOrigins&);

inline bool harvestsForEveryProcessor = false;  // also generate code for other CPUs than this machine's
void finish_harvest();                          // writes recorded code that the archive's file lacks

// In mode 1, adds a program's code to the archive, unless the given archives have it. The file is written soon after.
void harvest_pipeline(const Ref<QRNFunction>&, const QRNBinaryArchives&, ProgramDigest, const std::string& programName);

}  // namespace VL
