// Small records that images, nodes, programs, caches and backends pass to each other during a render.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "Lattix/Geometry.h"
#include "core/modes.h"
#include "core/object.h"
#include "format/pixel-format.h"

namespace VL {

class Node;

// Indices number images and nodes from 1 in the order of their creation. Digests identify what they hold.
using ImageIndex = uint32_t;
using NodeIndex = uint32_t;
using ImageDigest = uint64_t;
using ImageDigestForRenderGraphCache = uint64_t;
using ImageLeafContentDigest = uint64_t;  // identifies a leaf's pixels if its creator can tell them apart; otherwise 0
using NodeContentDigest = uint64_t;
using ProgramDigest = uint64_t;
using ProcessorArgumentsDigest = uint64_t;

// The arguments of a kernel in its own order: images or nodes, and value objects.
using ObjectArray = std::vector<Ref<Object>>;
using LXRectArray = std::vector<LXRect>;
// Region of interest: returns the rectangle of an input that a kernel reads to compute `output`. `input` counts image
// arguments only.
using RoiCallback = std::function<LXRect(int32_t input, const LXRect& output)>;

// One request for a region of a node. `node` is the parent that asks, `roiIndex` and `tileIndex` the region and tile of
// that parent which need the pixels. `childIndex` says which child of the parent is asked, `regionIndex` which of the
// rectangles that the tile reads of it. The render's own request for the root has no node, and -1 everywhere.
struct parentROI {
  Node* node = nullptr;
  int32_t roiIndex = -1, tileIndex = -1, childIndex = -1, regionIndex = -1;
  uint64_t pathLoad = 0, maxLoad = 0;  // bytes; set by the tiling
  uint32_t distance = 0;               // number of requests between this one and the render's own

  LXRect roi() const;  // the tile that asks
  bool sameTile(const parentROI& o) const {
    return node == o.node && roiIndex == o.roiIndex && tileIndex == o.tileIndex && childIndex == o.childIndex;
  }
  bool operator==(const parentROI& o) const { return sameTile(o) && regionIndex == o.regionIndex; }
};

// Identifies one region of one node, and with it an intermediate.
struct roiKey {
  Node* node = nullptr;
  int32_t roi = 0;
  auto operator<=>(const roiKey&) const = default;
};
struct roiKeyVec : std::vector<roiKey> {
  LXRectArray roi() const;  // the rectangles of these regions
};

// `count`: the number of the node's parents. `merge`: whether the tiling may compute several requested regions as their
// union. `ancestors`: how many paths to the node lead through each ancestor, from which `merge` is found.
struct useCountDepth {
  uint32_t count = 0;
  uint32_t merge = 1;
  std::map<Node*, uint32_t> ancestors;
};

// A backend's texture: the address of an object, or an OpenGL name and its target.
struct Texture {
  uint64_t id = 0, target = 0;
  explicit operator bool() const { return id; }
  bool operator==(const Texture&) const = default;
};
static_assert(sizeof(Texture) == 16);

// How a source is bound as a texture.
struct TextureDescriptor {
  PixelFormat format = kVLFormatNil;
  uint8_t srgb = 0;  // 1: the texture decodes sRGB
  // Decodes sRGB as well, but premultiplied texels are divided by alpha first.
  static constexpr uint8_t kUnderAlpha = 2;
  bool operator==(const TextureDescriptor&) const = default;
};

// The argument through which a program reads a texture, with its interpolation and edge mode.
struct SamplerSlot {
  int32_t argument = 0;
  SampleMode sample = SampleMode::Linear;
  EdgeMode edge = EdgeMode::Clamp;
};

// How a program's result is stored.
enum SRGBMode : uint8_t {
  kSRGBLinear = 0,
  kSRGBEncode = 1,   // the program applies the curve
  kSRGBTexture = 2,  // the texture applies the sRGB curve
};
struct DestinationDescriptor {
  PixelFormat format = kVLFormatNil;
  uint8_t srgb = kSRGBLinear;
  bool operator==(const DestinationDescriptor&) const = default;
};
struct IntermediateDescriptor : DestinationDescriptor {
  bool readByProcessor = false, writtenByProcessor = false;
  bool compressedAllowed = false, flipped = false;
  int32_t volatility = 1;  // -1 is never cached; the higher, the longer it stays
  ImageIndex holder = 0;   // kept as long as this image exists
  bool operator==(const IntermediateDescriptor&) const = default;
};

}  // namespace VL
