/*
 * Counts how many tiles will read each result, so that the last one takes it out. expect must run
 * for all tiles before the first take. With three tiles the count is 3: the first take lowers it
 * to 2 and returns null, the caller computes the result and passes it to keep, the second take
 * copies the pointer, and the third moves it out. Programs with equal digests share an entry.
 */
#include "render/textures/shared-results.h"

#include <algorithm>
#include <tuple>

#include "core/geometry.h"

namespace VL {

bool SharedResults::Key::operator<(const Key& o) const {
  const auto all = [](const Key& k) {
    return std::tuple(k.digest, k.region.x, k.region.y, k.region.width, k.region.height);
  };
  return all(*this) < all(o);
}

void SharedResults::expect(ProgramNode& root) {
  GraphObject::traverse_unique(static_cast<Node*>(&root), [&](Node* node, int32_t) {
    const auto* program = object_cast<ProgramNode>(node);
    if (!program || program == &root) return;
    for (const auto& entry : program->rois())
      if (!LXRectIsEmpty(entry.rect)) results_[{*program, entry.rect}].readers++;
  });
}

Intermediate SharedResults::take(const ProgramNode& program, const LXRect& region) {
  const auto found = results_.find({program, region});
  if (found == results_.end()) return nullptr;
  Result& result = found->second;
  if (result.readers) result.readers--;
  return result.readers ? result.made : std::move(result.made);
}

bool SharedResults::is_awaited(const ProgramNode& program, const LXRect& region) const {
  const auto found = results_.find({program, region});
  return found != results_.end() && found->second.readers;
}

void SharedResults::keep(const ProgramNode& program, Intermediate made) {
  // The pointer is emptied only by the assignment itself, after its region was read for the key.
  results_[{program, made->roi}].made = std::move(made);
}

bool SharedResults::holds(const Intermediate& made) const {
  return std::ranges::any_of(results_, [&](const auto& entry) { return entry.second.made == made; });
}

void SharedResults::give_up() {
  // The counts stay, so is_awaited still holds and a recomputed result can be kept again.
  for (auto& [key, result] : results_) result.made = nullptr;
}

}  // namespace VL
