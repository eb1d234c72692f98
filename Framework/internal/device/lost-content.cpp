/*
 * Looks a digest up and empties its slot in one step.
 */
#include "device/lost-content.h"

#include <utility>

namespace VL {

uint64_t LostContent::take(uint64_t digest) {
  Trace& trace = traces_[digest % kCount];
  return trace.digest == digest ? std::exchange(trace, {}).usedAt : 0;
}

}  // namespace VL
