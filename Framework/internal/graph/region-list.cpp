/*
 * Keeps the regions requested of a node, each with links back to the tiles that asked for it.
 * Serving a request moves its link from `parents` to `retired`, and restore() moves it back.
 * Memory loads climb the same links: updateParents() calls updateSubGraphLoad() on the list of
 * each requesting node, which calls updateParents() there in turn. Only the number of tiles is
 * stored, so a link's tile index relies on tiles() giving the same order each time.
 */
#include "graph/region-list.h"

#include <algorithm>
#include <cmath>

#include "graph/node.h"
#include "graph/tile-policy.h"

namespace VL {

LXRect parentROI::roi() const {
  // A link without a node, or with an index outside the current tiles, gives the null rectangle.
  if (!node) return LXRectNull;
  const LXRectArray tiles = node->rois().tiles(roiIndex);
  return tileIndex >= 0 && static_cast<size_t>(tileIndex) < tiles.size() ? tiles[static_cast<size_t>(tileIndex)]
                                                                         : LXRectNull;
}

LXRectArray roiKeyVec::roi() const {
  LXRectArray rects;
  for (const roiKey& key : *this) rects.push_back(key.node->roi(key.roi));
  return rects;
}

void SerialRectArray::append(const LXRect& rect, std::vector<parentROI> parents) {
  roiData entry;
  entry.rect = LXRectStandardize(rect);
  entry.parents = std::move(parents);
  entries_.push_back(std::move(entry));
}

void SerialRectArray::replace(const LXRect& rect, std::vector<parentROI> parents, int32_t i) {
  (*this)[i].rect = LXRectStandardize(rect);
  (*this)[i].parents = std::move(parents);
}

void SerialRectArray::join() {
  const LXRect all = unionRect();
  std::vector<parentROI> parents;
  // The union is taken before this, while the entries still exist. Only the open requests are
  // collected: retired links, tile counts and loads go with the old entries, and the merged one
  // starts with the defaults. Empty entries stay, in front of it.
  std::erase_if(entries_, [&](const roiData& entry) {
    if (LXRectIsEmpty(entry.rect)) return false;
    parents.insert(parents.end(), entry.parents.begin(), entry.parents.end());
    return true;
  });
  append(all, std::move(parents));
}

LXRect SerialRectArray::unionRect() const {
  LXRect all = LXRectNull;
  for (const roiData& entry : entries_) all = LXRectUnion(all, entry.rect);
  return all;
}

// Moves the first link that equals `link` to the other list.
static void move(std::vector<parentROI>& from, std::vector<parentROI>& to, const parentROI& link) {
  const auto found = std::find(from.begin(), from.end(), link);
  if (found == from.end()) return;
  // Copied before the erase, which invalidates the iterator.
  to.push_back(*found);
  from.erase(found);
}

void SerialRectArray::removeTile(int32_t i, const parentROI& link) {
  move((*this)[i].parents, (*this)[i].retired, link);
}
void SerialRectArray::restore(int32_t i, const parentROI& link) { move((*this)[i].retired, (*this)[i].parents, link); }

static std::set<int32_t> find(const SerialRectArray& array, std::vector<parentROI> SerialRectArray::roiData::* links,
                              const parentROI& wanted, const SerialRectArray::LinkVisit& visit) {
  std::set<int32_t> found;
  for (int32_t i = 0; i < array.count(); ++i)
    for (const parentROI& link : array[i].*links)
      if (link.sameTile(wanted)) {
        // Called for each matching link, while the returned set holds an entry once however many
        // of its links match. The visitor must not add or remove links here, as the loop is
        // walking them.
        if (visit) visit(link, i);
        found.insert(i);
      }
  return found;
}

std::set<int32_t> SerialRectArray::findParentROI(const parentROI& wanted, const LinkVisit& visit) const {
  return find(*this, &roiData::parents, wanted, visit);
}
std::set<int32_t> SerialRectArray::findRetiredParentROI(const parentROI& wanted, const LinkVisit& visit) const {
  return find(*this, &roiData::retired, wanted, visit);
}

void SerialRectArray::updateParents(int32_t i, uint64_t load) const {
  for (const parentROI& link : (*this)[i].parents)
    if (link.node) link.node->rois().updateSubGraphLoad(link.roiIndex, load, link.node->child_count());
}

void SerialRectArray::updateSubGraphLoad(int32_t i, uint64_t load, int32_t childCount) {
  roiData& entry = (*this)[i];
  entry.childLoads.push_back(load);
  // Equality makes the entry report once, when the last child has. With an own load of 100 and two
  // children, a report of 80 waits, and a following 120 passes 120 on.
  if (static_cast<int32_t>(entry.childLoads.size()) == childCount)
    updateParents(i, std::max(entry.load, *std::max_element(entry.childLoads.begin(), entry.childLoads.end())));
}

uint32_t SerialRectArray::maxParentDistance() const {
  uint32_t distance = 0;
  for (const roiData& entry : entries_)
    for (const auto* links : {&entry.parents, &entry.retired})
      for (const parentROI& link : *links) distance = std::max(distance, link.distance);
  return distance;
}

void SerialRectArray::recurseSubdivide(const LXRect& r, int32_t n, LXRectArray& out) {
  if (n <= 1) {
    out.push_back(r);
    return;
  }
  auto [first, second] = tile_policy::halves(r);
  // Equal widths mean that the height was cut. A region of 100 by 40 gives widths 48 and 52, left
  // first; one of 40 by 100 gives the upper 52 rows, then the lower 48.
  if (first.width == r.width) std::swap(first, second);  // the upper half comes first in memory
  recurseSubdivide(first, n / 2, out);
  recurseSubdivide(second, n / 2, out);
}

LXRectArray SerialRectArray::tiles(int32_t i) const {
  LXRectArray tiles;
  if (i >= 0 && i < count()) recurseSubdivide((*this)[i].rect, (*this)[i].tiles, tiles);
  return tiles;
}

}  // namespace VL
