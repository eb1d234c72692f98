/*
 * Finds filter bundles on disk, loads their code and keeps a list of which class came from which
 * bundle. filterClassNamed() asks the runtime first and turns to the bundles only for a name that
 * it doesn't know. The first use of systemFilters() fills the list, which then stays as it is.
 * Bundles are taken in a fixed order, and where names clash, the earlier one wins.
 */
#include "Velorin/filter/system-filters.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <set>

#include "Basework/Array.h"
#include "Basework/Process/Module.h"
#include "Velorin/VLFilter.h"
#include "core/complaints.h"
#include "core/signpost.h"

namespace fs = std::filesystem;

static constexpr const char* kFolder = "/System/Library/Velorin";
static constexpr const char* kOwnFolder = "Filters";  // a folder beside the library's modules

// A folder that can't be read gives an empty list without a complaint. Directories are listed in
// no particular order, so without the sorting, chance would decide which of two clashing bundles
// is used.
static std::vector<std::string> bundlesIn(const std::string& folder) {
  std::vector<std::string> paths;
  std::error_code error;
  for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error))
    if (at->path().extension() == ".vlfilter" && !at->path().filename().string().starts_with('.'))
      paths.push_back(at->path());
  std::ranges::sort(paths);
  return paths;
}

static bool isKnown(const std::vector<SystemFilter>& filters, std::string_view name) {
  return std::ranges::any_of(filters, [&](const auto& f) { return f.name == name; });
}

// A failure is only logged; load() goes on and reports each class that is still missing.
static void loadCode(BWBundle& bundle) {
  const VL::Signpost interval(vl_signpost_log_filter(), 1, "BundleLoad");
  if (Ref<BWError> error; !bundle.load(&error))
    complainOfFilter("The executable for the bundle at %s failed to load: %s", bundle.executablePath(),
                     error->localizedDescription());
}

static void load(const std::string& path, std::vector<SystemFilter>& filters) {
  const VL::Signpost interval(vl_signpost_log_filter(), 1, "LoadFilter", "%s", path);
  const auto bundle = BWBundle::bundleWithPath(path);
  const auto list = as<BWArray>((*bundle->infoDictionary())["VLFilterList"]);
  bool clash = false;
  // This has to come before the code is loaded, since afterwards the bundle's own classes would be
  // found by name too. One clash rejects the whole bundle, but all clashing names are logged.
  for (const auto& name : *list)
    if (isKnown(filters, name->description()) || BWClass::named(name->description())) {
      complainOfFilter("The filter '%@' in %@ has already been registered so this bundle will be ignored.", name, path);
      clash = true;
    }
  if (clash || !list->count()) return;

  loadCode(*bundle);
  for (const auto& name : *list) {
    const BWClass* c = BWClass::named(name->description());
    // Names of earlier bundles were ruled out above, so this catches a name that the list has
    // twice.
    if (isKnown(filters, name->description()))
      complainOfFilter("The filter '%@' in the bundle at %@ has already been registered.", name, path);
    else if (!c)
      complainOfFilter("The filter '%@' is not implemented in the bundle at %@.", name, path);
    else if (!c->isSubclassOf(VLFilter::class_))
      complainOfFilter(
          "The filter '%@' in the bundle at %@ is not a subclass of VLFilter so it will not be registered.", name,
          path);
    else
      filters.push_back({name->description(), bundle});
  }
}

std::vector<SystemFilter> loadFilterBundles(const std::vector<std::string>& folders) {
  const VL::Signpost interval(vl_signpost_log_filter(), 1, "LoadMoreFilters");
  std::vector<SystemFilter> filters;
  std::set<std::string> seen;
  for (const auto& folder : folders)
    for (const auto& path : bundlesIn(folder)) {
      // Only the last part of the path counts, so a bundle in a later folder can't stand in for
      // one of the same name, even if that one was rejected.
      if (seen.insert(fs::path(path).filename()).second)
        load(path, filters);
      else
        complainOfFilter("A filter bundle with the same name has already been registered so %@ will be ignored.", path);
    }
  return filters;
}

const std::vector<SystemFilter>& systemFilters() {
  // The vector is never freed, so references to it stay valid until the process ends. Code that
  // runs while a bundle loads mustn't call this function, because re-entering the initialisation
  // of a static is undefined.
  static const auto& filters = *new std::vector<SystemFilter>([] {
    const char* setting = std::getenv("VL_FILTERS_DIR");
    return setting && std::string_view(setting) == "0" ? std::vector<SystemFilter>()
                                                       : loadFilterBundles({kFolder, bwProductFile(kOwnFolder)});
  }());
  return filters;
}

Ref<BWBundle> systemFilterBundle(std::string_view className) {
  for (const auto& f : systemFilters())
    if (f.name == className) return f.bundle;
  return nullptr;
}

const BWClass* filterClassNamed(std::string_view name) {
  const BWClass* c = BWClass::named(name);
  // The first call of systemFilterBundle() loads the bundles.
  if (!c && systemFilterBundle(name)) c = BWClass::named(name);
  return c && c->isSubclassOf(VLFilter::class_) ? c : nullptr;
}
