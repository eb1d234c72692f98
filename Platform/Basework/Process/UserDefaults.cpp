/*
 * Finds a user's folder from environment variables, then reads and parses one settings file in it,
 * giving nil as soon as a step yields nothing usable.
 */
#include "Basework/Process/UserDefaults.h"

#include <cstdlib>

#include "Basework/Log.h"
#include "Basework/PropertyList.h"

std::string bwUserFolder(const char* variable, const char* belowHome) {
  const char* folder = std::getenv(variable);
  if (folder && *folder == '/') return folder;
  const char* home = std::getenv("HOME");
  return home && *home == '/' ? std::string(home) + "/" + belowHome : "";
}

Ref<BWDictionary> bwUserDefaults(std::string_view domain) {
  const std::string folder = bwUserFolder("XDG_CONFIG_HOME", ".config");
  // A slash in the domain could lead out of the folder, as in "../other".
  if (folder.empty() || domain.empty() || domain.find('/') != std::string_view::npos) return nullptr;
  const std::string path = bwFormat("%s/%s.plist", folder, domain);
  Ref<BWError> error, ignored;  // most users have no such file, so errors aren't logged
  const auto file = BWData::withContentsOfFile(path, BWData::Reading::Copied, &ignored);
  if (!file) return nullptr;
  const auto tree = bwPropertyListFromData(*file, &error);
  static constexpr BWLog log("basework", "defaults");
  if (error) log.log(BWLog::Error, "%s is ignored: %s", path, error->localizedDescription());
  // An intact list whose root isn't a dictionary also gives nil, with no log entry.
  return as<BWDictionary>(tree);
}
