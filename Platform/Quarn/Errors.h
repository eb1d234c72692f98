#pragma once
#include <cstdint>

inline constexpr int64_t kQRNErrorCancelled = 3;  // cancelWhen() has stopped the command buffer
