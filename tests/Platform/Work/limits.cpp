/*
 * Checks how limits from control groups and from the process itself become the numbers that the
 * library works with. The first test writes a small tree of group files, lets `GroupLimits::read`
 * combine the listed group with those above it, and compares the results. The second lowers a
 * limit of the running process, so it has to put it back before it ends.
 */
#include "Work/Limits.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "support/folder.h"

TEST(GroupLimits, AreTheStrictestOfAllParentGroups) {
  const struct {
    const char *what, *list;
    std::vector<std::pair<const char*, const char*>> files;
    uint64_t memory;
    // `SIZE_MAX` stands for no limit. Processors are rounded up: 250000 of 100000 is 2.5 and gives
    // 3, and 50000 of 100000 gives 1, not 0.
    size_t processors, threads = SIZE_MAX;
  } cases[] = {
      {"none", "0::/a\n", {{"a/memory.max", "max\n"}, {"a/cpu.max", "max 100000\n"}}, UINT64_MAX, SIZE_MAX},
      {"of a parent",
       "0::/a/b\n",
       {{"a/b/memory.max", "9000\n"},
        {"a/memory.max", "5000\n"},
        {"a/b/cpu.max", "250000 100000\n"},
        {"a/b/pids.max", "90\n"},
        {"a/pids.max", "100\n"}},
       5000,
       3,
       90},
      {"a container's own group as the root", "0::/host/x\n", {{"memory.max", "7000\n"}}, 7000, SIZE_MAX},
      {"cgroup version 1",
       "5:pids:/p\n4:memory:/m\n3:cpu,cpuacct:/c\n",
       {{"memory/m/memory.limit_in_bytes", "4000\n"},
        {"cpu,cpuacct/cpu.cfs_quota_us", "-1\n"},
        {"cpu,cpuacct/cpu.cfs_period_us", "100000\n"},
        {"cpu,cpuacct/c/cpu.cfs_quota_us", "50000\n"},
        {"cpu,cpuacct/c/cpu.cfs_period_us", "100000\n"},
        {"pids/p/pids.max", "16\n"}},
       4000,
       1,
       16},
  };
  for (const auto& c : cases) {
    const TestFolder folder;
    for (const auto& [name, text] : c.files) folder.write(std::string("groups/") + name, text);
    const auto limits = work::GroupLimits::read(folder.write("list", c.list), folder / "groups");
    EXPECT_EQ(limits.memory, c.memory) << c.what;
    EXPECT_EQ(limits.processors, c.processors) << c.what;
    EXPECT_EQ(limits.threads, c.threads) << c.what;
  }
}

TEST(Limits, IncludeTheDataSegmentsLimit) {
  rlimit before{};
  getrlimit(RLIMIT_DATA, &before);
  // Only the soft limit changes, since a process without special rights can't raise a lowered hard
  // limit again.
  const rlimit tight{1 << 30, before.rlim_max};
  setrlimit(RLIMIT_DATA, &tight);
  EXPECT_EQ(work::usableMemory(), 1u << 30);
  EXPECT_LT(work::addressSpaceLeft(), 1u << 30);
  setrlimit(RLIMIT_DATA, &before);
  EXPECT_GT(work::addressSpaceLeft(), 1u << 30);
}
