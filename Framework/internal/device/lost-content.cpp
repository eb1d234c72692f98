#include "device/lost-content.h"

#include <algorithm>

#include "core/hash.h"
#include "device/surface-cache.h"

namespace VL {

static uint64_t digest(const SurfaceContent& c) {
  XXHashHelper hash;
  hash.add<uint32_t>(c.format);
  hash.add<uint32_t>(c.contextIndex);
  hash.add<uint32_t>(c.imageIndex);
  hash.add<int32_t>(c.rect.x);
  hash.add<int32_t>(c.rect.y);
  hash.add<uint64_t>(c.rect.width);
  hash.add<uint64_t>(c.rect.height);
  hash.addstr(c.identifier);
  return hash.digest();
}

void LostContent::add(const SurfaceContent& content, uint64_t usedAt) {
  traces_[next_] = {digest(content), usedAt};
  next_ = (next_ + 1) % traces_.size();
}

uint64_t LostContent::take(const SurfaceContent& content) {
  const auto trace = std::ranges::find(traces_, digest(content), &Trace::digest);
  return trace == traces_.end() ? 0 : std::exchange(*trace, {}).usedAt;
}

}  // namespace VL
