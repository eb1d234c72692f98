// An image that is rendered into memory of its own, and read from there.
#pragma once
#include "render/prepare.h"
#include "render/render-task.h"

namespace VL {

struct StoredPicture {
  Ref<RenderTask> task;
  Ref<Node> node;  // none after an error
};
// Renders the request to a new surface: in the texture's format if the context can read that, otherwise in floats.
// Changes the context's destination.
StoredPicture store_picture(const Ref<Context>&, const GraphWithDepth&, OutputRequest, TextureDescriptor);

}  // namespace VL
