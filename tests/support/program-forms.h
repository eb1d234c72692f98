// The three ways in which the GPU context makes programs. A way is used as long as the result of `use` exists.
#pragma once
#include "core/settings.h"

struct ProgramForm {
  const char *name, *stitching, *dag;

  struct InUse {
    VL::SettingOverride stitching, dag;
  };
  InUse use() const { return {{"VL_ENABLE_FUNCTION_STITCHING", stitching}, {"VL_ENABLE_QUARN_DAG", dag}}; }
};
inline constexpr ProgramForm kProgramForms[] = {{"stitched", "1", "1"}, {"linked", "0", "1"}, {"generated", "1", "0"}};
