/*
 * Puts a table of colour samples into a cached surface of four floats per pixel and wraps it in a
 * node that holds on to the cache's entry.
 */
#include "graph/nodes/sources/table-node.h"

#include <cstring>

#include "core/hash.h"
#include "core/log.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "surface/planes.h"

namespace VL {

uint64_t calc_hash(const void* bytes, size_t count) {
  XXHashHelper hash;
  // Null bytes give the digest of no input, whatever the count.
  if (bytes) hash.add(bytes, count);
  return hash.digest();
}

// The base class gets the surface before `use` is moved.
CachedSurfaceNode::CachedSurfaceNode(ImageIndex image, SurfaceUse use, NodeContentDigest digest, bool nearest)
    : SurfaceNode(image, use.surface(), digest, kVLFormatRGBAf,
                  {.alpha = AlphaMode::Opaque, .edge = EdgeMode::Clamp, .nearest = nearest}),
      use_(std::move(use)) {}

Ref<Node> make_table_node(Context& context, ImageIndex image, std::string identifier, uint64_t hash, ISize size,
                          std::span<const float> samples, bool nearest) {
  // The queue is never destroyed, so it stays valid even while static objects are torn down at
  // exit.
  static const Queue& queue = *new Queue(work::Queue::create("VL_ColorTableQueue"));
  // The hash isn't part of this content, so the identifier alone has to tell apart tables of equal
  // size.
  const SurfaceContent content{.format = PixelFormatType_from_format(kVLFormatRGBAf),
                               .rect = {0, 0, size.width, size.height},
                               .identifier = std::move(identifier),
                               .properties = {.protectionOptions = context.protectionOptions()}};
  // A row of 256 samples takes 4096 bytes. The surface's rows may be longer, so they are copied
  // one by one.
  const size_t rowBytes = size.width * 4 * sizeof(float);
  SurfaceUse use = GetSurfaceFromCacheAndFill(content, queue, [&](const Ref<Plexa>& surface) {
    return SurfaceApplyPlaneBlock(surface, [&](uint8_t* base, size_t, uint64_t, uint64_t height, uint64_t bytesPerRow) {
             for (uint64_t y = 0; y < std::min(height, size.height); y++)
               std::memcpy(base + y * bytesPerRow, samples.data() + y * size.width * 4, rowBytes);
           }) == kPlexaSuccess;
  });
  if (use) return make<CachedSurfaceNode>(image, std::move(use), hash, nearest);
  vl_logger_render().log(BWLog::Error, "Failed to allocate Plexa for a colour table");
  return nullptr;
}

}  // namespace VL
