// Runs a share of the tests: FILTERS_SHARE="3 32" is the fourth of 32. All tests of one filter are in the same share,
// because they use the same compiled programs. GoogleTest's own shares would spread them over all processes, and each
// would compile these programs again.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <sstream>

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  if (const char* share = std::getenv("FILTERS_SHARE")) {
    size_t own = 0, all = 1;
    std::istringstream(share) >> own >> all;
    std::string names;
    const testing::UnitTest& tests = *testing::UnitTest::GetInstance();
    for (int s = 0; s < tests.total_test_suite_count(); s++)
      for (int t = 0; t < tests.GetTestSuite(s)->total_test_count(); t++) {
        const std::string name = tests.GetTestSuite(s)->GetTestInfo(t)->name();
        if (std::hash<std::string>()(name.substr(name.rfind('/') + 1)) % all == own)
          names += std::string(tests.GetTestSuite(s)->name()) + "." + name + ":";
      }
    GTEST_FLAG_SET(filter, names);
  }
  return RUN_ALL_TESTS();
}
