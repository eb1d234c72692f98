/*
 * Detects when a render would read memory that it is also writing. One function checks an image
 * before it is split into parts, the other checks the finished program graph, and both compare
 * memory ranges rather than objects, so different objects that share memory count as well.
 */
#include "render/textures/own-sources.h"

#include "device/context.h"
#include "graph/nodes/sources/surface-node.h"
#include "image/source-images.h"
#include "image/texture-image.h"
#include "render/direct-output.h"

namespace VL {

bool reads_overwritten_pixels(const Context& context, ProgramNode& root, const PixelMemory& written, bool inPieces) {
  if (!written.first) return false;
  inPieces |= root.rois()[0].tiles > 1;
  // Without a direct output program, the root is the one that writes the destination.
  const ProgramNode* const writer = direct_output(context, root).program;
  bool eats = false;
  GraphObject::traverse_unique(static_cast<Node*>(&root), [&](Node* node, int32_t) {
    const auto* program = object_cast<ProgramNode>(node);
    for (int32_t i = 0; program && i < program->child_count(); ++i) {
      const auto* leaf = dynamic_cast<const LeafNode*>(program->child(i));
      const PixelMemory read = leaf ? leaf->memory() : PixelMemory();
      if (!read.overlaps(written)) continue;
      const bool writes = program == (writer ? writer : &root);
      // In pieces, any read is a conflict, since an earlier piece may have overwritten it. In one
      // piece, only the writing program's own reads matter, unless the backend copies sources
      // first.
      eats |= inPieces || (writes && !context.traits().copiesSources);
    }
  });
  return eats;
}

bool reads(const Image& image, const PixelMemory& memory) {
  bool found = false;
  GraphObject::traverse_unique(&image, [&](const Image* each, int32_t) {
    if (const auto* source = object_cast<SurfaceImage>(each)) found |= memory_of(source->surface()).overlaps(memory);
    if (const auto* source = object_cast<LXImageLeaf>(each)) found |= memory_of(source->image()).overlaps(memory);
    if (const auto* source = object_cast<ProviderImage>(each)) found |= source->memory().overlaps(memory);
    if (const auto* source = object_cast<TextureImage>(each)) found |= source->texture().memory.overlaps(memory);
  });
  return found;
}

}  // namespace VL
