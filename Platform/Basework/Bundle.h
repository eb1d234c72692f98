#pragma once
#include "Basework/Error.h"

// A folder with a description ("Info.plist"), resources, and often code. Resources are in the folder itself or in its
// "Resources"; translations are in "<language>.lproj" there.
class BWBundle : public BWObject {
  BW_CLASS(BWBundle)
  BWBundle() = default;
  static Ref<BWBundle> bundleWithPath(std::string_view path);  // nil if there is no such folder

  const std::string& bundlePath() const { return path_; }
  const Ref<BWDictionary>& infoDictionary() const { return info_; }
  std::string bundleIdentifier() const;  // "BWBundleIdentifier" in the description
  // Empty if there is no such resource. Names can't lead outside the bundle.
  std::string pathForResource(std::string_view name, std::string_view type) const;
  Ref<BWDictionary> strings(std::string_view table) const;  // the property list "<table>.strings"
  // The text for the key in that table, or else the fallback.
  std::string localizedString(std::string_view key, std::string_view fallback, std::string_view table) const;

  // The code is the shared library that "BWBundleExecutable" names, or else "<name of the folder>.so".
  std::string executablePath() const;
  bool preflight(Ref<BWError>* error = nullptr) const;  // whether there is a code file that can be read
  bool load(Ref<BWError>* error = nullptr);             // the code stays loaded until the process ends
  const BWClass* principalClass() const;                // "BWPrincipalClass" in the description, after load()
  // Only classes of this bundle; others may have one with the same name.
  const BWClass* classNamed(std::string_view) const;
  bool defines(const BWClass&) const;  // whether the class belongs to this bundle's code

 private:
  std::string path_;
  Ref<BWDictionary> info_;
};
