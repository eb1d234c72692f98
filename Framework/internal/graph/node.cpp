#include "graph/node.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "core/geometry.h"
#include "core/hash.h"
#include "format/pass-format.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/processors/processor-node.h"

namespace VL {

static std::atomic<NodeIndex> lastNode{0};

Node::Node() : index_(++lastNode) {}

void Node::add_to_kernel_hash(XXHashHelper& hash) const { hash.add(static_cast<uint8_t>(type())); }

PixelFormat Node::format_without_loss(PixelFormat working) const {
  constexpr int32_t kBitsOfHalves = 11;  // the precision of half floats just below 1, in bits
  const Node* node = this;
  while (node->keeps_values()) node = node->child(0);
  const TextureDescriptor* source = const_cast<Node*>(node)->texture_bindable();
  const PixelFormat f = source ? source->format : node->output_format();
  if (format_is_full_float(working) || format_is_half_float(f) || format_bits_per_component(f) <= kBitsOfHalves)
    return working;
  return format_with_channels(f, 4);
}

Node::UseCountMap Node::BuildMapToUseCount(const Node* root) {
  UseCountMap uses;
  traverse_preorder_stoppable(root,
                              [&](const Node* node, const Node*, int32_t, int32_t) { return ++uses[node].count > 1; });
  return uses;
}

namespace {

constexpr double kWorthMerging = 1.1;

double area(const LXRect& r) { return r.width * r.height; }

// Merges a new request for a node's pixels with earlier ones, if one larger rectangle costs little more. Each pass has
// another condition for the union.
class Merger {
 public:
  Merger(SerialRectArray& rois, uint64_t bytesLimit, uint64_t maxSize, int32_t bytesPerPixel, const LXRect& rect,
         const parentROI& parent)
      : rois_(rois),
        bytesLimit_(bytesLimit),
        maxSize_(static_cast<double>(maxSize)),
        bytesPerPixel_(bytesPerPixel),
        rect_(rect),
        parents_{parent} {}

  void run() {
    pass([&](const SerialRectArray::roiData& e, double whole) {
      const bool sameRequest = !e.parents.empty() && e.parents.front() == parents_.front();
      return sameRequest && whole < kWorthMerging * (area(e.rect) + area(rect_));
    });
    pass([&](const SerialRectArray::roiData& e, double whole) {
      return whole < kWorthMerging * std::min(area(e.rect), area(rect_));
    });
    // If a tile requests a rectangle and also a part of it, the part needn't be rendered again. Without this, 32
    // overlapping patches on a photo take 3.6 s instead of 0.17.
    pass([&](const SerialRectArray::roiData& e, double whole) {
      return whole <= std::max(area(e.rect), area(rect_)) && isReadBySameTile(e);
    });
    if (bytesLimit_ && bytesPerPixel_)
      pass([&](const SerialRectArray::roiData& e, double whole) {
        return whole < kWorthMerging * std::max(area(e.rect), area(rect_)) &&
               (isPieceOf(e, whole) || (!sharesParent(e) && fits(e, whole)));
      });
    rois_.append(rect_, std::move(parents_));
  }

 private:
  // Merges every entry that may be merged, and begins again after each, since the request has grown.
  template <class May>
  void pass(May may) {
    for (int32_t i = 0; i < rois_.count();) {
      const SerialRectArray::roiData& entry = rois_[i];
      const LXRect whole = LXRectUnion(entry.rect, rect_);
      if (LXRectIsEmpty(entry.rect) || whole.width > maxSize_ || whole.height > maxSize_ || !may(entry, area(whole))) {
        ++i;
        continue;
      }
      parents_.insert(parents_.end(), entry.parents.begin(), entry.parents.end());
      rect_ = whole;
      rois_.remove(i);
      i = 0;
    }
  }
  bool sharesParent(const SerialRectArray::roiData& entry) const {
    return std::ranges::any_of(parents_, [&](const parentROI& mine) {
      return std::ranges::any_of(entry.parents, [&](const parentROI& other) { return other.node == mine.node; });
    });
  }
  bool isReadBySameTile(const SerialRectArray::roiData& entry) const {
    return std::ranges::any_of(entry.parents, [&](parentROI other) {
      other.childIndex = parents_.front().childIndex;
      return other.sameTile(parents_.front());
    });
  }
  // Whether one request lies within the other and has at least a quarter of its area. A sharpening, for example, reads
  // pieces of an image and of its blur, and the blur reads larger pieces of the same image. With one intermediate for
  // both, nothing is computed twice.
  bool isPieceOf(const SerialRectArray::roiData& entry, double whole) const {
    constexpr double kFewPieces = 4;
    const double smaller = std::min(area(entry.rect), area(rect_));
    return smaller < kWorthMerging * area(LXRectIntersection(entry.rect, rect_)) &&
           whole < kWorthMerging * kFewPieces * smaller;
  }
  // Whether the parents of both requests have memory for the union.
  bool fits(const SerialRectArray::roiData& entry, double whole) const {
    if (!bytesLimit_) return true;
    const double more = whole - std::min(area(entry.rect), area(rect_));
    return static_cast<double>(largestLoad(entry)) + bytesPerPixel_ * more < static_cast<double>(bytesLimit_);
  }
  uint64_t largestLoad(const SerialRectArray::roiData& entry) const {
    uint64_t load = 0;
    for (const auto* links : {&parents_, &entry.parents})
      for (const parentROI& link : *links)
        if (link.node && link.roiIndex >= 0 && link.roiIndex < link.node->rois_count())
          load = std::max(load, std::as_const(*link.node).rois()[link.roiIndex].load);
    return load;
  }

  SerialRectArray& rois_;
  const uint64_t bytesLimit_;
  const double maxSize_;
  const int32_t bytesPerPixel_;
  LXRect rect_;
  std::vector<parentROI> parents_;
};

}  // namespace

void Node::add_roi(uint64_t bytesLimit, uint64_t maxSize, const LXRect& rect, const parentROI& parent) {
  if (!LXRectIsEmpty(rect)) {
    const TextureDescriptor* source = texture_bindable();  // sources don't tell their format by `output_format`
    const PixelFormat stored = source ? source->format : output_format();
    Merger(rois_, bytesLimit, maxSize, format_bytes_per_pixel(stored), rect, parent).run();
    return;
  }
  for (int32_t i = 0; i < rois_.count(); ++i)
    if (LXRectIsEmpty(rois_[i].rect)) {
      std::vector<parentROI> parents{parent};
      parents.insert(parents.end(), rois_[i].parents.begin(), rois_[i].parents.end());
      rois_.replace(LXRectNull, std::move(parents), i);
      return;
    }
  rois_.append(rect, {parent});
}

LXRect Node::find_matching_roi(const LXRect& rect) const {
  const SerialRectArray::roiData* best = nullptr;
  for (const SerialRectArray::roiData& entry : rois_)
    if (LXRectContainsRect(entry.rect, rect) && (!best || area(entry.rect) < area(best->rect))) best = &entry;
  return best ? best->rect : LXRectNull;
}

// Rounds out to whole blocks of the child, see `roiAlignment`.
static LXRect aligned(const LXRect& rect, const ISize& block) {
  if (!block.width || !block.height || LXRectIsNull(rect) || LXRectIsInfinite(rect)) return rect;
  const LXRect r = LXRectFromIRect(IRectFromLXRect(rect));
  if (LXRectIsEmpty(r)) return r;
  const auto down = [](double v, uint64_t step) { return std::floor(v / static_cast<double>(step)) * step; };
  const double x = down(r.x, block.width), y = down(r.y, block.height);
  return {x, y, down(r.x + r.width + block.width - 1, block.width) - x,
          down(r.y + r.height + block.height - 1, block.height) - y};
}

LXRectArray Node::regions_of_child(const LXRect& rect, int32_t i) const {
  const Node* c = child(i);
  if (!c || LXRectIsEmpty(rect)) return {LXRectNull};
  LXRect r = aligned(roi_of_child(rect, i), c->roiAlignment());
  const LXRect extent = c->extent();
  if (const auto* processor = ProcessorNode::from(c); processor && processor->makes_whole_extent()) r = extent;
  if (LXRectIsNull(r)) return {LXRectNull};
  if (const LXRect clamp = c->extent_unclamped(); LXRectIsInfinite(extent) && !LXRectIsInfinite(clamp))
    return {LXRectIntegral(ClampNode::adjust_roi_for_clamp_rect(r, clamp))};
  const auto* crop = object_cast<CropNode>(c);
  r = LXRectIntersection(r, crop ? crop->reach() : LXRectInset(extent, -1, -1));
  if (LXRectIsEmpty(r)) return {LXRectNull};
  if (LXRectIsInfinite(r)) return {LXRectInfinite};
  return {pixels_around(r)};
}

LXRect Node::region_of_child(const LXRect& rect, int32_t i) const {
  LXRect all = LXRectNull;
  for (const LXRect& region : regions_of_child(rect, i)) all = LXRectUnion(all, region);
  return all;
}

}  // namespace VL
