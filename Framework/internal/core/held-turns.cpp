#include "core/held-turns.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace VL {

namespace {

struct Link {
  uint64_t held, wanted;
  bool operator==(const Link&) const = default;
};
struct Waits {
  std::mutex lock;
  std::vector<Link> links;
};
Waits& waits() {
  static auto& all = *new Waits;
  return all;
}

// Whether the holder of a turn waits, perhaps through others, for this thread. The links contain no cycles.
bool leads_here(const std::vector<Link>& links, uint64_t held) {
  return HeldTurn::isHeld(held) ||
         std::ranges::any_of(links, [&](const Link& l) { return l.held == held && leads_here(links, l.wanted); });
}

}  // namespace

TurnWait::TurnWait(uint64_t id) : id_(id), holds_(HeldTurn::innermost()) {
  if (!holds_) return;
  const std::lock_guard guard(waits().lock);
  auto& links = waits().links;
  ends_ = !leads_here(links, id);
  if (!ends_) return;
  std::vector<Link> own;
  for (const HeldTurn* t = HeldTurn::innermost(); t; t = t->next())
    if (t->id_) own.push_back({t->id_, id});
  links.insert(links.end(), own.begin(), own.end());  // adds all links, or none if memory is short
}

TurnWait::~TurnWait() {
  if (!holds_ || !ends_) return;
  const std::lock_guard guard(waits().lock);
  auto& links = waits().links;
  for (const HeldTurn* t = HeldTurn::innermost(); t; t = t->next())
    if (const auto own = std::ranges::find(links, Link{t->id_, id_}); own != links.end()) links.erase(own);
}

}  // namespace VL
