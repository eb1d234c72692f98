// A picture that is rendered into memory of its own, and read from there.
#pragma once
#include "render/prepare.h"
#include "render/render-task.h"

namespace VL {

struct StoredPicture {
  Ref<RenderTask> task;
  Ref<Node> node;  // none after an error
};
// What the request asks of the graph, in the texture's format or in floats. It takes the context's destination.
StoredPicture store_picture(const Ref<Context>&, const GraphWithDepth&, OutputRequest, TextureDescriptor);

}  // namespace VL
