/*
 * Looks up programs that were compiled ahead of time by a name made from their digest. A
 * process-wide map holds named pairs; ofAllNamed() copies them into a new KernelArchive, so later
 * changes to the map don't reach it. There find() returns a program's function with the native
 * code that came beside it, while loose() gives the code that belongs to no such library. Readers
 * share lock_ and add() takes it alone. The map has a mutex of its own, which ofAllNamed() holds
 * while add() takes lock_.
 */
#include "gpu/kernel-archive.h"

#include <algorithm>
#include <mutex>

#include "Basework/Error.h"
#include "Basework/URL.h"
#include "core/log.h"
#include "gpu/kernel-set.h"

Ref<QRNBinaryArchive> VLLoadBinaryArchive(const Ref<BWURL>& url) {
  if (!url) return nullptr;
  Ref<BWError> error;
  Ref<QRNBinaryArchive> archive = QRNCreateSystemDefaultDevice()->newBinaryArchiveWithDescriptor({url}, &error);
  if (archive && !error) return archive;
  vl_logger_api().log(BWLog::Error,
                      "%{public}s Failed loading the binary archive from %{public}@ with error: %{public}@",
                      "VLLoadBinaryArchive", url->path(), error->localizedDescription());
  return nullptr;
}

Ref<QRNLibrary> VLLoadQIRArchive(const Ref<BWURL>& url) {
  Ref<BWError> ignored;  // not every archive has a library
  return url ? QRNCreateSystemDefaultDevice()->newLibraryWithURL(url, &ignored) : nullptr;
}

// Stops at the first function whose code is missing, so the closing message means that every one
// was found. The option makes a miss an error where the device would otherwise compile.
void testBinaryArchive(const Ref<QRNLibrary>& library, const Ref<QRNBinaryArchive>& archive) {
  for (const std::string& name : library->functionNames()) {
    x_log("Trying %@", name);
    Ref<BWError> error;
    if (!QRNCreateSystemDefaultDevice()->newComputePipelineStateWithDescriptor(
            {library->newFunctionWithName(name), {archive}, {}}, QRNOptionFailOnBinaryArchiveMiss, nullptr, &error))
      return x_log("%@ -> Can't find %@ ", error->localizedDescription(), name);
  }
  x_log("Done with all functions");
}

namespace VL {

void KernelArchive::add(KernelArchivePair pair) {
  std::unique_lock guard(lock_);
  // Without a library there are no names to search, so the code goes to loose_; a pair with
  // neither part is dropped.
  if (!pair.library) {
    if (pair.binary) loose_.push_back(std::move(pair.binary));
    return;
  }
  Entry entry{std::move(pair), {}};
  // The names are read once, from the entry because `pair` has been moved from, and later searches
  // need only the set.
  for (std::string& name : entry.pair.library->functionNames()) entry.names.insert(std::move(name));
  if (VL_LOG_QIR_ARCHIVE_ACTIVITY()) {
    std::string names;
    for (const std::string& name : entry.names) names += (names.empty() ? "" : ", ") + name;
    vl_logger_render().log(BWLog::Default, "An archive loaded with these functions %{public}@", names);
  }
  entries_.push_back(std::move(entry));
}

// Digest 0x2A gives "vl_000000000000002A". Padding and capital letters must match the names in the
// libraries, as they are compared as text.
static std::string name_of(ProgramDigest digest) { return bwFormat("vl_%016llX", digest); }

bool KernelArchive::contains(ProgramDigest digest) const {
  std::shared_lock guard(lock_);
  return std::any_of(entries_.begin(), entries_.end(),
                     [&, key = name_of(digest)](const Entry& e) { return e.names.contains(key); });
}

KernelArchive::Found KernelArchive::find(ProgramDigest digest, const std::string& programName) const {
  std::shared_lock guard(lock_);
  // Returns before the messages below: with no library to search, nothing is logged as a miss.
  if (entries_.empty()) return {};
  const std::string key = name_of(digest);
  Found found;
  for (size_t i = 0; i < entries_.size(); ++i) {
    // The first entry with the name ends the search, so an archive added earlier wins over a later
    // one.
    if (!entries_[i].names.contains(key)) continue;
    found.function = entries_[i].pair.library->newFunctionWithName(key);
    if (entries_[i].pair.binary) found.archives = {entries_[i].pair.binary};
    if (VL_LOG_QIR_ARCHIVE_ACTIVITY())
      vl_logger_render().log(BWLog::Default, "Found function %{public}@ for %{public}s in the archive %d/%zu", key,
                             programName, i, entries_.size());
    break;
  }
  if (!found.function && VL_LOG_QIR_ARCHIVE_MISS())
    vl_logger_render().log(BWLog::Default, "Failed to find function %{public}@ in any qir archive", key);
  if (!found.function && VL_LOG_QIR_ARCHIVE_ACTIVITY())
    vl_logger_render().log(BWLog::Default, "Failed to find function %{public}@ for %{public}s in any qir archive", key,
                           programName);
  return found;
}

// Code of common programs that is installed with the library. The file is opened when the first program is created.
static const Ref<QRNBinaryArchive>& common_programs() {
  static const Ref<QRNBinaryArchive>& archive = *new Ref<QRNBinaryArchive>([]() -> Ref<QRNBinaryArchive> {
    constexpr int32_t kWithNativeCode = 2;
    const bool wanted = VL_USE_ARCHIVED_KERNELS() == kWithNativeCode && !VL_DISABLE_LOADING_ARCHIVES();
    const Ref<BWURL> url = wanted ? internalLibraryURL("common_archive_bin") : nullptr;
    Ref<BWError> error;
    auto made = url ? QRNCreateSystemDefaultDevice()->newBinaryArchiveWithDescriptor({url, true}, &error) : nullptr;
    // If this throws, the static stays unset and the next call tries again; a nil result is kept
    // for good.
    throwIfOutOfResources(error);
    return made;
  }());
  return archive;
}

QRNBinaryArchives KernelArchive::loose() const {
  std::shared_lock guard(lock_);
  // A copy, so a later add() doesn't change the caller's list. Code that came with a library is
  // left out, as find() returns that.
  QRNBinaryArchives all = loose_;
  if (common_programs()) all.push_back(common_programs());
  return all;
}

namespace {
struct Named {
  std::mutex lock;
  std::map<std::string, KernelArchivePair> pairs;
};
Named& all() {
  static Named& named = *new Named;
  return named;
}
}  // namespace

void KernelArchive::setNamed(const std::string& name, KernelArchivePair pair) {
  std::lock_guard guard(all().lock);
  all().pairs[name] = std::move(pair);
}
void KernelArchive::removeNamed(const std::string& name) {
  std::lock_guard guard(all().lock);
  all().pairs.erase(name);
}
void KernelArchive::clearNamed() {
  std::lock_guard guard(all().lock);
  all().pairs.clear();
}
KernelArchivePair KernelArchive::named(const std::string& name) {
  std::lock_guard guard(all().lock);
  const auto found = all().pairs.find(name);
  return found == all().pairs.end() ? KernelArchivePair() : found->second;
}
std::shared_ptr<KernelArchive> KernelArchive::ofAllNamed(uint32_t contextIndex) {
  auto archive = std::make_shared<KernelArchive>();
  // At zero the named archives are not used; the result is then empty, not null.
  if (!VL_USE_ARCHIVED_KERNELS()) return archive;
  std::lock_guard guard(all().lock);
  // The map goes through the names in sorted order, so if "a" and "b" both have a program, find()
  // takes that of "a".
  for (auto& [name, pair] : all().pairs) {
    vl_logger_render().log(BWLog::Info, "Context[%d] uses %{public}@ archive", contextIndex, name);
    archive->add(pair);
  }
  return archive;
}

}  // namespace VL
