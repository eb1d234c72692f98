// The regions that the parents of a render node request during one render, each with its requests. A region that is too
// large is split into tiles, which are counted here and computed when needed.
#pragma once
#include <functional>
#include <set>
#include <vector>

#include "device/render-types.h"

namespace VL {

class SerialRectArray {
 public:
  struct roiData {
    LXRect rect = LXRectNull;  // with a size that is not negative; may be empty
    std::vector<parentROI> parents;
    std::vector<parentROI> retired;  // requests that were served
    int32_t tiles = 1;               // a power of two
    uint64_t load = 0;               // bytes that the nodes below need to compute it
    std::vector<uint64_t> childLoads;
  };

  int32_t count() const { return static_cast<int32_t>(entries_.size()); }
  roiData& operator[](int32_t i) { return entries_[static_cast<size_t>(i)]; }
  const roiData& operator[](int32_t i) const { return entries_[static_cast<size_t>(i)]; }
  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

  void append(const LXRect&, std::vector<parentROI> parents);
  void replace(const LXRect&, std::vector<parentROI> parents, int32_t i);  // keeps the entry's other fields
  void remove(int32_t i) { entries_.erase(entries_.begin() + i); }
  void join();  // merges all entries but empty ones into one
  void clear() { entries_.clear(); }
  LXRect unionRect() const;

  // removeTile() marks a request as served, restore() takes that back. The request is found by its tile, child and
  // region.
  void removeTile(int32_t i, const parentROI&);
  void restore(int32_t i, const parentROI&);

  using LinkVisit = std::function<void(const parentROI& link, int32_t entry)>;
  // Finds all requests that the given one's tile makes of the same child, for any region. Returns their entries, and
  // passes each request to the block.
  std::set<int32_t> findParentROI(const parentROI&, const LinkVisit& = nullptr) const;
  std::set<int32_t> findRetiredParentROI(const parentROI&, const LinkVisit& = nullptr) const;

  // Passes memory loads up to the parents: once all children of an entry's node have reported theirs, the entry passes
  // the largest on.
  void updateParents(int32_t i, uint64_t load) const;
  void updateSubGraphLoad(int32_t i, uint64_t load, int32_t childCount);
  uint32_t maxParentDistance() const;  // the largest `distance` of all requests, served ones too

  // Appends the n tiles of a rectangle: halves of the longer side, in multiples of 4.
  static void recurseSubdivide(const LXRect&, int32_t n, LXRectArray& out);
  LXRectArray tiles(int32_t i) const;

 private:
  std::vector<roiData> entries_;
};

}  // namespace VL
