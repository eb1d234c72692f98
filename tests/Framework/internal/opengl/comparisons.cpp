/*
 * Runs the shared backend cases on contexts that get OpenGL because Quarn is off.
 */
#include "support/backend-cases.h"

VL_BACKEND_CASES("OpenGL", [](const Ref<BWDictionary>& options) {
  options->set(kVLContextUseQuarnRenderer, false);
  const auto context = VLContext::contextWithOptions(options);
  EXPECT_TRUE(context->isOpenGLBased());
  return context;
})
