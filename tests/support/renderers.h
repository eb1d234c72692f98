// Tests that hold on both renderers: `using Files = OnBothRenderers; VL_ON_BOTH_RENDERERS(Files); TEST_P(Files, …)`.
#pragma once
#include <gtest/gtest.h>

#include "Velorin/VLContext.h"

struct OnBothRenderers : testing::TestWithParam<bool> {
  // With what chooses the renderer.
  static Ref<BWDictionary> options(Ref<BWDictionary> others = make<BWDictionary>()) {
    if (GetParam()) others->set(kVLContextUseSoftwareRenderer, true);
    return others;
  }
  const Ref<VLContext> context = VLContext::contextWithOptions(options());
};

#define VL_ON_BOTH_RENDERERS(Suite) \
  INSTANTIATE_TEST_SUITE_P(, Suite, testing::Bool(), [](const auto& info) { return info.param ? "software" : "gpu"; })
