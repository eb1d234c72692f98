/*
 * Checks that overrides of the host's properties nest and end with their scope, and that a usage
 * event builds its details only when a hook is set.
 */
#include "core/host.h"

#include <gtest/gtest.h>

#include <future>

#include "core/usage-event.h"

TEST(Host, CanBeOverriddenWithinAScope) {
  EXPECT_EQ(VL::host().processName, "test-core");
  {
    VL::HostOverride tablet;
    tablet->desktop = false;
    VL::HostOverride old;
    old->current = false;
    EXPECT_FALSE(VL::host().desktop || VL::host().current);
  }
  EXPECT_TRUE(VL::host().desktop && VL::host().current);
}

TEST(UsageEvent, IsOnlyReportedIfThereIsAHook) {
  VL::reportUsage("Nothing", []() -> Ref<BWDictionary> { throw std::logic_error("nobody listens"); });
  VL::HostOverride host;
  host->identifier = "org.example.viewer";
  std::promise<std::string> told;
  VL::setUsageEventHook([&](const std::string& name, const Ref<BWDictionary>& details) {
    told.set_value(name + " " + (*details)["client"]->description() + " " + (*details)["count"]->description());
  });
  VL::reportUsage("CreateVLKernel", [] { return BWDictionary::of({{"count", 2}}); });
  // The client is reported as Other, not by its identifier.
  EXPECT_EQ(told.get_future().get(), "org.velorin.CreateVLKernel Other 2");
  // The hook refers to `told`, so it has to go before this test returns.
  VL::setUsageEventHook(nullptr);
}
