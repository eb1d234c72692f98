/*
 * Drives VLLXSFilter against a server that writes its calls into a log, which shows that creation,
 * changes and release reach the server in that order.
 */
#include <gtest/gtest.h>

#include "Velorin/VLLXSFilter.h"

namespace {

struct Server final : LXSWindowServer {
  std::string log;
  uint32_t newFilterByName(uint32_t, std::string_view name, uint32_t& filter) override {
    log += "new " + std::string(name);
    filter = 7;
    return name == "VLColorInvert" ? 0 : 1;
  }
  uint32_t setFilterValues(uint32_t, uint32_t, const BWDictionary& v) override {
    log += ", set " + std::to_string(v.count());
    return 0;
  }
  uint32_t addWindowFilter(uint32_t, uint32_t window, uint32_t, uint32_t) override { return window; }
  uint32_t removeWindowFilter(uint32_t, uint32_t, uint32_t) override { return 0; }
  void releaseFilter(uint32_t, uint32_t) override { log += ", release"; }
};

TEST(WindowFilter, LivesInTheWindowServer) {
  const auto invert = VLFilter::filterWithName("VLColorInvert");
  // No server is set yet, so creation yields null; the test sets it back to null at its end to
  // restore this state for others.
  EXPECT_FALSE(VLLXSFilter::filterWithFilter(invert, 1));
  const auto server = std::make_shared<Server>();
  LXSWindowServer::set(server);
  auto filter = VLLXSFilter::filterWithFilter(invert, 1);
  filter->setValue(1, "inputRadius");
  // Null removes the value, so an empty dictionary is sent.
  filter->setValue(nullptr, "inputRadius");
  EXPECT_EQ(filter->addToWindow(5, 0), 5u);
  EXPECT_EQ(filter->description(), "{VLLXSFilter cid 1; id 0x7}");
  // Dropping the last reference is what logs the release.
  filter = nullptr;
  EXPECT_EQ(server->log, "new VLColorInvert, set 1, set 0, release");
  EXPECT_FALSE(VLLXSFilter::filterWithFilter(invert, 0));
  LXSWindowServer::set(nullptr);
}

}  // namespace
