#pragma once
#include <cstdint>

inline constexpr int64_t kQRNErrorCancelled = 3;  // of a command buffer that cancelWhen() has stopped
