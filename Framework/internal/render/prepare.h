// From a recipe to the render graph of one request.
#pragma once
#include "core/geometry.h"
#include "image/shortcuts.h"
#include "image/smaller-sources.h"
#include "surface/pixel-memory.h"

namespace VL {

class RenderDestination;

// What all parts of a render have in common. The first request that needs it computes it.
struct WholeRecipe {
  RenderGraphDigestMap digests;
  BorrowerMap borrowers;
  UseCountMap uses;
  HalvingsMap halvings;
};

// What a request needs of the image.
struct OutputRequest {
  const char* name;  // of the request, in logs and dumps
  LXRect rect = LXRectNull;
  const RenderDestination* destination = nullptr;  // if given, the image is in its colour space already
  Ref<LXColorSpace> colorSpace;
  PixelFormat format = kVLFormatNil;
  output_swizzle_info swizzle;
  Affine transform;                      // from the image to the destination
  TextureDescriptor* texture = nullptr;  // the destination's texture; may become one that encodes sRGB
  bool isAwaited = false;                // the caller needs the pixels before it goes on
  bool isPart = false;                   // its task is joined with those of others
  // Whether the render may return null if the image would read pixels of the destination that were replaced before.
  bool mayBeDeclined = false;
  PixelMemory memory;                    // the destination's, if it is known
  WholeRecipe* recipe = nullptr;         // shared by all requests that render a part of the image
  const Shortcuts* shortcuts = nullptr;  // the shortcuts of this part
};

struct GraphWithDepth {
  Ref<Node> node;  // null if no render graph could be made
  uint32_t depth = 0;
};

// The graph comes from the context's cache if an equal request was made before.
GraphWithDepth prepare_initial_graph(Context&, const Ref<Image>&, const OutputRequest&);
// Call this after the render: the nodes of cached graphs release their resources.
void traverse_releasing_resources(Node* root);

}  // namespace VL
