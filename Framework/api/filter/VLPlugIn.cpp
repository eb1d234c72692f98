#include "Velorin/VLPlugIn.h"

#include <filesystem>
#include <set>

#include "Basework/Formats/IgnoringCase.h"
#include "Basework/Process/Module.h"
#include "Basework/Process/UserDefaults.h"
#include "Basework/PropertyList.h"
#include "Velorin/VLFilter.h"
#include "Velorin/filter/kernel-file-filter.h"
#include "core/complaints.h"

BW_CLASS_IMPLEMENT(VLPlugInRegistration, BWObject)

namespace fs = std::filesystem;

namespace {

enum Allowed : uint32_t { kCode = 1, kKernelFiles = 2 };

// A loaded bundle. It is never unloaded, as it makes the filters that it has registered.
struct PlugIn {
  Ref<BWBundle> bundle;
  uint32_t allowed;
  Ref<BWError> whyNoCode = nullptr;  // why the bundle's code can't be loaded, if it may have code

  bool refuse(const std::string& why) const {
    complainOfFilter("Unable to load plug-in \"%@\": %@", bundle->bundlePath(), why);
    return false;
  }

  // Loads the bundle's code. Returns false if that refuses to be used. If it can't be loaded, only its own filters are
  // missing.
  bool loadCode() {
    Ref<BWError> error;
    if (!bundle->load(&error)) {
      allowed &= ~kCode;
      refuse(error->description());
      return allowed;
    }
    const BWClass* c = bundle->principalClass();
    if (!c || !c->isSubclassOf(VLPlugInRegistration::class_) || !c->create)
      return refuse("its Info.plist names no VLPlugInRegistration of its code as BWPrincipalClass.");
    static auto& loaders = *new std::vector<Ref<BWObject>>;  // kept as long as the code, which is never unloaded
    loaders.push_back(Ref<BWObject>::adopt(c->create()));
    return as<VLPlugInRegistration>(loaders.back())->load(bundle) || refuse("its principal class declines.");
  }

  // Returns a function that makes the filter. Empty when the bundle can't make it.
  VLFilter::Constructor constructorOf(const Ref<BWDictionary>& description, std::string_view name) const {
    if (const auto kernelFile = as<BWString>((*description)[kVLKernelFile]); kernelFile && allowed & kKernelFiles)
      return [description, kernelFile, bundle = bundle](std::string_view) {
        return kernelFileFilter(description, *kernelFile, bundle);
      };
    const BWClass* c = bundle->classNamed(name);
    if (!c || !c->isSubclassOf(VLFilter::class_) || !c->create) return nullptr;
    return [c](std::string_view) { return Ref<VLFilter>::adopt(static_cast<VLFilter*>(c->create())); };
  }

  void registerFilter(const Ref<BWDictionary>& description) const {
    const auto name = as<BWString>((*description)[kVLFilterClass]);
    const bool fromKernelFile = as<BWString>((*description)[kVLKernelFile]) && allowed & kKernelFiles;
    if (!name) return complainOfFilter("A filter of plug-in \"%@\" has no %s.", bundle->bundlePath(), kVLFilterClass);
    if (!fromKernelFile && whyNoCode)
      return complainOfFilter("The filter '%@' needs code: %@", name, whyNoCode->localizedDescription());
    if (!fromKernelFile && !(allowed & kCode)) return;
    // If the bundle can't make the filter, an existing filter of that name stays. Two plug-ins that have a class of the
    // same name, outside an unnamed namespace, share the record of the first one.
    auto constructor = constructorOf(description, *name);
    if (!constructor)
      return complainOfFilter("The filter '%@' is not implemented in the bundle at %@.", name, bundle->bundlePath());
    auto attributes = as<BWDictionary>((*description)[kVLFilterAttributes]->copy());
    if (!attributes) attributes = make<BWDictionary>();
    const auto text = [&](const char* key) { return as<BWString>((*attributes)[key])->str(); };
    const auto localized = [&](const std::string& s) { return bundle->localizedString(s, s, "Description"); };

    if (const std::string page = text(kVLAttributeReferenceDocumentation); !page.empty()) {
      std::string path = bundle->pathForResource(page, "html");
      if (path.empty()) path = bundle->pathForResource(fs::path(page).stem().string(), "html");
      if (path.empty())
        complainOfFilter("Unable to find filter reference documentation \"%@\".", page);
      else
        attributes->set(kVLAttributeReferenceDocumentation, BWURL::fileURLWithPath(path));
    }
    if (text(kVLAttributeFilterName).empty()) attributes->set(kVLAttributeFilterName, name);
    const std::string shown = text(kVLAttributeFilterDisplayName);
    attributes->set(kVLAttributeFilterDisplayName, localized(shown.empty() ? text(kVLAttributeFilterName) : shown));
    attributes->set(kVLAttributeDescription, localized(text(kVLAttributeDescription)));
    VLFilter::registerFilterName(*name, std::move(constructor), attributes);
  }

  // Returns the descriptions of the bundle's filters. Nil when they are missing or damaged.
  Ref<BWDictionary> filterList() const {
    const std::string file = bundle->pathForResource(kDescriptionPlist, "plist");
    Ref<BWError> error;
    const auto data = file.empty() ? nullptr : BWData::withContentsOfFile(file, BWData::Reading::Copied, &error);
    const auto description = data ? as<BWDictionary>(bwPropertyListFromData(*data, &error)) : nullptr;
    const auto list = as<BWDictionary>((*description)[kVLPlugInFilterList]);
    if (!list)
      refuse(error ? error->localizedDescription()
                   : bwFormat("it has no %s.plist with a %s.", kDescriptionPlist, kVLPlugInFilterList));
    return list;
  }
};

bool isPlugIn(const fs::path& path) { return bwEqualIgnoringCase(path.extension().native(), ".plugin"); }

void load(fs::path path, uint32_t allowed) {
  if (!path.has_filename()) path = path.parent_path();  // the path ends in a slash
  static auto& known = *new std::set<std::string>;
  std::error_code missing;
  const std::string identity = fs::canonical(path, missing);
  if (missing) return complainOfFilter("Unable to read \"%@\": %@", path.string(), missing.message());
  if (known.contains(identity)) return;
  if (!isPlugIn(path))
    return complainOfFilter("Filtlet \"%@\" has an unexpected file extension. Not loading.", path.string());
  PlugIn plugIn{BWBundle::bundleWithPath(identity), allowed};
  if (!plugIn.bundle) return complainOfFilter("Failed to load filtlet \"%@\".", path.string());
  if (allowed & kCode && !plugIn.bundle->preflight(&plugIn.whyNoCode)) {
    plugIn.allowed &= ~kCode;
    if (!plugIn.allowed) {
      complainOfFilter("Unable to preflight \"%@\": %@", path.string(), plugIn.whyNoCode);
      return complainOfFilter("Failed to load filtlet \"%@\".", path.string());
    }
  }
  known.insert(identity);
  if (plugIn.allowed & kCode && !plugIn.loadCode()) return;

  const auto filters = plugIn.filterList();
  for (const auto& [name, filter] : *filters) plugIn.registerFilter(as<BWDictionary>(filter));
}

// Bundles are not looked into, and links not followed. A folder that can't be read keeps no other from being searched.
void loadFolder(const fs::path& folder, uint32_t allowed) {
  std::error_code error, ignored;
  for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
    const fs::path& path = at->path();
    if (path.filename().string().starts_with('.') || path.extension() == ".vlfilter") continue;
    try {
      load(path, allowed);
    } catch (const std::exception& e) {
      complainOfFilter("Loading filtlet at \"%@\" caused an exception to be thrown: %@", path.string(), e.what());
    }
    if (!isPlugIn(path) && fs::is_directory(at->symlink_status(ignored))) loadFolder(path, allowed);
  }
  if (error && fs::exists(folder, ignored))
    complainOfFilter("Unable to read \"%@\": %@", folder.string(), error.message());
}

void loadAll(uint32_t allowed) {
  for (const std::string& data : {bwUserFolder("XDG_DATA_HOME", ".local/share"), std::string("/usr/local/share")})
    if (!data.empty()) loadFolder(fs::path(data) / "Graphics/Filtlets", allowed);
  loadFolder(bwProductFile("Filtlets"), allowed);
}

void loadOne(const Ref<BWURL>& url, uint32_t allowed) {
  if (!url->isFileURL()) return complainOfFilter("Failed to load filtlet \"%@\".", url);
  load(url->path(), allowed);
}

}  // namespace

void VLPlugIn::loadAllPlugIns() { loadAll(kCode | kKernelFiles); }
void VLPlugIn::loadNonExecutablePlugIns() { loadAll(kKernelFiles); }
void VLPlugIn::loadPlugInAllowExecutableCode(const Ref<BWURL>& url, bool allow) {
  loadOne(url, allow ? kCode | kKernelFiles : uint32_t{kKernelFiles});
}
void VLPlugIn::loadPlugInAllowNonExecutable(const Ref<BWURL>& url, bool allow) {
  loadOne(url, allow ? kCode | kKernelFiles : uint32_t{kCode});
}
