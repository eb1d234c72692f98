// Tests that hold on both renderers: `using Files = OnBothRenderers; VL_ON_BOTH_RENDERERS(Files); TEST_P(Files, …)`.
#pragma once
#include <gtest/gtest.h>

#include "support/software-context.h"

struct OnBothRenderers : testing::TestWithParam<bool> {
  static Ref<VLContext> newContext(const Ref<BWDictionary>& options = nullptr) {
    return softwareOrDefault(GetParam(), options);
  }
  const Ref<VLContext> context = newContext();
};

#define VL_ON_BOTH_RENDERERS(Suite) \
  INSTANTIATE_TEST_SUITE_P(, Suite, testing::Bool(), [](const auto& info) { return info.param ? "software" : "gpu"; })
