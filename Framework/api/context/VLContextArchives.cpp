// Archives of programs that were compiled ahead of time: files are loaded under names, and contexts use them.
#include <filesystem>

#include "Velorin/VLContext.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "Velorin/filter/system-filters.h"
#include "core/log.h"
#include "core/settings.h"
#include "gpu/kernel-archive.h"
#include "gpu/kernel-set.h"
#include "gpu/quarn-context.h"

using VL::KernelArchive;

// Archives must be in use, and loading them must not be switched off, in general or for this name.
// The name is looked up as a part of the setting's text, so a setting of "PortraitFull" refuses
// "Portrait" as well.
static bool mayLoad(std::string_view name) {
  const char* refused = VL_DISABLE_LOADING_ARCHIVES_BY_NAME();
  return VL_USE_ARCHIVED_KERNELS() && !VL_DISABLE_LOADING_ARCHIVES() &&
         !(refused && std::string_view(refused).find(name) != name.npos);
}

static Ref<QRNBinaryArchive> binaryArchive(const Ref<BWURL>& url) {
  // The setting must be exactly 2 for native code to be loaded. With another value that mayLoad()
  // lets through, this gives nil, and the loaders report a failure.
  constexpr int32_t kWithNativeCode = 2;
  return VL_USE_ARCHIVED_KERNELS() == kWithNativeCode ? VLLoadBinaryArchive(url) : nullptr;
}

// Drops the folder and the last extension: "/a/Portrait_bin.quarnlib" gives "Portrait_bin".
static std::string nameOf(const Ref<BWURL>& url) { return std::filesystem::path(url->path()).stem(); }

// Loads a library of functions and the archive with their native code, without which it is useless. `folder` is for the
// log, and empty for the library's own files.
static bool loadPair(const char* method, const std::string& name, const Ref<BWURL>& library, const Ref<BWURL>& binary,
                     const std::string& folder) {
  // A name that is taken counts as success, and the files aren't looked at. To load other files
  // under it, purgeArchive() has to come first.
  if (KernelArchive::named(name)) return true;
  // Tries both files even if the first one fails, since the native code is accepted without the
  // library. The messages below tell the cases apart.
  const VL::KernelArchivePair pair{VLLoadQIRArchive(library), binaryArchive(binary)};
  if (!pair.binary) {
    const std::string from = folder.empty() ? "" : " from " + folder;
    vl_logger_api().log(BWLog::Error,
                        pair.library ? "%{public}s Failed loading %{public}@ binary archive%s, Only QIR loaded"
                                     : "%{public}s Failed loading %{public}@ QIR and binary archive%s",
                        method, name, from);
    return false;
  }
  vl_logger_api().log(BWLog::Info, "%{public}s Loaded %{public}@ Velorin %s binary archive%s", method, name,
                      pair.library ? "QIR and" : "stitched libraries", folder.empty() ? "" : " from url " + folder);
  // Registered last, so that a failed load leaves no entry that would pass for a loaded archive
  // the next time.
  KernelArchive::setNamed(name, pair);
  return true;
}

// Loads native code alone and registers it without a library. The name comes from the file, so of
// two files with the same name in different folders, the second isn't read while the first is
// registered.
bool VLContext::loadArchiveWithURL(const Ref<BWURL>& url) {
  constexpr const char* kMethod = "loadArchiveWithURL";
  const std::string name = nameOf(url);
  if (!mayLoad(name)) return false;
  if (KernelArchive::named(name)) return true;
  const Ref<QRNBinaryArchive> binary = binaryArchive(url);
  if (!binary) {
    vl_logger_api().log(BWLog::Error, "%{public}s Failed loading binary archive from %{public}@", kMethod, url->path());
    return false;
  }
  vl_logger_api().log(BWLog::Info, "%{public}s Loaded Velorin stitched libraries binary archive from url %{public}@",
                      kMethod, url->path());
  KernelArchive::setNamed(name, {nullptr, binary});
  return true;
}

// For "Portrait", it looks in the folder for Portrait.quarnlib, the functions, and
// Portrait_bin.quarnlib, the native code; only the second is indispensable.
bool VLContext::loadArchiveWithName(const std::string& name, const Ref<BWURL>& folder) {
  constexpr const char* kMethod = "loadArchiveWithName";
  if (!mayLoad(name)) return false;
  if (!folder) {
    vl_logger_api().log(BWLog::Error, "%{public}s No %{public}@ QIR or binary archive found in %{public}@", kMethod,
                        name, "(null)");
    return false;
  }
  return loadPair(kMethod, name, folder->URLByAppendingPathComponent(name + ".quarnlib"),
                  folder->URLByAppendingPathComponent(name + "_bin.quarnlib"), folder->path());
}

// Returns the folder in which the bundle of the portrait lighting filters has the archives for portraits; empty if it
// has none.
static std::string folderInLightingBundle(const std::string& name) {
  if (name != kVLPortraitFilterV2ProxySizeBinaryArchive && name != kVLPortraitFilterV2FullSizeBinaryArchive) return "";
  const std::string file = systemFilterBundle("VLPortraitEffectLightV2")->pathForResource(name + "_bin", "quarnlib");
  // An empty path has an empty parent, so if the bundle lacks the file, loadArchive() goes on to
  // the library's own files.
  return std::filesystem::path(file).parent_path();
}

// Tries the lighting bundle first, for the two portrait names that it may hold, and otherwise the
// library's own files. Once the bundle has the file, its result is final, and the own files aren't
// tried.
bool VLContext::loadArchive(const std::string& name) {
  constexpr const char* kMethod = "loadArchive";
  if (!mayLoad(name)) return false;
  if (const std::string folder = folderInLightingBundle(name); !folder.empty()) {
    vl_logger_api().log(BWLog::Info, "%{public}s Loading %@ from Lumaface bundle at: %@", kMethod, name, folder);
    return loadArchiveWithName(name, BWURL::fileURLWithPath(folder));
  }
  const Ref<BWURL> library = internalLibraryURL(name), binary = internalLibraryURL(name + "_bin");
  // One file is enough to try: loadPair() logs what is lacking, and still fails without the native
  // code.
  if (library || binary) return loadPair(kMethod, name, library, binary, "");
  vl_logger_api().log(BWLog::Error, "%{public}s No %{public}@ QIR or binary archive found", kMethod, name);
  return false;
}

// Takes the name out of the shared table. The names that contexts were given by add_archive()
// aren't touched here.
void VLContext::purgeArchive(const std::string& name) { KernelArchive::removeNamed(name); }
void VLContext::clearArchives() { KernelArchive::clearNamed(); }

// Tests the backend before it calls `load`, so that nothing is loaded for a context that can't use
// it. The context receives just the name, and only after a successful load.
template <class Load>
static bool add(const Ref<VL::Context>& context, const std::string& name, Load load) {
  auto* gpu = object_cast<VL::QuarnContext>(context.get());
  if (!gpu || !load()) return false;
  gpu->add_archive(name);
  return true;
}
bool VLContext::addArchiveWithURL(const Ref<BWURL>& url) {
  // nameOf() is also what loadArchiveWithURL() registers the archive under, so the context gets a
  // name that can be found.
  return add(context_, nameOf(url), [&] { return loadArchiveWithURL(url); });
}
bool VLContext::addArchiveWithName(const std::string& name, const Ref<BWURL>& folder) {
  return add(context_, name, [&] { return loadArchiveWithName(name, folder); });
}
bool VLContext::addArchive(const std::string& name) {
  return add(context_, name, [&] { return loadArchive(name); });
}

// Loads the two files directly, past mayLoad() and the table of names, and registers nothing.
// Unlike loadArchive(), it needs both of them; if one exists but can't be loaded, the test is
// skipped.
void VLContext::testArchive(const std::string& name) {
  const Ref<BWURL> libraryURL = internalLibraryURL(name), binaryURL = internalLibraryURL(name + "_bin");
  if (!libraryURL || !binaryURL) return x_log("Failed to load %@.quarnlib for prewarming", name);
  const Ref<QRNLibrary> library = VLLoadQIRArchive(libraryURL);
  if (const Ref<QRNBinaryArchive> binary = VLLoadBinaryArchive(binaryURL); library && binary)
    testBinaryArchive(library, binary);
}
