// Tests that hold on both renderers: `using Files = OnBothRenderers; VL_ON_BOTH_RENDERERS(Files); TEST_P(Files, …)`.
#pragma once
#include <gtest/gtest.h>

#include "Velorin/VLContext.h"

struct OnBothRenderers : testing::TestWithParam<bool> {
  static Ref<VLContext> contextWith(const Ref<BWDictionary>& options) {
    constexpr int kSoftware = 2;
    if (GetParam()) options->set(kVLContextUseSoftwareRenderer, kSoftware);
    return VLContext::contextWithOptions(options);
  }
  const Ref<VLContext> context = contextWith(make<BWDictionary>());
};

#define VL_ON_BOTH_RENDERERS(Suite) \
  INSTANTIATE_TEST_SUITE_P(, Suite, testing::Bool(), [](const auto& info) { return info.param ? "software" : "gpu"; })
