// The small records that images, nodes, programs, caches and backends hand to one another while a picture is rendered.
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

// Numbers of images and nodes, given in the order of their making from 1, and digests of what they hold.
using ImageIndex = uint32_t;
using NodeIndex = uint32_t;
using ImageDigest = uint64_t;
using ImageDigestForRenderGraphCache = uint64_t;
using ImageLeafContentDigest = uint64_t;  // what a leaf's creator knows of its pixels; 0 when nothing
using NodeContentDigest = uint64_t;
using ProgramDigest = uint64_t;
using ProcessorArgumentsDigest = uint64_t;

// The arguments of a kernel in its own order: images or nodes, and value objects.
using ObjectArray = std::vector<Ref<Object>>;
using LXRectArray = std::vector<LXRect>;
// The rectangle of an input that a kernel reads to produce a rectangle of its output. Inputs count image arguments
// only.
using RoiCallback = std::function<LXRect(int32_t input, const LXRect& output)>;

// One request made of a node: which tile of which region of the parent wants it, as which child, and which of the
// rectangles it wants there. The render itself asks the root with no node and -1 everywhere.
struct parentROI {
  Node* node = nullptr;
  int32_t roiIndex = -1, tileIndex = -1, childIndex = -1, regionIndex = -1;
  uint64_t pathLoad = 0, maxLoad = 0;  // bytes, kept by the tiling
  uint32_t distance = 0;               // links up to the render's own request

  LXRect roi() const;  // the tile that asks
  bool sameTile(const parentROI& o) const {
    return node == o.node && roiIndex == o.roiIndex && tileIndex == o.tileIndex && childIndex == o.childIndex;
  }
  bool operator==(const parentROI& o) const { return sameTile(o) && regionIndex == o.regionIndex; }
};

// Names one region of one node, and with it an intermediate.
struct roiKey {
  Node* node = nullptr;
  int32_t roi = 0;
  auto operator<=>(const roiKey&) const = default;
};
struct roiKeyVec : std::vector<roiKey> {
  LXRectArray roi() const;  // their rectangles
};

// How many parents a node has. The other two serve the tiling.
struct useCountDepth {
  uint32_t count = 0;
  uint32_t merge = 1;
  std::map<Node*, uint32_t> ancestors;
};

// A backend's texture: an object's address, or a name and its target.
struct Texture {
  uint64_t id = 0, target = 0;
  explicit operator bool() const { return id; }
  bool operator==(const Texture&) const = default;
};
static_assert(sizeof(Texture) == 16);

// How a source is bound.
struct TextureDescriptor {
  PixelFormat format = kVLFormatNil;
  uint8_t srgb = 0;                          // 1: read through a texture that decodes sRGB;
  static constexpr uint8_t kUnderAlpha = 2;  // so, but colours are divided by alpha for that
  bool operator==(const TextureDescriptor&) const = default;
};

// The argument by which a program reads a texture, and what it gets between the pixels and beyond them.
struct SamplerSlot {
  int32_t argument = 0;
  SampleMode sample = SampleMode::Linear;
  EdgeMode edge = EdgeMode::Clamp;
};

// How a program's result is stored.
enum SRGBMode : uint8_t {
  kSRGBLinear = 0,
  kSRGBEncode = 1,   // the program applies the curve
  kSRGBTexture = 2,  // the texture does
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
  ImageIndex holder = 0;   // the image that wants it kept while it lives
  bool operator==(const IntermediateDescriptor&) const = default;
};

}  // namespace VL
