/*
 * Answers questions about the running process from one lazily built record, unless an override
 * puts its own copy in front.
 */
#include "core/host.h"

#include <atomic>
#include <cerrno>

#include "core/log.h"

namespace VL {

static const Host& realHost() {
  static const auto& h = *new Host{.processName = program_invocation_short_name};
  return h;
}

static std::atomic<const Host*> overridden{nullptr};

const Host& host() {
  const Host* h = overridden.load(std::memory_order_acquire);
  return h ? *h : realHost();
}

HostOverride::HostOverride() : answers_(host()), before_(overridden.exchange(&answers_)) {}
// Overrides nest, so they must end in reverse order to restore the right pointer.
HostOverride::~HostOverride() { overridden = before_; }

}  // namespace VL

std::string_view TallyxAppIndentifier(std::string_view bundleIdentifier) {
  if (bundleIdentifier.empty()) return {};
  return bundleIdentifier.find(VL::kIdentifier) != bundleIdentifier.npos ? bundleIdentifier : "Other";
}
