// Public layers export everything that they define. This macro is for public declarations that another layer defines,
// as features do: `class BW_EXPORT VLDetector`, `BW_EXPORT Ref<BWArray> autoAdjustmentFilters();`.
#pragma once

#define BW_EXPORT __attribute__((visibility("default")))
