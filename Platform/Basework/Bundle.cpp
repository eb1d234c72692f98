/*
 * Finds resources, translated texts, a shared library and its classes in a folder.
 * bundleWithPath() resolves the folder and reads its description once, and the other methods build
 * on these two. Texts go through strings() to pathForResource(), which tries the user's languages
 * in order. For code, load() comes first; classNamed() then searches the process-wide list of
 * classes and accepts only those that lie in this bundle's library.
 */
#include "Basework/Bundle.h"

#include <dlfcn.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "Basework/PropertyList.h"

BW_CLASS_IMPLEMENT(BWBundle, BWObject)

namespace fs = std::filesystem;

static Ref<BWDictionary> dictionaryAt(const std::string& path) {
  Ref<BWError> ignored;  // few bundles have all of these files, so errors aren't logged
  const auto data = path.empty() ? nullptr : BWData::withContentsOfFile(path, BWData::Reading::Copied, &ignored);
  return data ? as<BWDictionary>(bwPropertyListFromData(*data)) : nullptr;
}

// The user's languages, the preferred one first. "de_AT" is followed by "de". English is the last one, since every
// text exists in it.
static std::vector<std::string> languages() {
  std::vector<std::string> out;
  const char* setting = nullptr;
  // The first variable that is set and not empty decides alone; the later ones aren't merged in.
  for (const char* name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"})
    if (!setting || !*setting) setting = std::getenv(name);
  std::string_view rest = setting ? setting : "";
  // "de_AT.UTF-8:fr" gives de_AT, de, fr, en. "en_US:de" ends after en_US and en, because nothing
  // behind English could be reached.
  while (!rest.empty() && (out.empty() || out.back() != "en")) {
    const std::string_view one = rest.substr(0, rest.find(':'));
    // The last language has no colon after it, so the length is limited to what is left.
    rest.remove_prefix(std::min(one.size() + 1, rest.size()));
    const std::string_view locale = one.substr(0, one.find_first_of(".@"));
    out.emplace_back(locale);
    if (const size_t country = locale.find('_'); country != locale.npos) out.emplace_back(locale.substr(0, country));
  }
  if (out.empty() || out.back() != "en") out.emplace_back("en");
  return out;
}

Ref<BWBundle> BWBundle::bundleWithPath(std::string_view path) {
  std::error_code error;
  const fs::path folder = fs::canonical(path, error);
  if (error || !fs::is_directory(folder, error)) return nullptr;
  auto bundle = make<BWBundle>();
  bundle->path_ = folder;
  bundle->info_ = dictionaryAt(folder / "Info.plist");
  if (!bundle->info_) bundle->info_ = make<BWDictionary>();
  return bundle;
}

std::string BWBundle::bundleIdentifier() const { return as<BWString>((*info_)["BWBundleIdentifier"])->str(); }

std::string BWBundle::pathForResource(std::string_view name, std::string_view type) const {
  if (isNil() || name.empty() || bwFormat("/%s/", name).find("/../") != std::string::npos) return "";
  // A leading slash is dropped, because joining an absolute path to a folder would replace the
  // folder.
  const fs::path file = fs::path(type.empty() ? std::string(name) : bwFormat("%s.%s", name, type)).relative_path();
  std::error_code ignored;
  // The place counts more than the language: an untranslated file in "Resources" wins over a
  // translated one in the bundle's own folder.
  for (const char* folder : {"Resources", ""}) {
    const fs::path resources = fs::path(path_) / folder;
    for (auto& language : languages())
      if (const fs::path p = resources / (language + ".lproj") / file; fs::exists(p, ignored)) return p;
    if (const fs::path p = resources / file; fs::exists(p, ignored)) return p;
  }
  return "";
}

Ref<BWDictionary> BWBundle::strings(std::string_view table) const {
  return dictionaryAt(pathForResource(table, "strings"));
}

std::string BWBundle::localizedString(std::string_view key, std::string_view fallback, std::string_view table) const {
  // The table is read from disk at each call. A value that isn't a string gives the fallback too.
  const auto text = as<BWString>((*strings(table))[key]);
  return text ? text->str() : std::string(fallback);
}

std::string BWBundle::executablePath() const {
  const auto name = as<BWString>((*info_)["BWBundleExecutable"]);
  return isNil() ? "" : fs::path(path_) / (name ? name->str() : fs::path(path_).stem().string() + ".so");
}

bool BWBundle::preflight(Ref<BWError>* error) const {
  if (access(executablePath().c_str(), R_OK) == 0) return true;
  BWError::setFromErrno(error, errno, executablePath());
  return false;
}

bool BWBundle::load(Ref<BWError>* error) {
  if (!preflight(error)) return false;  // checked first, because dlopen() takes an empty name for the main program
  // The handle isn't kept, as nothing closes the library. RTLD_NODELETE keeps its class objects at
  // their addresses, and RTLD_LOCAL keeps its symbols from libraries loaded later.
  if (dlopen(executablePath().c_str(), RTLD_LAZY | RTLD_LOCAL | RTLD_NODELETE)) return true;
  const char* why = dlerror();
  BWError::set(error, "BWBundle", 1, why ? why : "unknown");
  return false;
}

const BWClass* BWBundle::principalClass() const {
  return classNamed(as<BWString>((*info_)["BWPrincipalClass"])->str());
}

const BWClass* BWBundle::classNamed(std::string_view name) const {
  for (const BWClass* c = BWClass::first(); c; c = c->next)
    if (c->name == name && defines(*c)) return c;
  return nullptr;
}

bool BWBundle::defines(const BWClass& c) const {
  Dl_info code;
  std::error_code ignored;
  // dladdr() tells which loaded file contains the class object. The files themselves are compared,
  // not their names, since one file can have several paths.
  return !isNil() && dladdr(&c, &code) && fs::equivalent(code.dli_fname, executablePath(), ignored);
}
