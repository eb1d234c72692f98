// What the library asks about the program that it runs in. All answers stand here.
#pragma once
#include <string>
#include <string_view>

namespace VL {

struct Host {
  bool desktop = true;     // else a program of the tablet system
  bool current = true;     // built against the newest release, which has the newest defaults; else against an old one
  std::string identifier;  // of the program's bundle, if it has one
  std::string extension;   // what the program extends, if it is an extension
  std::string processName;
};
const Host& host();

// For tests: other answers for as long as it lives. `HostOverride tablet; tablet->desktop = false;`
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

// A coarse name for a host in usage events: none without an identifier, the library's own identifiers as they are, and
// "Other" for the rest.
std::string_view TallyxAppIndentifier(std::string_view bundleIdentifier);
