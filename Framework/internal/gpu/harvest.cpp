/*
 * Records compiled programs in one folder, in one of two ways. harvest_pipeline() adds native code
 * to an archive that the process holds in memory, after tests that pass over programs not wanted
 * or already known. That archive reaches its file at once, after a delay, or when finish_harvest()
 * or the exit of the process flushes it. ArchiveLibrary() holds nothing back and writes each
 * library straight to a file. Neither records anything when the folder's path is empty.
 */
#include "gpu/harvest.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "Basework/Error.h"
#include "Basework/URL.h"
#include "Work/Events.h"
#include "core/log.h"
#include "core/queue.h"

namespace VL {
namespace {

enum Mode : int32_t { kCode = 1, kLibraries = 2 };
// When recorded code is written to its file. Any other value: when the process ends.
enum Method : int32_t { kAtOnce = 1, kAfterDelay = 2 };

// The output folder. Code from there is run later, so nobody else may write to it. Empty if there is no such folder.
std::string make_folder() {
  const char *path = VL_HARVEST_BIN_ARCHIVE_ABSOLUTE_PATH(), *name = VL_HARVEST_BIN_ARCHIVE_FOLDER_NAME();
  const std::string folder = path ? path : std::filesystem::temp_directory_path() / (name ? name : kIdentifier);
  std::error_code error;
  // create_directories() returns true only when it made the folder, so one that already exists
  // keeps its permissions and is judged by the test below.
  if (std::filesystem::create_directories(folder, error))
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all, error);
  struct stat s{};
  if (error || stat(folder.c_str(), &s) || !S_ISDIR(s.st_mode) || s.st_uid != geteuid() || s.st_mode & S_IWOTH) {
    vl_logger_render().log(BWLog::Error, "Error creating Velorin harvesting directory path: %{public}@",
                           error ? error.message() : folder + " belongs to others");
    return "";
  }
  return folder;
}
// Made on first use and never destroyed, so it can still be used while the process exits. A
// failure lasts as well: the empty string is kept.
const std::string& folder() {
  static const std::string& made = *new std::string(make_folder());
  return made;
}

bool write_index(const std::string& path, ProgramDigest digest, const std::string& programName) {
  // Streams need not set errno, so an older value could otherwise be logged as the cause.
  errno = 0;
  // The flush makes a failed write show in the stream's state before that is tested. Digest 0x2A
  // of "blur" gives the line "0x000000000000002A blur".
  if (std::ofstream file(path); file << bwFormat("0x%016llX %s\n", digest, programName) << std::flush) return true;
  vl_logger_render().log(BWLog::Error, "Failed writing descriptor fot %{public}s: %d - message: %{public}s",
                         programName, errno, strerror(errno));
  return false;
}

struct Archive {
  const Queue queue = work::Queue::create("VelorinBinaryArchive");  // the other members are only used on this queue
  Ref<BWURL> url;
  Ref<QRNBinaryArchive> code;
  bool pending = false;  // there is code that the file lacks

  Archive() {
    const std::string name = VL_ADD_PROCESS_NAME_TO_BIN_ARCHIVE()
                                 ? bwFormat("vl_archive_%s_%d.bin", program_invocation_short_name, getpid())
                                 : "vl_archive.bin";
    url = BWURL::fileURLWithPath(folder() + "/" + name);
    QRNBinaryArchiveDescriptor d;
    if (std::filesystem::exists(url->path())) d.url = url;
    Ref<BWError> error;
    code = QRNCreateSystemDefaultDevice()->newBinaryArchiveWithDescriptor(d, &error);
    if (error)
      vl_logger_render().log(BWLog::Error, "Binary archive newBinaryArchiveWithDescriptor: %{public}@ : %{public}@\n",
                             url->path(), error->localizedDescription());
    std::atexit([] { shared().flush(); });  // a process may also end within the delay
  }
  // Never destroyed, because the exit handler and a delayed flush may use it late.
  static Archive& shared() {
    static Archive& archive = *new Archive;
    return archive;
  }

  void write() {
    Ref<BWError> error;
    pending = false;
    if (code->serializeToURL(url, &error))
      vl_logger_render().log(BWLog::Info, "Serialized binary archive to %{public}@\n", url->path());
    else
      vl_logger_render().log(BWLog::Error, "Failed serializing binary archive to %{public}@ : %{public}@\n",
                             url->path(), error->localizedDescription());
  }
  void write_soon() {
    if (VL_BIN_ARCHIVE_SERIALIZATION_METHOD() == kAtOnce) return write();
    // The exchange has to come before the test of the method, so that pending is also set when the
    // code waits for the end of the process. Only the change from false to true starts a timer:
    // three programs within one delay lead to one write.
    if (!std::exchange(pending, true) && VL_BIN_ARCHIVE_SERIALIZATION_METHOD() == kAfterDelay)
      work::after(VL_BIN_ARCHIVE_SERIALIZATION_DELAY() / 1000, [this] { flush(); });
  }
  void flush() {
    queue->sync([this] {
      if (pending) write();
    });
  }
};

bool is_harvested_process() {
  const char* list = VL_HARVEST_PROCESS_NAME_LIST();
  return !list || std::string_view(list).find(program_invocation_short_name) != std::string_view::npos;
}

}  // namespace

bool harvests_libraries() { return VL_HARVEST_BIN_ARCHIVE() == kLibraries; }

// 1 and 2 are opposites, and so are 3 and 4; any other value selects every program.
bool is_harvested(const KernelOrigins& origins) {
  switch (VL_HARVEST_BIN_ARCHIVE_PROGRAM_TYPE()) {
    case 1: return origins.onlyBuiltin;
    case 2: return !origins.onlyBuiltin;
    case 3: return origins.fromHarvestList;
    case 4: return !origins.fromHarvestList;
    default: return true;
  }
}

void harvest_pipeline(const Ref<QRNFunction>& function, const QRNBinaryArchives& archives, ProgramDigest digest,
                      const std::string& programName) {
  // folder() comes last because it creates the folder, so none appears when an earlier test
  // already ends the call.
  if (VL_HARVEST_BIN_ARCHIVE() != kCode || !digest || !function || !is_harvested_process() || folder().empty()) return;
  Ref<BWError> expected;  // an error only means that the archives lack the program
  // The option rules out compiling, so success means that the given archives already have the
  // code.
  if (QRNCreateSystemDefaultDevice()->newComputePipelineStateWithDescriptor(
          {function, archives, {}}, QRNOptionFailOnBinaryArchiveMiss, nullptr, &expected))
    return;
  // Has to follow the test of folder(), as the archive builds its file's path from that on first
  // use.
  Archive& archive = Archive::shared();
  if (VL_PREVENT_HARVEST_DUPLICATE_ENTRIES()) {
    const std::string index = folder() + bwFormat("/vl_%016llX.txt", digest);
    if (std::filesystem::exists(index)) return;
    write_index(index, digest, programName);
  }
  Ref<BWError> error;
  if (!archive.code->addComputePipelineFunctionsWithDescriptor({function, {}, {}, harvestsForEveryProcessor}, &error)) {
    vl_logger_render().log(BWLog::Error,
                           "Failed addComputePipelineFunctionsWithDescriptor for binary archive: %{public}@\n",
                           error->localizedDescription());
    return;
  }
  archive.queue->sync([&] {
    vl_logger_render().log(BWLog::Info, "%{public}s program added to %{public}@\n", programName,
                           archive.url->lastPathComponent());
    archive.write_soon();
  });
}

void finish_harvest() {
  // The test of the mode keeps this from creating an archive in the other modes.
  if (VL_HARVEST_BIN_ARCHIVE() == kCode) Archive::shared().flush();
}

}  // namespace VL

void ArchiveLibrary(const Ref<QRNLibrary>& library, VL::ProgramDigest digest, const std::string& programName) {
  if (!VL::harvests_libraries() || !digest || !library || VL::folder().empty()) return;
  const std::string path = VL::folder() + bwFormat("/vl_%016llX", digest);
  // Only the text file carries the process name: digest 0x2A in a process "viewer" gives
  // "vl_000000000000002A_viewer.txt" beside "vl_000000000000002A.quarnlib". The library's file
  // name depends on the digest alone, so processes that use the same folder share it.
  const std::string process =
      VL_ADD_PROCESS_NAME_TO_BIN_ARCHIVE() ? bwFormat("_%s", program_invocation_short_name) : std::string();
  VL::write_index(path + process + ".txt", digest, programName);
  Ref<BWError> error;
  if (library->serializeToURL(BWURL::fileURLWithPath(path + ".quarnlib"), &error))
    vl_logger_render().log(BWLog::Info, "VL library serialized to : %{public}@ for %{public}s", path + ".quarnlib",
                           programName);
  else
    vl_logger_render().log(BWLog::Error, "Library serialization failed : %{public}@ ", error->localizedDescription());
}
