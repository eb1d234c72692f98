/*
 * Turns the collected pages into one document.
 */
#include "graphviz/pdf.h"

#include <utility>

#include "Glyphon/Page.h"
#include "core/private-file.h"

void PDFRenderer::flushRender() {
  // Takes the pages away, so a second flush won't repeat them.
  data_ = GYDocumentCreatePDFData({.title = title_, .creator = "Velorin", .pages = std::exchange(pages_, {})});
  if (!file_.empty()) VL::writePrivately(data_->text(), file_);
}
