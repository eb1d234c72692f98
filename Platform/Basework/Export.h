// Public layers export all that they define. What clients call and another layer defines, as features do, carries this
// mark in its declaration: `class BW_EXPORT VLDetector`, `BW_EXPORT Ref<BWArray> autoAdjustmentFilters();`.
#pragma once

#define BW_EXPORT __attribute__((visibility("default")))
