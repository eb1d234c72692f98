#include "graphviz/pdf.h"

#include <utility>

#include "Glyphon/Page.h"

void PDFRenderer::flushRender() {
  data_ = GYDocumentCreatePDFData({.title = title_, .creator = "Velorin", .pages = std::exchange(pages_, {})});
  if (data_ && !file_.empty()) data_->writeToFile(file_);
}
