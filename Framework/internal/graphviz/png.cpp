/*
 * Draws the last page anew at each request.
 */
#include "graphviz/png.h"

#include "Glyphon/Page.h"
#include "surface/surface-dump.h"

Ref<LXImage> PNGRenderer::lximage() const { return pages_.empty() ? nullptr : GYPageCreateImage(pages_.back(), 2); }

void PNGRenderer::flushRender() {
  if (file_.empty()) return;
  // Without a page there is no image and no file.
  if (const Ref<LXImage> image = lximage()) WriteLXImageToFile(image, file_);
}
