/*
 * Runs the shared backend cases in contexts that a software renderer option turns to OpenCL.
 */
#include "support/backend-cases.h"

VL_BACKEND_CASES("OpenCL", [](const Ref<BWDictionary>& options) {
  options->set(kVLContextUseSoftwareRenderer, true);
  const auto context = VLContext::contextWithOptions(options);
  EXPECT_TRUE(context->isOpenCLBased());
  return context;
})
