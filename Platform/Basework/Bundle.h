#pragma once
#include "Basework/Error.h"

// A folder that holds a description ("Info.plist"), resources, and often code. Resources stand in the folder itself or
// in its "Resources"; translations of them in "<language>.lproj" there.
class BWBundle : public BWObject {
  BW_CLASS(BWBundle)
  BWBundle() = default;
  static Ref<BWBundle> bundleWithPath(std::string_view path);  // nil when there is no such folder

  const std::string& bundlePath() const { return path_; }
  const Ref<BWDictionary>& infoDictionary() const { return info_; }
  std::string bundleIdentifier() const;  // "BWBundleIdentifier" of the description
  // Empty when there is none. A name can't lead out of the bundle.
  std::string pathForResource(std::string_view name, std::string_view type) const;
  Ref<BWDictionary> strings(std::string_view table) const;  // a table of texts, the property list "<table>.strings"
  // The text for the key in such a table; else the fallback.
  std::string localizedString(std::string_view key, std::string_view fallback, std::string_view table) const;

  // The code is the shared library named by "BWBundleExecutable", else "<name of the folder>.so".
  std::string executablePath() const;
  bool preflight(Ref<BWError>* error = nullptr) const;  // whether there is code that could be loaded
  bool load(Ref<BWError>* error = nullptr);             // for the life of the process
  const BWClass* principalClass() const;                // "BWPrincipalClass" of the description, once loaded
  const BWClass* classNamed(std::string_view) const;    // this bundle's own; others may have one of the same name
  bool defines(const BWClass&) const;                   // whether the class's code is this bundle's

 private:
  std::string path_;
  Ref<BWDictionary> info_;
};
