// What the library knows about the application that it runs in.
#pragma once
#include <string>
#include <string_view>

namespace VL {

struct Host {
  bool desktop = true;     // false: the application runs on the tablet system
  bool current = true;     // built against the newest release, and gets its defaults; false: against an old one
  std::string identifier;  // of the application's bundle, if there is one
  std::string extension;   // the kind of extension, if the application is one
  std::string processName;
};
const Host& host();

// For tests: changes the answers as long as it exists. `HostOverride tablet; tablet->desktop = false;`
class HostOverride {
 public:
  HostOverride();
  ~HostOverride();
  HostOverride(const HostOverride&) = delete;
  HostOverride& operator=(const HostOverride&) = delete;
  Host* operator->() { return &answers_; }

 private:
  Host answers_;
  const Host* const before_;
};

}  // namespace VL

// The application's name in usage events. Empty without an identifier, the identifier itself for the library's own
// programs, and "Other" for the rest.
std::string_view TallyxAppIndentifier(std::string_view bundleIdentifier);
